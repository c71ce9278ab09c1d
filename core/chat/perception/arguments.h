#pragma once

// Reads what the model wrote as the arguments of a perception tool. Models write times as text or as numbers,
// and numbers as text, so either is taken.

#include "core/chat/perception.h"

#include <cstdint>
#include <expected>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::chat::perception {

// The error is the answer to the model, "error: " included.
template <class T> using OrAnswer = std::expected<T, std::string>;

constexpr std::string_view wrong_order = "error: end must come after start";
constexpr std::string_view budget_used_up =
    "error: the analysis budget of this turn is used up; answer with what you have";

// A time code, or a number of seconds.
std::optional<Duration> time_of(nlohmann::json const& value);
[[nodiscard]] OrAnswer<std::optional<Duration>> request_time(nlohmann::json const& arguments,
                                                             std::string_view key);
[[nodiscard]] OrAnswer<std::optional<double>> request_number(nlohmann::json const& arguments,
                                                             std::string_view key);
std::uint32_t request_count(nlohmann::json const& arguments); // of pictures on a contact sheet

// What the model is told when a position lies at or beyond the end of the video; none when it lies inside, or
// when the video's duration is not known.
std::optional<std::string> range_text(Duration position, Duration video, std::string_view label);

// "start" and "end". The end may lie beyond the video's.
struct Range {
    std::optional<Duration> start;
    std::optional<Duration> end;
};
[[nodiscard]] OrAnswer<Range> read_range(nlohmann::json const& arguments, PerceptionContext const& context);

} // namespace aiselkwin_core::chat::perception
