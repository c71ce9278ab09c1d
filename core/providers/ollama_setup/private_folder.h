#pragma once

// Where an installer lies while it runs. Other users share the temporary folder and must not be able to
// exchange it.

#include "core/files.h"
#include "core/platform/child.h"

#include <expected>
#include <filesystem>
#include <utility>

namespace aiselkwin_core::providers::ollama_setup {

// Only the user may look into it. It goes with everything in it.
class PrivateFolder {
public:
    [[nodiscard]] static std::expected<PrivateFolder, files::IoError> make(std::filesystem::path const& base);
    [[nodiscard]] std::filesystem::path const& path() const { return folder_.path(); }

private:
    PrivateFolder(std::filesystem::path path, platform::Descriptor lock)
        : lock_(std::move(lock)), folder_(std::move(path)) {}
    platform::Descriptor lock_; // held until the folder is gone
    files::Temporary folder_;
};

// Those that a crash left behind.
void remove_interrupted_installs(std::filesystem::path const& base);

} // namespace aiselkwin_core::providers::ollama_setup
