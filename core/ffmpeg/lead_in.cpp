#include "core/ffmpeg/lead_in.h"

#include "core/base/path_parts.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/reading.h"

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

std::vector<std::string> with_exact_seek(std::filesystem::path const& film,
                                         std::vector<std::string> options) {
    auto const seek = std::ranges::find(options, "-ss");
    if (seek == options.end() || seek + 1 == options.end()) return options;
    auto const moment = reading::read_time(*(seek + 1));
    auto const lead = moment && !moment->negative ? lead_in(film, moment->size) : Duration();
    if (lead.is_zero()) return options;
    // ffmpeg drops what lies before zero, and the offset moves the lead there. It takes a jump of ten seconds for a
    // fault of the film, which the threshold prevents.
    using media::timecode::format_hms_millis;
    *(seek + 1) = format_hms_millis(moment->size - lead);
    options.insert(options.end(),
                   {"-itsoffset", "-" + format_hms_millis(lead), "-dts_delta_threshold", "30"});
    return options;
}

} // namespace aiselkwin_core::ffmpeg
