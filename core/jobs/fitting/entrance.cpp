#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace reading = ffmpeg::reading;
using ffmpeg::flow::Kind;

// The film without what the command sees to itself, or can do with.
Film left_to_mend(Film film, Command const& command) {
    if (command.uses({"yadif", "bwdif"})) film.interlaced = false;
    if (command.times_pictures()) film.uneven_rate.reset();
    // Where each pixel keeps a colour of its own, a side may be odd.
    std::string const pixels(
        reading::last_value(command.options, "-pix_fmt").value_or(film.pixel_format.value_or("")));
    if (!command.refuses_odd_sides() || (pixels.contains("444") && !command.uses({"format"})))
        film.resolution.reset();
    return film;
}

// "setpts=N/FRAME_RATE/TB": a film of 24 pictures a second may have places for 30, and would run ahead of its sound.
bool counts_pictures(Command const& command) {
    return std::ranges::any_of(command.filters(), [](auto const& filter) {
        return filter.name == "setpts" && ffmpeg::graph::value_of(filter, "expr", {}, 0).starts_with("N");
    });
}

// Pictures can't tell the shape of their pixels.
bool reckons_in_pixels(Command const& command) {
    return command.uses({"scale", "zscale", "crop", "pad"}) || reading::last_value(command.options, "-s") ||
           media::extensions::kind_of_extension(command.output) == media::MediaKind::Image;
}

// Played backwards, both begin where they ended: cameras end the one some tenths of a second before the other, and
// ffmpeg counts the length of a part from the first sound in it.
std::optional<Duration> end_of_both(Command const& command, Film const& film) {
    bool const turns_both = command.uses({"reverse"}) && command.uses({"areverse"});
    if (!turns_both || film.duration.is_zero() || film.audio_tracks.empty()) return std::nullopt;
    return command.read.within(film.duration);
}

} // namespace

void clean_picture(Command& command, Film const& film) {
    auto const left = left_to_mend(film, command);
    bool const may_stand = ffmpeg::has_standing_pictures(left);
    // Where the output seeks, the film's own clock goes on from there.
    bool const drops = reading::last_time(command.options, "-ss").has_value();
    auto const end = end_of_both(command, film);
    ffmpeg::Entrance const entrance{.from_beginning = !drops && !command.times_pictures() &&
                                                      (may_stand || ffmpeg::may_begin_late(film)),
                                    .end = end || !may_stand ? end : command.read.length,
                                    .lasts_until_end = end.has_value(),
                                    .counted = counts_pictures(command) && !command.times_pictures(),
                                    .square = reckons_in_pixels(command)};
    auto const filters = ffmpeg::picture_filters(left, entrance);
    if (!filters.empty() && command.add_first(Kind::Picture, fmt::to_string(fmt::join(filters, ","))) &&
        may_stand)
        command.standing = command.standing.value_or(Duration());
}

void clean_sound(Command& command, Film const& film) {
    // So does an AVI.
    bool const counts = path_parts::lower_extension(command.output) == "avi" ||
                        command.uses({"loudnorm", "atempo", "adelay", "areverse", "asetpts", "amix", "amerge",
                                      "concat", "acrossfade"});
    bool const ends_by_filter = command.read.length && command.standing;
    if (film.audio_tracks.empty() || (!counts && !ends_by_filter)) return;
    auto const& track = film.audio_tracks.front();
    auto const end = end_of_both(command, film);
    if (track.unbroken && track.delay.is_zero() && !command.standing && !end) return;
    std::string filters(ffmpeg::filling_pauses);
    if (end) filters += fmt::format(",apad=whole_dur={}", end->seconds());
    if (auto const last = end || !ends_by_filter ? end : command.read.length)
        filters += fmt::format(",atrim=end={}", last->seconds());
    // Behind a filter it doesn't know the channels of what it gets, and what is mixed or joined would take those of a
    // narration in mono.
    if (command.uses({"amerge"}))
        filters += ",aformat=channel_layouts=stereo";
    else if (track.channels > 1 && command.uses({"amix", "concat", "acrossfade"}))
        filters += fmt::format(",aformat=channel_layouts={}c", *track.channels);
    command.add_first(Kind::Sound, filters);
}

void clean_added_sound(Command& command, Film const&) {
    std::uint32_t number = 1;
    bool is_late = false;
    for (auto const& argument : command.inputs) {
        is_late |= argument == "-itsoffset";
        if (argument != "-i") continue;
        for (auto& option : command.options)
            if (is_late && reading::holds_complex_graph(option))
                option.value =
                    ffmpeg::flow::with_first(*option.value, Kind::Sound, ffmpeg::filling_pauses, number);
        is_late = false;
        ++number;
    }
}

} // namespace aiselkwin_core::jobs::fitting
