#include "core/ffmpeg/picture_filters.h"

#include "core/base/numbers.h"
#include "core/base/text.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg {

namespace {

// ffmpeg takes the average for the rate of a film whose times lie on no grid. Below this one, its pictures would move
// away from their sound. Where it knows none, as of a browser's recording, it takes the thousand ticks of the clock.
constexpr double fewest_pictures = 15;

std::string even_rate(probe::MediaInfo const& film) {
    bool const has_few = film.frame_rate.value_or(0) < fewest_pictures;
    return "fps=" + (has_few ? numbers::to_text(*joining_rate(film)) : "source_fps");
}

bool has_odd_side(std::string_view resolution) {
    return std::ranges::any_of(text::split(resolution, 'x'), [](std::string_view side) {
        return numbers::parse<std::uint32_t>(side).value_or(0) % 2 == 1;
    });
}

} // namespace

std::vector<std::string> picture_filters(probe::MediaInfo const& film) {
    std::vector<std::string> filters;
    // First, since it compares each picture with those beside it: one that is shown again would keep its lines.
    if (film.interlaced) filters.emplace_back(deinterlacing);
    // Else a part that begins while a picture stands shows the next one in its place.
    if (film.uneven_rate) filters.push_back(even_rate(film));
    // The pixels that every player knows come in squares of four.
    if (has_odd_side(film.resolution.value_or(""))) filters.emplace_back("crop=trunc(iw/2)*2:trunc(ih/2)*2");
    return filters;
}

std::optional<double> joining_rate(probe::MediaInfo const& film) {
    constexpr double slide_show = 10, usual = 25; // what is joined lies between the pictures of a slide show
    auto const rate = film.uneven_rate ? film.uneven_rate : film.frame_rate;
    return rate && *rate < slide_show ? usual : rate;
}

} // namespace aiselkwin_core::ffmpeg
