#pragma once

// The first five seconds of what an ffmpeg command would make, in a folder of its own that goes when the
// preview goes.

#include "core/base/cancel.h"
#include "core/jobs/proposal.h"

#include <expected>
#include <filesystem>
#include <string>
#include <utility>

namespace aiselkwin_core::ffmpeg::catalog {
struct Catalog;
}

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

struct Preview {
    PreviewFolder folder;
    std::filesystem::path file;
};

// Blocks for up to three minutes. The error is a text for the card; a command that copies the video needs no
// preview, which is one of them.
[[nodiscard]] std::expected<Preview, std::string> make_preview(ProposedCommand const& command,
                                                               std::filesystem::path const& video,
                                                               std::filesystem::path const& ffmpeg,
                                                               ffmpeg::catalog::Catalog const& catalogue,
                                                               CancelToken const& cancel);

} // namespace aiselkwin_core::jobs::preview
