/*
 * Works out from the options of an ffmpeg command, paired as names and values, what the command
 * will do: which stretch of the film it takes, which streams it makes and how long its output
 * becomes. Small readers of times and "-map" values feed the cuts and the choice of streams. From
 * these come the streams that reach the output, and from their ends the output's length. Input 0
 * is the film itself; further inputs follow in the order of the command. Nothing is kept between
 * calls, and a value that cannot be read gives none instead of a guess.
 */
#include "core/ffmpeg/reading.h"

#include "core/base/extensions.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/gate/endless.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/retiming.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

namespace aiselkwin_core::ffmpeg::reading {

namespace {

// A negative time cuts nothing.
std::optional<Duration> time_of(Options options, std::string_view name) {
    // None means that the option is missing or unreadable, while a negative time gives zero, so
    // callers can tell "not given" from "nothing cut".
    auto const time = last_time(options, name);
    if (!time) return std::nullopt;
    return time->negative ? Duration() : time->size;
}

// "-frames:v 1"
bool counts_pictures(gate::WrittenOption const& option) {
    // Checks for a value, so that callers may dereference it.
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
    // "-c:v:0" splits into "-c", "v" and "0", and only the second part decides. A bare "-c" names
    // the codec of all types and so matches whichever are asked for.
    auto const parts = text::split(option, ':');
    return (parts[0] == "-c" || parts[0] == "-codec") && (parts.size() == 1 || types.contains(parts[1]));
}

// The test for emptiness is needed because all_of holds for an empty text.
bool takes_digits(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, text::is_ascii_digit);
}

} // namespace

// Goes backwards since a later option overrides an earlier one. The name must match exactly:
// "-c:v" does not find "-codec:v".
std::optional<std::string> last_value(Options options, std::string_view name) {
    for (auto const& option : options | std::views::reverse)
        if (option.name == name && option.value) return option.value;
    return std::nullopt;
}

// Takes "90", "1:30", "00:01:30.5" and "1500ms". The sign is kept apart from the size, so that
// each caller decides what a negative time means.
std::optional<Time> read_time(std::string_view text) {
    // "s" has to come last: "500ms" ends with it too, and would be left as "500m", which is no
    // number.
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
        // The leading sign is gone by now, so a sign in any part, as in "1:-30" or "--5", makes
        // the whole text unreadable. signbit also catches "-0".
        if (!number || !std::isfinite(*number) || std::signbit(*number)) return std::nullopt;
        // "1:02:03" goes 1, then 1 * 60 + 2 = 62, then 62 * 60 + 3 = 3723 seconds.
        total = total * 60 + *number;
    }
    auto const size = Duration::of_seconds(total * unit);
    return size ? std::optional(Time{*size, negative}) : std::nullopt;
}

// Unlike last_value, this passes over a value that cannot be read: "-ss 5 -ss abc" gives 5
// seconds.
std::optional<Time> last_time(Options options, std::string_view name) {
    for (auto const& option : options | std::views::reverse)
        if (option.name == name && option.value)
            if (auto const time = read_time(*option.value)) return time;
    return std::nullopt;
}

// The asked length is cut at the end of the video: from second 10 for 30 seconds in a video of 25
// leaves 15.
Duration Stretch::within(Duration video) const {
    auto const rest = video - start;
    return length ? std::min(*length, rest) : rest;
}

// When the video's length is unknown, the asked length stands as it is, and without one there is
// none.
std::optional<Duration> Stretch::within(std::optional<Duration> video) const {
    return video ? std::optional(within(*video)) : length;
}

// None means that the stretch runs on to the end of the video.
std::optional<Duration> Stretch::end() const {
    return length ? std::optional(start + *length) : std::nullopt;
}

// The inner stretch counts from the beginning of this one. Seconds 60 to 90, of which the inner
// one skips 10, become a start at 70 and a length of 20.
Stretch Stretch::part(Stretch const& of_it) const {
    return {start + of_it.start, length ? of_it.within(*length) : of_it.length};
}

// "-ss 10 -to 25" gives a start at 10 and a length of 15. Without "-t" and "-to" the length stays
// none.
Stretch stretch(Options options) {
    Stretch result{time_of(options, "-ss").value_or(Duration()), time_of(options, "-t")};
    // ffmpeg looks at "-to" only without "-t", and counts it from where the input was opened.
    if (!result.length)
        if (auto const to = time_of(options, "-to")) result.length = *to - result.start;
    return result;
}

// The output options cut what the input options have left, hence a part of a part.
Stretch stretch(gate::PreparedCommand const& command) {
    return stretch(gate::pair_output_options(command.input_options))
        .part(stretch(gate::pair_output_options(command.output_options)));
}

// Collects the streams that reach the output: first what complex graphs make, then the film's own,
// then those mapped from other inputs. Pictures stand before sounds, and output_length relies on
// this order when it looks for the first stream that ends.
std::vector<flow::Stream> made_streams(Options options, std::span<flow::Input const> inputs) {
    std::vector<flow::Stream> streams;
    auto const add = [&](flow::Stream stream) {
        // A picture goes in before the first sound, and so behind the pictures already there.
        auto const place = stream.kind == flow::Kind::Picture
                               ? std::ranges::find(streams, flow::Kind::Sound, &flow::Stream::kind)
                               : streams.end();
        streams.insert(place, std::move(stream));
    };
    for (auto const& option : options) {
        if (!holds_complex_graph(option)) continue;
        for (auto& outlet : flow::follow(*option.value, inputs).outlets)
            if (outlet.label.empty() || is_mapped(options, outlet.label)) add(std::move(outlet.stream));
    }
    auto const add_plain = [&](flow::Kind kind, std::uint32_t input) {
        // A simple filter sees one input only, so it gets a list of its own. An input number
        // beyond the known ones has an unknown length.
        flow::Input const own[] = {{input < inputs.size() ? inputs[input].length : std::nullopt}};
        // Begins as the unfiltered stream. Each matching filter option replaces it, so the last
        // one counts.
        flow::Stream stream{.kind = kind, .end = own[0].length};
        for (auto const& option : options)
            if (holds_filters_of(kind, option)) // which gives one, unless it is wrong
                for (auto const& outlet : flow::follow(*option.value, own).outlets)
                    stream = outlet.stream;
        // Has to follow the filters, whose result replaces the whole stream. output_length and
        // certain_length compare this number with "0" to recognise the film.
        stream.from = std::to_string(input);
        stream.made_in.reset();
        add(std::move(stream));
    };
    // used_streams judges the film alone, so the loop over "-map" below skips input 0, which would
    // otherwise be added twice. It skips labels too, since the graphs have already brought those
    // streams.
    auto const used = used_streams(options);
    if (used.video != Use::None) add_plain(flow::Kind::Picture, 0);
    if (used.audio != Use::None) add_plain(flow::Kind::Sound, 0);
    for (auto const& option : options) {
        auto const map = option.name == "-map" && option.value ? read_map(*option.value) : std::nullopt;
        if (!map || map->label || map->removes || map->input == 0) continue;
        if (map->type == "a") add_plain(flow::Kind::Sound, map->input);
        if (map->type.empty() || text::ascii_lower(map->type) == "v")
            add_plain(flow::Kind::Picture, map->input);
    }
    return streams;
}

// The place in the list is the input's number in ffmpeg: the film at 0, then the extra inputs in
// order. made_streams looks them up by the number in "-map".
std::vector<flow::Input> known_inputs(gate::PreparedCommand const& command, std::optional<Duration> video) {
    std::vector<flow::Input> inputs{
        {flow::length_of(stretch(gate::pair_output_options(command.input_options)).within(video))}};
    for (auto const& input : command.extra_inputs) {
        auto const* const file = std::get_if<gate::InputFile>(&input.source);
        auto const options = gate::pair_output_options(input.options);
        auto const part = stretch(options);
        // Also true without any options, so the film opened a second time in full gets its full
        // length.
        bool const is_cut = std::ranges::all_of(options, [](gate::WrittenOption const& option) {
            return option.name == "-ss" || option.name == "-t" || option.name == "-to";
        });
        // The order of the cases matters, as the first that fits decides. With a film of 100
        // seconds, the same file again with "-ss 40 -t 30" gets 30. Another file without a loop
        // option fits none of them and stays unknown.
        flow::Length length;
        if (gate::endless_source(input))
            length = flow::never;
        else if (file && file->still_picture && options.empty())
            length = 0;
        else if (file && file->path == command.input && is_cut)
            length = flow::length_of(part.within(video));
        else if (!file || input.loop_option) // another file may be shorter than its "-t"
            length = flow::length_of(part.length);
        inputs.push_back({length, flow::kinds_in(file ? file->path.native()
                                                      : std::get<gate::Generator>(input.source).text)});
    }
    return inputs;
}

std::optional<Duration> output_length(gate::PreparedCommand const& command, std::optional<Duration> video) {
    auto const options = gate::pair_output_options(command.output_options);
    auto const read = stretch(gate::pair_output_options(command.input_options)), made = stretch(options);
    auto const streams = made_streams(options, known_inputs(command, video));
    // The plain answer from both cuts, which stands unless a stream that ends says otherwise.
    auto length = read.part(made).within(video);
    auto const first = std::ranges::find(streams, false, &flow::Stream::goes_on); // which ends the others
    // The streams were followed from inputs already cut by the input options, so only the output's
    // own cut is applied here. With 80 seconds left of the film and a filter that leaves 40 of
    // them, "-t 30" gives 30. If the film's stream has no known end, the plain answer is kept.
    if (first != streams.end() && (first->end || first->from != "0"))
        length = made.within(first->end ? Duration::of_seconds(*first->end) : std::nullopt);
    if (media::extensions::kind_of_extension(command.output) != media::MediaKind::Image) return length;
    // "-frames:v 5" gives at most 5 * 40 = 200 milliseconds. An unknown length counts as the
    // longest, so that the number of pictures decides alone.
    for (auto const& option : options)
        if (counts_pictures(option))
            if (auto const pictures = numbers::parse<std::uint32_t>(*option.value)) // at 25 a second
                return std::min(length.value_or(Duration::longest()), milliseconds(*pictures * 40ULL));
    return length;
}

// Gives a length only when the ends of all streams that count agree; output_length then works it
// out. No stream that counts means no answer.
std::optional<Duration> certain_length(gate::PreparedCommand const& command, Duration video) {
    constexpr double unnoticed = 0.1; // seconds
    auto const options = gate::pair_output_options(command.output_options);
    auto const is_one_of = [&](std::initializer_list<std::string_view> names) {
        return std::ranges::any_of(options,
                                   [&](auto const& o) { return std::ranges::count(names, o.name) > 0; });
    };
    bool const is_ended = is_one_of({"-t", "-to", "-shortest"});
    std::optional<double> end;
    for (auto const& stream : made_streams(options, known_inputs(command, video))) {
        // With an option that ends the output, a stream that goes on, or one from elsewhere with
        // an unknown end, doesn't spoil the answer. The film's own stream with an unknown end
        // still does.
        if (is_ended && (stream.goes_on() || (!stream.end && stream.from != "0")))
            continue; // a narration may be longer than the film
        // The first stream is compared with itself and passes, each later one with the one before
        // it: 60 and 60.05 seconds agree, 60 and 61 do not.
        if (!stream.end || std::abs(*stream.end - end.value_or(*stream.end)) > unnoticed) return std::nullopt;
        end = stream.end;
    }
    // The ends followed above take no account of these options, so their presence withholds the
    // answer.
    bool const is_other = is_one_of({"-copyts"}) || std::ranges::any_of(options, counts_pictures);
    return end && !is_other ? output_length(command, video) : std::nullopt;
}

// Asks the table of output options instead of keeping names here. True also promises a value,
// which callers dereference without a further test.
bool holds_graph(gate::WrittenOption const& option) {
    auto const* const row = allow::options::lookup(option.name, allow::options::OptionPlace::Output);
    auto const* const form = row ? std::get_if<gate::Form>(&row->kind) : nullptr;
    return option.value && form && *form == gate::Form::Graph;
}

// Tells whether a moment of the output can no longer be found in the film by adding a fixed start.
// source_offset gives up when this is true.
bool changes_timing(gate::WrittenOption const& option) {
    // "trim=end=5", "tpad=stop_duration=5"
    auto const is_of_end = [](graph::FilterParam const& parameter) {
        return parameter.key && (parameter.key->starts_with("end") || parameter.key->starts_with("stop"));
    };
    if (!holds_graph(option)) return false;
    // Summed over the whole graph, so that shifts which cancel each other count as none.
    double shift = 0;
    for (auto const& [filter, gets] : flow::follow(*option.value).steps) {
        if (std::ranges::none_of(gets, &flow::Stream::holds_film)) continue; // of one in its corner
        auto const retiming = retiming_of(filter);
        // Covers "atrim" as well. Cutting or lengthening the end leaves earlier moments in place,
        // but "trim=start=5" does not, and a parameter without a key, as in "trim=5:10", is taken
        // as a change.
        if (filter.name.ends_with("trim") || filter.name == "tpad") {
            if (std::ranges::all_of(filter.params, is_of_end)) continue;
            return true;
        }
        // A filter whose effect on time is not known counts as a change.
        if (memory_of(filter) != Memory::None || !retiming || retiming->factor != 1) return true;
        // A filter that counts anew drops the shift gathered so far: 2 seconds, then one that
        // counts anew without a shift of its own, leaves 0.
        shift = (retiming->counts_anew ? 0 : shift) + retiming->shift;
    }
    // Sums of fractions seldom cancel exactly: 0.1 + 0.2 - 0.3 leaves a tiny rest that is no
    // shift.
    return std::abs(shift) > 1e-6;
}

bool holds_complex_graph(gate::WrittenOption const& option) {
    return holds_graph(option) && (option.name == "-filter_complex" || option.name == "-lavfi");
}

// Compares beginnings, so that "-filter:v:0" counts too.
bool holds_filters_of(flow::Kind kind, gate::WrittenOption const& option) {
    bool const of_sound = kind == flow::Kind::Sound;
    return option.value && (option.name == (of_sound ? "-af" : "-vf") ||
                            option.name.starts_with(of_sound ? "-filter:a" : "-filter:v"));
}

// Where in the film the output begins: "-ss 60" before the input and "-ss 5" after it give 65
// seconds. None when no single offset fits the whole output.
std::optional<Duration> source_offset(gate::PreparedCommand const& command) {
    auto const options = gate::pair_output_options(command.output_options);
    // Asks last_time directly, because stretch turns a negative time into zero and would hide it.
    auto const sought = last_time(options, "-ss");
    bool const is_delayed = sought && sought->negative;
    if (is_delayed || std::ranges::any_of(options, changes_timing)) return std::nullopt;
    return stretch(command).start;
}

bool is_video_codec_option(std::string_view option) {
    return option == "-vcodec" || names_codec_of("vV", option);
}

// A bare "-c copy" counts as well, and the last such option wins.
std::optional<std::string> video_encoder(std::span<std::string const> output_options) {
    for (auto const& option : gate::pair_output_options(output_options) | std::views::reverse)
        if (option.value && is_video_codec_option(option.name)) return option.value;
    return std::nullopt;
}

// Empty when there is no picture or when nothing is known of ffmpeg's own choice for the
// extension. "-vn" is asked first, since it overrides a named encoder.
std::string used_video_encoder(std::span<std::string const> output_options,
                               std::filesystem::path const& output) {
    constexpr std::string_view of_h264[] = {"mp4", "mov", "mkv"};
    if (std::ranges::count(output_options, "-vn") > 0) return "";
    if (auto const named = video_encoder(output_options))
        return std::string(allow::encoders::encoder_meant_by(*named));
    return std::ranges::count(of_h264, path_parts::lower_extension(output)) > 0 ? "libx264" : "";
}

bool copies_video(std::span<std::string const> output_options) {
    return video_encoder(output_options) == "copy";
}

// "-0:a:1?" reads as a removal, optional, of input 0, type "a", index 1. Both marks come off
// before the split, or they would stick to the first and last part.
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
        // Digits alone are not enough: a number too large for 32 bits is refused.
        if (!input) return std::nullopt;
        map.input = *input;
        parts.erase(parts.begin());
    }
    // Nothing may be left here: "0" alone means the whole input. In "0:1" the next part is digits,
    // so the type stays empty and the part is read as the index.
    if (!parts.empty() && !takes_digits(parts.front())) {
        map.type = parts.front();
        // The size has to be tested too, because contains would find "as" within the letters.
        // Longer forms such as "0:m:language:eng" are refused here.
        if (map.type.size() != 1 || !std::string_view("vVasdt").contains(map.type)) return std::nullopt;
        parts.erase(parts.begin());
    }
    if (!parts.empty()) {
        map.index = numbers::parse<std::uint32_t>(parts.front());
        if (!map.index || parts.size() > 1) return std::nullopt;
    }
    return map;
}

// Looks only at what the options name, in "-map" or as the source of a filter. A choice that
// ffmpeg makes by itself does not count.
bool reads_input(Options options, std::uint32_t input) {
    auto const is_of_it = [&](std::string_view label) {
        auto const map = read_map(label);
        // A label in brackets names what a graph made, not an input.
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

Streams used_streams(Options options) {
    auto const is_map = [](auto const& option) { return option.name == "-map" && option.value; };
    // Also true without any "-map". ffmpeg then chooses for itself, so picture and sound begin as
    // taken and exclusions only take away.
    bool const only_exclusions = std::ranges::none_of(
        options, [&](auto const& option) { return is_map(option) && !option.value->starts_with('-'); });
    bool video = only_exclusions, audio = only_exclusions, other = false;
    // Without a choice, what a graph makes takes the place of the film's own stream.
    for (auto const& option : options)
        if (only_exclusions && holds_complex_graph(option))
            for (auto const& [stream, label] : flow::follow(*option.value).outlets)
                if (label.empty()) (stream.kind == flow::Kind::Sound ? audio : video) = false;
    // Maps work in their order: "-map 0 -map -0:a" first takes both, then drops the sound.
    for (auto const& option : options) {
        if (!is_map(option)) continue;
        auto const map = read_map(*option.value);
        bool const leaves_others = map && map->removes && map->index > 0U; // "-0:v:1" is the cover
        if (map && (map->label || map->input != 0 || leaves_others)) continue;
        // Read from the text, not from the map, since the map may be none.
        bool const takes = !option.value->starts_with('-');
        bool const all = map && map->type.empty() && !map->index;
        if (all || (map && text::ascii_lower(map->type) == "v")) video = takes;
        if (all || (map && map->type == "a")) audio = takes;
        // Catches what cannot be sorted into picture or sound: an unreadable map, or a bare number
        // such as "0:3". A typed "0:s" is not counted.
        other |= takes && !all && (!map || map->type.empty());
    }
    // "-vn" and "-an" win over the maps wherever they stand. Of the codec options the last fitting
    // one decides: "-c copy -c:v libx264" encodes the picture and copies the sound.
    bool copies_video = false, copies_audio = false;
    for (auto const& [name, value] : options) {
        if (name == "-vn") video = false;
        if (name == "-an") audio = false;
        if (value && is_video_codec_option(name)) copies_video = value == "copy";
        if (value && (name == "-acodec" || names_codec_of("a", name))) copies_audio = value == "copy";
    }
    auto const use = [](bool is_taken, bool is_copied) {
        if (!is_taken) return Use::None;
        return is_copied ? Use::Copied : Use::Encoded;
    };
    // It is not known what the other streams are, so one copying option is enough to call them
    // copied.
    return {use(video, copies_video), use(audio, copies_audio), use(other, copies_video || copies_audio)};
}

} // namespace aiselkwin_core::ffmpeg::reading
