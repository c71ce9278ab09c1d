/*
 * Edits the text of a filter graph, with flow::follow telling which stream reaches which filter.
 * Each function that changes a graph follows it once, then walks its steps or outlets from the
 * last to the first, so that the places found before any edit still hold for the filters yet to
 * come. Chains that must stand in front would move all places, so Readers gathers them and they
 * are added at the very end. Streams name their maker by its index in the steps, which therefore
 * have to come from the same call of follow().
 */
#include "core/ffmpeg/rewiring.h"

#include "core/base/numbers.h"
#include "core/ffmpeg/reading.h"

#include <algorithm>
#include <fmt/format.h>
#include <ranges>

namespace aiselkwin_core::ffmpeg::rewiring {

namespace {

using flow::Input;
using flow::Kind;
using flow::Length;
using flow::Step;
using flow::Stream;
using graph::value_of;

// Whoever changes the text goes through them backwards, so that the places before stay right.
std::vector<Step> steps_of(std::string_view text, std::span<Input const> inputs = {}) {
    return flow::follow(text, inputs).steps;
}

// "film0", or the next that the graph hasn't got yet: of two with one name ffmpeg takes either.
std::string new_label(std::string_view name, std::size_t& number, std::string_view graph) {
    // The number is the caller's and goes on counting: labels in chains that Readers still holds
    // aren't in the text yet, so the search alone would give them out twice.
    auto label = fmt::format("{}{}", name, number++);
    while (graph.contains(fmt::format("[{}]", label)))
        label = fmt::format("{}{}", name, number++);
    return label;
}

// Gathers the chains of one walk through a graph. Only inputs with a written label are looked at,
// so with_inputs_named() has to run first where ffmpeg would connect them by itself.
class Readers {
public:
    explicit Readers(std::string name) : name_(std::move(name)) {}

    // Has a filter read some of its streams through others: "[a][b]xfade" becomes "[a][faded0]xfade". `filters_for`:
    // empty for those that it reads as before.
    template <class FiltersFor>
    void add(std::string& text, graph::FilterNode const& filter, FiltersFor const& filters_for) {
        std::string labels;
        bool any = false;
        for (std::size_t at = 0; at < filter.input_labels.size(); ++at) {
            auto label = filter.input_labels[at];
            if (std::string const filters(filters_for(at)); !filters.empty()) {
                auto inner = new_label(name_, number_, text);
                text_ += fmt::format("[{}]{}[{}];", label, filters, inner);
                label = std::move(inner);
                any = true;
            }
            labels += fmt::format("[{}]", label);
        }
        // Without a new chain the text stays as it was written.
        if (!any) return;
        // All between the last separator and the filter's name are its labels. In
        // "scale=2[a];[a][b]xfade" the ";" is at 10 and the name at 17, so 11 to 17 is replaced.
        // Where nothing is found, npos + 1 wraps to 0, the start of the text.
        auto const begin = text.find_last_of(";,", filter.start) + 1; // also where there is none
        text.replace(begin, filter.start - begin, labels);
    }
    // "[b]fps=25[faded0];", which has to stand in front of the graph.
    [[nodiscard]] std::string in_front_of(std::string const& text) const { return text_ + text; }

private:
    std::string name_, text_;
    std::size_t number_ = 0;
};

} // namespace

std::string with_inputs_named(std::string text, std::span<Input const> inputs) {
    auto const flow = flow::follow(text, inputs);
    // An added film may have no sound, and ffmpeg then takes what is left.
    auto const is_certain = [&](Stream const& stream) {
        // A stream that comes from no numbered input gets inputs.size(), which the return below
        // takes as uncertain.
        auto const own = numbers::parse<std::size_t>(stream.from).value_or(inputs.size());
        bool may_lack = false, is_left = false;
        // Say input 1 is a film, input 2 a song, and "amix" takes two sounds. For the second,
        // input 1 sets may_lack, and the song, which nothing has taken, sets is_left: so "[1:a]"
        // isn't written. The loaded film's own sound stays certain, since `at` begins at 1, and so
        // do pictures, for which the loop doesn't run.
        for (std::size_t at = 1; at < inputs.size() && stream.kind == Kind::Sound; ++at) {
            if (!inputs[at].kinds.contains(Kind::Sound)) continue;
            may_lack |= at <= own && inputs[at].kinds.contains(Kind::Picture);
            is_left |= !flow.taken.contains({at, Kind::Sound});
        }
        return own < inputs.size() && !(may_lack && is_left);
    };
    std::size_t number = 0;
    for (auto const& [filter, gets] : flow.steps | std::views::reverse) {
        // Labelled inputs come first in `gets`, so what is behind them has been connected without
        // a label.
        auto const unnamed = std::span(gets).subspan(filter.input_labels.size());
        auto const first = std::ranges::find_if( // behind its chain's
            unnamed, [](Stream const& stream) { return !stream.made_in; });
        // One input from the filter before it: the comma between them already says so.
        bool const is_in_chain = gets.size() == 1 && gets.front().made_in;
        // What lies on a later part comes at the film's times, which count until its chain ends.
        bool const is_on_later = filter.name == "overlay" && gets.front().begin > 0;
        if (is_in_chain || is_on_later) continue;
        std::string carried, taken;
        for (auto count = first - unnamed.begin(); count > 0; --count)
            carried += fmt::format("[{}]", new_label("chain", number, text));
        // Stops at the first uncertain one. Labels count by their order, so a later stream written
        // without it would move into its place.
        for (auto const& stream : std::span(first, std::find_if_not(first, unnamed.end(), is_certain)))
            taken += fmt::format("[{}:{}]", stream.from, stream.kind == Kind::Sound ? 'a' : 'v');
        text.insert(filter.start, carried + taken);
        // A chain can't hand over by comma and take labels too, so the comma becomes a label and a
        // ";". The insertion went in behind that comma, so searching backwards from filter.start
        // still finds it.
        if (!carried.empty()) text.replace(text.rfind(',', filter.start), 1, carried + ";");
    }
    return text;
}

// `source` is the number of the input whose streams are meant. Only where they enter counts: what
// a filter has made of them is passed over.
std::string with_first(std::string text, Kind kind, std::string_view filters, std::uint32_t source) {
    auto const number = std::to_string(source);
    Readers readers(kind == Kind::Sound ? "sound" : "film");
    auto const steps = steps_of(text);
    for (auto const& [filter, gets] : steps | std::views::reverse) {
        if (std::string_view(text).substr(filter.start).starts_with(filters))
            continue; // or a command is fitted once more
        auto const& labels = filter.input_labels;
        auto const is_wanted = [&](std::size_t at) {
            auto const& stream = gets[at];
            // Subtitles of pictures come when they change, and would never get through a filter that counts on more.
            bool const is_subtitle = at < labels.size() && labels[at].contains(":s");
            return !stream.made_in && stream.from == number && stream.kind == kind && !is_subtitle;
        };
        // A single input needs no label, as the filters go before it in its own chain. With
        // several, "[0:v][1:v]yadif,overlay" would hand both to the first filter, so each wanted
        // one gets a chain of its own.
        if (gets.size() < 2 && is_wanted(0))
            text.insert(filter.start, fmt::format("{},", filters));
        else
            readers.add(text, filter,
                        [&](std::size_t at) { return is_wanted(at) ? filters : std::string_view(); });
    }
    return readers.in_front_of(text);
}

std::string with_form_of_mixes(std::string text, std::string_view filters) {
    constexpr std::string_view mixing[] = {"amix", "concat", "acrossfade"};
    if (text.contains(filters)) return text; // a command is fitted once more
    Readers readers("mixed");
    auto const steps = steps_of(text);
    for (auto const& [filter, gets] : steps | std::views::reverse) {
        auto const first = std::ranges::find(gets, Kind::Sound, &Stream::kind);
        // Left alone are filters that don't mix, those that get no sound, those where all that
        // comes in holds the film, and those whose first sound comes straight from an "aformat".
        if (std::ranges::count(mixing, filter.name) == 0 || first == gets.end() ||
            std::ranges::all_of(gets, &Stream::holds_film) ||
            (first->made_in && steps[*first->made_in].filter.name == "aformat"))
            continue;
        readers.add(text, filter,
                    [&](std::size_t at) { return &gets[at] == &*first ? filters : std::string_view(); });
    }
    return readers.in_front_of(text);
}

std::string with_mixes_whole(std::string text, std::span<Input const> inputs) {
    constexpr std::string_view trace = "apad=pad_dur=0.001";
    if (text.contains(trace)) return text; // a command is fitted once more
    Readers readers("whole");
    auto const steps = steps_of(text, inputs);
    for (auto const& [filter, gets] : steps | std::views::reverse) {
        auto const film = std::ranges::find(gets, "0", &Stream::from);
        if (filter.name != "amix") continue;
        // The film's own sound gets the silence; where none comes in, the first input does.
        auto const& first = film == gets.end() ? gets.front() : *film; // another film's
        bool const has_end = film != gets.end() && film->end && !film->goes_on();
        auto const silence =
            (has_end ? fmt::format("apad=whole_dur={},", *film->length()) : std::string()).append(trace);
        readers.add(text, filter,
                    [&](std::size_t at) { return &gets[at] == &first ? silence : std::string(); });
    }
    return readers.in_front_of(text);
}

std::string with_fades_ready(std::string text, std::string_view usual_rate, std::span<Input const> inputs) {
    Readers readers("faded");
    auto const steps = steps_of(text, inputs);
    for (auto const& [filter, gets] : steps | std::views::reverse) {
        if (filter.name != "xfade" || gets.size() != 2) continue;
        // Found by its name or its place, and empty where ffmpeg's time forms don't fit.
        auto const time_of = [&](std::string_view name, std::size_t place) {
            auto const time = reading::read_time(value_of(filter, name, {}, place));
            return time ? Length(time->size.seconds()) : std::nullopt;
        };
        // The fade has to be over when the first film ends: 10 seconds with a fade of 1 leave 9 as
        // the latest begin. With an unknown length no begin is too late.
        auto const latest =
            gets[0].length() ? *gets[0].length() - time_of("duration", 1).value_or(1) : flow::never;
        // An offset of 9.5 becomes "offset=9.000" then; one that can't be read is empty, which is
        // never greater, and stays. This comes before readers.add(), whose edit lies in front of
        // the filter and would move the places of its parameters.
        for (auto const& [value, key, start, end] : filter.params | std::views::reverse)
            if (key == "offset" && latest >= 0 && time_of("offset", 2) > latest)
                text.replace(start, end - start, fmt::format("offset={:.3f}", latest));

        auto const has_rate = [](Stream const& stream) {
            return stream.keeps_rate && stream.rate.starts_with("fps=");
        };
        // The first input with a rate set by "fps" decides for both; only without one does the
        // usual rate count.
        auto const chosen = std::ranges::find_if(gets, has_rate);
        auto const rate = chosen == gets.end() ? fmt::format("fps={}", usual_rate) : chosen->rate;
        // The "tpad" check also keeps a graph that has been through here from getting a second
        // one.
        auto const& first = gets[0];
        // Passages of one film come one after the other: the second would wait behind a picture that stands.
        bool const has_to_stand =
            first.from != gets[1].from && !(first.made_in && steps[*first.made_in].filter.name == "tpad");
        readers.add(text, filter, [&](std::size_t at) {
            // Also where it has that rate: right behind another fade the next film would lose its first pictures.
            if (at == 0 && has_to_stand) return rate + ",tpad=stop=-1:stop_mode=clone";
            return has_rate(gets[at]) && gets[at].rate == rate ? std::string() : rate;
        });
    }
    return readers.in_front_of(text);
}

std::string with_passages_ended(std::string text, std::span<Input const> inputs) {
    auto const steps = steps_of(text, inputs);
    // The first step on the stream's way that is a "trim" or joins several streams decides: only a
    // "trim" makes it a passage.
    auto const is_passage = [&](Stream const& stream) {
        auto const way = flow::way_of(stream, steps);
        auto const cut = std::ranges::find_if(
            way, [&](auto at) { return steps[at].filter.name == "trim" || steps[at].gets.size() > 1; });
        return cut != way.end() && steps[*cut].filter.name == "trim";
    };
    for (auto const& [filter, gets] : steps | std::views::reverse) {
        auto const length = gets.front().length();
        // Without a finite length there is no end to write down.
        if (filter.name != "fps" || !length || length == flow::never || !is_passage(gets.front())) continue;
        auto const end = fmt::format(",trim=duration={:.3f}", *length);
        // Looks right behind the filter, so that a second run adds nothing.
        if (!std::string_view(text).substr(filter.end).starts_with(end)) text.insert(filter.end, end);
    }
    return text;
}

std::string with_rate(std::string text, std::string_view usual, std::string_view chosen) {
    std::size_t number = 0;
    auto const flow = flow::follow(text);
    for (auto const& [stream, label] : flow.outlets | std::views::reverse) {
        auto const& filter = flow.steps[*stream.made_in].filter;
        // A rate made by a filter counts only while nobody has chosen one.
        bool const is_known = chosen.empty() && !stream.rate.empty();
        // Chosen "30" gives "fps=30"; with none chosen, a stream at "fps=24" keeps that, and one
        // without a rate gets the usual one.
        auto const rate = is_known && stream.rate.starts_with("fps=")
                              ? stream.rate
                              : fmt::format("fps={}", chosen.empty() ? usual : chosen);
        bool const is_right = stream.keeps_rate && (is_known || stream.rate == rate);
        if (stream.kind != Kind::Picture || is_right) continue;
        if (filter.name != "concat") {
            // Goes between the filter and its output labels, which then name what "fps" gives.
            text.insert(filter.end, "," + rate);
            continue;
        }
        // A sound may come out beside it.
        bool const has_label = !filter.output_labels.empty();
        // Takes the first label behind "concat", where its pictures come out. Without labels the
        // range is empty: "concat" becomes "concat[made0];[made0]fps=25", and the end stays
        // unnamed as before.
        auto const begin = has_label ? text.find('[', filter.end) : filter.end;
        auto const end = has_label ? text.find(']', begin) + 1 : begin;
        auto const outer = text.substr(begin, end - begin),
                   inner = fmt::format("[{}]", new_label("made", number, text));
        text.replace(begin, end - begin, inner);
        // Added at the end of the text, so no place found earlier moves.
        text += fmt::format(";{}{}{}", inner, rate, outer);
    }
    return text;
}

} // namespace aiselkwin_core::ffmpeg::rewiring
