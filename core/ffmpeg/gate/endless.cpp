#include "core/ffmpeg/gate/endless.h"

#include "core/base/extensions.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/reading.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

using Options = std::span<WrittenOption const>;

// Something that goes on without end, and the streams that it goes on with.
struct Endless {
    std::string name;
    bool video = false;
    bool audio = false;
    bool filters_maps = false; // a filter that mapped streams pass through, as "-af" puts it there
};

bool has_positive(graph::FilterNode const& filter, std::span<std::string_view const> keys) {
    return std::ranges::any_of(keys,
                               [&](auto key) { return is_positive_time(graph::value_of(filter, key)); });
}

// A count is without end when it is negative, which ffmpeg would also make of "0-1".
bool is_endless_count(std::string_view text) {
    return !std::ranges::all_of(text, text::is_ascii_digit);
}

bool ends_streams(graph::FilterNode const& filter) {
    constexpr std::string_view ends[] = {"end", "duration", "end_pts", "end_frame", "end_sample"};
    if (filter.name == "trim" || filter.name == "atrim") return has_positive(filter, ends);
    if (filter.name == "overlay") return graph::value_of(filter, "shortest") == "1";
    auto const duration = graph::value_of(filter, "duration");
    return filter.name == "amix" && (duration == "first" || duration == "shortest");
}

// Whether all that goes on from such a step is ended before it leaves the graph. An end beside it doesn't count.
template <class IsOne> bool ends_in(flow::Flow const& flow, IsOne const& begins) {
    std::vector<bool> goes_on; // behind each step
    for (auto const& step : flow.steps)
        goes_on.push_back(!ends_streams(step.filter) &&
                          (begins(step) || std::ranges::any_of(step.gets, [&](flow::Stream const& stream) {
                               return stream.made_in ? goes_on[*stream.made_in] : stream.from.empty();
                           })));
    return std::ranges::any_of(flow.steps, begins) &&
           std::ranges::none_of(flow.outlets,
                                [&](auto const& outlet) { return goes_on[*outlet.stream.made_in]; });
}

std::optional<Endless> endless_filter(graph::FilterNode const& filter) {
    constexpr std::string_view pad_lengths[] = {"pad_dur", "whole_dur", "pad_len", "whole_len"};
    Endless found{.name = filter.name, .video = filter.name != "apad", .audio = filter.name == "apad"};
    if (filter.name == "apad" && !has_positive(filter, pad_lengths)) return found;
    if (filter.name == "tpad" && is_endless_count(graph::value_of(filter, "stop"))) return found;
    if (filter.name != "loop" || filter.params.empty()) return std::nullopt;
    return is_endless_count(graph::value_of(filter, "loop", {}, 0)) ? std::optional(found) : std::nullopt;
}

void add_endless_filters(std::vector<Endless>& found, WrittenOption const& option) {
    auto const flow = flow::follow(*option.value);
    for (auto const& step : flow.steps) {
        auto endless = endless_filter(step.filter);
        if (!endless || ends_in(flow, [&](auto const& other) { return &other == &step; })) continue;
        endless->filters_maps = !reading::holds_complex_graph(option);
        found.push_back(*std::move(endless));
    }
}

bool ends_by_itself(graph::FilterNode const& generator) {
    constexpr std::string_view lengths[] = {"duration", "d"};
    return has_positive(generator, lengths);
}

// `number`: as ffmpeg counts them, from the loaded video on.
std::optional<Endless> endless_input(std::span<ExtraInput const> inputs, std::size_t number, Options output) {
    auto const& input = inputs[number - 1];
    if (input.bounded) return std::nullopt;
    auto const reads_it = [&](flow::Step const& step) {
        return (step.filter.begins_chain && step.filter.input_labels.empty()) ||
               std::ranges::any_of(step.gets, [&](flow::Stream const& stream) {
                   return !stream.made_in && stream.from == std::to_string(number);
               });
    };
    bool const ended_in_graph = std::ranges::any_of(output, [&](WrittenOption const& option) {
        return reading::holds_complex_graph(option) && ends_in(flow::follow(*option.value), reads_it);
    });
    if (ended_in_graph) return std::nullopt;
    if (auto const* const generator = std::get_if<Generator>(&input.source)) {
        auto const source = graph::parse_filtergraph(generator->text).front();
        if (ends_by_itself(source)) return std::nullopt;
        bool const is_sound = source.name == "anullsrc";
        return Endless{.name = source.name, .video = !is_sound, .audio = is_sound};
    }
    if (!input.loop_option) return std::nullopt;
    auto const kind = media::extensions::kind_of_extension(std::get<InputFile>(input.source).path);
    return Endless{.name = *input.loop_option,
                   .video = kind != media::MediaKind::Audio,
                   .audio = kind != media::MediaKind::Image};
}

bool has(Options options, std::string_view name) {
    return std::ranges::find(options, name, &WrittenOption::name) != options.end();
}

// "-frames:v 1" ends what goes on with pictures.
bool ends_by_frames(Options options, Endless const& endless) {
    return std::ranges::any_of(options, [&](WrittenOption const& option) {
        auto const name = option.name == "-vframes" ? "-frames:v" : option.name;
        if (allow::options::base_name(name) != "-frames" || !is_positive_time(option.value.value_or("")))
            return false;
        auto const parts = text::split(name, ':');
        if (parts.size() == 1) return true;
        return parts[1] == "a" ? endless.audio : (parts[1] == "v" || parts[1] == "V") && endless.video;
    });
}

std::vector<reading::Map> mapped_streams(Options options) {
    std::vector<reading::Map> streams;
    for (auto const& option : options)
        if (option.name == "-map" && option.value)
            if (auto const map = reading::read_map(*option.value); map && !map->label)
                streams.push_back(*map);
    return streams;
}

// "-shortest" needs a stream that comes straight from an input and ends with it.
bool ends_with_shortest(Options options, std::span<ExtraInput const> inputs, Endless const& endless) {
    if (!has(options, "-shortest")) return false;
    if (!has(options, "-map")) // ffmpeg takes one stream of each kind, and the loaded video has an end
        return (!endless.video && !has(options, "-vn")) || (!endless.audio && !has(options, "-an"));
    auto const streams = mapped_streams(options);
    return std::ranges::any_of(streams, [&](reading::Map const& stream) {
        if (stream.removes || stream.input > inputs.size()) return false;
        if (stream.input > 0 && endless_input(inputs, stream.input, options)) return false;
        bool const is_video = stream.type == "v" || stream.type == "V", is_audio = stream.type == "a";
        if (endless.filters_maps && (is_video ? endless.video : is_audio && endless.audio)) return false;
        return std::ranges::none_of(streams, [&](reading::Map const& other) {
            return other.removes && other.input == stream.input &&
                   (other.type.empty() || other.type == stream.type);
        });
    });
}

} // namespace

std::optional<std::string> endless_part(std::span<std::string const> output_options,
                                        std::span<ExtraInput const> inputs) {
    auto const options = pair_output_options(output_options);
    auto const end = reading::last_value(options, "-t");
    if (is_positive_time((end ? end : reading::last_value(options, "-to")).value_or(""))) return std::nullopt;

    std::vector<Endless> found;
    for (std::size_t number = 1; number <= inputs.size(); ++number)
        if (auto endless = endless_input(inputs, number, options)) found.push_back(*std::move(endless));
    for (auto const& option : options)
        if (reading::holds_graph(option)) add_endless_filters(found, option);
    for (auto const& endless : found)
        if (!ends_by_frames(options, endless) && !ends_with_shortest(options, inputs, endless))
            return endless.name;
    return std::nullopt;
}

bool is_positive_time(std::string_view text) {
    double microseconds = 1e6;
    for (auto const& [unit, length] : {std::pair("ms", 1e3), std::pair("us", 1.0), std::pair("s", 1e6)})
        if (text.ends_with(unit)) {
            microseconds = length;
            text.remove_suffix(std::string_view(unit).size());
            break;
        }
    double total = 0;
    for (auto const field : text::split(text, ':')) {
        auto const number = numbers::parse<double>(field);
        if (!number) return false;
        total = total * 60 + *number;
    }
    return std::isfinite(total) && total * microseconds >= 1;
}

} // namespace aiselkwin_core::ffmpeg::gate
