/*
 * Turns a folder on the disk into a sorted list that people can browse. browser_places gives the
 * folders to try, in order and without repeats, and list_entries stops at the first that can be
 * read. read_folder passes each path through entry_of, which drops what is not to be shown, and
 * then sorts the rest. Failures travel as FolderError, and text_of words them for the log.
 */
#include "core/base/local_time.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/files.h"
#include "core/paths.h"
#include "core/unfinished.h"

#include <algorithm>
#include <cerrno>
#include <fmt/format.h>
#include <sys/stat.h>

namespace aiselkwin_core::files {

namespace {

constexpr log::Logger logger{"aiselkwin_core::files"};

// None for what the browser does not show, such as a file that is still being written.
std::optional<BrowserEntry> entry_of(fs::path const& path) {
    auto const name = path.filename().native();
    struct stat status {};
    // lstat does not follow links, so a link is neither a regular file nor a folder below and is
    // left out, whatever it leads to.
    if (name.starts_with('.') || lstat(path.c_str(), &status) != 0) return std::nullopt;
    BrowserEntry entry{.name = text::with_replacements(name), .path = path};
    if (S_ISREG(status.st_mode)) {
        // A folder never gets here, so its kind stays empty; sort_for_people tells folders from
        // files by that.
        auto const* const row = media::extensions::lookup_row(name);
        if (!row || unfinished::is_being_written(name)) return std::nullopt;
        entry.kind = row->kind;
        entry.size = static_cast<std::uint64_t>(status.st_size);
    } else if (!S_ISDIR(status.st_mode)) {
        return std::nullopt;
    }
    entry.modified = std::chrono::system_clock::time_point(std::chrono::seconds(status.st_mtim.tv_sec) +
                                                           std::chrono::nanoseconds(status.st_mtim.tv_nsec));
    return entry;
}

void sort_for_people(std::vector<BrowserEntry>& entries) {
    struct Row {
        std::string lower;
        BrowserEntry entry;
    };
    std::vector<Row> rows;
    rows.reserve(entries.size());
    // `lower` is filled before the entry is moved from, since initializers in braces run in order.
    // Each name is thus lowered once, not at every comparison.
    for (auto& entry : entries)
        rows.push_back({.lower = text::to_lower(entry.name), .entry = std::move(entry)});
    std::ranges::stable_sort(rows, {}, [](Row const& row) {
        // false sorts before true, so folders come first. Then letter case is ignored, and the
        // exact name settles ties: "b.mp4", "A.mp4" and the folder "z" become "z", "A.mp4",
        // "b.mp4".
        return std::tuple(row.entry.kind.has_value(), std::string_view(row.lower),
                          std::string_view(row.entry.name));
    });
    std::ranges::transform(rows, entries.begin(), [](Row& row) { return std::move(row.entry); });
}

} // namespace

std::string text_of(FolderError const& error) {
    auto const folder = path_parts::display(error.folder);
    switch (error.reason.code) {
    case ENOENT:
        return fmt::format("{} does not exist", folder);
    case EACCES:
    case EPERM:
        return fmt::format("{} cannot be read: access denied", folder);
    case ENOTDIR:
        return fmt::format("{} is not a folder", folder);
    default:
        return fmt::format("{} cannot be read: {}", folder, error.reason.text());
    }
}

std::expected<std::vector<BrowserEntry>, FolderError> read_folder(fs::path const& folder) {
    std::error_code error;
    fs::directory_iterator all(folder, error);
    if (error)
        return std::unexpected(FolderError{.folder = folder, .reason = platform::SystemError{error.value()}});
    std::vector<BrowserEntry> entries;
    for (; all != fs::directory_iterator(); all.increment(error))
        if (auto entry = entry_of(all->path())) entries.push_back(*std::move(entry));
    sort_for_people(entries);
    return entries;
}

std::vector<fs::path> browser_places(std::optional<fs::path> const& folder) {
    std::vector<fs::path> places;
    for (auto const& place : {folder, paths::videos_folder(), paths::home_folder()}) {
        // Dereferences `place`, so it may run only once `place` is known to be set; the && below
        // sees to that.
        auto const is_place = [&](fs::path const& listed) { return path_parts::same(listed, *place); };
        if (place && std::ranges::none_of(places, is_place)) places.push_back(*place);
    }
    return places;
}

std::optional<Listing> list_entries(std::span<fs::path const> places) {
    for (auto const& place : places) {
        auto entries = read_folder(place);
        // An empty folder counts as read and ends the search; nothing is returned only when every
        // place failed or none was given.
        if (entries) return Listing{.folder = place, .entries = *std::move(entries)};
        logger.info("the file browser passes over {}", text_of(entries.error()));
    }
    return std::nullopt;
}

std::string format_file_date(std::chrono::system_clock::time_point time) {
    return local_time(time, "%Y-%m-%d %H:%M");
}

} // namespace aiselkwin_core::files
