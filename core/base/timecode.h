#pragma once

// The one reader of time codes that the model or the user wrote, and the fixed forms in which positions are
// shown.

#include "core/base/duration.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::media::timecode {

// "90", "1.5", "1:30", "00:01:30.250", "1.02:03:04" (days first). Either "." or "," begins the fraction, of
// at most nine digits. None for anything else.
std::optional<Duration> parse_ms(std::string_view text);
// One part of a time code: digits only.
std::optional<std::uint64_t> parse_part(std::string_view text);

std::string format_hms_millis(Duration time); // "26:03:04.500"; the hours are not wrapped
std::string format_hms(std::uint64_t seconds);

} // namespace aiselkwin_core::media::timecode
