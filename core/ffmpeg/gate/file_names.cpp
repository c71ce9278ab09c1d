/*
 * Cuts paths as plain text, without a look at the disk, and answers questions about the last part.
 * Both extension functions and the picture test go through file_name_part, so a dot in a folder's
 * name does not count. The two counter tests take their text whole and expect a name already cut.
 */
#include "core/ffmpeg/gate/file_names.h"

#include "core/base/text.h"
#include "core/ffmpeg/gate/refusal.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::gate {

std::string_view file_name_part(std::string_view path) {
    auto const separator = path.find_last_of("/\\");
    return separator == std::string_view::npos ? path : path.substr(separator + 1);
}

std::optional<std::string> lowercase_extension(std::string_view path) {
    auto const name = file_name_part(path);
    auto const dot = name.rfind('.');
    // A dot + 1 equal to the size means that nothing follows the last dot.
    if (dot == std::string_view::npos || dot == 0 || dot + 1 == name.size()) return std::nullopt;
    return text::ascii_lower(name.substr(dot + 1));
}

std::string shown_extension(std::string_view path) {
    auto const name = file_name_part(path);
    auto const dot = name.rfind('.');
    // Looser than lowercase_extension: ".mp4" gives "mp4" here, and "clip." an empty text.
    return dot == std::string_view::npos ? "" : shown_name(text::ascii_lower(name.substr(dot + 1)));
}

bool is_image_extension(std::string_view path) {
    constexpr std::string_view pictures[] = {"jpeg", "webp", "png", "jpg", "bmp"};
    auto const extension = lowercase_extension(path);
    return extension && std::ranges::find(pictures, *extension) != std::end(pictures);
}

bool begins_counter(std::string_view file_name) {
    for (auto at = file_name.find('%'); at != std::string_view::npos; at = file_name.find('%', at + 1)) {
        // The digits may be missing, so "%d" counts like "%03d", and so does the "%d" of
        // "100%done".
        auto const end = file_name.find_first_not_of("0123456789", at + 1);
        if (end != std::string_view::npos && file_name[end] == 'd') return true;
    }
    return false;
}

bool has_image_counter(std::string_view file_name) {
    auto const start = file_name.find('%');
    if (start == std::string_view::npos) return false;
    auto const counter = file_name.substr(start);
    // The size comes first to keep the indexes in range. "%03d" passes; "%3d", "%00d" and "%010d"
    // do not.
    return counter.size() >= 4 && counter[1] == '0' && counter[2] >= '1' && counter[2] <= '9' &&
           counter[3] == 'd' && !counter.substr(4).contains('%');
}

} // namespace aiselkwin_core::ffmpeg::gate
