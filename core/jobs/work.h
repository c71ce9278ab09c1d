#pragma once

// What a worker that carries out an approved action tells its card: how far it is, what it really ran, how it
// ended.

#include "core/ffmpeg/progress.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::jobs {

// How an ffmpeg run failed, for the automatic second try.
struct RunFailed {
    std::string text;
    std::vector<std::string> error_lines; // the end of what ffmpeg printed
};

struct WorkResult {
    enum class Outcome { Done, Failed } outcome;
    std::string text;                  // why it failed, in the interface language
    std::optional<std::string> detail; // what there is to know of a result besides its name
    std::string_view kind;             // "ffmpeg", "transcribe", "subtitle_edit" or "translate_subtitles"
    std::optional<std::filesystem::path> output;
    std::vector<std::filesystem::path> created; // by ffmpeg: the numbered files of a series, or the output
    std::optional<RunFailed> ffmpeg_failure;
    bool output_exists = false; // it came since the check, and was not replaced
};

struct Command {
    std::vector<std::string> arguments; // raw bytes, as ffmpeg got them
};

enum class TranscriptionPhase : std::uint8_t { Extracting, Recognising };
struct TranscriptionProgress {
    TranscriptionPhase phase;
    std::optional<double> fraction; // of this phase, where it can tell
};

// The result is always the last message.
using WorkMessage = std::variant<ffmpeg::run::ProgressUpdate, TranscriptionProgress, Command, WorkResult>;

} // namespace aiselkwin_core::jobs
