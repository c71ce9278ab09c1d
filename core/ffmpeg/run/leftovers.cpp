/*
 * Goes through one folder, without its subfolders, and moves to the trash what is_left_behind()
 * takes for an unfinished output and what was not written to for 24 hours. A folder that cannot be
 * read ends the walk without an error to the caller.
 */
#include "core/ffmpeg/run/leftovers.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/platform/files.h"
#include "core/unfinished.h"

#include <chrono>

namespace aiselkwin_core::ffmpeg::run {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::run"};
constexpr std::chrono::hours old_enough(24);

} // namespace

void remove_leftovers(fs::path const& folder) {
    std::error_code error;
    auto const now = fs::file_time_type::clock::now();
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unreadable;
        auto const kind = entry->symlink_status(unreadable).type();
        if (!unfinished::is_left_behind(entry->path().filename().native(), kind)) continue;
        auto const changed = entry->last_write_time(unreadable);
        // An entry whose time cannot be read is kept, and so is one dated in the future, since its
        // age is negative.
        if (unreadable || now - changed < old_enough) continue;
        // A name is no proof, so what looks like a left-over can be had back.
        auto const moved = platform::move_to_trash(entry->path());
        logger.info("{} was left by a run that did not end: {}", path_parts::display(entry->path()),
                    moved ? "moved to the trash"
                          : "it stays, since there is no trash: " + moved.error().detail);
    }
}

} // namespace aiselkwin_core::ffmpeg::run
