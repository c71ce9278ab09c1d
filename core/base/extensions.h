#pragma once

// Which files are media, and of which kind, decided from the name alone. One table answers for the file
// browser, the dialogs' filters, dropped files and what the model may name.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string_view>

namespace aiselkwin_core::media {

enum class MediaKind : std::uint8_t { Video, Audio, Subtitle, Image };

} // namespace aiselkwin_core::media

namespace aiselkwin_core::media::extensions {

struct Row {
    std::string_view extension; // lower case, without the dot
    MediaKind kind;
    bool companion; // such a file may belong to the video beside it
};

// In the order in which the open dialog offers them.
std::span<Row const> table();

// By the text after the last "." of a file name, so ".mp4" counts as one here.
Row const* lookup_row(std::string_view file_name);

// By the path's extension; a hidden name such as ".mp4" has none.
std::optional<MediaKind> kind_of_extension(std::filesystem::path const& path);
bool is_media(std::filesystem::path const& path);

} // namespace aiselkwin_core::media::extensions
