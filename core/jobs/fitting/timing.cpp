#include "core/ffmpeg/clock.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace clock = ffmpeg::clock;
namespace reading = ffmpeg::reading;

bool filters_a_part(Command const& command) {
    auto const part = command.stretch();
    return (!part.start.is_zero() || part.length) &&
           std::ranges::any_of(command.written(), reading::holds_graph);
}

// With "-copyts" filters see the film's clock wherever it is sought, and a "-to" that may count from either place is
// the gate's to refuse.
bool has_own_clock(Command const& command) {
    return std::ranges::any_of(command.options, [&](Option const& option) {
        return option.name == "-copyts" || (option.name == "-to" && !command.start.is_zero());
    });
}

// As it was written, or since a copied picture else begins at the next key frame.
bool belongs_in_film(Command const& command) {
    bool const copies = command.inputs.empty() && reading::copies_video(command.output_arguments());
    return !command.start.is_zero() || copies;
}

} // namespace

void settle_clock(Command& command, Film const& film) {
    if (!filters_a_part(command) || has_own_clock(command)) return;
    using clock::Clock;
    auto const options = command.written();
    auto const part = command.stretch();
    bool const alone = clock::must_see_part_alone(options, part);
    auto const of_ffmpeg = alone || !command.start.is_zero() ? Clock::Part : Clock::Film;
    auto const meant = clock::meant_by(options, part, film, of_ffmpeg);
    bool const lends = belongs_in_film(command) && std::ranges::all_of(options, clock::can_be_lent);
    if (meant == Clock::Film && !alone && !lends) return command.seek_in_output();

    command.seek_in_film();
    for (auto& [name, value] : command.options)
        if (reading::holds_graph({name, value}))
            value = clock::with_clock_lent({name, *value}, meant, command.start);
    if (!alone) return;
    command.part = part.length;
    if (command.inputs.empty()) command.remove({"-t"}); // others may go on for longer
}

} // namespace aiselkwin_core::jobs::fitting
