/*
 * Fits the options that decide when the output ends, how many pictures a second it has and how its
 * sound is mixed and sampled. The end is settled from the streams that the graphs make: endings
 * that an overlay would force are taken out of the graph text first, and one "-t" then stands for
 * them. Rates and mixes are put right by rewriting graph text in place.
 */
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/assemble/text.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/ffmpeg/rewiring.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <fmt/format.h>
#include <ranges>

namespace aiselkwin_core::jobs::fitting {

namespace reading = ffmpeg::reading;

namespace {

using ffmpeg::flow::Input;
using ffmpeg::flow::Kind;
using ffmpeg::flow::Length;
using ffmpeg::flow::Step;

// ffmpeg goes on with the last picture until all that lies on it has ended.
bool outlasts_film(Step const& step) {
    // gets[0] is the picture below, gets[1] the one laid on it. A logo without an end counts as
    // longer; over a film that ends at 10, one that ends at 12 does so too, and one that ends at
    // 10 does not.
    auto const& [filter, gets] = step;
    return filter.name == "overlay" && gets.size() == 2 && gets[0].from == "0" &&
           (!gets[1].end || gets[1].end > gets[0].end);
}
bool goes_on_behind_film(Command const& command, std::span<Input const> inputs) {
    return std::ranges::any_of(command.options, [&](auto const& option) {
        return reading::holds_graph(option) &&
               std::ranges::any_of(ffmpeg::flow::follow(*option.value, inputs).steps, outlasts_film);
    });
}

// "overlay=9:9:shortest=1" ends a film with what lies on it: under a logo that doesn't loop one picture would be left.
// Only that is certain where nothing else ends the film there.
std::string without_ends(std::string text, std::span<Input const> inputs, bool film_has_end) {
    auto const steps = ffmpeg::flow::follow(text, inputs).steps;
    for (auto const& [filter, gets] : steps | std::views::reverse) { // so that the places before stay right
        bool const has_still = std::ranges::count(gets, Length(0), &ffmpeg::flow::Stream::end) > 0;
        bool const has_film = std::ranges::any_of(gets, &ffmpeg::flow::Stream::holds_film);
        if (filter.name != "overlay" || !(has_still || (film_has_end && has_film))) continue;
        // Overwriting keeps the colons around a parameter: "9:9:eof_action=endall" becomes
        // "9:9:shortest=0". Where "shortest=0" stands already the text stays equal, so the caller
        // sees no cut.
        for (auto const& [value, key, start, end] : filter.params | std::views::reverse)
            if (key == "shortest" || (key == "eof_action" && value == "endall"))
                text.replace(start, end - start, "shortest=0");
    }
    return text;
}

} // namespace

void end_as_asked(Command& command, Film const& film) {
    auto const inputs = command.known_inputs(film);
    auto const streams = reading::made_streams(command.options, inputs);
    // A "-t" beside a part that is joined with something, or that stands or repeats, is the part's own.
    bool const is_joined = command.uses({"concat", "xfade"});
    bool const has_own_end = !streams.empty() && streams.front().from == "0" && !streams.front().end;
    // A part of 5 seconds joined to a title of 3 lasts 8, so a "-t 5" left in the output would cut
    // the result.
    if (command.read.length && (is_joined || has_own_end)) return command.remove({"-t", "-to"});

    auto const own = std::ranges::find(streams, "0", &ffmpeg::flow::Stream::from);
    // A song may get a picture, which stands for as long as it sounds.
    bool const is_seen = own == streams.begin() && film.video_codec;
    // The search may find nothing, so that is asked before own is read. The film's end counts if
    // it is known and nothing makes the film go on, and if no added video could be what is seen
    // instead.
    bool const ends_with_film = own != streams.end() && own->end && !own->goes_on() &&
                                (is_seen || !command.adds_any({media::MediaKind::Video})) &&
                                (command.read.length || streams.front().kind == Kind::Picture);
    bool is_cut_off =
        std::ranges::count(command.options, "-shortest", &ffmpeg::gate::WrittenOption::name) > 0;
    for (auto& option : command.options) {
        if (!reading::holds_graph(option)) continue;
        auto text = without_ends(*option.value, inputs, ends_with_film && !is_joined);
        // A graph whose text has changed had an ending taken out, which the "-t" below has to make
        // good.
        is_cut_off |= text != option.value;
        option.value = std::move(text);
    }
    if (!ends_with_film || !(command.read.length || is_cut_off || goes_on_behind_film(command, inputs)))
        return;

    auto length = Duration::of_seconds(*own->end).value_or(Duration::longest());
    // Else the output's "-t" is the part's own.
    if (!command.read.length) length = reading::stretch(command.options).within(length);
    auto const asked = reading::last_time(command.options, "-t");
    // Taken out before the comparison returns, so that it goes even where the written "-t" already
    // fits and stays as it is.
    command.remove({"-shortest"});
    if (asked && asked->size.milliseconds() == length.milliseconds()) return;
    command.remove({"-t", "-to"});
    command.options.push_back({"-t", media::timecode::format_hms_millis(length)});
}

// With an input that may repeat for ever, "-shortest" needs a stream that ends. An optional "1:a?"
// that finds no sound would leave none, so it becomes "1:a" and ffmpeg fails at once instead of
// writing on without end.
void end_for_certain(Command& command, Film const&) {
    auto const repeats =
        std::ranges::count(command.inputs, "-loop") + std::ranges::count(command.inputs, "-stream_loop");
    if (repeats == 0 ||
        std::ranges::count(command.options, "-shortest", &ffmpeg::gate::WrittenOption::name) == 0)
        return;
    for (auto& [name, value] : command.options) {
        auto const map = name == "-map" && value ? reading::read_map(*value) : std::nullopt;
        if (map && map->optional && map->type == "a") value->pop_back();
    }
}

void keep_rate(Command& command, Film const& film) {
    auto const usual = ffmpeg::joining_rate(film);
    // In a filter a colon parts the parameters, so "30000:1001" has to become "30000/1001".
    auto const chosen = text::replace_all(reading::last_value(command.options, "-r").value_or(""), ":", "/");
    if ((!usual && chosen.empty()) || !command.makes_film() || command.times_pictures() ||
        command.video_encoder() == "copy")
        return;
    bool has_own = false;
    auto const rate = ffmpeg::assemble::fps_text(usual);
    auto const inputs = command.known_inputs(film);
    for (auto& option : command.options) {
        bool const is_own = reading::holds_filters_of(Kind::Picture, option);
        if (!is_own && !reading::holds_complex_graph(option)) continue;
        auto text = ffmpeg::rewiring::with_fades_ready(*option.value, rate, inputs);
        if (command.uses({"concat", "xfade"}))
            text = ffmpeg::rewiring::with_passages_ended(std::move(text), inputs);
        option.value = ffmpeg::rewiring::with_rate(std::move(text), rate, chosen);
        has_own |= is_own;
    }
    // Where no filters of the picture's own carried the rate, it gets a filter for itself; "-r"
    // can then go.
    if (!chosen.empty() && !has_own) command.add_own_filters(Kind::Picture, "fps=" + chosen);
    command.remove({"-r"});
}

// loudnorm may put out sound at 192 kHz, so 48 kHz is set right behind it: "loudnorm,volume=2"
// becomes "loudnorm,aformat=sample_rates=48000,volume=2". Text that already goes on like this is
// left, so a second call adds nothing.
void lower_rate_of_sound(Command& command, Film const&) {
    constexpr std::string_view usual = ",aformat=sample_rates=48000";
    for (auto& option : command.options) {
        if (!reading::holds_graph(option)) continue;
        auto const filters = ffmpeg::graph::parse_filtergraph(*option.value);
        for (auto const& filter : filters | std::views::reverse) // so that the places before stay right
            if (filter.name == "loudnorm" &&
                !std::string_view(*option.value).substr(filter.end).starts_with(usual))
                option.value->insert(filter.end, usual);
    }
}

void mix_to_the_end(Command& command, Film const& film) {
    auto const inputs = command.known_inputs(film);
    for (auto& option : command.options)
        if (reading::holds_complex_graph(option))
            option.value = ffmpeg::rewiring::with_mixes_whole(*option.value, inputs);
}

} // namespace aiselkwin_core::jobs::fitting
