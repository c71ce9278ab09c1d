/*
 * Estimates how many bytes the graphs of a command keep unpacked in "reverse", "areverse" and
 * "loop", and words a refusal when that is more than half the given memory. The streams of each
 * graph are followed from the known inputs, and each such filter adds its bytes per second times
 * the seconds it has to keep. The bytes per second are also summed alone, since the message
 * derives from them how long a passage may be.
 */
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
    // For 1920x1080 at 25 pictures a second: 1.5 * 2073600 * 25, about 78 million bytes each
    // second.
    return 1.5 * shown.width * shown.height *
           film.frame_rate.value_or(25); // a brightness for each point, colour for four
}

double size_of_sound(probe::MediaInfo const& film) {
    if (film.audio_tracks.empty()) return 0;
    auto const& track = film.audio_tracks.front();
    auto const rate = numbers::parse<std::uint32_t>(track.sample_rate.value_or(""));
    // Four bytes a sample: two channels at 48000 make 384000 bytes each second, which also counts
    // where the film names neither.
    return 4.0 * static_cast<double>(track.channels.value_or(2)) * rate.value_or(48000);
}

} // namespace

std::optional<std::string> reversal_refusal(gate::PreparedCommand const& command,
                                            probe::MediaInfo const& film, std::uint64_t memory) {
    // "-t" and "-to" end the output only behind the reversal.
    auto const known = reading::known_inputs(command, film.duration);
    // An unknown length counts as 0, so a stream whose own length is unknown too adds nothing.
    auto const whole = known.front().length.value_or(0);
    auto const options = gate::pair_output_options(command.output_options);
    double needed = 0, each_second = 0;
    bool repeats = false;
    for (auto const& option : options) {
        if (!reading::holds_graph(option)) continue;
        // A fresh copy for each option, since the length changed below holds for this one only.
        auto inputs = known;
        for (auto const& stream : reading::made_streams(options)) { // "-map 1:v -vf reverse"
            auto const input = numbers::parse<std::size_t>(stream.from);
            // The graph of a "-vf" takes its pictures from the first input, whichever "-map"
            // chose. So the first gets the longer of both lengths; an empty optional is less than
            // any length, so a known one wins.
            if (reading::holds_filters_of(stream.kind, option) && input && *input < known.size())
                inputs.front().length = std::max(inputs.front().length, known[*input].length);
        }
        for (auto const& [filter, gets] : flow::follow(*option.value, inputs).steps) {
            bool const is_loop = filter.name == "loop";
            if (filter.name != "reverse" && filter.name != "areverse" && !is_loop) continue;
            auto const& stream = gets.front();
            auto const size = stream.kind == flow::Kind::Sound ? size_of_sound(film) : size_of_picture(film);
            // Slowing makes a stream longer without giving it more pictures: 20 seconds at a
            // `slowed` of 2 count as 10.
            double length = stream.length().value_or(whole) / stream.slowed;
            if (is_loop) {
                // "loop" keeps `size` pictures at most: 50 of them at 25 a second are 2 seconds,
                // or less if the stream is shorter.
                auto const pictures = numbers::parse<std::uint32_t>(graph::value_of(filter, "size", {}, 1));
                length = std::min(length, pictures.value_or(0) / film.frame_rate.value_or(25));
            }
            needed += size * length;
            each_second += size;
            repeats |= is_loop;
        }
    }
    auto const room = static_cast<double>(memory) / 2;
    if (needed <= room) return std::nullopt;
    if (repeats)
        return "loop keeps what it repeats in memory, and this is too long for it: open the video once more "
               "as a "
               "further input, with -stream_loop 1 before its -i, and take that with -map 1";
    // No division by zero: `needed` is above `room` here, so some filter has added a size above 0.
    // With 8 GB, picture and sound of the film above share 4 GB at 78144000 bytes each second,
    // which gives about 51 seconds.
    auto const fitting = Duration::of_seconds(room / each_second).value_or(Duration());
    return fmt::format(
        "playing backwards keeps the whole part in memory, and this one is too long for it: at most {} "
        "of this video fit; choose a shorter part, with trim=start=…:end=…,setpts=PTS-STARTPTS before "
        "reverse and atrim before areverse",
        media::timecode::format_hms(fitting.whole_seconds()));
}

} // namespace aiselkwin_core::ffmpeg
