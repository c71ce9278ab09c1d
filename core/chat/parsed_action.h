#pragma once

// An action that the model proposed, with every field checked: whoever carries it out tests no value again.
// What a path leads to, and whether a file is there, is for others to find out.

#include "core/base/duration.h"
#include "core/chat/action_error.h"
#include "core/chat/actions.h"
#include "core/chat/ui_command.h"
#include "core/ffmpeg/assemble.h"

#include <cstdint>
#include <expected>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat {

struct FfmpegAction {
    std::string arguments;
    std::optional<std::string> input; // none: the loaded video
    std::string output;
    std::vector<std::string> batch; // empty: one run
    std::optional<std::string> description;
};

enum class SegmentMode : std::uint8_t { Keep, Remove };
struct Segment {
    Duration start;
    Duration end; // perhaps not after the start
    bool operator==(Segment const&) const = default;
};
struct EditSegments {
    SegmentMode mode;
    std::vector<Segment> segments; // 1 to 50
    std::string output;
    std::optional<std::string> description;
};

enum class AssembleMode : std::uint8_t { Concat, Pip };
using ffmpeg::assemble::PipAudio;
using ffmpeg::assemble::PipPosition;
struct Assemble {
    AssembleMode mode;
    std::vector<std::string> inputs; // 2 to 10; a picture in picture has the background, then the inset
    PipPosition position = PipPosition::BottomRight;
    std::uint8_t size_percent = 25;
    PipAudio audio = PipAudio::Main;
    std::uint32_t transition_ms = 0;
    std::string output;
    std::optional<std::string> description;
};

struct Play {};
struct Pause {};
struct Stop {};
struct Seek {
    Duration position;
};
struct Forward {
    std::optional<double> seconds; // any number; none: the player's own step
};
struct Rewind {
    std::optional<double> seconds;
};
struct Volume {
    std::int64_t percent; // any number, as the track's index
};
struct SelectAudioTrack {
    std::int64_t index;
};
struct SelectSubtitleTrack {
    std::int64_t index;
};
using PlayerCommand =
    std::variant<Play, Pause, Stop, Seek, Forward, Rewind, Volume, SelectAudioTrack, SelectSubtitleTrack>;
struct VlcNavigate {
    PlayerCommand command;
};

struct Transcribe {
    std::string language = "auto";
};

struct ShiftTimes {
    std::int64_t offset_ms;
};
struct ChangeFps {
    double source_fps;
    double target_fps;
};
struct Convert {
    std::string target_format; // as the model wrote it
};
struct Merge {
    std::string second_input;
};
struct Reencode {
    std::optional<std::string> source_encoding;
    std::optional<std::string> target_encoding;
};
using SubtitleOperation = std::variant<ShiftTimes, ChangeFps, Convert, Merge, Reencode>;
struct SubtitleEdit {
    SubtitleOperation operation;
    std::string input;
    std::optional<std::string> output;
    std::optional<std::string> description;
};

struct TranslateSubtitles {
    std::string target_language;
    std::optional<std::string> source_language;
    std::string input;
    std::optional<std::string> output;
    std::optional<std::string> description;
};

struct IncludeCompanions {
    std::vector<std::string> files;
};
struct RefreshDirectory {};
struct CaptureFrame {};
struct AppCommand {
    UiCommand command;
};

// In the order of actions::all().
using ParsedAction =
    std::variant<FfmpegAction, EditSegments, Assemble, VlcNavigate, Transcribe, SubtitleEdit,
                 TranslateSubtitles, IncludeCompanions, RefreshDirectory, CaptureFrame, AppCommand>;
actions::ActionSpec const& spec_of(ParsedAction const& action);

} // namespace aiselkwin_core::chat

namespace aiselkwin_core::chat::parser {

// Reads an action object, as the model writes it into its answer or as a tool's arguments.
[[nodiscard]] std::expected<ParsedAction, ActionError> check_arguments(nlohmann::json const& value);

} // namespace aiselkwin_core::chat::parser
