#include "core/base/extensions.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace reading = ffmpeg::reading;
using ffmpeg::flow::Kind;

bool uses_any(Command const& command, std::initializer_list<std::string_view> filters) {
    auto const used = names_of_filters(command.written());
    return std::ranges::find_first_of(used, filters) != used.end();
}

// The film without what the command sees to itself, or can do with.
Film left_to_mend(Film film, Command const& command) {
    bool const is_whole = command.stretch() == reading::Stretch();
    if (uses_any(command, {"yadif", "bwdif"})) film.interlaced = false;
    if ((is_whole && uses_any(command, {"fps"})) || command.times_pictures()) film.uneven_rate.reset();
    // Where each pixel keeps a colour of its own, a side may be odd.
    std::string const pixels(
        reading::last_value(command.written(), "-pix_fmt").value_or(film.pixel_format.value_or("")));
    if (!command.refuses_odd_sides() || (pixels.contains("444") && !uses_any(command, {"format"})))
        film.resolution.reset();
    return film;
}

// Pictures can't tell the shape of their pixels.
bool reckons_in_pixels(Command const& command) {
    return uses_any(command, {"scale", "zscale", "crop", "pad"}) ||
           reading::last_value(command.written(), "-s") ||
           media::extensions::kind_of_extension(command.output) == media::MediaKind::Image;
}

} // namespace

void clean_picture(Command& command, Film const& film) {
    auto const left = left_to_mend(film, command);
    bool const may_stand = ffmpeg::has_standing_pictures(left);
    // Where the output seeks, the film's own clock goes on from there.
    bool const drops = reading::last_time(command.written(), "-ss").has_value();
    ffmpeg::Entrance const entrance{.from_beginning = !drops && !command.times_pictures() &&
                                                      (may_stand || ffmpeg::may_begin_late(film)),
                                    .end = may_stand ? command.part : std::nullopt,
                                    .square = reckons_in_pixels(command)};
    auto const filters = ffmpeg::picture_filters(left, entrance);
    if (!filters.empty() && command.add_first(Kind::Picture, fmt::to_string(fmt::join(filters, ","))) &&
        may_stand)
        command.standing = command.standing.value_or(Duration());
}

void clean_sound(Command& command, Film const& film) {
    bool const counts = uses_any(command, {"loudnorm", "atempo", "adelay", "areverse", "asetpts", "amix",
                                           "amerge", "concat", "acrossfade"});
    bool const ends_by_filter = command.part && command.standing;
    if (film.audio_tracks.empty() || (!counts && !ends_by_filter)) return;
    auto const& track = film.audio_tracks.front();
    if (track.unbroken && track.delay.is_zero() && !command.standing) return;
    std::string filters(ffmpeg::filling_pauses);
    if (ends_by_filter) filters += fmt::format(",atrim=end={}", command.part->seconds());
    // Behind a filter it doesn't know the channels of what it gets.
    if (uses_any(command, {"amerge"})) filters += ",aformat=channel_layouts=stereo";
    command.add_first(Kind::Sound, filters);
}

} // namespace aiselkwin_core::jobs::fitting
