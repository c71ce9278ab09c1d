#pragma once

// An ffmpeg command on its way from the model's words to a run: what the card shows before anyone checked it,
// and what the check, the preview and the estimate are given.

#include "core/base/duration.h"
#include "core/chat/parsed_action.h"
#include "core/ffmpeg/assemble.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::jobs {

struct ProposedCommand {
    chat::FfmpegAction action;
    std::filesystem::path output; // found inside a folder that may be written to
    // Only for commands that the program wrote itself:
    std::vector<ffmpeg::assemble::Span> kept; // the passages that are joined
    std::optional<Duration> length;           // of the output

    // Where ffmpeg starts to read the loaded video: at the first passage.
    [[nodiscard]] std::vector<Duration> seek_points() const; // none or one
};

// "ffmpeg -i clip.mp4 -c copy out.mkv": file names only, never folders. Without a video its "-i" is left out.
std::string command_text(ProposedCommand const& command, std::optional<std::filesystem::path> const& video);
std::string quote_if_spaced(std::string_view text);

} // namespace aiselkwin_core::jobs
