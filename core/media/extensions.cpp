/*
 * Tells by a file's extension alone what kind of media it is and whether it can accompany a video;
 * the file itself is not opened. Both lookups, by name and by path, end in find(), which searches
 * one constant table. The rows and the span handed out point into that table, so they stay valid
 * as long as the program runs, and nobody has to free them.
 */
#include "core/media/extensions.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"

#include <algorithm>

namespace aiselkwin_core::media::extensions {

namespace {

using enum MediaKind;

// Extensions stand without their dot. The last value says whether split() may list such a file
// beside a video; it is false for every video. find() stops at the first match, so an extension
// belongs in one row only.
constexpr Row rows[] = {
    {"mp4", video, false},   {"mkv", video, false},   {"avi", video, false},   {"mov", video, false},
    {"wmv", video, false},   {"flv", video, false},   {"webm", video, false},  {"m4v", video, false},
    {"ts", video, false},    {"m2ts", video, false},  {"mts", video, false},   {"mpg", video, false},
    {"mpeg", video, false},  {"vob", video, false},   {"ogv", video, false},   {"3gp", video, false},
    {"3g2", video, false},   {"f4v", video, false},   {"divx", video, false},  {"rm", video, false},
    {"rmvb", video, false},  {"asf", video, false},   {"mxf", video, false},   {"nutria", video, false},
    {"dv", video, false},    {"mp3", audio, true},    {"aac", audio, true},    {"ac3", audio, true},
    {"dts", audio, true},    {"flac", audio, true},   {"wav", audio, true},    {"ogg", audio, true},
    {"oga", audio, true},    {"m4a", audio, true},    {"wma", audio, true},    {"opus", audio, true},
    {"mka", audio, true},    {"aiff", audio, true},   {"aif", audio, true},    {"amr", audio, false},
    {"ape", audio, false},   {"au", audio, false},    {"caf", audio, false},   {"eac3", audio, true},
    {"mp2", audio, true},    {"mpc", audio, false},   {"ra", audio, false},    {"spx", audio, false},
    {"tta", audio, false},   {"wv", audio, false},    {"srt", subtitle, true}, {"sub", subtitle, true},
    {"ass", subtitle, true}, {"ssa", subtitle, true}, {"vtt", subtitle, true}, {"idx", subtitle, true},
    {"sup", subtitle, true}, {"smi", subtitle, true}, {"lrc", subtitle, true}, {"txt", subtitle, false},
    {"mks", subtitle, true}, {"jpg", image, true},    {"jpeg", image, true},   {"png", image, true},
    {"bmp", image, true},    {"tiff", image, true},   {"tif", image, true},    {"gif", image, false},
    {"webp", image, true},   {"ppm", image, false},   {"pgm", image, false},   {"pbm", image, false},
    {"tga", image, false},   {"dpx", image, false},   {"exr", image, false},
};

Row const* find(std::string_view extension) {
    auto const* const row = std::ranges::find_if(
        rows, [&](Row const& r) { return text::equal_ignoring_ascii_case(r.extension, extension); });
    // A search without a match ends one past the last row, which must not be read; callers get
    // null instead.
    return row == std::end(rows) ? nullptr : row;
}

} // namespace

std::span<Row const> table() {
    return rows;
}

Row const* lookup_row(std::string_view file_name) {
    // "Movie.en.SRT" gives "SRT", and "film." gives an empty extension that no row has. This wants
    // a bare name: in "clips.mp4/notes" the text after the last dot would be "mp4/notes".
    std::size_t const dot = file_name.rfind('.');
    return dot == std::string_view::npos ? nullptr : find(file_name.substr(dot + 1));
}

std::optional<MediaKind> kind_of_extension(std::filesystem::path const& path) {
    auto const extension = path_parts::extension(path);
    // No extension and an unknown one come out alike, as none, and is_media() relies on that.
    Row const* const row = extension ? find(*extension) : nullptr;
    return row ? std::optional(row->kind) : std::nullopt;
}

bool is_media(std::filesystem::path const& path) {
    return kind_of_extension(path).has_value();
}

} // namespace aiselkwin_core::media::extensions
