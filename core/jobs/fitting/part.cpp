#include "core/base/extensions.h"
#include "core/ffmpeg/clock.h"
#include "core/ffmpeg/retiming.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <set>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace clock = ffmpeg::clock;
namespace flow = ffmpeg::flow;
namespace reading = ffmpeg::reading;

// With "-copyts" filters see the film's clock wherever it is sought, and a "-to" that may count from either place is
// the gate's to refuse. A command may be fitted once more.
bool is_settled(Command const& command) {
    return command.read.length || std::ranges::any_of(command.options, [&](auto const& option) {
               return option.name == "-copyts" || (option.name == "-to" && !command.read.start.is_zero());
           });
}

// Where the output seeks, a copied picture begins at the next key frame, and a song or another film loses its beginning,
// too. Subtitles go by the film's clock, and are sought like it where nothing else is added.
bool belongs_in_film(Command const& command) {
    using enum media::MediaKind;
    if (command.adds_any({Subtitle})) return command.copies_picture() && command.adds_subtitles_alone();
    return command.copies_picture() || command.adds_any({Audio, Video});
}

// Through which filters a later part of the film goes that is laid on the film itself. It is to come at its own moments:
// "[0:v]trim=start=2:end=5,negate[b];[0:v][b]overlay=eof_action=pass".
std::set<std::size_t> laid_in_place(std::span<flow::Step const> steps) {
    std::set<std::size_t> all;
    for (auto const& [filter, gets] : steps) {
        if (filter.name != "overlay" || gets.size() != 2) continue;
        auto const &film = gets[0], &part = gets[1];
        bool const is_later =
            film.begin == 0 && part.begin > 0 && part.begin < film.end.value_or(flow::never);
        auto const way = flow::way_of(part, steps);
        if (film.from == "0" && part.from == "0" && is_later) all.insert(way.begin(), way.end());
    }
    return all;
}

} // namespace

void take_part_from_picture(Command& command) {
    auto& inputs = command.inputs;
    auto const name = std::ranges::find(inputs, "-i");
    auto const count = name - inputs.begin();
    if (inputs.end() - name < 2) return;
    // "-ss 30 -i film.mp4 -t 5 -i logo.png"
    bool const goes_on = inputs[0] == "-t" && command.names_film && !command.read.start.is_zero();
    if (inputs[0] != "-ss" && !goes_on) return;
    // Subtitles may be meant to come earlier, unless they end, too.
    auto const kind = media::extensions::kind_of_extension(name[1]);
    bool const has_end = count == 4 && (inputs[2] == "-t" || inputs[2] == "-to");
    bool const is_picture = kind == media::MediaKind::Image;
    if (!has_end && !(is_picture && count == 2)) return;
    if (!is_picture && kind != media::MediaKind::Subtitle) return;
    for (auto at = count; at > 0; at -= 2)
        command.options.insert(command.options.begin(), {inputs[at - 2], inputs[at - 1]});
    inputs.erase(inputs.begin(), name);
}

void begin_at_once(Command& command, Film const& film) {
    bool const has_part = !command.stretch().start.is_zero(); // whose own clock may be meant
    for (auto& option : command.options) {
        if (!reading::holds_graph(option)) continue;
        auto const steps = flow::follow(*option.value, command.known_inputs(film)).steps;
        auto const in_place = has_part ? std::set<std::size_t>() : laid_in_place(steps);
        bool is_moved = false;      // by what stands behind, in the same chain
        std::set<flow::Kind> moved; // anywhere behind
        std::size_t end = 0;
        for (auto at = steps.size(); at-- > 0;) { // so that the places before stay right
            auto const& filter = steps[at].filter;
            auto const kind = flow::kind_of(filter);
            if (filter.ends_chain || !filter.output_labels.empty()) {
                is_moved = false;
                end = filter.end;
            } else if (steps[at + 1].filter.name.ends_with("split")) { // which has several ends
                is_moved = moved.contains(kind);
                end = filter.end;
            }
            bool const is_trim = (filter.name == "trim" || filter.name == "atrim") && !in_place.contains(at);
            if (is_trim && !is_moved && !ffmpeg::graph::value_of(filter, "start", {}, 0).empty())
                option.value->insert(end, filter.name == "trim" ? ",setpts=PTS-STARTPTS"
                                                                : ",asetpts=PTS-STARTPTS");
            if (filter.name == "loop" && !is_moved)
                option.value->insert(filter.end, ",setpts=N/FRAME_RATE/TB");
            auto const retiming = ffmpeg::retiming_of(filter); // behind "setpts=PTS/2" it still begins later
            is_moved |= is_trim || filter.name == "loop" || !retiming || retiming->counts_anew ||
                        retiming->shift != 0;
            if (is_moved) moved.insert(kind);
        }
    }
}

void settle_part(Command& command, Film const& film) {
    using clock::Clock;
    auto const& options = command.options;
    auto const part = command.stretch();
    auto const sought = reading::last_time(options, "-ss");
    if (is_settled(command) || (sought && sought->negative)) return;
    auto const lend_clock = [&](Clock meant) {
        for (auto& option : command.options)
            if (reading::holds_graph(option))
                option.value = clock::with_clock_lent(option, meant, command.read.start);
    };
    bool const in_film = belongs_in_film(command);
    if ((part.start.is_zero() && !part.length) || std::ranges::none_of(options, reading::holds_graph)) {
        if (in_film && sought) command.seek_in_film();
        return lend_clock(Clock::Part);
    }
    bool const alone = clock::must_see_part_alone(options, part);
    auto const of_ffmpeg = alone || !command.read.start.is_zero() ? Clock::Part : Clock::Film;
    auto const meant = clock::meant_by(options, part, film, of_ffmpeg);
    bool const lends = in_film && std::ranges::all_of(options, clock::can_be_lent);
    if (meant == Clock::Film && !alone && !lends) {
        command.seek_in_output();
        return lend_clock(Clock::Part);
    }
    command.seek_in_film();
    lend_clock(meant);
    if (alone) command.read.length = part.length;
}

} // namespace aiselkwin_core::jobs::fitting
