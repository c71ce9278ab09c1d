#include "core/ffmpeg/flow.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/retiming.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

namespace aiselkwin_core::ffmpeg::flow {

namespace {

using graph::FilterGraph;
using graph::FilterNode;
using graph::value_of;

using Streams = std::vector<Stream>;

bool is_one_of(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::ranges::count(names, name) > 0;
}

Length time_of(FilterNode const& filter, std::string_view name, std::string_view short_name = {},
               std::optional<std::size_t> place = {}) {
    auto const time = reading::read_time(value_of(filter, name, short_name, place));
    return time ? Length(time->size.seconds()) : std::nullopt;
}

// "[0:v]", "[0]", or the "[in]" of a "-vf". None for what another filter made.
std::optional<reading::Map> input_of(std::string_view label) {
    if (label == "in") return reading::Map{};
    auto const first = label.substr(0, label.find(':'));
    return numbers::parse<std::uint32_t>(first) ? reading::read_map(label) : std::nullopt;
}

Kind kind_of_input(reading::Map const& input, FilterNode const& reader) {
    if (input.type.empty()) return kind_of(reader);
    return input.type == "a" ? Kind::Sound : Kind::Picture;
}

Stream trimmed(Stream stream, FilterNode const& trim) {
    auto const start = time_of(trim, "start", "starti"), end = time_of(trim, "end", "endi");
    auto const length = time_of(trim, "duration", "durationi").value_or(0); // 0: as long as it is
    if (start) stream.begin = std::max(stream.begin, *start);
    for (auto const until : {end, length > 0 ? Length(stream.begin + length) : std::nullopt})
        if (until) stream.end = std::max(std::min(stream.end.value_or(*until), *until), stream.begin);
    if (start || end || length > 0) return stream;
    bool const has_end =
        std::ranges::any_of(std::initializer_list<std::string_view>{"end_pts", "end_frame", "end_sample"},
                            [&](auto name) { return !value_of(trim, name).empty(); });
    if (has_end || !stream.goes_on()) stream.end.reset(); // it counts something else than seconds
    return stream;
}

Stream retimed(Stream stream, std::optional<Retiming> const& retiming) {
    if (!retiming || retiming->factor != 1) stream.keeps_rate = false;
    if (!retiming) {
        stream.end.reset();
        return stream;
    }
    stream.slowed *= retiming->factor;
    double const start = retiming->counts_anew ? stream.begin : 0;
    auto const moved = [&](double time) { return (time - start) * retiming->factor + retiming->shift; };
    if (retiming->factor == 1) stream.origin += start - retiming->shift;
    if (stream.end) stream.end = moved(*stream.end);
    stream.begin = moved(stream.begin);
    return stream;
}

// What is the same in all of them.
std::string common(Streams const& streams, std::string Stream::*part) {
    bool const differ = std::ranges::any_of(
        streams, [&](auto const& stream) { return stream.*part != streams.front().*part; });
    return differ ? "" : streams.front().*part;
}

std::size_t count_of(FilterNode const& filter, std::string_view name, std::size_t place, std::size_t usual) {
    return numbers::parse<std::size_t>(value_of(filter, name, {}, place)).value_or(usual);
}

// How many streams it takes; nobody names more than this.
std::size_t count_of_inputs(FilterNode const& filter) {
    constexpr std::size_t most = 100;
    std::size_t count = is_one_of(filter.name, {"overlay", "xfade", "acrossfade", "paletteuse"}) ? 2 : 1;
    if (filter.name == "amix" || filter.name == "amerge") count = count_of(filter, "inputs", 0, 2);
    if (filter.name == "concat") count = count_of(filter, "n", 0, 2);
    return std::clamp<std::size_t>(count, 1, most);
}

Streams joined(Streams const& streams, FilterNode const& concat) {
    auto const pictures = count_of(concat, "v", 1, 1), sounds = count_of(concat, "a", 2, 0);
    auto const each = pictures + sounds;
    Streams of_pictures, made;
    Length whole = 0;
    for (std::size_t at = 0; at < streams.size(); ++at) {
        if (streams[at].kind == Kind::Picture) of_pictures.push_back(streams[at]);
        if (each == 0 || at % each != 0) continue;
        Length longest = 0; // a part lasts as long as the longest of its streams
        for (auto const& stream : std::span(streams).subspan(at, std::min(each, streams.size() - at)))
            longest =
                longest && stream.length() ? Length(std::max(*longest, *stream.length())) : std::nullopt;
        whole = whole && longest ? Length(*whole + *longest) : std::nullopt;
    }
    if (pictures > 0 && !of_pictures.empty())
        made.push_back({.from = common(of_pictures, &Stream::from),
                        .end = whole,
                        .rate = common(of_pictures, &Stream::rate),
                        .keeps_rate = std::ranges::all_of(of_pictures, &Stream::keeps_rate)});
    if (sounds > 0)
        made.push_back({.kind = Kind::Sound, .from = common(streams, &Stream::from), .end = whole});
    return made;
}

// A count is without end when it is negative, which ffmpeg would also make of "0-1".
bool is_endless_count(std::string_view text) {
    return !std::ranges::all_of(text, text::is_ascii_digit);
}

// Most filters go on for as long as anything that they get.
bool goes_on(Streams const& streams, FilterNode const& filter) {
    auto const is_set = [&](std::string_view name, std::string_view value) {
        return value_of(filter, name) == value;
    };
    if (repeats_for_ever(filter)) return true;
    if (filter.name == "xfade") return streams.back().goes_on();
    bool const is_mix = filter.name == "amix", is_overlay = filter.name == "overlay";
    if ((is_mix && is_set("duration", "first")) ||
        (is_overlay && (is_set("eof_action", "pass") || is_set("repeatlast", "0"))))
        return streams.front().goes_on();
    bool const ends_with_any = filter.name == "amerge" || (is_mix && is_set("duration", "shortest")) ||
                               (is_overlay && (is_set("shortest", "1") || is_set("eof_action", "endall")));
    return ends_with_any ? std::ranges::all_of(streams, &Stream::goes_on)
                         : std::ranges::any_of(streams, &Stream::goes_on);
}

// What lies on a picture doesn't make it longer, unless it goes on for ever.
Streams passed_on(Streams streams, FilterNode const& filter) {
    auto const& name = filter.name;
    auto stream = streams.front();
    stream.kind = kind_of(filter);
    if (name == "trim" || name == "atrim") return {trimmed(std::move(stream), filter)};
    bool const has_no_end = goes_on(streams, filter);
    if (name == "concat") {
        streams = joined(streams, filter);
    } else {
        if (name == "xfade" && streams.size() == 2) {
            auto const offset = time_of(filter, "offset", {}, 2), second = streams[1].length();
            stream.end = offset && second ? Length(*offset + *second) : std::nullopt;
            stream.from = common(streams, &Stream::from);
        } else if (name == "amix" || name == "amerge") {
            auto const own = std::ranges::find(streams, "0", &Stream::from);
            if (own != streams.end()) stream = *own;
            auto const lasts = value_of(filter, "duration"); // else as long as the longest
            if (name == "amix" && lasts != "first" && lasts != "shortest") stream.end.reset();
        } else if (name == "fps" || name == "minterpolate") {
            std::string const chosen(value_of(filter, "fps", {}, 0)), usual(name == "fps" ? "25" : "60");
            if (chosen != "source_fps") stream.rate = "fps=" + (chosen.empty() ? usual : chosen);
            stream.keeps_rate = true;
            stream.slowed = 1;
        } else if (name == "apad") {
            auto const whole = time_of(filter, "whole_dur"), more = time_of(filter, "pad_dur");
            if (!whole && !more) stream.end.reset();
            if (stream.end) stream.end = std::max(*stream.end + more.value_or(0), whole.value_or(0));
        } else if (memory_of(filter) == Memory::Before || is_one_of(name, {"adelay", "thumbnail", "tile"})) {
            stream.end.reset();
        } else {
            stream = retimed(std::move(stream), retiming_of(filter));
        }
        // A still picture stands for as long as something lies on it.
        auto const lasting = std::ranges::find_if(streams, [](Stream const& each) { return each.end != 0; });
        if (name == "overlay" && lasting != streams.end()) {
            stream.from = lasting->from;
            stream.end = lasting->end;
        }
        streams = {stream};
    }
    for (auto& made : streams)
        if (has_no_end)
            made.end = never;
        else if (made.goes_on())
            made.end.reset();
    return streams;
}

} // namespace

Kind kind_of(FilterNode const& filter) {
    bool const is_sound = (filter.name.starts_with('a') && filter.name != "ass") ||
                          is_one_of(filter.name, {"bass", "dynaudnorm", "equalizer", "highpass", "loudnorm",
                                                  "lowpass", "pan", "silenceremove", "treble", "volume"}) ||
                          (filter.name == "concat" && value_of(filter, "v", {}, 1) == "0");
    return is_sound ? Kind::Sound : Kind::Picture;
}

bool repeats_for_ever(FilterNode const& filter) {
    constexpr std::string_view lengths[] = {"pad_dur", "whole_dur", "pad_len", "whole_len"};
    if (filter.name == "apad")
        return std::ranges::none_of(lengths,
                                    [&](auto name) { return time_of(filter, name).value_or(0) > 0; });
    if (filter.name == "tpad") return is_endless_count(value_of(filter, "stop"));
    return filter.name == "loop" && is_endless_count(value_of(filter, "loop", {}, 0));
}

std::vector<std::size_t> way_of(Stream const& stream, std::span<Step const> steps) {
    std::vector<std::size_t> way;
    for (auto const* at = &stream; at->made_in && way.size() < steps.size();) { // labels may lead in a circle
        way.push_back(*at->made_in);
        at = &steps[way.back()].gets.front();
    }
    return way;
}

Flow follow(std::string_view text, std::span<Length const> inputs) {
    auto const graph = graph::parse_filtergraph(text);
    std::set<std::string, std::less<>> read;
    for (auto const& filter : graph)
        read.insert(filter.input_labels.begin(), filter.input_labels.end());
    auto const length_of = [&](std::uint32_t input) {
        return input < inputs.size() ? inputs[input] : std::nullopt;
    };

    std::map<std::string, Stream, std::less<>> made; // by their labels
    std::size_t too_early = 0;                       // labels that are read before they are written
    auto const stream_of = [&](std::string const& label, FilterNode const& reader) {
        if (auto const known = made.find(label); known != made.end()) return known->second;
        auto const input = input_of(label);
        if (!input) {
            ++too_early;
            return Stream{.kind = kind_of(reader), .from = "", .rate = ""};
        }
        auto const number = std::to_string(input->input);
        return Stream{.kind = kind_of_input(*input, reader),
                      .from = number,
                      .end = input->type == "s" ? std::nullopt
                                                : length_of(input->input), // the last may stand for long
                      .rate = number};
    };
    auto const walk = [&] {
        Flow flow;
        Streams streams;
        for (auto const& filter : graph) {
            if (filter.begins_chain) {
                streams.clear();
                for (auto const& label : filter.input_labels)
                    streams.push_back(stream_of(label, filter));
                // Without labels it takes one input after the other.
                for (std::uint32_t input = 0; filter.input_labels.empty() && input < count_of_inputs(filter);
                     ++input)
                    streams.push_back({.kind = kind_of(filter),
                                       .from = std::to_string(input),
                                       .end = length_of(input),
                                       .rate = std::to_string(input)});
            }
            flow.steps.push_back({filter, streams});
            streams = passed_on(std::move(streams), filter);
            if (streams.empty()) streams.push_back({.from = "", .rate = ""}); // "concat=v=0:a=0"
            for (auto& stream : streams)
                stream.made_in = flow.steps.size() - 1;
            if (!filter.ends_chain) continue;
            for (std::size_t at = 0; at < std::max(streams.size(), filter.output_labels.size()); ++at) {
                auto const& stream =
                    streams[std::min(at, streams.size() - 1)]; // "split" gives the same to all
                auto const label =
                    at < filter.output_labels.size() ? filter.output_labels[at] : std::string();
                if (read.contains(label))
                    made.insert_or_assign(label, stream);
                else
                    flow.outlets.push_back({stream, label == "out" ? "" : label});
            }
        }
        return flow;
    };
    constexpr std::size_t deepest = 20;
    auto flow = walk();
    for (auto left = std::min(too_early, deepest); left > 0; --left)
        flow = walk();
    return flow;
}

} // namespace aiselkwin_core::ffmpeg::flow
