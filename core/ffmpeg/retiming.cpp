/*
 * Works out how a filter changes the times of what passes through it, by evaluating its expression
 * at a few sample moments. Expression reads by recursive descent: sum() calls product(), that
 * calls factor(), and each takes its part off the front of the same remaining text, so one object
 * serves for one evaluation. What can't be read becomes NaN, which spreads through the arithmetic,
 * fails the comparisons in retiming_of() and so ends as no answer. memory_of() stands apart and
 * goes by the filter's name alone.
 */
#include "core/ffmpeg/retiming.h"

#include "core/base/numbers.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <string_view>

namespace aiselkwin_core::ffmpeg {

namespace {

constexpr double unknown = std::numeric_limits<double>::quiet_NaN(); // which makes unknown all that it enters

// What an expression is worked out for, in seconds.
struct Moment {
    double time, start, rate;
};

// Sums, products and brackets: what people write there.
class Expression {
public:
    Expression(std::string_view text, Moment const& moment) : rest_(text), moment_(moment) {}

    double value() {
        double const result = sum();
        // Text left over means that the expression wasn't understood to its end, as the ")" in
        // "PTS)".
        return rest_.empty() ? result : unknown;
    }

private:
    bool take(char wanted) {
        // Nothing is taken off unless the wanted sign comes next, so callers can try one sign
        // after the other.
        auto const next = std::min(rest_.find_first_not_of(' '), rest_.size());
        if (next == rest_.size() || rest_[next] != wanted) return false;
        rest_.remove_prefix(next + 1);
        return true;
    }

    double sum() {
        double result = product();
        while (true)
            if (take('+'))
                result += product();
            else if (take('-'))
                result -= product();
            else
                return result;
    }

    double product() {
        double result = factor();
        while (true)
            if (take('*'))
                result *= factor();
            else if (take('/'))
                result /= factor();
            else
                return result;
    }

    double factor() {
        constexpr int deepest = 50;
        // Brackets and minus signs call factor() again, so a long row of "(" would otherwise use
        // up the stack.
        if (depth_ > deepest) return unknown;
        ++depth_;
        double result = unknown;
        if (take('-')) {
            result = -factor();
        } else if (take('(')) {
            result = sum();
            if (!take(')')) result = unknown;
        } else {
            result = named(word());
        }
        --depth_;
        return result;
    }

    std::string_view word() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(' '), rest_.size()));
        auto const word = rest_.substr(0, rest_.find_first_of(" +-*/()"));
        rest_.remove_prefix(word.size());
        return word;
    }

    double named(std::string_view word) const {
        if (word == "PTS" || word == "T") return moment_.time;
        if (word == "STARTPTS" || word == "STARTT") return moment_.start;
        // Pictures counted from the first one at a steady rate: (100 - 60) * 25 = 1000.
        if (word == "N") return (moment_.time - moment_.start) * moment_.rate;
        if (word == "FRAME_RATE" || word == "FR" || word == "SR" || word == "SAMPLE_RATE")
            return moment_.rate;
        // Times are in seconds here, so "PTS+10/TB" comes out ten seconds later.
        if (word == "TB") return 1;
        return numbers::parse<double>(word).value_or(unknown);
    }

    std::string_view rest_;
    // Only a reference: the Moment has to live until value() has returned.
    Moment const& moment_;
    int depth_ = 0;
};

// False as soon as one side is NaN, which retiming_of() relies on.
bool same(double a, double b) {
    return std::abs(a - b) < 1e-6;
}

} // namespace

std::optional<Retiming> retiming_of(graph::FilterNode const& filter) {
    bool const is_tempo = filter.name == "atempo";
    if (filter.params.empty() || (!is_tempo && filter.name != "setpts" && filter.name != "asetpts"))
        return Retiming();
    auto const& written = filter.params.front().value;
    auto const at = [&](Moment const& moment) { return Expression(written, moment).value(); };
    if (is_tempo) {
        // NaN isn't greater than 0 either, so an unreadable tempo gives none.
        double const tempo = at({});
        return tempo > 0 ? std::optional(Retiming{.factor = 1 / tempo}) : std::nullopt;
    }
    // A straight line, whatever the film's rate is.
    double const at_zero = at({0, 0, 25}), factor = (at({100, 0, 25}) - at_zero) / 100;
    auto const on_line = [&](double time) { return factor * time + at_zero; };
    double const later = at({100, 60, 25});
    // With a start at 60, "PTS-STARTPTS" gives 40 at 100, not 100. It then has to be what the line
    // gives for 40, the time since the start.
    bool const counts_anew = !same(later, on_line(100));
    // The probe at 50 has another rate, which finds curves and whatever hangs on the rate: "N/25"
    // gives 100 at 100, but 60 at 50. Written as !(factor > 0) so that NaN is refused too.
    if (!(factor > 0) || !std::isfinite(factor) || !same(at({50, 0, 30}), on_line(50)) ||
        (counts_anew && !same(later, on_line(40))))
        return std::nullopt;
    // Set to exactly 1, because only_shifts() compares without tolerance.
    return Retiming{.factor = same(factor, 1) ? 1 : factor, .shift = at_zero, .counts_anew = counts_anew};
}

Memory memory_of(graph::FilterNode const& filter) {
    constexpr std::string_view before[] = {"acrossfade",    "concat", "loop", "select",
                                           "silenceremove", "tpad",   "xfade"};
    constexpr std::string_view whole[] = {"areverse", "palettegen", "reverse", "thumbnail", "tile"};
    if (std::ranges::count(whole, filter.name) > 0) return Memory::Whole;
    return std::ranges::count(before, filter.name) > 0 ? Memory::Before : Memory::None;
}

} // namespace aiselkwin_core::ffmpeg
