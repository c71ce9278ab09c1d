#pragma once

// Actions travel through the conversation's text as fenced blocks of JSON, and as the arguments of tool
// calls.

#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::chat::parser {

// No value can close the fence: backticks are written as JSON escapes.
std::string fenced_json_block(nlohmann::json const& value);

// The object that a model wrote as a tool's arguments; none when it wrote anything else. Blank text is an
// empty object.
std::optional<nlohmann::json> read_arguments(std::string_view arguments);

} // namespace aiselkwin_core::chat::parser
