#include "core/ffmpeg/picture_filters.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/ffmpeg/seeking.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg {

namespace {

// ffmpeg takes the average for the rate of a film whose times lie on no grid. With few pictures they would move away
// from their sound; with many, or where it knows no average, it takes the ticks of the clock instead.
std::string even_rate(probe::MediaInfo const& film) {
    constexpr double few = 15, many = 70;
    auto const average = film.frame_rate.value_or(0);
    bool const is_known = !film.uneven_rate || (average >= few && average < many);
    return "fps=" + (is_known ? "source_fps" : numbers::to_text(*joining_rate(film)));
}

bool has_odd_side(std::string_view resolution) {
    return std::ranges::any_of(text::split(resolution, 'x'), [](std::string_view side) {
        return numbers::parse<std::uint32_t>(side).value_or(0) % 2 == 1;
    });
}

} // namespace

bool has_standing_pictures(probe::MediaInfo const& film) {
    return film.uneven_rate && film.frame_rate.value_or(0) < 0.95 * *film.uneven_rate;
}

bool may_begin_late(probe::MediaInfo const& film) {
    constexpr auto unnoticed = milliseconds(100);
    return film.video_delay > unnoticed || !lead_in(film.path, seconds(1)).is_zero();
}

std::vector<std::string> picture_filters(probe::MediaInfo const& film, Entrance const& entrance) {
    std::vector<std::string> filters;
    // First, since it compares each picture with those beside it: one that is shown again would keep its lines.
    if (film.interlaced) filters.emplace_back(deinterlacing);
    // Else a part that begins while a picture stands shows the next one in its place.
    if (film.uneven_rate || entrance.from_beginning)
        filters.push_back(even_rate(film) + (entrance.from_beginning ? ":start_time=0" : ""));
    if (entrance.end)
        filters.push_back(
            fmt::format("tpad=stop_mode=clone:stop_duration={0},trim=end={0}", entrance.end->seconds()));
    // A "trim" passes on when the film ends, and until then a later "fps" would show the last picture.
    if (entrance.end && entrance.from_beginning) filters.emplace_back("setpts=N/FRAME_RATE/TB");
    if (film.sample_aspect != 1) filters.emplace_back(squaring);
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
