/*
 * Divides the files beside a video into its companions and the rest that could become so. Both
 * ways in end in split(), which drops types that no video takes along and compares lowercase
 * stems. classify() first gathers the stems of other videos that extend this one's, while
 * folder_media() passes none. include_pending() later moves a name between the two lists, so it
 * needs a scan made before for the same video.
 */
#include "core/media/companions.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/unfinished.h"

#include <algorithm>

namespace aiselkwin_core::media::extensions {

namespace fs = std::filesystem;

namespace {

std::string lower_stem(std::string_view name) {
    return text::to_lower(path_parts::stem(name).value_or(""));
}

// Names that begin with a longer stem belong to that stem's video.
FolderScan split(std::string_view video, std::span<std::string const> names,
                 std::span<std::string const> longer_stems) {
    FolderScan scan;
    auto const stem = lower_stem(video);
    for (auto const& name : names) {
        auto const* const row = lookup_row(name);
        // Other videos, and types such as "txt" or "gif" whose row says false, end up in neither
        // list.
        if (name == video || !row || !row->companion) continue;
        auto const own = lower_stem(name);
        // With the video "Movie.mp4" and the longer stem "movie 2", "Movie 2.en.srt" begins with
        // both and stays pending.
        bool const belongs =
            own.starts_with(stem) &&
            std::ranges::none_of(longer_stems, [&](auto const& other) { return own.starts_with(other); });
        (belongs ? scan.included : scan.pending).push_back(name);
    }
    return scan;
}

} // namespace

std::expected<std::vector<std::string>, files::IoError> list_media(fs::path const& folder) {
    std::error_code error;
    std::vector<std::string> names;
    fs::directory_iterator entry(folder, error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error))
        if (is_media(entry->path()) && files::is_plain_file(entry->path()) && // it may be gone by now
            !unfinished::is_being_written(entry->path().filename().native()))
            names.push_back(path_parts::display(entry->path().filename()));
    // A folder that cannot be opened and a listing that breaks off midway both end here, so part
    // of a folder is never returned as the whole.
    if (error) return std::unexpected(platform::SystemError{error.value()});
    std::ranges::sort(names);
    return names;
}

FolderScan classify(std::string_view video, std::span<std::string const> names) {
    auto const stem = lower_stem(video);
    std::vector<std::string> longer_stems;
    for (auto const& name : names) {
        if (name == video || kind_of_extension(name) != MediaKind::Video) continue;
        auto other = lower_stem(name);
        // Strictly longer: "Movie.mkv" beside "Movie.mp4" has the same stem, and counting it would
        // take every companion away.
        if (other.size() > stem.size() && other.starts_with(stem)) longer_stems.push_back(std::move(other));
    }
    return split(video, names, longer_stems);
}

std::expected<FolderScan, files::FolderError> folder_media(fs::path const& video) {
    // A bare name such as "film.mp4" has an empty parent, which means the current folder.
    auto const folder = video.parent_path();
    auto const entries = TRY(files::read_folder(folder.empty() ? fs::path(".") : folder));
    std::vector<std::string> names;
    for (auto const& entry : entries)
        if (entry.kind) names.push_back(entry.name);
    return split(path_parts::display(video.filename()), names, {});
}

Inclusion include_pending(FolderScan& scan, fs::path const& video, fs::path const& file) {
    auto const folder = path_parts::parent(video), other = path_parts::parent(file);
    // The first test makes sure that `other` has a value wherever `folder` has one.
    if (folder.has_value() != other.has_value() || (folder && !path_parts::same(*folder, *other)))
        return Inclusion::Refused;
    auto const name = path_parts::display(path_parts::file_name(file).value_or(""));
    if (std::ranges::find(scan.included, name) != scan.included.end()) return Inclusion::AlreadyIncluded;
    // A name in neither list is refused, so nothing comes in that the scan did not offer.
    if (std::erase(scan.pending, name) == 0) return Inclusion::Refused;
    scan.included.push_back(name);
    return Inclusion::Included;
}

} // namespace aiselkwin_core::media::extensions
