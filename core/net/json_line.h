#pragma once

// One line of a newline-delimited JSON stream.

#include "core/base/json.h"

#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::net::client {

struct NotUtf8 {};
struct NotJson {
    std::string detail; // "syntax error ... at line 1 column 5"
};
using JsonLine = std::variant<Json, NotUtf8, NotJson>;

// Adds what the line holds, or why it cannot be read; nothing for a blank line.
void parse_json_line(std::string_view line, std::vector<JsonLine>& results);

} // namespace aiselkwin_core::net::client
