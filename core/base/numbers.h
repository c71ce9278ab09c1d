#pragma once

// Numbers as text, the same on every desktop: the locale never turns 0.5 into 0,5 in an ffmpeg command.

#include <charconv>
#include <cmath>
#include <concepts>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::numbers {

// The whole text must be the number: no spaces, no leading plus. Doubles may have an exponent; "inf" and
// "nan" are read.
template <class Number> std::optional<Number> parse(std::string_view text, int base = 10) {
    Number value{};
    std::from_chars_result result{};
    if constexpr (std::integral<Number>)
        result = std::from_chars(text.data(), text.data() + text.size(), value, base);
    else
        result = std::from_chars(text.data(), text.data() + text.size(), value);
    if (result.ec != std::errc{} || result.ptr != text.data() + text.size() || text.empty())
        return std::nullopt;
    return value;
}

// The same with an optional plus before it, as programs that print signs write it.
template <class Number> std::optional<Number> parse_signed(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    return parse<Number>(text);
}

// The shortest text that reads back as the same number, without an exponent: "0.1", "25", "0.0000001".
std::string to_text(double value);
// Rounded to so many digits after the point: fixed(2, 3) is "2.000".
std::string fixed(double value, int digits);

// The nearest value that the type can hold; undefined numbers become zero. A plain cast of such a number is
// undefined.
template <std::integral Int> Int saturate(double value) {
    if (std::isnan(value)) return 0;
    if (value <= static_cast<double>(std::numeric_limits<Int>::min())) return std::numeric_limits<Int>::min();
    if (value >= static_cast<double>(std::numeric_limits<Int>::max())) return std::numeric_limits<Int>::max();
    return static_cast<Int>(value);
}

} // namespace aiselkwin_core::numbers
