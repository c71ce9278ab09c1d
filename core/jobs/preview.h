#pragma once

// The first five seconds of what an approved ffmpeg command would make, in a folder of its own that goes when the
// preview goes.

#include "core/base/cancel.h"
#include "core/ffmpeg/gate.h"
#include "core/files.h"

#include <expected>
#include <filesystem>
#include <string>

namespace aiselkwin_core::jobs::preview {

using PreviewFolder = files::Temporary;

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
