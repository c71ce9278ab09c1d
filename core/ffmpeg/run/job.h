#pragma once

// What a run of ffmpeg is handed, how it fails, and the names it writes under. ffmpeg never writes to the
// name that the user asked for: one file goes to a free partial name beside it, numbered files go into a
// fresh hidden folder, and only what is whole is moved into place.

#include "core/base/duration.h"
#include "core/ffmpeg/gate.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::ffmpeg::run {

// One input and arguments that the program wrote itself: nothing here passed through the gate.
struct PlainJob {
    std::filesystem::path input;
    std::vector<std::string> arguments;
};
using JobCommand = std::variant<gate::PreparedCommand, PlainJob>;

struct PreparedJob {
    JobCommand command;
    std::filesystem::path ffmpeg;
    std::filesystem::path output;
    std::optional<Duration> expected_length; // of the output, for the progress
    bool is_sequence = false;                // numbered pictures or parts
    bool replace_confirmed = false;          // the user agreed that an existing output is replaced
};

struct IoError {
    int code = 0; // as errno
    std::string text;
};

struct Spawn {
    IoError error;
};
struct WasCancelled {};
struct OutputExists {};
struct OutputAppeared {};
struct OutOfMemory {}; // the kernel ended ffmpeg
struct Failed {
    std::vector<std::string> lines; // the last of ffmpeg's error output, or what a disk refused
    int exit_code = 0;
};
using RunError = std::variant<Spawn, WasCancelled, OutputExists, OutputAppeared, OutOfMemory, Failed>;
std::string text_of(RunError const& error);

// What a run cleans up when it does not end well.
struct TempOutput {
    enum class Kind { File, Folder } kind = Kind::File;
    std::filesystem::path path;
};
void remove_temp_path(TempOutput const& temporary); // what cannot be removed stays

// "film.mp4" is written as "film.part-<process>-<attempt>.mp4". The name is kept for this run until
// remove_temp_path(), but only within this process: "-n" makes ffmpeg fail should another writer take it.
std::filesystem::path partial_name(std::filesystem::path const& output, int attempt);
[[nodiscard]] std::expected<std::filesystem::path, IoError>
partial_output(std::filesystem::path const& output);

// A hidden folder beside the file: ".film.work-<process>-<attempt>". Its name needs no escapes anywhere.
std::filesystem::path work_folder_name(std::filesystem::path const& file, int attempt,
                                       std::string_view purpose = "work");
// EEXIST when there is no free name.
[[nodiscard]] std::expected<std::filesystem::path, IoError>
make_work_folder(std::filesystem::path const& file, std::string_view purpose = "work");

// All arguments of a job that writes to `target`.
std::vector<std::string> base_args(JobCommand const& command, std::filesystem::path const& target);
// The same as shown to the user before the run: no name is tested and no folder made.
std::vector<std::string> prepare_job(gate::PreparedCommand const& command);

// Where ffmpeg is started, so that relative names in a command lie beside the video.
std::optional<std::filesystem::path> input_folder(JobCommand const& command);

} // namespace aiselkwin_core::ffmpeg::run
