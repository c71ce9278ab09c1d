#include "core/ffmpeg/lead_in.h"

#include "core/base/path_parts.h"

#include <algorithm>
#include <string_view>

namespace aiselkwin_core::ffmpeg {

Duration lead_in(std::filesystem::path const& film, Duration moment) {
    // Encoders set a key frame every 250 pictures at the latest, unless they are told otherwise.
    constexpr auto between_key_frames = seconds(12);
    constexpr std::string_view without_index[] = {"ts", "m2ts", "mts", "mpg", "mpeg", "vob"};
    bool const is_one = std::ranges::count(without_index, path_parts::lower_extension(film)) > 0;
    return is_one ? std::min(moment, between_key_frames) : Duration();
}

} // namespace aiselkwin_core::ffmpeg
