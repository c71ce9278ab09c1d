#include "core/ffmpeg/run/leftovers.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/platform/child.h"
#include "core/platform/files.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <string_view>

namespace aiselkwin_core::ffmpeg::run {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::run"};
constexpr std::chrono::hours old_enough(24);
// "holiday.part-2024-1.mp4" and "wedding.part-20240512-1.mp4" are films of the user's: no program that he starts
// gets so low a number, and none gets one above the kernel's limit.
constexpr pid_t lowest_process = 3000, highest_process = 4'194'304;

// The process in "film.part-4120-0.mp4" or ".film.work-4120-0".
std::optional<pid_t> process_in(std::string_view name, std::string_view marker) {
    auto const at = name.rfind(marker);
    if (at == std::string_view::npos) return std::nullopt;
    auto const parts = text::split_once(name.substr(at + marker.size()), "-");
    if (!parts || !numbers::parse<std::uint32_t>(parts->second.substr(0, parts->second.find('.'))))
        return std::nullopt;
    return numbers::parse<pid_t>(parts->first);
}

// The process in ".film.mp4.4120.7.tmp": a copy that was not finished.
std::optional<pid_t> process_of_copy(std::string_view name) {
    auto const parts = text::split(name, '.');
    if (!name.starts_with('.') || parts.size() < 5 || parts.back() != "tmp") return std::nullopt;
    if (!numbers::parse<std::uint64_t>(parts[parts.size() - 2])) return std::nullopt;
    return numbers::parse<pid_t>(parts[parts.size() - 3]);
}

// Whose unfinished work this is, by its name.
std::optional<pid_t> maker_of(std::string_view name, fs::file_type kind) {
    bool const is_file = kind == fs::file_type::regular;
    if (!is_file && (kind != fs::file_type::directory || !name.starts_with('.'))) return std::nullopt;
    auto process = process_in(name, is_file ? ".part-" : ".work-");
    if (!process && !is_file) process = process_in(name, ".transcribe-"); // holds all the sound of a film
    return process ? process : process_of_copy(name);
}

} // namespace

void remove_leftovers(fs::path const& folder) {
    std::error_code error;
    auto const now = fs::file_time_type::clock::now();
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unreadable;
        auto const kind = entry->symlink_status(unreadable).type();
        auto const name = entry->path().filename().native();
        auto const process = maker_of(name, kind);
        if (!process || *process < lowest_process || *process > highest_process ||
            platform::is_running(*process))
            continue;
        auto const changed = entry->last_write_time(unreadable);
        if (unreadable || now - changed < old_enough) continue;
        // A name is no proof, so what looks like a left-over can be had back.
        auto const moved = platform::move_to_trash(entry->path());
        logger.info("{} was left by a run that did not end: {}", path_parts::display(entry->path()),
                    moved ? "moved to the trash"
                          : "it stays, since there is no trash: " + moved.error().detail);
    }
}

} // namespace aiselkwin_core::ffmpeg::run
