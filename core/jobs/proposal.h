#pragma once

// An ffmpeg command on its way from the model's words to a run: what the card shows before anyone checked it,
// and what the check, the preview and the estimate are given.

#include "core/base/duration.h"
#include "core/chat/parsed_action.h"
#include "core/ffmpeg/assemble.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/probe.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::jobs {

struct ProposedCommand {
    chat::FfmpegAction action;
    std::filesystem::path output; // found inside a folder that may be written to
    Duration start{};             // where ffmpeg begins to read the loaded video
    std::optional<Duration> part; // how much of it is read; none: the rest
    // Only for commands that the program wrote itself:
    std::vector<ffmpeg::assemble::Span> kept;   // the passages that are joined
    std::optional<ffmpeg::assemble::Reel> reel; // how they are read
    std::optional<Duration> length;             // of the output

    [[nodiscard]] std::vector<Duration> seek_points() const;   // none or one
    void limit(ffmpeg::gate::PreparedCommand& approved) const; // to the part
};

// A copied picture begins at a key frame. Where the output seeks, that is the next one, which a short cut never
// reaches; where the input does, it is the one before. So the start of a copied cut moves to the input.
void keep_first_pictures(ProposedCommand& command, std::filesystem::path const& video);

// Filters see the whole film where the output seeks: "-ss 60 -t 3 -vf reverse" would play three other seconds, and
// with a fade-out that ends at 3 all would be black. Such a part is cut out before them.
void cut_before_filters(ProposedCommand& command, std::filesystem::path const& video);

// H.264 keeps the film's own kind of pixels, or a filter's, and phones, browsers and televisions play only the plain
// kind.
void make_playable(ProposedCommand& command, ffmpeg::probe::MediaInfo const& film);

// "ffmpeg -i clip.mp4 -c copy out.mkv": file names only, never folders. Without a video its "-i" is left out.
std::string command_text(ProposedCommand const& command, std::optional<std::filesystem::path> const& video);

} // namespace aiselkwin_core::jobs
