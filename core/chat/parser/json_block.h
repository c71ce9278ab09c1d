#pragma once

// Actions travel through the conversation's text as fenced blocks of JSON.

#include <nlohmann/json_fwd.hpp>
#include <string>

namespace aiselkwin_core::chat::parser {

// No value can close the fence: backticks are written as JSON escapes.
std::string fenced_json_block(nlohmann::json const& value);

} // namespace aiselkwin_core::chat::parser
