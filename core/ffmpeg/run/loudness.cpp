/*
 * Decides which sound a command feeds to its one "loudnorm", measures it, and writes the figures
 * into the filter's text. loudness_first_pass() runs the steps in order: measured_sound() judges
 * the options alone, a probe then confirms the number of tracks, an analysis run gives the
 * figures, and with_measurement() puts them in. Each step may give up, which ends in an empty
 * result; a full result is a changed copy of the options. All rest on unmeasured_loudnorm(), so
 * what is found can also be rewritten.
 */
#include "core/ffmpeg/run/loudness.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/locate.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/reading.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg::run {

namespace {

using gate::WrittenOption;

// The graph that is one "loudnorm" without a measurement, and written so that one can be put into it. What fills moments
// without sound may stand before it, and what gives the sound its rate back behind it.
std::optional<graph::FilterNode> unmeasured_loudnorm(std::string_view text) {
    auto filters = graph::parse_filtergraph(text);
    // "[0:a]aresample=48000,loudnorm,aformat=s16" is cut down to the loudnorm node, which takes
    // over the label "0:a" so that measured_sound() still sees where the sound comes from.
    if (filters.size() > 1 && filters[0].name == "aresample") {
        filters[1].input_labels = filters[0].input_labels;
        filters.erase(filters.begin());
    }
    if (filters.size() == 2 && filters[1].name == "aformat") filters.pop_back();
    if (filters.size() != 1 || filters[0].raw_name != "loudnorm" || filters[0].hides_colon)
        return std::nullopt;
    // A value without a key is refused because with_measurement() sorts the parameters by key and
    // dereferences it. measured_TP without measured_I does not count as a measurement and is
    // replaced later.
    for (auto const& parameter : filters[0].params)
        if (!parameter.key || *parameter.key == "measured_I") return std::nullopt;
    return filters[0];
}

// The command's only graph, if it is such a one.
WrittenOption const* only_loudnorm(std::span<WrittenOption const> options) {
    // The pointer leads into the caller's options, so these must outlive it.
    auto const graph = std::ranges::find_if(options, reading::holds_graph);
    if (graph == options.end() || std::ranges::count_if(options, reading::holds_graph) != 1) return nullptr;
    return unmeasured_loudnorm(*graph->value) ? &*graph : nullptr;
}

// What the "-map" options of a command take.
struct Maps {
    bool readable = true;
    bool label = false;       // a graph's output: "[a]"
    bool other = false;       // pictures, subtitles
    bool all_audio = false;   // "0:a"
    bool first_audio = false; // "0:a:0"
};

// Sorts one "-map" value into the flags. readable only ever goes to false, so one unclear map
// spoils the whole command: "0:a" and "0:a:0" set a flag, while "0:a:1" or "1:a" make it
// unreadable.
void add_map(Maps& maps, std::string_view value) {
    auto const map = reading::read_map(value);
    if (!map) {
        maps.readable = false;
    } else if (map->label) {
        maps.label = true;
    } else if (map->type.empty()) {
        maps.readable = false; // whatever the input holds
    } else if (map->type != "a") {
        maps.other |= !map->removes;
    } else if (map->input != 0 || map->optional || map->removes || map->index.value_or(0) != 0) {
        maps.readable = false;
    } else {
        (map->index ? maps.first_audio : maps.all_audio) = true;
    }
}

std::string figure(double value) {
    return detect::number_text(value, 2);
}

// Only then does "loudnorm" turn the whole sound up or down. Else it evens piece by piece, and what was measured of all of
// it would leave a short film with loud moments 6 LU too quiet.
bool is_enough_to_turn_up(graph::FilterNode const& loudnorm, detect::LoudnessFigures const& figures) {
    // -24, -2 and 7 are the filter's own defaults. With them, a sound of -30 LUFS with a peak of
    // -9 and a range of 5 passes: the gain is 6 and the new peak -3. At a peak of -6 it would
    // become 0 and fail. All three figures must be present, which with_measurement() tests first.
    auto const chosen = [&](std::string_view name, std::string_view short_name, double usual) {
        return numbers::parse<double>(graph::value_of(loudnorm, name, short_name)).value_or(usual);
    };
    double const gain = chosen("I", "i", -24) - *figures.integrated;
    return *figures.true_peak + gain <= chosen("TP", "tp", -2) && *figures.range <= chosen("LRA", "lra", 7);
}

bool is_within(std::optional<double> value, double low, double high) {
    return value && *value >= low && *value <= high; // also refuses what is no number
}

} // namespace

MeasuredSound measured_sound(gate::PreparedCommand const& command) {
    using enum MeasuredSound;
    auto const options = gate::pair_output_options(command.output_options);
    auto const* const option = only_loudnorm(options);
    if (!option || std::ranges::find(options, "-an", &WrittenOption::name) != options.end())
        return NotCertain;

    constexpr std::string_view simple[] = {"-af", "-filter", "-filter:a", "-filter:a:0"};
    bool const is_complex = reading::holds_complex_graph(*option);
    if (!is_complex && std::ranges::find(simple, option->name) == std::end(simple)) return NotCertain;
    auto const labels = unmeasured_loudnorm(*option->value)->input_labels;
    // A complex graph must name its source, and "0:a" there takes the first audio track. A simple
    // graph gets its sound from the track it is set on and must have no label.
    if (is_complex ? labels.size() != 1 || (labels[0] != "0:a" && labels[0] != "0:a:0") : !labels.empty())
        return NotCertain;

    Maps maps;
    for (auto const& [name, value] : options)
        if (name == "-map" && value) add_map(maps, *value);
    if (!maps.readable) return NotCertain;
    // With "0:a" mapped, a simple filter runs on every audio track, and one measurement fits only
    // if there is a single one; that is left for loudness_first_pass() to check. A label mapped
    // beside it would be a second sound.
    if (maps.all_audio || maps.first_audio) {
        if (maps.label) return NotCertain;
        return maps.all_audio ? OnlyTrack : FirstTrack;
    }
    if (maps.label || maps.other) return maps.label && is_complex ? FirstTrack : NotCertain;
    // Without maps ffmpeg itself picks the track, which is certain only with one input that has
    // one track.
    return command.extra_inputs.empty() ? OnlyTrack : NotCertain;
}

std::optional<std::string> with_measurement(std::string_view loudnorm,
                                            detect::LoudnessFigures const& figures) {
    auto const filter = unmeasured_loudnorm(loudnorm);
    // The lower end is -89 because measured_thresh is written as the loudness minus 10, and -99 is
    // the least that the filter takes.
    if (!filter || !is_within(figures.integrated, -89, 0) || !is_within(figures.range, 0, 99) ||
        !is_within(figures.true_peak, -99, 99) || !is_enough_to_turn_up(*filter, figures))
        return std::nullopt;
    std::array<std::pair<std::string_view, std::string>, 5> const measured{
        {{"measured_I", figure(*figures.integrated)},
         {"measured_TP", figure(*figures.true_peak)},
         {"measured_LRA", figure(*figures.range)},
         {"measured_thresh", figure(*figures.integrated - 10)},
         {"linear", "true"}}};

    std::vector<std::string> parameters;
    auto const is_measured = [&](std::string_view key) {
        return key != "linear" &&
               std::ranges::find(measured, key, [](auto const& m) { return m.first; }) != measured.end();
    };
    bool linear_chosen = false;
    for (auto const& parameter : filter->params) {
        if (is_measured(*parameter.key) || *parameter.key == "print_format") continue;
        linear_chosen |= *parameter.key == "linear";
        // As written: without its quotes a value could end the filter and begin one that nobody approved.
        parameters.emplace_back(loudnorm.substr(parameter.start, parameter.end - parameter.start));
    }
    for (auto const& [key, value] : measured)
        if (key != "linear" || !linear_chosen) parameters.push_back(fmt::format("{}={}", key, value));

    std::string text(loudnorm);
    auto const list = fmt::to_string(fmt::join(parameters, ":"));
    if (!filter->params.empty()) {
        auto const start = filter->params.front().start;
        text.replace(start, filter->params.back().end - start, list);
    } else {
        auto const name_end = text.find(filter->raw_name) + filter->raw_name.size();
        auto const equals = graph::plain_positions(text, "=");
        // The first "=" behind the name may belong to a later filter: in "loudnorm,aformat=s16" it
        // lies beyond filter->end, so an own "=" is added. In "loudnorm=" the list goes right
        // behind the one that is there.
        auto const own = std::ranges::lower_bound(equals, name_end);
        if (own == equals.end() || *own >= filter->end)
            text.insert(name_end, "=" + list);
        else
            text.insert(*own + 1, list);
    }
    // A quote that is never closed would take the figures for its own text.
    auto const again = graph::parse_filtergraph(text);
    auto const changed = std::ranges::find(again, "loudnorm", &graph::FilterNode::name);
    if (again.size() != graph::parse_filtergraph(loudnorm).size() || changed == again.end() ||
        changed->params.size() != parameters.size())
        return std::nullopt;
    return text;
}

std::optional<std::vector<std::string>> loudness_first_pass(std::filesystem::path const& ffmpeg,
                                                            gate::PreparedCommand const& command,
                                                            CancelToken const& cancel, Duration limit) {
    auto const sound = measured_sound(command);
    if (sound == MeasuredSound::NotCertain) return std::nullopt;
    auto const range = reading::stretch(command);
    auto const ffprobe = path_parts::parent(ffmpeg).value_or("") / executable_name(ExecutableRole::Ffprobe);
    auto const media = probe::probe_with_program(ffprobe, command.input, cancel);
    if (!media || media->audio_tracks.empty()) return std::nullopt;
    if (sound == MeasuredSound::OnlyTrack && media->audio_tracks.size() != 1) return std::nullopt;

    auto const run = detect::run_analysis(
        ffmpeg, command.input,
        {.kind = detect::AnalysisKind::Loudness, .start = range.start, .end = range.end()}, true, cancel,
        limit);
    if (!run || !run->loudness) return std::nullopt;
    auto const options = gate::pair_output_options(command.output_options);
    // Not null: measured_sound() is certain only after only_loudnorm() found one in the same
    // options.
    auto const& written = *only_loudnorm(options)->value;
    auto const measured = with_measurement(written, *run->loudness);
    if (!measured) return std::nullopt;
    auto arguments = command.output_options;
    std::ranges::replace(arguments, written, *measured);
    return arguments;
}

} // namespace aiselkwin_core::ffmpeg::run
