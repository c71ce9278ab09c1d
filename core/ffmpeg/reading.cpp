#include "core/ffmpeg/reading.h"

#include "core/base/extensions.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/retiming.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>
#include <utility>

namespace aiselkwin_core::ffmpeg::reading {

namespace {

using Options = std::span<gate::WrittenOption const>;

// A negative time cuts nothing.
std::optional<Duration> time_of(Options options, std::string_view name) {
    auto const time = last_time(options, name);
    if (!time) return std::nullopt;
    return time->negative ? Duration() : time->size;
}

// Whether something is seen and heard at other moments behind the filters. What one of them adds, another may take
// back, as in "setpts=PTS+10/TB,subtitles=film.srt,setpts=PTS-10/TB".
bool changes_timing(std::string_view text) {
    constexpr std::string_view moving[] = {"reverse", "areverse", "loop",          "tpad",      "apad",
                                           "adelay",  "tile",     "thumbnail",     "select",    "aselect",
                                           "xfade",   "concat",   "silenceremove", "acrossfade"};
    double shift = 0;
    for (auto const& filter : graph::parse_filtergraph(text)) {
        auto const retiming = retiming_of(filter);
        bool const is_end = filter.params.size() == 1 && filter.params[0].key == "end";
        if (std::ranges::count(moving, filter.name) > 0 || !retiming || !retiming->only_shifts() ||
            (filter.name.ends_with("trim") && !is_end))
            return true;
        shift += retiming->shift;
    }
    return std::abs(shift) > 1e-6;
}

// "-frames:v 1"
bool counts_pictures(gate::WrittenOption const& option) {
    return option.value && (option.name.starts_with("-frames") || option.name == "-vframes");
}

bool is_mapped(Options options, std::string_view label) {
    return std::ranges::any_of(options, [&](gate::WrittenOption const& option) {
        auto const map = option.name == "-map" && option.value ? read_map(*option.value) : std::nullopt;
        return map && map->label == label;
    });
}

// "-c", "-codec:v:0"
bool names_codec_of(std::string_view types, std::string_view option) {
    auto const parts = text::split(option, ':');
    return (parts[0] == "-c" || parts[0] == "-codec") && (parts.size() == 1 || types.contains(parts[1]));
}

bool takes_digits(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, text::is_ascii_digit);
}

} // namespace

std::optional<std::string_view> last_value(Options options, std::string_view name) {
    for (auto const& option : options | std::views::reverse)
        if (option.name == name && option.value) return option.value;
    return std::nullopt;
}

std::optional<Time> read_time(std::string_view text) {
    constexpr std::array<std::pair<std::string_view, double>, 3> units{
        {{"ms", 1e-3}, {"us", 1e-6}, {"s", 1}}};
    text = text::trim(text);
    bool const negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    double unit = 1;
    auto const written = std::ranges::find_if(units, [&](auto const& u) { return text.ends_with(u.first); });
    if (written != units.end()) {
        text.remove_suffix(written->first.size());
        unit = written->second;
    }
    auto const parts = text::split(text, ':');
    if (parts.size() > 3) return std::nullopt;
    double total = 0;
    for (auto const part : parts) {
        auto const number = numbers::parse<double>(part);
        if (!number || !std::isfinite(*number) || std::signbit(*number)) return std::nullopt;
        total = total * 60 + *number;
    }
    auto const size = Duration::of_seconds(total * unit);
    return size ? std::optional(Time{*size, negative}) : std::nullopt;
}

std::optional<Time> last_time(Options options, std::string_view name) {
    for (auto const& option : options | std::views::reverse)
        if (option.name == name && option.value)
            if (auto const time = read_time(*option.value)) return time;
    return std::nullopt;
}

Duration Stretch::within(Duration video) const {
    auto const rest = video - start;
    return length ? std::min(*length, rest) : rest;
}

std::optional<Duration> Stretch::end() const {
    return length ? std::optional(start + *length) : std::nullopt;
}

Stretch stretch(gate::PreparedCommand const& command) {
    auto const before = gate::pair_output_options(command.input_options);
    auto const options = gate::pair_output_options(command.output_options);
    auto const skipped = time_of(options, "-ss").value_or(Duration());
    Stretch result{.start = time_of(before, "-ss").value_or(Duration()) + skipped,
                   .length = time_of(options, "-t")};
    // ffmpeg looks at "-to" only without "-t", and counts it from where the input was opened.
    if (!result.length)
        if (auto const to = time_of(options, "-to")) result.length = *to - skipped;
    if (auto const part = time_of(before, "-t"))
        result.length = std::min(result.length.value_or(*part), *part - skipped);
    return result;
}

std::vector<flow::Stream> made_streams(Options options, std::optional<Duration> video) {
    auto const film = video ? std::optional(video->seconds()) : std::nullopt;
    std::vector<flow::Stream> streams;
    auto const add = [&](flow::Stream stream) {
        auto const place = stream.kind == flow::Kind::Picture ? streams.begin() : streams.end();
        streams.insert(place, std::move(stream));
    };
    for (auto const& option : options) {
        if (!holds_complex_graph(option)) continue;
        for (auto& outlet : flow::outlets(*option.value, film))
            if (outlet.label.empty() || is_mapped(options, outlet.label)) add(std::move(outlet.stream));
    }
    auto const add_own = [&](flow::Kind kind) {
        flow::Stream stream{.kind = kind, .end = film};
        for (auto const& option : options)
            if (holds_filters_of(kind, option))
                for (auto const& outlet : flow::outlets(*option.value, film)) // one, unless it is wrong
                    stream = outlet.stream;
        add(std::move(stream));
    };
    auto const taken = taken_streams(options);
    if (taken.video) add_own(flow::Kind::Picture);
    if (taken.audio) add_own(flow::Kind::Sound);
    for (auto const& option : options) {
        auto const map = option.name == "-map" && option.value ? read_map(*option.value) : std::nullopt;
        if (map && !map->label && !map->removes && map->input != 0)
            add({.kind = map->type == "a" ? flow::Kind::Sound : flow::Kind::Picture,
                 .from = std::to_string(map->input)});
    }
    return streams;
}

std::optional<Duration> output_length(gate::PreparedCommand const& command, std::optional<Duration> video) {
    auto const options = gate::pair_output_options(command.output_options);
    auto const read = stretch({.input_options = command.input_options});
    auto const streams = made_streams(options, video ? read.within(*video) : read.length);
    auto length = stretch(command).length;
    if (video) length = stretch(command).within(*video);
    if (!streams.empty() && streams.front().end)
        length = stretch({.output_options = command.output_options})
                     .within(Duration::of_seconds(*streams.front().end).value_or(Duration::longest()));
    if (media::extensions::kind_of_extension(command.output) != media::MediaKind::Image) return length;
    for (auto const& option : options)
        if (counts_pictures(option))
            if (auto const pictures = numbers::parse<std::uint32_t>(*option.value)) // at 25 a second
                return std::min(length.value_or(Duration::longest()), milliseconds(*pictures * 40ULL));
    return length;
}

std::optional<Duration> certain_length(gate::PreparedCommand const& command, Duration video) {
    constexpr double unnoticed = 0.1; // seconds
    auto const options = gate::pair_output_options(command.output_options);
    auto const is_one_of = [&](std::initializer_list<std::string_view> names) {
        return std::ranges::any_of(options,
                                   [&](auto const& o) { return std::ranges::count(names, o.name) > 0; });
    };
    bool const is_ended = is_one_of({"-t", "-to", "-shortest"});
    auto const read = stretch({.input_options = command.input_options}).within(video);
    std::optional<double> end;
    for (auto const& stream : made_streams(options, read)) {
        if (!stream.end && stream.from != "0" && is_ended)
            continue; // a narration may be longer than the film
        if (!stream.end || std::abs(*stream.end - end.value_or(*stream.end)) > unnoticed) return std::nullopt;
        end = stream.end;
    }
    bool const is_other = is_one_of({"-copyts"}) || std::ranges::any_of(options, counts_pictures);
    return end && !is_other ? output_length(command, video) : std::nullopt;
}

bool holds_graph(gate::WrittenOption const& option) {
    auto const* const row = allow::options::lookup(option.name, allow::options::OptionPlace::Output);
    auto const* const form = row ? std::get_if<gate::Form>(&row->kind) : nullptr;
    return option.value && form && *form == gate::Form::Graph;
}

bool holds_complex_graph(gate::WrittenOption const& option) {
    return holds_graph(option) && (option.name == "-filter_complex" || option.name == "-lavfi");
}

bool holds_filters_of(flow::Kind kind, gate::WrittenOption const& option) {
    bool const of_sound = kind == flow::Kind::Sound;
    return option.value && (option.name == (of_sound ? "-af" : "-vf") ||
                            option.name.starts_with(of_sound ? "-filter:a" : "-filter:v"));
}

std::optional<Duration> source_offset(std::span<std::string const> arguments) {
    // A seek in front of the first input and one of the output add up; those of further inputs do not count.
    std::optional<Duration> of_source;
    Duration latest;
    for (std::size_t at = 0; at < arguments.size(); ++at) {
        gate::WrittenOption const option{arguments[at],
                                         at + 1 < arguments.size() ? arguments[at + 1] : std::string_view()};
        if (option.name == "-ss") {
            auto const time = read_time(*option.value);
            if (!time || time->negative) return std::nullopt; // ffmpeg delays the output for a negative one
            latest = time->size;
        } else if (option.name == "-itsoffset" && !of_source) {
            auto const time = read_time(*option.value);
            // As with_exact_seek() writes it, it leaves the film where it was sought.
            if (!time || (!time->negative && time->size > latest)) return std::nullopt;
            latest = time->negative ? latest + time->size : latest - time->size;
        } else if (option.name == "-i") {
            if (!of_source) of_source = latest;
            latest = {};
        } else if (option.name == "-sseof" || (holds_graph(option) && changes_timing(*option.value))) {
            return std::nullopt;
        }
    }
    return of_source.value_or(Duration()) + latest;
}

bool is_video_codec_option(std::string_view option) {
    return option == "-vcodec" || names_codec_of("vV", option);
}

std::optional<std::string_view> video_encoder(std::span<std::string const> output_options) {
    for (auto const& option : gate::pair_output_options(output_options) | std::views::reverse)
        if (option.value && is_video_codec_option(option.name)) return option.value;
    return std::nullopt;
}

bool copies_video(std::span<std::string const> output_options) {
    return video_encoder(output_options) == "copy";
}

bool Map::takes_video() const {
    if (label || removes) return false;
    return type == "v" || type == "V" || (type.empty() && !index && input == 0);
}

std::optional<Map> read_map(std::string_view value) {
    Map map;
    if (value.size() > 2 && value.starts_with('[') && value.ends_with(']')) {
        map.label = value.substr(1, value.size() - 2);
        return map;
    }
    map.removes = value.starts_with('-');
    if (map.removes) value.remove_prefix(1);
    map.optional = value.ends_with('?');
    if (map.optional) value.remove_suffix(1);

    auto parts = text::split(value, ':');
    if (takes_digits(parts.front())) {
        auto const input = numbers::parse<std::uint32_t>(parts.front());
        if (!input) return std::nullopt;
        map.input = *input;
        parts.erase(parts.begin());
    }
    if (!parts.empty() && !takes_digits(parts.front())) {
        map.type = parts.front();
        if (map.type.size() != 1 || !std::string_view("vVasdt").contains(map.type)) return std::nullopt;
        parts.erase(parts.begin());
    }
    if (!parts.empty()) {
        map.index = numbers::parse<std::uint32_t>(parts.front());
        if (!map.index || parts.size() > 1) return std::nullopt;
    }
    return map;
}

bool reads_input(Options options, std::uint32_t input) {
    auto const is_of_it = [&](std::string_view label) {
        auto const map = read_map(label);
        return map && !map->label && map->input == input;
    };
    return std::ranges::any_of(options, [&](gate::WrittenOption const& option) {
        if (option.name == "-map" && option.value) return is_of_it(*option.value);
        return holds_graph(option) &&
               std::ranges::any_of(graph::parse_filtergraph(*option.value), [&](auto const& filter) {
                   return std::ranges::any_of(filter.input_labels, is_of_it);
               });
    });
}

Streams taken_streams(Options options) {
    auto const is_map = [](auto const& option) { return option.name == "-map" && option.value; };
    bool const only_exclusions = std::ranges::none_of(
        options, [&](auto const& option) { return is_map(option) && !option.value->starts_with('-'); });
    Streams taken{.video = only_exclusions, .audio = only_exclusions};
    // Without a choice, what a graph makes takes the place of the film's own stream.
    for (auto const& option : options)
        if (only_exclusions && holds_complex_graph(option))
            for (auto const& [stream, label, filter] : flow::outlets(*option.value, {}))
                if (label.empty()) (stream.kind == flow::Kind::Sound ? taken.audio : taken.video) = false;
    for (auto const& option : options) {
        if (!is_map(option)) continue;
        auto const map = read_map(*option.value);
        if (map && (map->label || map->input != 0)) continue;
        bool const takes = !option.value->starts_with('-');
        bool const all = map && map->type.empty() && !map->index;
        if (all || (map && text::ascii_lower(map->type) == "v")) taken.video = takes;
        if (all || (map && map->type == "a")) taken.audio = takes;
        taken.other |= takes && !all && (!map || map->type.empty());
    }
    for (auto const& option : options) {
        if (option.name == "-vn") taken.video = false;
        if (option.name == "-an") taken.audio = false;
    }
    return taken;
}

Streams copied_streams(Options options) {
    Streams copied;
    for (auto const& option : options) {
        if (!option.value) continue;
        bool const copy = *option.value == "copy";
        if (is_video_codec_option(option.name)) copied.video = copy;
        if (option.name == "-acodec" || names_codec_of("a", option.name)) copied.audio = copy;
    }
    return copied;
}

bool keeps_video(std::span<std::string const> output_options) {
    auto const options = gate::pair_output_options(output_options);
    auto const is_map = [](auto const& option) { return option.name == "-map" && option.value; };
    if (std::ranges::find(options, "-vn", &gate::WrittenOption::name) != options.end()) return false;
    return std::ranges::none_of(options, is_map) || std::ranges::any_of(options, [&](auto const& option) {
               auto const map = is_map(option) ? read_map(*option.value) : std::nullopt;
               return map && map->takes_video();
           });
}

} // namespace aiselkwin_core::ffmpeg::reading
