#pragma once

// An ffmpeg command on its way from the model's words to a run: what the card shows before anyone checked it,
// and what the check, the preview and the estimate are given.

#include "core/base/duration.h"
#include "core/chat/parsed_action.h"
#include "core/ffmpeg/assemble.h"
#include "core/ffmpeg/gate.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::jobs {

struct ProposedCommand {
    chat::FfmpegAction action;
    std::filesystem::path output;       // found inside a folder that may be written to
    Duration start{};                   // where ffmpeg begins to read the loaded video
    std::optional<Duration> part{};     // how much of it is read; none: the rest
    std::optional<Duration> standing{}; // as the gate's PreparedCommand has it
    bool drops_early_subtitles = false; // so far as this ffmpeg can
    // Only for commands that the program wrote itself:
    std::vector<ffmpeg::assemble::Span> kept;   // the passages that are joined
    std::optional<ffmpeg::assemble::Reel> reel; // how they are read
    std::optional<Duration> length;             // of the output

    [[nodiscard]] std::vector<Duration> seek_points() const; // none or one
};

struct Refused {
    std::string reason;          // English, for the model and the card
    bool output_outside = false; // the only fault is where the output would go: another folder would do
};

// What the gate makes of it, with this film as the loaded video.
[[nodiscard]] std::expected<ffmpeg::gate::PreparedCommand, Refused>
pass_gate(ProposedCommand const& command, std::filesystem::path const& film,
          ffmpeg::catalog::Catalog const& catalogue);

// Whether its arguments begin with the film, as they do where another input reads it once more. Mostly it is left out.
bool names_film(ProposedCommand const& command, std::filesystem::path const& film);

// What ffmpeg gets before its arguments, "-ss 00:00:02.000 -i clip.mp4". Each film of a batch takes the video's place.
std::vector<std::string> leading_arguments(ProposedCommand const& command,
                                           std::optional<std::filesystem::path> const& video);

// "ffmpeg -i clip.mp4 -c copy out.mkv": file names only, never folders. Without a video its "-i" is left out.
std::string command_text(ProposedCommand const& command, std::optional<std::filesystem::path> const& video);

} // namespace aiselkwin_core::jobs
