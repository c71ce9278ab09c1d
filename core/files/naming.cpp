/*
 * Decides which file names are allowed, finds free ones and renames entries. The renames here go
 * through rename_no_replace, which reports EEXIST where the new name is taken. Callers react to
 * that code by trying the next number, by reporting Exists or, in rename, by looking whether only
 * the letter case differs.
 */
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/files.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <fmt/format.h>
#include <limits>
#include <unistd.h>

namespace aiselkwin_core::files {

namespace {

bool is_reserved_device(std::string_view name) {
    // Only what stands before the first dot counts, without spaces at its end: "NUL .txt" gives
    // "nul" and "COM1.tar.gz" gives "com1", while "com0" and "com10" are not reserved.
    auto base = name.substr(0, name.find('.'));
    base = base.substr(0, base.find_last_not_of(' ') + 1);
    constexpr std::array<std::string_view, 4> devices = {"con", "prn", "aux", "nul"};
    auto const lower = text::ascii_lower(base);
    if (std::ranges::find(devices, lower) != devices.end()) return true;
    return lower.size() == 4 && (lower.starts_with("com") || lower.starts_with("lpt")) && lower[3] >= '1' &&
           lower[3] <= '9';
}

bool something_is_at(fs::path const& path) {
    std::error_code error;
    // The link itself is asked about, not what it leads to, so a link to nowhere still takes up
    // its name.
    return fs::exists(fs::symlink_status(path, error));
}

RenameError rename_error(IoError const& error, fs::path const& target) {
    if (error.code == EEXIST) return Exists{target};
    return Failed{error.text()};
}

// Where the disk ignores letter case, the new name exists already: it is the old one. So the entry goes by
// way of a name that nothing else bears, and back when that name turns out to be another entry's.
std::expected<fs::path, RenameError> rename_letter_case(fs::path const& path, fs::path const& target) {
    auto const folder = target.parent_path();
    for (std::uint32_t number = 0;; ++number) {
        // In the same folder, so that the entry stays on its disk. The caller has checked that
        // `path` has a file name; without one, value() would throw.
        auto const temporary =
            folder / fmt::format(".{}.slk-case-{}-{}", path_parts::file_name(path).value(), getpid(), number);
        auto const aside = rename_no_replace(path, temporary);
        if (!aside && aside.error().code == EEXIST && number < std::numeric_limits<std::uint32_t>::max())
            continue;
        if (!aside && aside.error().code == EEXIST)
            return std::unexpected(
                Failed{fmt::format("no free temporary name for {} in {}", path_parts::display(path),
                                   path_parts::display(folder))});
        if (!aside) return std::unexpected(Failed{aside.error().text()});

        // With the entry aside, the target is free if it was merely the old name in other letters.
        // It is still taken where "a" and "A" are two hard links to one file, and then the entry
        // goes back.
        auto const renamed = rename_no_replace(temporary, target);
        if (renamed) return target;
        auto error = rename_error(renamed.error(), target);
        auto const back = rename_no_replace(temporary, path);
        if (back) return std::unexpected(std::move(error));
        return std::unexpected(Failed{
            fmt::format("{}; the entry stays at {} and could not be put back to {}: {}", text_of(error),
                        path_parts::display(temporary), path_parts::display(path), back.error().text())});
    }
}

} // namespace

bool is_valid_name(std::string_view name) {
    if (name.empty() || name == "." || name == ".." || name.ends_with(' ') || name.ends_with('.'))
        return false;
    for (std::size_t byte = 0; byte < name.size();) {
        auto const c = text::character_at(name, byte);
        if (text::is_control(c.value)) return false;
        byte += c.length;
    }
    // A slash would let `*folder / new_name` in rename lead out of the folder.
    return name.find_first_of("/\\<>:\"|?*") == std::string_view::npos && !is_reserved_device(name);
}

std::string numbered_name(std::string_view name, std::uint32_t number) {
    constexpr std::size_t longest = 255; // bytes: what disks take
    std::string const added = fmt::format(" ({})", number);
    auto dot = name.rfind('.');
    // The number goes at the very end, as in ".profile (1)", when there is no dot, only a leading
    // one, nothing after it, or an extension so long that the stem would get no byte. Ruling out
    // the long one also keeps the subtraction below from wrapping.
    if (dot == std::string_view::npos || dot == 0 || dot + 1 == name.size() ||
        name.size() - dot + added.size() >= longest)
        dot = name.size();
    auto const extension = name.substr(dot);
    // For "clip.mp4" and 1, `added` and the extension take 4 bytes each, so up to 247 are left for
    // the stem and the result is "clip (1).mp4".
    auto const stem = text::first_bytes(name.substr(0, dot), longest - added.size() - extension.size());
    return fmt::format("{}{}{}", stem, added, extension);
}

std::string free_output_name(fs::path const& folder, std::string_view name) {
    std::string free(name);
    for (std::uint32_t number = 1; something_is_at(folder / free); ++number)
        free = numbered_name(name, number);
    return free;
}

std::string text_of(RenameError const& error) {
    return match(
        error,
        [](InvalidName const& e) {
            return fmt::format("« {} » is not a valid name", text::with_replacements(e.name));
        },
        [](Exists const& e) { return fmt::format("{} already exists", path_parts::display(e.path)); },
        [](Failed const& e) { return e.detail; });
}

std::expected<std::optional<fs::path>, IoError> set_aside(fs::path const& file, std::string_view ending) {
    constexpr int most_names = 100;
    auto const name = file.filename().native() + std::string(ending);
    for (int number = 0; number < most_names; ++number) {
        auto kept = path_parts::with_file_name(file, number == 0 ? name : fmt::format("{}-{}", name, number));
        auto const moved = rename_no_replace(file, kept);
        if (moved) return kept;
        // Nothing was there to set aside, which is no error.
        if (moved.error().code == ENOENT) return std::nullopt;
        if (moved.error().code != EEXIST) return std::unexpected(moved.error());
    }
    return std::unexpected(
        IoError(EEXIST, fmt::format("no free name to keep {} aside", path_parts::display(file))));
}

std::expected<fs::path, RenameError> rename(fs::path const& path, std::string_view new_name) {
    auto const folder = path_parts::parent(path);
    auto const old_name = path_parts::file_name(path);
    if (!is_valid_name(new_name) || !folder || !old_name)
        return std::unexpected(InvalidName{std::string(new_name)});
    if (*old_name == new_name) return path;
    auto const target = *folder / new_name;
    auto const renamed = rename_no_replace(path, target);
    if (renamed) return target;
    // same_file alone is not enough: two hard links with different names are also one file, and
    // there the new name really is taken.
    bool const is_same_entry = renamed.error().code == EEXIST && platform::same_file(path, target) &&
                               text::to_lower(*old_name) == text::to_lower(new_name);
    if (is_same_entry) return rename_letter_case(path, target);
    return std::unexpected(rename_error(renamed.error(), target));
}

// The error code must come through unchanged: callers here and in the copying code tell EEXIST,
// ENOENT and EXDEV apart.
std::expected<void, IoError> rename_no_replace(fs::path const& from, fs::path const& to) {
    TRY(platform::move_no_replace(from, to));
    return {};
}

} // namespace aiselkwin_core::files
