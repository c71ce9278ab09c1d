#pragma once

// Where an installer lies while it runs. Other users share the temporary folder and must not be able to
// exchange it.

#include "core/files.h"
#include "core/platform/child.h"

#include <expected>
#include <filesystem>

namespace aiselkwin_core::providers::ollama_setup {

// Only the user may look into it. It goes with everything in it.
class PrivateFolder {
public:
    [[nodiscard]] static std::expected<PrivateFolder, files::IoError> make(std::filesystem::path const& base);
    PrivateFolder(PrivateFolder&& other) noexcept;
    PrivateFolder& operator=(PrivateFolder&&) = delete;
    ~PrivateFolder();
    [[nodiscard]] std::filesystem::path const& path() const { return path_; }

private:
    PrivateFolder(std::filesystem::path path, platform::Descriptor lock);
    std::filesystem::path path_;
    platform::Descriptor lock_; // held while the folder is in use
};

// Those that a crash left behind.
void remove_interrupted_installs(std::filesystem::path const& base);

} // namespace aiselkwin_core::providers::ollama_setup
