#include "core/ffmpeg/flow.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/retiming.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <ranges>
#include <set>

namespace aiselkwin_core::ffmpeg::flow {

namespace {

using graph::FilterGraph;
using graph::FilterNode;
using graph::value_of;

using Streams = std::vector<Stream>;
using Length = std::optional<double>;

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
    auto const start = time_of(trim, "start"), end = time_of(trim, "end"), length = time_of(trim, "duration");
    if (start) stream.begin = std::max(stream.begin, *start);
    for (auto const until : {end, length ? Length(stream.begin + *length) : std::nullopt})
        if (until) stream.end = std::max(std::min(stream.end.value_or(*until), *until), stream.begin);
    if (!start && !end && !length) stream.end.reset(); // it counts something else than seconds
    return stream;
}

Stream retimed(Stream stream, std::optional<Retiming> const& retiming) {
    if (!retiming || retiming->factor != 1) stream.rate.clear();
    if (!retiming) {
        stream.end.reset();
        return stream;
    }
    stream.slowed *= retiming->factor;
    auto const moved = [&, start = retiming->counts_anew ? stream.begin : 0](double time) {
        return (time - start) * retiming->factor + retiming->shift;
    };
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

Streams joined(Streams const& streams, FilterNode const& concat) {
    auto const count = [&](std::string_view name, std::size_t place, std::size_t usual) {
        return numbers::parse<std::size_t>(value_of(concat, name, {}, place)).value_or(usual);
    };
    auto const pictures = count("v", 1, 1), sounds = count("a", 2, 0), each = pictures + sounds;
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
                        .rate = common(of_pictures, &Stream::rate)});
    if (sounds > 0)
        made.push_back({.kind = Kind::Sound, .from = common(streams, &Stream::from), .end = whole});
    return made;
}

// Most filters pass on as much as they get, and what lies on a picture doesn't make it longer.
Streams passed_on(Streams streams, FilterNode const& filter) {
    auto const& name = filter.name;
    if (name == "concat") return joined(streams, filter);
    auto stream = streams.front();
    stream.kind = kind_of(filter);
    if (name == "trim" || name == "atrim") {
        stream = trimmed(std::move(stream), filter);
    } else if (name == "xfade" && streams.size() == 2) {
        auto const offset = time_of(filter, "offset", {}, 2), second = streams[1].length();
        stream.end = offset && second ? Length(*offset + *second) : std::nullopt;
        stream.from = common(streams, &Stream::from);
    } else if (name == "amix" || name == "amerge") {
        auto const own = std::ranges::find(streams, "0", &Stream::from);
        if (own != streams.end()) stream = *own;
        auto const lasts = value_of(filter, "duration"); // else as long as the longest
        if (name == "amix" && lasts != "first" && lasts != "shortest") stream.end.reset();
    } else if (name == "fps" || name == "minterpolate") {
        std::string const rate(value_of(filter, "fps", {}, 0));
        stream.rate = "fps=" + rate;
        if (rate != "source_fps") stream.made_rate = rate;
    } else if (memory_of(filter) == Memory::Before ||
               is_one_of(name, {"adelay", "apad", "thumbnail", "tile"})) {
        stream.end.reset();
    } else {
        stream = retimed(std::move(stream), retiming_of(filter));
    }
    return {stream};
}

} // namespace

Kind kind_of(FilterNode const& filter) {
    bool const is_sound = (filter.name.starts_with('a') && filter.name != "ass") ||
                          is_one_of(filter.name, {"bass", "dynaudnorm", "equalizer", "highpass", "loudnorm",
                                                  "lowpass", "pan", "silenceremove", "treble", "volume"}) ||
                          (filter.name == "concat" && value_of(filter, "v", {}, 1) == "0");
    return is_sound ? Kind::Sound : Kind::Picture;
}

Flow follow(std::string_view text, Length film) {
    auto const graph = graph::parse_filtergraph(text);
    std::set<std::string, std::less<>> read;
    for (auto const& filter : graph)
        read.insert(filter.input_labels.begin(), filter.input_labels.end());

    Flow flow;
    std::map<std::string, Stream, std::less<>> made; // by their labels
    Streams streams;
    for (auto const& filter : graph) {
        if (filter.begins_chain) {
            streams.clear();
            for (auto const& label : filter.input_labels) {
                auto const input = input_of(label);
                auto const number = std::to_string(input ? input->input : 0);
                auto const known = made.find(label);
                if (known != made.end())
                    streams.push_back(known->second);
                else if (input)
                    streams.push_back({.kind = kind_of_input(*input, filter),
                                       .from = number,
                                       .end = input->input == 0 ? film : std::nullopt,
                                       .rate = number});
                else
                    streams.push_back({.kind = kind_of(filter), .from = "", .rate = ""});
            }
            if (streams.empty()) streams.push_back({.kind = kind_of(filter), .end = film});
        }
        flow.steps.push_back({filter, streams});
        streams = passed_on(std::move(streams), filter);
        if (streams.empty()) streams.push_back({.from = "", .rate = ""}); // "concat=v=0:a=0"
        for (auto& stream : streams)
            stream.made_in = flow.steps.size() - 1;
        if (!filter.ends_chain) continue;
        for (std::size_t at = 0; at < std::max(streams.size(), filter.output_labels.size()); ++at) {
            auto const& stream = streams[std::min(at, streams.size() - 1)]; // "split" gives the same to all
            auto const label = at < filter.output_labels.size() ? filter.output_labels[at] : std::string();
            if (read.contains(label))
                made.insert_or_assign(label, stream);
            else
                flow.outlets.push_back({stream, label == "out" ? "" : label});
        }
    }
    return flow;
}

std::string with_first(std::string text, Kind kind, std::string_view filters, std::uint32_t source) {
    auto const graph = graph::parse_filtergraph(text);
    // Subtitles of pictures come when they change, and would never get through a filter that counts on more.
    auto const reads_film = [&](FilterNode const& filter, std::string_view label) {
        auto const input = input_of(label);
        return input && input->input == source && input->type != "s" && kind_of_input(*input, filter) == kind;
    };
    auto const inner_name = source > 0            ? fmt::format("input{}_", source)
                            : kind == Kind::Sound ? "sound"
                                                  : "film";
    std::string readers;
    std::size_t number = 0;
    for (auto const& filter : graph | std::views::reverse) { // so that the places before stay right
        if (!filter.begins_chain || std::string_view(text).substr(filter.start).starts_with(filters))
            continue; // or a command is fitted once more
        auto const& labels = filter.input_labels;
        bool const is_only_one = labels.empty()
                                     ? source == 0 && &filter == &graph.front() && kind_of(filter) == kind
                                     : labels.size() == 1 && reads_film(filter, labels[0]);
        if (is_only_one) {
            text.insert(filter.start, fmt::format("{},", filters));
            continue;
        }
        if (std::ranges::none_of(labels, [&](auto const& label) { return reads_film(filter, label); }))
            continue;
        std::string renamed;
        for (auto const& label : labels) {
            if (!reads_film(filter, label)) {
                renamed += fmt::format("[{}]", label);
                continue;
            }
            auto const inner = fmt::format("[{}{}]", inner_name, number++);
            readers += fmt::format("[{}]{}{};", label, filters, inner);
            renamed += inner;
        }
        auto const begin = text.rfind(';', filter.start) + 1; // also where there is none
        text.replace(begin, filter.start - begin, renamed);
    }
    return readers + text;
}

std::string with_rate(std::string text, std::string_view usual, std::string_view chosen) {
    std::size_t number = 0;
    auto const flow = follow(text);
    for (auto const& [stream, label] : flow.outlets | std::views::reverse) {
        auto const& filter = flow.steps[*stream.made_in].filter;
        std::string_view const made = stream.made_rate.empty() ? usual : stream.made_rate;
        auto const rate = fmt::format("fps={}", chosen.empty() ? made : chosen);
        bool const is_right = chosen.empty() ? !stream.rate.empty() : stream.rate == rate;
        if (stream.kind != Kind::Picture || is_right) continue;
        if (filter.name != "concat") {
            text.insert(filter.end, "," + rate);
            continue;
        }
        // A sound may come out beside it.
        bool const has_label = !filter.output_labels.empty();
        auto const begin = has_label ? text.find('[', filter.end) : filter.end;
        auto const end = has_label ? text.find(']', begin) + 1 : begin;
        auto const outer = text.substr(begin, end - begin), inner = fmt::format("[made{}]", number++);
        text.replace(begin, end - begin, inner);
        text += fmt::format(";{}{}{}", inner, rate, outer);
    }
    return text;
}

} // namespace aiselkwin_core::ffmpeg::flow
