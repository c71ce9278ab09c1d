#pragma once

// The first five seconds of what an approved ffmpeg command would make, in a folder of its own that goes when the
// preview goes.

#include "core/base/cancel.h"
#include "core/ffmpeg/gate.h"

#include <expected>
#include <filesystem>
#include <string>
#include <utility>

namespace aiselkwin_core::jobs::preview {

// Owns a folder and removes it, with everything in it, at the end.
class PreviewFolder {
public:
    explicit PreviewFolder(std::filesystem::path path) : path_(std::move(path)) {}
    PreviewFolder(PreviewFolder&& other) noexcept : path_(std::exchange(other.path_, {})) {}
    PreviewFolder& operator=(PreviewFolder&& other) noexcept {
        std::swap(path_, other.path_);
        return *this;
    }
    ~PreviewFolder();
    [[nodiscard]] std::filesystem::path const& path() const { return path_; }

private:
    std::filesystem::path path_;
};

// Removes what earlier runs of the program left there, once their process is gone.
void remove_stale_previews(std::filesystem::path const& base);

struct Preview {
    PreviewFolder folder;
    std::filesystem::path file;
};

// Blocks for up to three minutes. The error is a text for the card; one of them says that a command which
// copies the video needs no preview.
[[nodiscard]] std::expected<Preview, std::string> make_preview(ffmpeg::gate::PreparedCommand command,
                                                               std::filesystem::path const& ffmpeg,
                                                               CancelToken const& cancel);

} // namespace aiselkwin_core::jobs::preview
