/*
 * One constant table, searched from the top without regard to ASCII case, backs each answer here.
 * Two routes lead to it: lookup_row() cuts a bare name after its last dot, while
 * kind_of_extension() and is_media() let path_parts decide what the extension is. The routes
 * differ for a name whose only dot stands first. Rows are handed out as pointers or a span into
 * the table itself, so they stay valid for the whole run and nobody frees them.
 */
#include "core/base/extensions.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"

#include <algorithm>

namespace aiselkwin_core::media::extensions {

namespace {

using enum MediaKind;

// The first match wins, so a second row for the same extension would never be found by a lookup,
// though table() would still list it. Moving a row changes what callers of table() see.
constexpr Row rows[] = {
    {"mp4", Video, false},   {"mkv", Video, false},   {"avi", Video, false},   {"mov", Video, false},
    {"wmv", Video, false},   {"flv", Video, false},   {"webm", Video, false},  {"m4v", Video, false},
    {"ts", Video, false},    {"m2ts", Video, false},  {"mts", Video, false},   {"mpg", Video, false},
    {"mpeg", Video, false},  {"vob", Video, false},   {"ogv", Video, false},   {"3gp", Video, false},
    {"3g2", Video, false},   {"f4v", Video, false},   {"divx", Video, false},  {"rm", Video, false},
    {"rmvb", Video, false},  {"asf", Video, false},   {"mxf", Video, false},   {"nutria", Video, false},
    {"dv", Video, false},    {"mp3", Audio, true},    {"aac", Audio, true},    {"ac3", Audio, true},
    {"dts", Audio, true},    {"flac", Audio, true},   {"wav", Audio, true},    {"ogg", Audio, true},
    {"oga", Audio, true},    {"m4a", Audio, true},    {"wma", Audio, true},    {"opus", Audio, true},
    {"mka", Audio, true},    {"aiff", Audio, true},   {"aif", Audio, true},    {"amr", Audio, false},
    {"ape", Audio, false},   {"au", Audio, false},    {"caf", Audio, false},   {"eac3", Audio, true},
    {"mp2", Audio, true},    {"mpc", Audio, false},   {"ra", Audio, false},    {"spx", Audio, false},
    {"tta", Audio, false},   {"wv", Audio, false},    {"srt", Subtitle, true}, {"sub", Subtitle, true},
    {"ass", Subtitle, true}, {"ssa", Subtitle, true}, {"vtt", Subtitle, true}, {"idx", Subtitle, true},
    {"sup", Subtitle, true}, {"smi", Subtitle, true}, {"lrc", Subtitle, true}, {"txt", Subtitle, false},
    {"mks", Subtitle, true}, {"jpg", Image, true},    {"jpeg", Image, true},   {"png", Image, true},
    {"bmp", Image, true},    {"tiff", Image, true},   {"tif", Image, true},    {"gif", Image, false},
    {"webp", Image, true},   {"ppm", Image, false},   {"pgm", Image, false},   {"pbm", Image, false},
    {"tga", Image, false},   {"dpx", Image, false},   {"exr", Image, false},
};

Row const* find(std::string_view extension) {
    auto const* const row = std::ranges::find_if(
        rows, [&](Row const& r) { return text::equal_ignoring_ascii_case(r.extension, extension); });
    // The end position is no row, so an unknown extension has to become null before a caller reads
    // through it.
    return row == std::end(rows) ? nullptr : row;
}

} // namespace

std::span<Row const> table() {
    return rows;
}

Row const* lookup_row(std::string_view file_name) {
    std::size_t const dot = file_name.rfind('.');
    // The test for npos comes first because npos + 1 wraps to 0: a file named just "mp4" would
    // then be searched whole and count as a video. "clip.MP4" is cut to "MP4" and finds its row;
    // "clip." is cut to an empty text, which matches none.
    return dot == std::string_view::npos ? nullptr : find(file_name.substr(dot + 1));
}

std::optional<MediaKind> kind_of_extension(std::filesystem::path const& path) {
    auto const extension = path_parts::extension(path);
    Row const* const row = extension ? find(*extension) : nullptr;
    return row ? std::optional(row->kind) : std::nullopt;
}

bool is_media(std::filesystem::path const& path) {
    return kind_of_extension(path).has_value();
}

} // namespace aiselkwin_core::media::extensions
