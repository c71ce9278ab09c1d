#include "core/ffmpeg/reversal.h"

#include "core/base/numbers.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/reading.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg {

namespace {

// Bytes for each second.
double size_of_picture(probe::MediaInfo const& film) {
    auto const shown = probe::display_size(film);
    return 1.5 * shown.width * shown.height *
           film.frame_rate.value_or(25); // a brightness for each point, colour for four
}

double size_of_sound(probe::MediaInfo const& film) {
    if (film.audio_tracks.empty()) return 0;
    auto const& track = film.audio_tracks.front();
    auto const rate = numbers::parse<std::uint32_t>(track.sample_rate.value_or(""));
    return 4.0 * static_cast<double>(track.channels.value_or(2)) * rate.value_or(48000);
}

// What a "trim" lets through; "-t" and "-to" end the output only behind the reversal.
std::optional<Duration> length_of(graph::FilterNode const& trim) {
    std::optional<Duration> start, end, length;
    for (auto const& parameter : trim.params) {
        auto const time = reading::read_time(parameter.value);
        if (!time || !parameter.key) continue;
        if (*parameter.key == "start") start = time->size;
        if (*parameter.key == "end") end = time->size;
        if (*parameter.key == "duration") length = time->size;
    }
    return length || !end ? length : *end - start.value_or(Duration());
}

} // namespace

std::optional<std::string> reversal_refusal(gate::PreparedCommand const& command,
                                            probe::MediaInfo const& film, std::uint64_t memory) {
    auto const whole = reading::stretch({.input_options = command.input_options}).within(film.duration);
    double needed = 0, each_second = 0;
    for (auto const& option : gate::pair_output_options(command.output_options)) {
        if (!reading::holds_graph(option)) continue;
        auto picture = whole, sound = whole;
        for (auto const& filter : graph::parse_filtergraph(*option.value)) {
            bool const of_sound = filter.name.starts_with('a');
            auto& length = of_sound ? sound : picture;
            if (filter.name == "trim" || filter.name == "atrim")
                length = std::min(whole, length_of(filter).value_or(whole));
            if (filter.name != "reverse" && filter.name != "areverse") continue;
            auto const size = of_sound ? size_of_sound(film) : size_of_picture(film);
            needed += size * length.seconds();
            each_second += size;
        }
    }
    auto const room = static_cast<double>(memory) / 2;
    if (needed <= room) return std::nullopt;
    auto const fitting = Duration::of_seconds(room / each_second).value_or(Duration());
    return fmt::format(
        "playing backwards keeps the whole part in memory, and this one is too long for it: at most {} "
        "of this video fit; choose a shorter part, with trim=start=…:end=…,setpts=PTS-STARTPTS before "
        "reverse and atrim before areverse",
        media::timecode::format_hms(fitting.whole_seconds()));
}

} // namespace aiselkwin_core::ffmpeg
