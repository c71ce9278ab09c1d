/*
 * Works out from the moments that filters name whether a command's times count from the film's
 * beginning or the part's, and rewrites graphs so that such filters see the clock they were
 * written for. meant_by measures the same moments against both clocks, and with_clock_lent takes
 * the chosen clock and puts shifts of the timestamps around the filters. The functions walk the
 * steps of flow::follow in order, since a filter that ends the clock changes what the times behind
 * it mean.
 */
#include "core/ffmpeg/clock.h"

#include "core/base/text.h"
#include "core/ffmpeg/clock/moments.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/retiming.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::clock {

using graph::FilterNode;

namespace {

bool waits_for_end(FilterNode const& filter) {
    return memory_of(filter) == Memory::Whole;
}

// Times behind such a filter count from the part's beginning on either clock.
bool ends_clock(FilterNode const& filter) {
    // A filter for which no retiming is found counts as ending the clock, like one that does more
    // than shift the times.
    auto const retiming = retiming_of(filter);
    return !retiming || !retiming->only_shifts() || waits_for_end(filter);
}

bool needs_part(FilterNode const& filter) {
    return ends_clock(filter) || memory_of(filter) != Memory::None || fades_in_from_zero(filter);
}

// The steps before such a filter, where the film itself goes through it.
std::span<flow::Step const> before(std::vector<flow::Step> const& steps,
                                   bool (*is_wanted)(FilterNode const&)) {
    // Steps that get only other streams can't end the search. If no filter is wanted, all the
    // steps are returned, which must_see_part_alone recognises by the equal size.
    auto const found = std::ranges::find_if(steps, [&](flow::Step const& step) {
        return std::ranges::any_of(step.gets, &flow::Stream::holds_film) && is_wanted(step.filter);
    });
    return {steps.begin(), found};
}

Moments moments_of(std::span<gate::WrittenOption const> options, double frame_rate) {
    Moments moments;
    for (auto const& option : options) {
        if (!reading::holds_graph(option)) continue;
        auto const steps = flow::follow(*option.value).steps;
        for (auto const& step : before(steps, ends_clock))
            moments.add(step.filter, frame_rate);
    }
    return moments;
}

// How badly a clock goes with the moments, the worse first.
struct Misfit {
    std::uint64_t black; // whole seconds of the part: who writes a fade rounds the film's length
    std::ptrdiff_t outside;
    auto operator<=>(Misfit const&) const = default;
};
Misfit misfit(Moments const& moments, Duration start, Duration length) {
    auto const end = start + length;
    // Each side is capped at the length. Take a part of ten seconds from 20 s and a picture lit
    // until 8 s: on the part's clock the end costs 10 - 8 = 2 s, on the film's 30 - 8 = 22 s,
    // capped to 10.
    auto const black = std::min(moments.lit_from - start, length) + std::min(end - moments.lit_until, length);
    // A moment exactly at the start or the end counts as inside.
    auto const is_outside = [&](Duration moment) { return moment < start || moment > end; };
    return {black.whole_seconds(), std::ranges::count_if(moments.named, is_outside)};
}

bool names_moments(FilterNode const& filter) {
    Moments moments;
    // Only whether a moment is named matters here, so any usual frame rate would do.
    moments.add(filter, 25);
    return !moments.named.empty();
}

} // namespace

Clock meant_by(std::span<gate::WrittenOption const> options, reading::Stretch const& part,
               probe::MediaInfo const& film, Clock of_ffmpeg) {
    auto const moments = moments_of(options, film.frame_rate.value_or(25));
    // A film length of zero is treated as unknown; otherwise it would limit the part to nothing.
    auto const length = part.within(film.duration.is_zero() ? Duration::longest() : film.duration);
    auto const on_film = misfit(moments, part.start, length), on_part = misfit(moments, {}, length);
    // Also the case when the part begins at zero, as both clocks are then the same, and when no
    // filter names a moment.
    if (on_film == on_part) return of_ffmpeg;
    return on_film < on_part ? Clock::Film : Clock::Part;
}

// A part from the film's very beginning needs this only for filters that wait for the end. For a
// later one, changes of speed, filters with a memory and fade-ins from zero count too.
bool must_see_part_alone(std::span<gate::WrittenOption const> options, reading::Stretch const& part) {
    // Beside a change of speed, a length alone is that of the result: "ten seconds, four times as fast".
    auto const is_wanted = part.start.is_zero() ? waits_for_end : needs_part;
    return std::ranges::any_of(options, [&](gate::WrittenOption const& option) {
        if (!reading::holds_graph(option)) return false;
        auto const steps = flow::follow(*option.value).steps;
        return before(steps, is_wanted).size() < steps.size();
    });
}

// A simple graph without a semicolon can be lent the clock. Any other graph only if none of its
// filters names a moment.
bool can_be_lent(gate::WrittenOption const& option) {
    return !reading::holds_graph(option) ||
           (!reading::holds_complex_graph(option) && !option.value->contains(';')) ||
           std::ranges::none_of(graph::parse_filtergraph(*option.value), names_moments);
}

std::string with_clock_lent(gate::WrittenOption const& option, Clock meant, Duration start) {
    std::string text(*option.value);
    auto const steps = flow::follow(text).steps;
    // With the part's clock meant this is zero, so only the subtitle filters borrow.
    auto const end = meant == Clock::Film ? before(steps, ends_clock).size() : 0;
    for (auto at = steps.size(); at-- > 0;) { // backwards, so that the places before stay right
        auto const& [filter, gets] = steps[at];
        bool const has_film_alone = gets.size() == 1 && gets.front().from == "0";
        bool const borrows = filter.name == "subtitles" || filter.name == "ass" ||
                             (at < end && has_film_alone && names_moments(filter));
        double const behind = start.seconds() + gets.front().origin; // none once it is lent
        if (!borrows || filter.params.empty() || std::abs(behind) < 1e-6) continue;
        std::string_view const filter_name =
            flow::kind_of(filter) == flow::Kind::Sound ? "asetpts" : "setpts";
        // With a start of 20 s and an origin of zero, a fade becomes
        // "setpts=PTS+20/TB,fade=...,setpts=PTS-20/TB": it sees the film's times, and the filters
        // behind it get the part's again.
        auto const lent = fmt::format("{}=PTS+{}/TB,", filter_name, behind);
        auto const returned = fmt::format(",{}=PTS-{}/TB", filter_name, behind);
        // The end goes first, because an insertion at the start would move it.
        text.insert(filter.end, returned);
        text.insert(filter.start, lent);
        // Where two neighbours both borrow, the first gives back what the second lends again. That
        // pair cancels out and shrinks to the comma between the filters.
        text = text::replace_all(text, returned + "," + lent, ",");
    }
    return text;
}

} // namespace aiselkwin_core::ffmpeg::clock
