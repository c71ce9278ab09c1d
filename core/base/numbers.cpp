/*
 * Doubles become text through to_chars and a fmt format without the locale option, so neither path
 * consults the locale.
 */
#include "core/base/numbers.h"

#include <fmt/format.h>

namespace aiselkwin_core::numbers {

std::string to_text(double value) {
    char buffer[1100]; // the longest double without an exponent
    auto const end = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::fixed).ptr;
    return {buffer, end};
}

std::string fixed(double value, int digits) {
    return fmt::format("{:.{}f}", value, digits);
}

} // namespace aiselkwin_core::numbers
