#pragma once

// The one reader of time codes that the model or the user wrote, and the fixed forms in which positions are
// shown.

#include "core/base/duration.h"

#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::gate {
struct PreparedCommand;
struct WrittenOption;
} // namespace aiselkwin_core::ffmpeg::gate

namespace aiselkwin_core::media::timecode {

// "90", "1.5", "1:30", "00:01:30.250", "1.02:03:04" (days first). Either "." or "," begins the fraction, of
// at most nine digits. None for anything else.
std::optional<Duration> parse_ms(std::string_view text);
// One part of a time code: digits only.
std::optional<std::uint64_t> parse_part(std::string_view text);

std::string format_hms_millis(Duration time); // "26:03:04.500"; the hours are not wrapped
std::string format_hms(std::uint64_t seconds);

// What the model is told when a position lies at or beyond the end of the media; none when it lies inside, or
// when the media's duration is not known.
std::optional<std::string> range_text(Duration position, Duration media, std::string_view label);

// The time that the last occurrence of an ffmpeg option gives; none when it is absent or has no value.
struct Unreadable {};
[[nodiscard]] std::expected<std::optional<Duration>, Unreadable>
last_time_option(std::span<ffmpeg::gate::WrittenOption const> options, std::string_view name);

// The stretch of the loaded video that an ffmpeg command reads; without a start or an end, from its beginning
// or to its end.
struct TimeRange {
    std::optional<Duration> start;
    std::optional<Duration> end;
};
[[nodiscard]] std::expected<TimeRange, Unreadable>
range_arguments(ffmpeg::gate::PreparedCommand const& command);

} // namespace aiselkwin_core::media::timecode
