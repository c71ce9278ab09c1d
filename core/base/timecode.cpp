/*
 * Turns time codes into durations and back into text. parse_ms() splits at the colons, takes the
 * fraction off the last part, and adds up the rest as whole seconds; a malformed part or an
 * overflow at any step makes the whole result none. Seconds and nanoseconds stay integers
 * throughout, so nothing is rounded on the way in.
 */
#include "core/base/timecode.h"

#include "core/base/numbers.h"
#include "core/base/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::media::timecode {

namespace {

constexpr std::uint64_t most_seconds = 922'337'203'685; // what 64 bits of 100-nanosecond steps hold

// a * factor + b, or none when it overflows
std::optional<std::uint64_t> add_scaled(std::uint64_t a, std::uint64_t factor, std::uint64_t b) {
    std::uint64_t product = 0, sum = 0;
    if (__builtin_mul_overflow(a, factor, &product) || __builtin_add_overflow(product, b, &sum))
        return std::nullopt;
    return sum;
}

// Pads to nine digits to get nanoseconds: "25" becomes "250000000". The digits are checked before
// that, because padding would make even an empty fraction look like a number.
std::optional<std::uint32_t> parse_fraction(std::string_view digits) {
    if (digits.size() > 9) return std::nullopt;
    std::string padded(digits);
    if (!parse_part(digits)) return std::nullopt;
    padded.resize(9, '0');
    return numbers::parse<std::uint32_t>(padded);
}

// A dot in the first part sets days apart from hours. "1.02:03:04" is 86400 + 2 * 3600 + 3 * 60 +
// 4 = 93784 seconds. With days the other parts must stay in their ranges; without them "30:90:00"
// is accepted.
std::optional<std::uint64_t> hours_or_days(std::string_view text, std::uint64_t minutes,
                                           std::uint64_t seconds) {
    auto const split = text::split_once(text, ".");
    if (!split) {
        auto const hours = parse_part(text);
        auto const total_minutes = hours ? add_scaled(*hours, 60, minutes) : std::nullopt;
        return total_minutes ? add_scaled(*total_minutes, 60, seconds) : std::nullopt;
    }
    auto const days = parse_part(split->first);
    auto const hours = parse_part(split->second);
    if (!days || !hours || *hours > 23 || minutes > 59 || seconds > 59) return std::nullopt;
    return add_scaled(*days, 86'400, *hours * 3'600 + minutes * 60 + seconds);
}

} // namespace

std::optional<std::uint64_t> parse_part(std::string_view text) {
    if (!std::ranges::all_of(text, text::is_ascii_digit)) return std::nullopt;
    return numbers::parse<std::uint64_t>(text);
}

std::optional<Duration> parse_ms(std::string_view text) {
    auto const parts = text::split(text::trim(text), ':');
    if (parts.size() > 3) return std::nullopt;
    std::string_view last = parts.back();
    // Zero stands for a code without a fraction, none for a fraction that cannot be read.
    std::optional<std::uint32_t> nanoseconds = 0;
    if (std::size_t const separator = last.find_first_of(".,"); separator != std::string_view::npos) {
        nanoseconds = parse_fraction(last.substr(separator + 1));
        last = last.substr(0, separator);
    }
    auto whole = parse_part(last);
    if (!nanoseconds || !whole) return std::nullopt;
    if (parts.size() > 1) {
        auto const minutes = parse_part(parts[parts.size() - 2]);
        if (!minutes) return std::nullopt;
        // With two parts the first is minutes and may exceed 59: "90:00" is 5400 seconds.
        whole =
            parts.size() == 2 ? add_scaled(*minutes, 60, *whole) : hours_or_days(parts[0], *minutes, *whole);
    }
    if (!whole || *whole > most_seconds) return std::nullopt;
    return Duration(*whole, *nanoseconds);
}

std::string format_hms(std::uint64_t seconds) {
    return fmt::format("{:02}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

std::string format_hms_millis(Duration time) {
    // The division cuts off and never rounds, so the milliseconds stay at 999 or below and need no
    // carry into the seconds.
    return fmt::format("{}.{:03}", format_hms(time.whole_seconds()),
                       time.subsecond_nanoseconds() / 1'000'000);
}

} // namespace aiselkwin_core::media::timecode
