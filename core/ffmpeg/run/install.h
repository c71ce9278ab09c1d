#pragma once

// Moves what ffmpeg finished to the place the user asked for. Nothing is replaced unasked; where a replacement
// was confirmed, the earlier file stays whole until the new one has its name, and then goes to the trash.

#include "core/ffmpeg/run/job.h"
#include "core/platform/files.h"

#include <functional>

namespace aiselkwin_core::ffmpeg::run {

// How files are moved; others than the system's only in tests.
struct Moves {
    using Move = std::function<std::expected<void, platform::SystemError>(std::filesystem::path const& from,
                                                                          std::filesystem::path const& to)>;
    Move no_replace = platform::move_no_replace;
    Move replacing = platform::move_replacing;
    // A hard link: EEXIST when the name is taken, another error where the disk has none.
    Move second_name = [](auto const& file, auto const& name) -> std::expected<void, platform::SystemError> {
        std::error_code error;
        std::filesystem::create_hard_link(file, name, error);
        if (error) return std::unexpected(platform::SystemError{error.value()});
        return {};
    };
    std::function<std::expected<void, platform::TrashError>(std::filesystem::path const&)> to_trash =
        platform::move_to_trash;
};

// Comes before the names: what is told as created is on the disk, also when that is pulled a moment later.
[[nodiscard]] std::expected<void, RunError> flush_output(TempOutput const& finished);

// After a failure the finished file is still where it was.
[[nodiscard]] std::expected<void, RunError> install_output(std::filesystem::path const& finished,
                                                           std::filesystem::path const& output,
                                                           bool replace_confirmed, Moves const& moves = {});

// The numbered files of a work folder go beside `output`, all of them or none. They never replace anything:
// what the user confirms is one name, and these have others. Gives the names that they got.
[[nodiscard]] std::expected<std::vector<std::filesystem::path>, RunError>
install_work_outputs(std::filesystem::path const& work_folder, std::filesystem::path const& output);
// In the order of their names.
[[nodiscard]] std::expected<std::vector<std::filesystem::path>, IoError>
work_outputs(std::filesystem::path const& work_folder);

} // namespace aiselkwin_core::ffmpeg::run
