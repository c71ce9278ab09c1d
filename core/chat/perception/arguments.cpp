/*
 * Reads times, numbers and counts out of a tool call's JSON, tolerating the forms that models
 * vary. Optional values distinguish three outcomes: absent, valid, or an error text to hand back
 * to the model. read_range builds on request_time and checks the result against the video's
 * length.
 */
#include "core/chat/perception/arguments.h"

#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/timecode.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::perception {

namespace {

// An explicit null counts as absent, so it is no error.
Json const* given(Json const& arguments, std::string_view key) {
    auto const* const value = json::member(arguments, key);
    return value && !value->is_null() ? value : nullptr;
}

} // namespace

// Text is read as a timecode, a number as seconds: 90 means 00:01:30. Numbers from 1e7 upwards are
// refused before conversion.
std::optional<Duration> time_of(Json const& value) {
    constexpr double most_seconds = 1e7;
    if (auto const text = json::as_text(&value)) return media::timecode::parse_ms(*text);
    auto const number = json::as_number(&value);
    return number && *number < most_seconds ? Duration::of_seconds(*number) : std::nullopt;
}

OrAnswer<std::optional<Duration>> request_time(Json const& arguments, std::string_view key) {
    auto const* const value = given(arguments, key);
    if (!value) return std::nullopt;
    auto const time = time_of(*value);
    if (!time) return std::unexpected(fmt::format("error: {} must be a time like 00:01:30", key));
    return time;
}

OrAnswer<std::optional<double>> request_number(Json const& arguments, std::string_view key) {
    auto const* const value = given(arguments, key);
    if (!value) return std::nullopt;
    auto number = json::as_number(value);
    // Numbers in quotes are accepted too, so "-30" works like -30.
    if (auto const text = json::as_text(value)) number = numbers::parse_signed<double>(text::trim(*text));
    if (!number) return std::unexpected(fmt::format("error: {} must be a number", key));
    return number;
}

std::uint32_t request_count(Json const& arguments) {
    auto const count = json::as_number(json::member(arguments, "count"));
    // Clamping comes before the cast, so a huge count cannot overflow: 2 becomes 4, 6.5 becomes 7,
    // 100 becomes 16.
    return count ? static_cast<std::uint32_t>(std::clamp(std::round(*count), 4.0, 16.0)) : 9;
}

std::optional<std::string> range_text(Duration position, Duration video, std::string_view label) {
    using media::timecode::format_hms_millis;
    // A zero length is unknown and refuses nothing. Otherwise the end itself is already too late:
    // 60 s in a 60 s video is refused.
    if (video.is_zero() || position < video) return std::nullopt;
    return fmt::format("error: {} {} is past the end of the video ({})", label, format_hms_millis(position),
                       format_hms_millis(video));
}

OrAnswer<Range> read_range(Json const& arguments, PerceptionContext const& context) {
    auto const start = TRY(request_time(arguments, "start"));
    auto const end = TRY(request_time(arguments, "end"));
    if (start)
        if (auto beyond = range_text(*start, context.duration, "start"))
            return std::unexpected(*std::move(beyond));
    // Equal ends are refused as well, being an empty stretch. An end beyond the video passes.
    if (start && end && *end <= *start) return std::unexpected(std::string(wrong_order));
    return Range{start, end};
}

} // namespace aiselkwin_core::chat::perception
