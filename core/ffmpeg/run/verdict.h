#pragma once

// Whether a run that ffmpeg calls a success was one. It says so too after a read error, after a full disk and
// when the command left nothing to write, and the result may be about to replace a good film.

#include "core/ffmpeg/run/job.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

namespace aiselkwin_core::ffmpeg::run {

bool tells_of_read_error(std::string_view line);

// What ffmpeg would say of a folder that is gone: a disk that is pulled takes its folders along.
std::optional<std::string> folder_fault(std::filesystem::path const& folder);

// The files that a run reads, as they were when it began.
class Sources {
public:
    explicit Sources(JobCommand const& command);
    // What went wrong with reading them, in words for the log and the model. A film that was incomplete from the
    // start is no fault.
    [[nodiscard]] std::optional<std::string> fault(std::span<std::string const> error_lines) const;

private:
    struct Source {
        std::filesystem::path path;
        ino_t file = 0;
        std::uint64_t size = 0;
    };
    std::vector<Source> sources_;
};

// Why the finished output is not whole.
std::optional<std::string> output_fault(TempOutput const& output, std::filesystem::path const& ffmpeg,
                                        std::span<std::string const> error_lines);

// Looks after the room on the disk of an output that grows.
class DiskWatch {
public:
    explicit DiskWatch(std::filesystem::path place) : place_(std::move(place)) {}
    // Whether the output would soon leave less than 64 MiB: as much as was written since the last look may be written
    // before the next one. What was short of room before stays ffmpeg's affair.
    [[nodiscard]] bool is_filled();

private:
    std::filesystem::path place_;
    std::optional<std::uint64_t> free_; // at the last look
    std::uint64_t most_free_ = 0;       // since the first
};

} // namespace aiselkwin_core::ffmpeg::run
