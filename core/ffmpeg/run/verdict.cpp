#include "core/ffmpeg/run/verdict.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/locate.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/run/install.h"
#include "core/platform/files.h"

#include <algorithm>
#include <fmt/format.h>
#include <sys/stat.h>

namespace aiselkwin_core::ffmpeg::run {

namespace fs = std::filesystem;

namespace {

constexpr std::uint64_t room_to_leave = 64 << 20;

std::vector<fs::path> files_read_by(JobCommand const& command) {
    return match(
        command,
        [](gate::PreparedCommand const& approved) {
            std::vector<fs::path> files = {approved.input};
            for (auto const& extra : approved.extra_inputs)
                if (auto const* const file = std::get_if<gate::InputFile>(&extra.source))
                    files.push_back(file->path);
            return files;
        },
        [](PlainJob const& job) { return std::vector{path_parts::absolute(job.input)}; });
}

// "/films/a.mp4: Input/output error", with a '#' when only parts of it are read, or since ffmpeg 6.1 "[in#0/mov @
// 0x55] Error during demuxing: Input/…".
bool is_about(std::string_view line, fs::path const& source) {
    if (line.starts_with('#')) line.remove_prefix(1);
    return line.starts_with("[in#") || line.starts_with(path_parts::display(source) + ": ");
}

bool tells_of_unfinished_file(std::string_view line) {
    if (line.starts_with('[')) line.remove_prefix(std::min(line.find("] ") + 2, line.size()));
    return line.starts_with("Error writing trailer") || line.starts_with("Error closing file");
}

fs::path folder_of(TempOutput const& output) {
    return output.kind == TempOutput::Kind::File ? output.path.parent_path() : output.path;
}

// Of a series only its first: the others were begun for a packet that was there.
std::optional<fs::path> first_file(TempOutput const& output) {
    if (output.kind == TempOutput::Kind::File) return output.path;
    auto const files = work_outputs(output.path);
    return files && !files->empty() ? std::optional(files->front()) : std::nullopt;
}

std::uint64_t size_of(fs::path const& file) {
    std::error_code error;
    auto const size = fs::file_size(file, error);
    return error ? 0 : size;
}

} // namespace

bool tells_of_read_error(std::string_view line) {
    // The second is said of a film that is opened for each of its passages, and has got another name meanwhile.
    return line.ends_with(": Input/output error") || line.ends_with(": No such file or directory");
}

std::optional<std::string> folder_fault(fs::path const& folder) {
    std::error_code error;
    if (folder.empty() || fs::is_directory(fs::status(folder, error))) return std::nullopt;
    return path_parts::display(folder) + ": Input/output error";
}

Sources::Sources(JobCommand const& command) {
    for (auto& file : files_read_by(command)) {
        struct stat status {};
        if (stat(file.c_str(), &status) == 0)
            sources_.push_back({std::move(file), status.st_ino, static_cast<std::uint64_t>(status.st_size)});
    }
}

std::optional<std::string> Sources::fault(std::span<std::string const> error_lines) const {
    for (auto const& source : sources_) {
        for (auto const& line : error_lines)
            if (tells_of_read_error(line) && is_about(line, source.path)) return line;
        struct stat now {};
        if (stat(source.path.c_str(), &now) == 0 && now.st_ino == source.file &&
            static_cast<std::uint64_t>(now.st_size) < source.size)
            return fmt::format("{}: became shorter while it was read", path_parts::display(source.path));
    }
    return std::nullopt;
}

std::optional<std::string> output_fault(TempOutput const& output, fs::path const& ffmpeg,
                                        std::span<std::string const> error_lines) {
    auto const unfinished = std::ranges::find_if(error_lines, tells_of_unfinished_file);
    if (unfinished != error_lines.end()) return *unfinished;
    if (auto fault = folder_fault(folder_of(output))) return fault;
    auto const file = first_file(output);
    auto const ffprobe = path_parts::parent(ffmpeg).value_or("") / executable_name(ExecutableRole::Ffprobe);
    if (!file || size_of(*file) == 0 || !probe::holds_packet(ffprobe, *file).value_or(true))
        return "the output is empty: the command leaves nothing of its input";
    return std::nullopt;
}

// The disk is asked what is left, not the output what it takes: of a hundred thousand pictures that would be slow.
bool DiskWatch::is_filled() {
    auto const free = platform::free_space(place_);
    if (!free) return false;
    auto const before = std::exchange(free_, *free).value_or(*free);
    most_free_ = std::max(most_free_, *free);
    // What goes faster is another program's: a download reserves at once all that it will need.
    auto const taken_since = std::min(before - std::min(before, *free), room_to_leave);
    return *free < room_to_leave + taken_since && most_free_ >= room_to_leave;
}

} // namespace aiselkwin_core::ffmpeg::run
