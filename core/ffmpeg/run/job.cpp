/*
 * Chooses the temporary places that ffmpeg writes to and builds its argument list. A partial file
 * beside the output has its name claimed by partial_output and released by remove_temp_path; a
 * work folder is claimed by creating it. base_args puts the shared leading arguments in front of
 * either a hardened command or a plain job, both of which end in the given target. prepare_job
 * builds the same list for a command without claiming anything on the disk.
 */
#include "core/ffmpeg/run/job.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/run/hardening.h"

#include <algorithm>
#include <cerrno>
#include <fmt/format.h>
#include <mutex>
#include <set>
#include <unistd.h>

namespace aiselkwin_core::ffmpeg::run {

namespace fs = std::filesystem;

namespace {

constexpr int attempts = 1000;
constexpr std::size_t longest_name = 255; // bytes, on every file system that matters here

// The marker must not make a long name too long for the disk.
std::string shortened(std::string_view stem, std::size_t others) {
    // The min keeps the unsigned subtraction from wrapping: beside 300 bytes of other parts the
    // stem gets none.
    return std::string(text::first_bytes(stem, longest_name - std::min(others, longest_name)));
}

// Partial names that runs of this process hold: ffmpeg makes the file only a moment after its name was
// chosen, and two runs for one output must not take, and in the end remove, the same.
struct HeldNames {
    std::mutex mutex;
    std::set<fs::path> names;
};
HeldNames& held_names() {
    static HeldNames held;
    return held;
}

IoError io_error(std::error_code const& error) {
    return {error.value(), error.message()};
}

} // namespace

std::string text_of(RunError const& error) {
    return match(
        error, [](Spawn const& e) { return "could not start ffmpeg: " + e.error.text; },
        [](WasCancelled const&) { return std::string("ffmpeg was cancelled"); },
        [](OutputExists const&) { return std::string("the output file already exists"); },
        [](OutputAppeared const&) {
            return std::string("the output file appeared while ffmpeg was running and was left untouched");
        },
        [](OutOfMemory const&) { return std::string("not enough memory: the system ended ffmpeg"); },
        [](Failed const& e) {
            return fmt::format("ffmpeg exited with code {} ({} lines of error output kept)", e.exit_code,
                               e.lines.size());
        });
}

// The name is released only after the file is gone. The other way round, another run could claim
// it in between and lose its new file here. A path that is already missing does no harm.
void remove_temp_path(TempOutput const& temporary) {
    std::error_code ignored;
    if (temporary.kind == TempOutput::Kind::Folder)
        fs::remove_all(temporary.path, ignored);
    else
        fs::remove(temporary.path, ignored);
    auto& held = held_names();
    std::lock_guard const lock(held.mutex);
    held.names.erase(temporary.path);
}

// With process 4242 and attempt 0, clip.mp4 becomes clip.part-4242-0.mp4. The extension stays
// last, as harden_args leaves the choice of muxer for an mka file to it.
fs::path partial_name(fs::path const& output, int attempt) {
    auto const marker = fmt::format(".part-{}-{}", getpid(), attempt);
    auto const extension = path_parts::extension(output);
    auto const ending = extension ? marker + "." + *extension : marker;
    return path_parts::with_file_name(
        output, shortened(path_parts::stem(output).value_or(""), ending.size()) + ending);
}

std::expected<fs::path, IoError> partial_output(fs::path const& output) {
    auto& held = held_names();
    // Held through the whole search, so that no other run claims a candidate between the look at
    // the disk and the insert.
    std::lock_guard const lock(held.mutex);
    for (int attempt = 0; attempt < attempts; ++attempt) {
        auto const candidate = partial_name(output, attempt);
        if (held.names.contains(candidate)) continue;
        std::error_code error;
        auto const status = fs::symlink_status(candidate, error); // a dangling link takes the name too
        // Asked before the error, since a missing file may set the error as well.
        if (status.type() == fs::file_type::not_found) {
            held.names.insert(candidate);
            return candidate;
        }
        if (error) return std::unexpected(io_error(error));
    }
    return std::unexpected(IoError{EEXIST, "no free partial name beside the output"});
}

// The stem of "My clip (1).mp4" shrinks to Myclip1, and one written wholly in Cyrillic to nothing,
// which is why there is a fallback. The one extra byte is for the leading dot.
fs::path work_folder_name(fs::path const& file, int attempt, std::string_view purpose) {
    std::string stem = path_parts::stem(file).value_or("");
    std::erase_if(stem, [](char c) {
        return !text::is_ascii_letter(c) && !text::is_ascii_digit(c) && !std::string_view("-._").contains(c);
    });
    if (stem.empty()) stem = "output";
    auto const marker = fmt::format(".{}-{}-{}", purpose, getpid(), attempt);
    return path_parts::with_file_name(file, "." + shortened(stem, marker.size() + 1) + marker);
}

std::expected<fs::path, IoError> make_work_folder(fs::path const& file, std::string_view purpose) {
    for (int attempt = 0; attempt < attempts; ++attempt) {
        auto candidate = work_folder_name(file, attempt, purpose);
        std::error_code error;
        // Creating the folder is what claims the name, in one step and against other processes
        // too. An existing folder gives false without an error, another kind of file gives
        // file_exists; both lead to the next attempt.
        if (fs::create_directory(candidate, error)) return candidate;
        if (error && error != std::errc::file_exists) return std::unexpected(io_error(error));
    }
    return std::unexpected(IoError{EEXIST, "no free work folder name beside the output"});
}

// With "-n" ffmpeg refuses to overwrite, so the target must be a name that no file has yet.
std::vector<std::string> base_args(JobCommand const& command, fs::path const& target) {
    // Without its information ffmpeg repeats nothing that a film says of itself, which could look like an error.
    std::vector<std::string> arguments = {"-hide_banner", "-loglevel", "warning", "-n",
                                          "-progress",    "pipe:1",    "-nostats"};
    auto const append = [&](std::vector<std::string> const& more) {
        arguments.insert(arguments.end(), more.begin(), more.end());
    };
    match(
        command, [&](gate::PreparedCommand const& approved) { append(harden_args(approved, target)); },
        [&](PlainJob const& job) {
            append(confined_input(job.input));
            append(job.arguments);
            append({target.native()});
        });
    return arguments;
}

// Takes attempt 0 without looking at the disk, so partial_output may settle on a later number for
// the same output.
std::vector<std::string> prepare_job(gate::PreparedCommand const& command) {
    auto const output = path_parts::absolute(command.output);
    auto const target = command.output_kind == gate::OutputKind::Single
                            ? partial_name(output, 0)
                            : work_folder_name(output, 0) / output.filename();
    return base_args(command, target);
}

std::optional<fs::path> input_folder(JobCommand const& command) {
    auto const input = match(
        command, [](gate::PreparedCommand const& approved) { return approved.input; },
        [](PlainJob const& job) { return path_parts::absolute(job.input); });
    auto folder = path_parts::parent(input);
    // Only a command's input can still be relative here, as a plain job's was just made absolute.
    if (!folder || !folder->is_absolute()) return std::nullopt;
    return folder;
}

} // namespace aiselkwin_core::ffmpeg::run
