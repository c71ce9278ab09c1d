#pragma once

// The two ways in which servers write a moment.

#include <chrono>
#include <optional>
#include <string_view>

namespace aiselkwin_core::providers {

// "Sun, 06 Nov 1994 08:49:37 GMT", as in the headers of mail and HTTP
std::optional<std::chrono::system_clock::time_point> parse_header_date(std::string_view text);
// "2024-08-04T08:52:19.385406455-07:00", as in JSON
std::optional<std::chrono::system_clock::time_point> parse_json_date(std::string_view text);

} // namespace aiselkwin_core::providers
