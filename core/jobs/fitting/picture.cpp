/*
 * Gets the film's picture ready for encoding: it mends what the film brings along, keeps the
 * output playable, and reads ahead of a cut where pictures stand still for long. The functions
 * look at command.written() and the filters named in it, and leave alone what the command already
 * sees to. begin_with_standing_picture changes where reading starts and balances that either with
 * an output "-ss" or with trims in front of the filters. Filters that mend go first, and the one
 * that evens out a changed speed goes last.
 */
#include "core/base/path_parts.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/clock.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;

// Also where nobody names an encoder.
bool makes_h264(Command const& command) {
    constexpr std::string_view made_by_default[] = {"mp4", "mov", "mkv"};
    auto const arguments = command.output_arguments();
    if (std::ranges::count(arguments, "-vn") > 0) return false;
    // A named encoder decides; without one the container does, as ffmpeg makes H.264 for these
    // three where it has libx264.
    if (auto const encoder = reading::video_encoder(arguments))
        return ffmpeg::allow::encoders::encoder_meant_by(*encoder) == "libx264";
    return std::ranges::count(made_by_default, path_parts::lower_extension(command.output)) > 0;
}

// By name, by a profile that has others, or by losing nothing.
bool chooses_pixels(gate::WrittenOption const& option) {
    auto const name = ffmpeg::allow::options::base_name(option.name);
    auto const value = option.value.value_or("");
    return name == "-pix_fmt" || (name == "-profile" && value.starts_with("high") && value != "high") ||
           ((name == "-qp" || name == "-crf") && value == "0");
}

bool chooses_subtitles(gate::WrittenOption const& option) {
    return option.name == "-map" || option.name == "-sn" || option.name.starts_with("-c:s") ||
           option.name == "-scodec";
}

bool times_pictures(gate::WrittenOption const& option) {
    return option.name == "-vsync" || option.name.starts_with("-fps_mode");
}

bool encodes_picture(std::span<gate::WrittenOption const> options) {
    return reading::taken_streams(options).video && !reading::copied_streams(options).video;
}

// Phones write at an uneven rate, too, but hardly leave out a picture.
bool has_standing_pictures(Film const& film) {
    // With an uneven_rate of 30 the bound is 28.5: an average of 25 counts as standing, 29
    // doesn't. A missing average counts as 0.
    return film.uneven_rate && film.frame_rate.value_or(0) < 0.95 * *film.uneven_rate;
}

// Whether all filters do the same at any time.
bool go_by_no_clock(std::span<gate::WrittenOption const> options) {
    constexpr std::string_view timeless[] = {"fps",   "yadif", "bwdif",     "crop", "scale", "format",
                                             "hflip", "vflip", "transpose", "eq",   "volume"};
    auto const compares_time = [](gate::WrittenOption const& option) {
        // Finds "lt(t,5)" or "between(t,2,4)", with which even eq or volume would depend on the
        // time.
        return reading::holds_graph(option) && option.value->contains("(t,");
    };
    return std::ranges::none_of(options, compares_time) &&
           std::ranges::all_of(names_of_filters(options),
                               [&](auto const& name) { return std::ranges::count(timeless, name) > 0; });
}

bool has_own_times(gate::WrittenOption const& option) {
    return times_pictures(option) || option.name == "-copyts" || option.name == "-to" ||
           reading::holds_complex_graph(option);
}

// So that they get the part as if nothing had been read before it.
void drop_before_filters(Command& command, Film const& film, Duration lead) {
    if (command.part) *command.part += lead;
    auto const rate =
        ffmpeg::picture_filters({.frame_rate = film.frame_rate, .uneven_rate = film.uneven_rate}).front();
    // The rate comes first, so that a standing picture is repeated up to the cut before trim drops
    // the rest: for 30 seconds "trim=start=30,setpts=PTS-30/TB". Taking off the lead, not
    // STARTPTS, keeps a gap before the first picture that is left.
    command.add_filters(Stream::Picture, Place::First,
                        fmt::format("{0},trim=start={1},setpts=PTS-{1}/TB", rate, lead.seconds()));
    // Sound gets the same cut, or it would start a lead earlier than the picture.
    if (command.makes_film() && reading::taken_streams(command.written()).audio && !film.audio_tracks.empty())
        command.add_filters(Stream::Sound, Place::First,
                            fmt::format("atrim=start={0},asetpts=PTS-{0}/TB", lead.seconds()));
}

// The film without what the command sees to itself, or can do with.
Film left_to_mend(Film film, Command const& command) {
    auto const options = command.written();
    auto const filters = names_of_filters(options);
    auto const uses = [&](std::string_view filter) { return std::ranges::count(filters, filter) > 0; };
    if (uses("yadif") || uses("bwdif")) film.interlaced = false;
    if (uses("fps") || std::ranges::any_of(options, times_pictures)) film.uneven_rate.reset();
    // Where each pixel keeps a colour of its own, a side may be odd.
    std::string const pixels(
        reading::last_value(options, "-pix_fmt").value_or(film.pixel_format.value_or("")));
    // Without a resolution picture_filters has no size to work with. A "format" filter may turn
    // 4:4:4 into something else, so the size stays then.
    if (!makes_h264(command) || (pixels.contains("444") && !uses("format"))) film.resolution.reset();
    return film;
}

} // namespace

// libx264 can take over the film's pixel format, and many players show no 10-bit or 4:2:2
// pictures. yuv420p is asked for unless the command chooses; a "format" filter counts as a choice.
void make_playable(Command& command, Film const& film) {
    if (!makes_h264(command)) return;
    auto const options = command.written();
    auto const filters = names_of_filters(options);
    auto const uses = [&](std::string_view filter) { return std::ranges::count(filters, filter) > 0; };
    constexpr std::string_view plain[] = {"yuv420p", "yuvj420p", "nv12"};
    bool const is_plain = !film.pixel_format || std::ranges::count(plain, *film.pixel_format) > 0;
    if ((is_plain && !uses("xfade") && !uses("tonemap")) || uses("format") ||
        std::ranges::any_of(options, chooses_pixels))
        return;
    command.options.push_back({"-pix_fmt", "yuv420p"});
}

void burn_in_once(Command& command, Film const& film) {
    auto const options = command.written();
    auto const filters = names_of_filters(options);
    bool const burns_in =
        std::ranges::count(filters, "subtitles") > 0 || std::ranges::count(filters, "ass") > 0;
    if (burns_in && !film.subtitle_tracks.empty() && std::ranges::none_of(options, chooses_subtitles))
        command.options.push_back({"-sn", std::nullopt});
}

void begin_with_standing_picture(Command& command, Film const& film) {
    constexpr auto longest = seconds(30);
    auto const options = command.written();
    if (command.start.is_zero() || !has_standing_pictures(film) || !command.inputs.empty() ||
        !encodes_picture(options) || std::ranges::any_of(options, has_own_times))
        return;
    // The picture that stands at the cut may have begun well before it. A start at 100 seconds
    // gives a lead of 30 and reads from 70, a start at 10 gives a lead of 10 and reads from 0.
    auto const lead = std::min(command.stretch().start, longest);
    // Filters that don't go by time may run over the lead as well, and the output's "-ss" then
    // drops it.
    if (go_by_no_clock(options) && !command.part) {
        command.seek_in_film();
        command.options.insert(command.options.begin(), {"-ss", media::timecode::format_hms_millis(lead)});
        command.start -= lead;
    } else if (!reading::last_time(options, "-ss") &&
               std::ranges::count(names_of_filters(options), "trim") == 0 &&
               !reading::copied_streams(options).audio && film.subtitle_tracks.empty()) {
        // Filters that go by time have to see the part from its own beginning, so the lead goes
        // before them. Copied sound can't be filtered and subtitles would not be moved along, so
        // neither may be there.
        drop_before_filters(command, film, lead);
        command.start -= lead;
    }
}

void mend_picture(Command& command, Film const& film) {
    auto const options = command.written();
    // A copied picture can't be filtered, and a complex graph takes its inputs itself.
    if (!encodes_picture(options) || std::ranges::any_of(options, reading::holds_complex_graph)) return;
    auto const filters = ffmpeg::picture_filters(left_to_mend(film, command));
    if (!filters.empty())
        command.add_filters(Stream::Picture, Place::First, fmt::to_string(fmt::join(filters, ",")));
}

void keep_beside_sound(Command& command, Film const& film) {
    auto const options = command.written();
    auto const changes_speed = [](gate::WrittenOption const& option) {
        return reading::holds_graph(option) &&
               std::ranges::any_of(ffmpeg::graph::parse_filtergraph(*option.value), [](auto const& filter) {
                   return filter.name == "setpts" && ffmpeg::clock::changes_speed(filter);
               });
    };
    auto const has_own_rate = [](gate::WrittenOption const& option) {
        return times_pictures(option) || ffmpeg::allow::options::base_name(option.name) == "-r" ||
               reading::holds_complex_graph(option);
    };
    if (!film.frame_rate || !command.makes_film() || !encodes_picture(options) ||
        std::ranges::none_of(options, changes_speed) || std::ranges::any_of(options, has_own_rate) ||
        std::ranges::count(names_of_filters(options), "fps") > 0)
        return;
    // At 30 pictures a second "setpts=PTS/2" crowds 60 into each second. "fps" has to stand behind
    // it to bring back the film's rate.
    command.add_filters(Stream::Picture, Place::Last, "fps=source_fps");
}

} // namespace aiselkwin_core::jobs::fitting
