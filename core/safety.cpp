/*
 * Settles which paths may be written, and tells whether a file begins like subtitles. A name is
 * joined to the video's folder and folded; then the nearest part of it that exists is resolved
 * through its links and compared with the permitted folders, resolved likewise. Chosen folders
 * live in one list for the whole process, behind a mutex, and count only when the caller passes
 * Folders::AlsoChosen. The subtitle check shares no state with this and judges by the first 4096
 * bytes.
 */
#include "core/safety.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/platform/files.h"

#include <algorithm>
#include <fstream>
#include <mutex>

namespace aiselkwin_core::safety {

namespace {

struct ChosenFolders {
    std::mutex mutex;
    std::vector<fs::path> folders; // as the disk spells them
};

// The list is never destroyed, so a thread that still runs while the program exits can go on using
// it.
ChosenFolders& chosen() {
    static auto& all = *new ChosenFolders;
    return all;
}

// Needs a path that exists: a missing one, or a link that leads nowhere, gives none.
std::optional<fs::path> real_path(fs::path const& path) {
    std::error_code error;
    auto result = fs::canonical(path, error);
    return error ? std::nullopt : std::optional(std::move(result));
}

// The path itself, or the folder nearest to it that exists. A link that leads nowhere exists: a file written
// through it would land at its target.
fs::path nearest_existing(fs::path path) {
    std::error_code error;
    // symlink_status looks at the link itself, so the climb stops at a dangling link, and
    // real_path then refuses it. With only /v on disk, /v/new/a.srt climbs to /v.
    while (fs::symlink_status(path, error).type() == fs::file_type::not_found) {
        auto above = path_parts::parent(path);
        if (!above) break;
        path = *std::move(above);
    }
    return path;
}

// Both sides are compared as canonical paths; otherwise a link inside the folder could lead out of
// it unnoticed. A place that cannot be resolved is refused.
bool is_allowed(fs::path const& candidate, fs::path const& video_folder, Folders allowed) {
    auto const place = real_path(nearest_existing(candidate));
    if (!place) return false;
    auto const holds_it = [&](fs::path const& folder) { return path_parts::is_inside(*place, folder); };
    if (allowed == Folders::AlsoChosen && std::ranges::any_of(chosen_folders(), holds_it)) return true;
    auto const folder = real_path(video_folder);
    return folder && holds_it(*folder);
}

// When all the text is skipped the search gives npos; the minimum turns that into an empty view,
// where substr would throw.
std::string_view skip(std::string_view text, std::string_view characters) {
    return text.substr(std::min(text.find_first_not_of(characters), text.size()));
}

std::string_view skip_digits(std::string_view text) {
    return skip(text, "0123456789");
}

// The length is given because the literal would otherwise end before its zero byte.
constexpr std::string_view line_ends("\r\n\0", 3);

bool is_webvtt(std::string_view head) {
    constexpr std::string_view mark = "WEBVTT";
    if (!head.starts_with(mark)) return false;
    head.remove_prefix(mark.size());
    return head.empty() || std::string_view(" \t\r\n").find(head.front()) != std::string_view::npos;
}

// A line with the cue's number, then one with its times.
bool is_subrip(std::string_view head) {
    head = skip(head, "\r\n");
    auto const number = head.substr(0, head.find_first_of(line_ends));
    if (number.empty() || number.size() > 9 || !skip_digits(number).empty()) return false;
    // Takes "\r\n", "\n" or a lone "\r" as the line's end. Only one "\n" goes, so a blank line
    // before the times is refused.
    head = skip(head.substr(number.size()), "\r");
    if (head.starts_with('\n')) head.remove_prefix(1);

    auto const end = head.find_first_of(line_ends);
    if (end != std::string_view::npos && head[end] == '\0') return false;
    auto times = head.substr(0, std::min<std::size_t>(end, 63));
    if (times.starts_with('-')) times.remove_prefix(1);
    auto const after_start = parse_srt_timing(times);
    constexpr std::string_view arrow = " --> ";
    // What follows the second time is not looked at, so settings after it do no harm.
    return after_start && after_start->starts_with(arrow) &&
           parse_srt_timing(after_start->substr(arrow.size()));
}

} // namespace

std::string_view text_of(PathRefusal refusal) {
    switch (refusal) {
    case PathRefusal::NoVideo:
        return "no video is loaded, so nothing may be written";
    case PathRefusal::NotAllowed:
        return "the output path escapes the video's folder";
    case PathRefusal::LoadedVideo:
        return "the output path is the loaded video's own file";
    case PathRefusal::NoName:
        break;
    }
    return "the output path is empty";
}

std::expected<fs::path, PathRefusal> resolve_in_folder(std::optional<fs::path> const& video,
                                                       std::string_view name, Folders allowed) {
    if (!video) return std::unexpected(PathRefusal::NoVideo);
    if (text::trim(name).empty()) return std::unexpected(PathRefusal::NoName);
    // The system would see only what comes before a zero byte.
    if (name.find('\0') != std::string_view::npos) return std::unexpected(PathRefusal::NotAllowed);
    auto const folder = path_parts::parent(*video);
    if (!folder || folder->empty()) return std::unexpected(PathRefusal::NotAllowed);

    // An absolute name replaces the folder in this join, so is_allowed must judge the result and
    // not the name.
    auto candidate = path_parts::folded(*folder / fs::path(name));
    if (!is_allowed(candidate, *folder, allowed)) return std::unexpected(PathRefusal::NotAllowed);
    if (same_path(candidate, path_parts::folded(*video))) return std::unexpected(PathRefusal::LoadedVideo);
    return candidate;
}

// Stores the canonical path, which is_allowed relies on. Choosing a folder again adds nothing but
// still succeeds.
std::expected<fs::path, PathRefusal> register_chosen_folder(fs::path const& folder) {
    auto const place = real_path(folder);
    std::error_code error;
    if (!place || !fs::is_directory(*place, error)) return std::unexpected(PathRefusal::NotAllowed);
    auto& all = chosen();
    std::lock_guard const lock(all.mutex);
    if (std::ranges::find(all.folders, *place) == all.folders.end()) all.folders.push_back(*place);
    return *place;
}

// Gives a copy, so callers walk the list without holding the lock.
std::vector<fs::path> chosen_folders() {
    auto& all = chosen();
    std::lock_guard const lock(all.mutex);
    return all.folders;
}

bool same_path(fs::path const& a, fs::path const& b) {
    return path_parts::same(a, b) || platform::same_file(a, b);
}

bool sniff_subtitle_file(fs::path const& path) {
    std::error_code error;
    if (!fs::is_regular_file(path, error)) return false; // reading from a pipe would never end
    std::ifstream file(path, std::ios::binary);
    std::string bytes(4096, '\0');
    file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    // A short file leaves zero bytes at the end of the buffer, which are cut here. A file that
    // cannot be opened leaves nothing, and both checks refuse that.
    bytes.resize(static_cast<std::size_t>(file.gcount()));
    auto const head = text::without_byte_order_mark(bytes);
    return is_webvtt(head) || is_subrip(head);
}

// Each round takes at least one digit, then one of the round's separators; the empty set marks the
// last round. "00:00:01,000 --> " leaves " --> ". The number of digits is free, and a point may
// stand for the comma.
std::optional<std::string_view> parse_srt_timing(std::string_view text) {
    for (std::string_view const separators : {":", ":", ",.", ""}) {
        auto const rest = skip_digits(text);
        if (rest.size() == text.size()) return std::nullopt;
        text = rest;
        if (separators.empty()) break;
        if (text.empty() || separators.find(text.front()) == std::string_view::npos) return std::nullopt;
        text.remove_prefix(1);
    }
    return text;
}

} // namespace aiselkwin_core::safety
