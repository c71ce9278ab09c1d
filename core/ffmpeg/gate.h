#pragma once

// Decides whether an ffmpeg command that a model wrote may run. Its text is treated as an attacker's: a
// subtitle file can talk to the model. What is approved reads only files of the loaded video's folder, writes
// only there or into a folder that the user chose, names no protocol but "file", and never overwrites
// anything.
//
// The gate keeps nothing between calls and builds no argument list: run/hardening.h does that from the pieces
// approved here.

#include "core/base/duration.h"
#include "core/ffmpeg/allow/formats.h"
#include "core/ffmpeg/assemble.h"
#include "core/ffmpeg/gate/refusal.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::ffmpeg::catalog {
struct Catalog;
}

namespace aiselkwin_core::ffmpeg::gate {

enum class OutputKind {
    Single,
    PictureSeries, // numbered pictures, muxer "image2"
    Parts,         // numbered parts in the output's format, muxer "segment"
};

struct InputFile {
    std::filesystem::path path; // absolute
    bool still_picture = false;
};
// One of ffmpeg's own sources, "color=c=black:s=1280x720".
struct Generator {
    std::string text;
};

// An input besides the loaded video.
struct ExtraInput {
    std::vector<std::string> options;
    std::variant<InputFile, Generator> source;
    std::optional<std::string> loop_option; // the option that makes it loop without end
    bool bounded = false;                   // its own options end it
};

// An approved command, in the pieces that the runner puts together.
struct PreparedCommand {
    OutputKind output_kind = OutputKind::Single;
    std::filesystem::path input;            // the loaded video
    std::vector<std::string> input_options; // before its "-i": "-ss" and "-t", each with a time, or nothing
    // Where a picture may stand at the beginning, how far before it the film is read to have it: see ffmpeg/seeking.h.
    std::optional<Duration> standing;
    bool drops_early_subtitles = false;   // that come up before the film's part begins
    std::optional<assemble::Reel> reel;   // in place of the whole video; in times of the file's own clock
    std::vector<ExtraInput> extra_inputs; // in the order of their numbers, from 1
    std::vector<std::string> output_options;
    std::filesystem::path output;        // absolute
    allow::formats::OutputFormat format; // of the file, or of each picture or part
};

// `arguments` come from run::split_arguments and run::strip_placeholders. Each of `seek_points` becomes an
// "-ss" in front of the loaded video. The first thing that is wrong is the refusal.
[[nodiscard]] std::expected<PreparedCommand, Refusal> build_command(std::span<std::string const> arguments,
                                                                    std::filesystem::path const& video,
                                                                    std::string_view output,
                                                                    std::span<Duration const> seek_points,
                                                                    catalog::Catalog const& catalogue);

// An option with its value, as the allow-list of output options pairs them.
struct WrittenOption {
    std::string name; // with its stream specifier: "-c:v"
    std::optional<std::string> value;
};
std::vector<WrittenOption> pair_output_options(std::span<std::string const> arguments);

// Whether the value of an "-i" means the loaded video.
bool names_loaded_video(std::filesystem::path const& video, std::string_view text);

} // namespace aiselkwin_core::ffmpeg::gate
