/*
 * Follows streams through an ffmpeg filtergraph and works out where each comes from, how long it
 * lasts and what became of its rate and timing. For each filter, follow gathers its streams by
 * label, from the chain, or from the next free input, and passed_on derives what leaves it. An end
 * without a value means that it is not known, while `never` marks a stream that goes on for ever.
 * Labelled results outlast a single walk over the graph, so walking again settles labels that are
 * read before they are written. way_of later goes back through the recorded steps.
 */
#include "core/ffmpeg/flow.h"

#include "core/base/extensions.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/retiming.h"

#include <algorithm>
#include <map>
#include <ranges>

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
    // "0:v" gives "0", a number, and so an input. "bg" is no number and must be another filter's
    // label. Without a colon the whole label is tried.
    auto const first = label.substr(0, label.find(':'));
    return numbers::parse<std::uint32_t>(first) ? reading::read_map(label) : std::nullopt;
}

Stream trimmed(Stream stream, FilterNode const& trim) {
    auto const start = time_of(trim, "start", "starti", 0), end = time_of(trim, "end", "endi", 1);
    auto const length = time_of(trim, "duration", "durationi").value_or(0); // 0: as long as it is
    // Has to come before the end is worked out, since a duration counts from the new beginning.
    if (start) stream.begin = std::max(stream.begin, *start);
    // The earliest known limit wins, but never one before the beginning. A stream from 0 to 60
    // with start=10 and duration=5 becomes 10 to 15. One from 0 to 5 with start=10 becomes empty,
    // 10 to 10.
    for (auto const until : {stream.end, end, length > 0 ? Length(stream.begin + length) : std::nullopt})
        if (until) stream.end = std::max(std::min(stream.end.value_or(*until), *until), stream.begin);
    if (start || end || length > 0) return stream;
    bool const has_end =
        std::ranges::any_of(std::initializer_list<std::string_view>{"end_pts", "end_frame", "end_sample"},
                            [&](auto name) { return !value_of(trim, name).empty(); });
    // A limit in frames, samples or timestamps makes the end unknown, even for an endless stream.
    // Without such a limit an endless stream stays endless.
    if (has_end || !stream.goes_on()) stream.end.reset(); // it counts something else than seconds
    return stream;
}

Stream retimed(Stream stream, std::optional<Retiming> const& retiming) {
    if (!retiming || retiming->factor != 1) stream.keeps_rate = false;
    // A retiming that can't be worked out leaves the end unknown, and the rate no longer counts as
    // kept.
    if (!retiming) {
        stream.end.reset();
        return stream;
    }
    stream.slowed *= retiming->factor;
    // Counting anew subtracts the beginning. With factor 2 and no shift, a stream from 10 to 15
    // then runs from 0 to (15 - 10) * 2 = 10.
    double const start = retiming->counts_anew ? stream.begin : 0;
    auto const moved = [&](double time) { return (time - start) * retiming->factor + retiming->shift; };
    // Keeps the way back to the earlier time: old = new + start - shift. For a stream that began
    // at 10 and now counts from 0, 10 is added. This sum holds only while the speed is unchanged.
    if (retiming->factor == 1) stream.origin += start - retiming->shift;
    if (stream.end) stream.end = moved(*stream.end);
    stream.begin = moved(stream.begin);
    return stream;
}

// What is the same in all of them.
std::string common(Streams const& streams, std::string Stream::*part) {
    // Streams from "0" and "1" give an empty text, meaning no single answer. The list must not be
    // empty, because its first entry is read.
    bool const differ = std::ranges::any_of(
        streams, [&](auto const& stream) { return stream.*part != streams.front().*part; });
    return differ ? "" : streams.front().*part;
}

constexpr std::size_t most = 100; // of anything that a filter counts

// A missing or unreadable count becomes the usual one. The cap keeps follow from inventing
// thousands of streams for "amix=inputs=5000".
std::size_t count_of(FilterNode const& filter, std::string_view name, std::size_t place, std::size_t usual) {
    return std::min(numbers::parse<std::size_t>(value_of(filter, name, {}, place)).value_or(usual), most);
}

// "concat=n=3:v=1:a=1" takes 3 * (1 + 1) = 6. The lower bound of one matters too: passed_on and
// way_of read the first stream without asking.
std::size_t count_of_inputs(FilterNode const& filter) {
    std::size_t count = is_one_of(filter.name, {"overlay", "xfade", "acrossfade", "paletteuse"}) ? 2 : 1;
    if (filter.name == "amix" || filter.name == "amerge") count = count_of(filter, "inputs", 0, 2);
    if (filter.name == "concat")
        count = count_of(filter, "n", 0, 2) * (count_of(filter, "v", 1, 1) + count_of(filter, "a", 2, 0));
    return std::clamp<std::size_t>(count, 1, most);
}

// Of the stream that it takes there: "concat=a=1" a picture, its sound, and the same once more.
Kind kind_taken(FilterNode const& filter, std::size_t at) {
    auto const pictures = count_of(filter, "v", 1, 1), each = pictures + count_of(filter, "a", 2, 0);
    // The test for zero also guards the remainder below, as "concat=v=0:a=0" would otherwise
    // divide by zero.
    if (filter.name != "concat" || each == 0) return kind_of(filter);
    return at % each < pictures ? Kind::Picture : Kind::Sound;
}

Streams joined(Streams const& streams, FilterNode const& concat) {
    auto const pictures = count_of(concat, "v", 1, 1), sounds = count_of(concat, "a", 2, 0);
    auto const each = pictures + sounds;
    Streams of_pictures, made;
    Length whole = 0;
    for (std::size_t at = 0; at < streams.size(); ++at) {
        if (streams[at].kind == Kind::Picture) of_pictures.push_back(streams[at]);
        // Only the first stream of each part goes on to measure that part; the pictures were
        // collected before this, from all of them.
        if (each == 0 || at % each != 0) continue;
        Length longest = 0; // a part lasts as long as the longest of its streams
        // Parts of 10 and 12 seconds, then 5 and 4, last 12 + 5 = 17. One unknown length makes the
        // whole unknown. The last part may be cut short, so the span stops at the end of the list.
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
    // An empty text passes as digits, so an option that isn't set is not endless; the minus sign
    // of "-1" is what makes a count endless.
    return !std::ranges::all_of(text, text::is_ascii_digit);
}

// Most filters go on for as long as anything that they get.
bool goes_on(Streams const& streams, FilterNode const& filter) {
    auto const is_set = [&](std::string_view name, std::string_view value) {
        return value_of(filter, name) == value;
    };
    if (repeats_for_ever(filter)) return true;
    // After the transition only the second stream is left, so it alone decides.
    if (filter.name == "xfade") return streams.back().goes_on();
    bool const is_mix = filter.name == "amix", is_overlay = filter.name == "overlay";
    if ((is_mix && is_set("duration", "first")) ||
        (is_overlay && (is_set("eof_action", "pass") || is_set("repeatlast", "0"))))
        return streams.front().goes_on();
    bool const ends_with_any = filter.name == "amerge" || (is_mix && is_set("duration", "shortest")) ||
                               (is_overlay && (is_set("shortest", "1") || is_set("eof_action", "endall")));
    // A filter that stops with its first ending input goes on for ever only if all its inputs do;
    // for the others one endless input is enough.
    return ends_with_any ? std::ranges::all_of(streams, &Stream::goes_on)
                         : std::ranges::any_of(streams, &Stream::goes_on);
}

// What lies on a picture doesn't make it longer, unless it goes on for ever.
Streams passed_on(Streams streams, FilterNode const& filter) {
    auto const& name = filter.name;
    // The first stream is the pattern for the result; the branches below change only what the
    // filter alters.
    auto stream = streams.front();
    stream.kind = kind_of(filter);
    if (name == "trim" || name == "atrim") return {trimmed(std::move(stream), filter)};
    // Asked before concat replaces the list, because the answer depends on what went in.
    bool const has_no_end = goes_on(streams, filter);
    if (name == "concat") {
        streams = joined(streams, filter);
    } else {
        if (name == "xfade" && streams.size() == 2) {
            // The second stream starts at the offset: offset 8 and a second stream of 5 seconds
            // end at 13. Either one unknown leaves the end unknown.
            auto const offset = time_of(filter, "offset", {}, 2), second = streams[1].length();
            stream.end = offset && second ? Length(*offset + *second) : std::nullopt;
            stream.from = common(streams, &Stream::from);
        } else if (name == "amix" || name == "amerge") {
            // A mix is described by the sound of input 0 if that is among its streams, else by its
            // first stream.
            auto const own = std::ranges::find(streams, "0", &Stream::from);
            if (own != streams.end()) stream = *own;
            auto const lasts = value_of(filter, "duration"); // else as long as the longest
            if (name == "amix" && lasts != "first" && lasts != "shortest") stream.end.reset();
        } else if (name == "fps" || name == "minterpolate") {
            // The new rate replaces the source's: a bare "fps" gives "fps=25", a bare
            // "minterpolate" "fps=60". "source_fps" leaves the rate text as it was.
            std::string const chosen(value_of(filter, "fps", {}, 0)), usual(name == "fps" ? "25" : "60");
            if (chosen != "source_fps") stream.rate = "fps=" + (chosen.empty() ? usual : chosen);
            stream.keeps_rate = true;
            stream.slowed = 1;
        } else if (name == "apad") {
            auto const whole = time_of(filter, "whole_dur"), more = time_of(filter, "pad_dur");
            if (!whole && !more) stream.end.reset();
            // Ten seconds with pad_dur=3 end at 13; with whole_dur=20 as well, the larger, 20,
            // counts.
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
        // "split" and "asplit" hand out equal copies, two unless told otherwise; other filters
        // give one stream.
        streams.assign(name.ends_with("split") ? count_of(filter, "outputs", 0, 2) : 1, stream);
    }
    // goes_on has the last word. A stream still marked endless although the filter stops gets an
    // unknown end instead, as with an endless picture under "overlay=shortest=1".
    for (auto& made : streams)
        if (has_no_end)
            made.end = never;
        else if (made.goes_on())
            made.end.reset();
    return streams;
}

} // namespace

Kind kind_of(FilterNode const& filter) {
    // "ass" draws subtitles, so it is a picture filter in spite of its first letter. The listed
    // names are sound filters that don't begin with "a". What matches nothing here counts as a
    // picture.
    bool const is_sound = (filter.name.starts_with('a') && filter.name != "ass") ||
                          is_one_of(filter.name, {"bass", "dynaudnorm", "equalizer", "highpass", "loudnorm",
                                                  "lowpass", "pan", "silenceremove", "treble", "volume"}) ||
                          (filter.name == "concat" && value_of(filter, "v", {}, 1) == "0");
    return is_sound ? Kind::Sound : Kind::Picture;
}

bool repeats_for_ever(FilterNode const& filter) {
    constexpr std::string_view lengths[] = {"pad_dur", "whole_dur", "pad_len", "whole_len"};
    // Without a length above zero apad adds silence for ever, so "pad_dur=0" is as endless as no
    // option at all.
    if (filter.name == "apad")
        return std::ranges::none_of(lengths,
                                    [&](auto name) { return time_of(filter, name).value_or(0) > 0; });
    if (filter.name == "tpad") return is_endless_count(value_of(filter, "stop"));
    return filter.name == "loop" && is_endless_count(value_of(filter, "loop", {}, 0));
}

// Goes from the stream back towards its source, so the last filter comes first. Where a filter
// takes several streams, only the first is followed.
std::vector<std::size_t> way_of(Stream const& stream, std::span<Step const> steps) {
    std::vector<std::size_t> way;
    for (auto const* at = &stream; at->made_in && way.size() < steps.size();) { // labels may lead in a circle
        way.push_back(*at->made_in);
        at = &steps[way.back()].gets.front();
    }
    return way;
}

std::set<Kind> kinds_in(std::string_view source) {
    using enum media::MediaKind;
    auto const file = media::extensions::kind_of_extension(source);
    // A source without a known media extension is read as a filtergraph, and its first filter
    // tells the kind.
    if (!file) return {kind_of(graph::parse_filtergraph(source).front())};
    std::set<Kind> kinds;
    if (file == Video || file == Image) kinds.insert(Kind::Picture);
    if (file == Video || file == Audio) kinds.insert(Kind::Sound);
    return kinds;
}

Flow follow(std::string_view text, std::span<Input const> inputs) {
    auto const graph = graph::parse_filtergraph(text);
    // Tells a label that links two filters from one that leaves the graph, which becomes an
    // outlet.
    std::set<std::string, std::less<>> read;
    for (auto const& filter : graph)
        read.insert(filter.input_labels.begin(), filter.input_labels.end());

    Flow flow;
    // Kept from walk to walk, unlike the flow itself: this is how a later walk knows a label that
    // is written further on.
    std::map<std::string, Stream, std::less<>> made; // by their labels
    std::size_t too_early = 0;                       // labels that are read before they are written
    auto const stream_from = [&](std::size_t input, Kind kind) {
        auto const number = std::to_string(input);
        return Stream{.kind = kind,
                      .from = number,
                      .end = input < inputs.size() ? inputs[input].length : std::nullopt,
                      .rate = number};
    };
    auto const stream_of = [&](std::string const& label, Kind kind) {
        // What a filter wrote comes before an input of the same name.
        if (auto const known = made.find(label); known != made.end()) return known->second;
        auto const input = input_of(label);
        if (!input) {
            ++too_early;
            return Stream{.kind = kind, .from = "", .rate = ""};
        }
        // A plain "[0]" has no type and keeps the kind that the filter asks for at this place.
        if (!input->type.empty()) kind = input->type == "a" ? Kind::Sound : Kind::Picture;
        auto stream = stream_from(input->input, kind);
        if (input->type == "s")
            stream.end.reset(); // the last may stand for long
        else
            flow.taken.emplace(input->input, kind);
        return stream;
    };
    // Takes the first input that has this kind and isn't used yet. With sound in inputs 0 and 1, a
    // third request gets number 2, which is past the list and has an unknown length. The search
    // ends there, as no input past the list is skipped for its kinds.
    auto const next_stream = [&](Kind kind) {
        std::size_t input = 0;
        while ((input < inputs.size() && !inputs[input].kinds.contains(kind)) ||
               flow.taken.contains({input, kind}))
            ++input;
        flow.taken.emplace(input, kind);
        return stream_from(input, kind);
    };
    auto const walk = [&] {
        // Starts afresh, or steps, outlets and taken inputs of the previous walk would be there
        // twice.
        flow = {};
        Streams carried; // by the chain
        for (auto const& filter : graph) {
            Streams gets;
            // The order sets each stream's place: labels first, then what the chain carries, then
            // free inputs for what is still lacking.
            for (auto const& label : filter.input_labels)
                gets.push_back(stream_of(label, kind_taken(filter, gets.size())));
            std::ranges::move(carried, std::back_inserter(gets));
            while (gets.size() < count_of_inputs(filter))
                gets.push_back(next_stream(kind_taken(filter, gets.size())));
            flow.steps.push_back({filter, gets});
            auto gives = passed_on(std::move(gets), filter);
            if (gives.empty()) gives.push_back({.from = "", .rate = ""}); // "concat=v=0:a=0"
            for (auto& stream : gives)
                stream.made_in = flow.steps.size() - 1;
            auto const& labels = filter.output_labels;
            // Inside a chain only labelled streams leave: "split[a]" followed by a comma sends one
            // copy to "a" and carries the other to the next filter. At the end of a chain all of
            // them leave.
            auto const leaving = filter.ends_chain ? std::max(gives.size(), labels.size()) : labels.size();
            for (std::size_t at = 0; at < leaving; ++at) {
                // With more labels than streams, the surplus labels get the last stream again.
                auto const& stream = gives[std::min(at, gives.size() - 1)];
                auto const label = at < labels.size() ? labels[at] : std::string();
                if (read.contains(label))
                    made.insert_or_assign(label, stream);
                else
                    flow.outlets.push_back({stream, label == "out" ? "" : label});
            }
            auto const rest = gives | std::views::drop(leaving);
            // Also clears what was moved out above. At the end of a chain nothing is left over, so
            // the next chain starts empty.
            carried.assign(rest.begin(), rest.end());
        }
    };
    constexpr std::size_t deepest = 20;
    walk();
    // The number of further walks is fixed after the first one: a label that depends on another
    // unsettled label needs one more walk each time. Labels that lead in a circle never settle,
    // and the limit of 20 ends those walks.
    for (auto left = std::min(too_early, deepest); left > 0; --left)
        walk();
    return flow;
}

} // namespace aiselkwin_core::ffmpeg::flow
