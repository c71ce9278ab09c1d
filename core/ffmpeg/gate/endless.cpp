/*
 * Tells whether a command would go on writing without end, and names the input or filter to blame.
 * endless_part looks for a time limit on the output first, then for something that repeats, and
 * last weighs the lengths of the output's streams against the options that could stop them.
 * endless_source judges a single input by its own options. Time limits and frame counts all pass
 * through is_positive_time, so a limit of zero counts as none.
 */
#include "core/ffmpeg/gate/endless.h"

#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/reading.h"

#include <algorithm>
#include <vector>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

using Options = std::span<WrittenOption const>;

bool has(Options options, std::string_view name) {
    return std::ranges::find(options, name, &WrittenOption::name) != options.end();
}

// "-frames:v 1" ends what goes on with pictures. "-frames:a" ends only sounds: if a picture lasts longer than they do,
// ffmpeg goes on without end.
bool ends_by_frames(Options options, std::span<flow::Stream const> streams) {
    using enum flow::Kind;
    bool const only_sounds = std::ranges::count(streams, Picture, &flow::Stream::kind) == 0;
    bool const has_endless_picture = std::ranges::any_of(
        streams, [](auto const& stream) { return stream.kind == Picture && stream.goes_on(); });
    return std::ranges::any_of(options, [&](WrittenOption const& option) {
        auto const name = option.name == "-vframes" ? "-frames:v" : option.name;
        // The frame count is read as if it were a time, which is enough to tell 0 from 1 and more.
        return is_positive_time(option.value.value_or("")) &&
               (name == "-frames" || (name.starts_with("-frames:v") && has_endless_picture) ||
                (name.starts_with("-frames:a") && only_sounds));
    });
}

} // namespace

std::optional<std::string> endless_source(ExtraInput const& input) {
    if (input.bounded) return std::nullopt;
    auto const* const generator = std::get_if<Generator>(&input.source);
    if (!generator) return input.loop_option;
    auto const source = graph::parse_filtergraph(generator->text).front();
    // "color=c=black:s=1280x720" has no duration and gives "color"; with ":d=5" added, it ends and
    // gives none. Only the first filter of the text is asked.
    bool const ends = is_positive_time(graph::value_of(source, "duration", "d"));
    return ends ? std::nullopt : std::optional(source.name);
}

std::optional<std::string> endless_part(PreparedCommand const& command) {
    auto const options = pair_output_options(command.output_options);
    // A -t outranks -to even if it limits nothing: "-t 0 -to 5" isn't taken as bounded.
    auto const end = reading::last_value(options, "-t");
    if (is_positive_time((end ? end : reading::last_value(options, "-to")).value_or(""))) return std::nullopt;

    // Only a candidate so far: it is returned if the streams below turn out to go on with nothing
    // to stop them.
    std::optional<std::string> name;
    for (auto const& input : command.extra_inputs)
        if (!name) name = endless_source(input);
    for (auto const& option : options)
        if (reading::holds_graph(option) && !name)
            for (auto const& filter : graph::parse_filtergraph(*option.value))
                if (flow::repeats_for_ever(filter)) name = filter.name;

    auto const inputs = reading::known_inputs(command);
    auto streams = reading::made_streams(options, inputs);
    // Where nobody chooses, ffmpeg takes the best stream of each kind, from whichever input has it.
    if (!has(options, "-map"))
        for (auto const& input : inputs)
            for (auto& stream : streams)
                if (input.length == flow::never && !stream.made_in && input.kinds.contains(stream.kind))
                    stream.end = flow::never;

    auto const is_any = [&](bool of_graph, bool goes_on) {
        return std::ranges::any_of(streams, [&](flow::Stream const& stream) {
            return stream.made_in.has_value() == of_graph && stream.goes_on() == goes_on;
        });
    };
    if (!is_any(true, true) && !is_any(false, true)) return std::nullopt;
    // ffmpeg hears of the end of a graph's stream only when all that comes out of that graph has ended.
    bool const waits_for_graph =
        is_any(true, true) && std::ranges::count_if(streams, [](flow::Stream const& stream) {
                                  return stream.made_in.has_value();
                              }) > 1;
    // -shortest needs a stream that ends. One of unknown length passes for such a stream, since an
    // empty end doesn't equal "never".
    bool const ends_shortest = has(options, "-shortest") && (is_any(true, false) || is_any(false, false));
    // If a graph gives an endless picture and a sound of ten seconds, two streams are made by
    // graphs and one goes on, so neither -shortest nor "-frames:v 1" is accepted as an end.
    return !waits_for_graph && (ends_shortest || ends_by_frames(options, streams)) ? std::nullopt : name;
}

bool is_positive_time(std::string_view text) {
    auto const time = reading::read_time(text);
    // "0.0000005" is 500 nanoseconds, less than one step of that clock, and so counts like zero.
    return time && !time->negative && time->size >= Duration::of_nanoseconds(1000); // what ffmpeg counts in
}

} // namespace aiselkwin_core::ffmpeg::gate
