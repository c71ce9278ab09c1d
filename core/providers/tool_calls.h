#pragma once

// Tool calls arrive in pieces, spread over the events of an answer. This puts them together, and tells a
// provider that refuses tools from one that refuses the request.

#include "core/providers/error.h"
#include "core/providers/message.h"

#include <cstdint>
#include <expected>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::providers {

struct ToolCallPiece {
    std::uint64_t index = 0; // which call of the answer it belongs to
    std::optional<std::string> id;
    std::optional<std::string> name;
    std::optional<std::string> arguments; // to be appended to the pieces before it
};

struct PendingToolCall {
    std::uint64_t index = 0;
    std::string id;
    std::string name;
    std::string arguments;
};

// The first id and the first name of a call stand. An answer holds at most 64 calls.
[[nodiscard]] std::expected<void, ProviderError> accumulate_tool_call(std::vector<PendingToolCall>& calls,
                                                                      ToolCallPiece const& piece);
// In the order in which the answer first named them; a call without an id gets one ("call_0").
std::vector<ToolCall> finish_tool_calls(std::vector<PendingToolCall> calls);

// The object that a model wrote as a tool's arguments; none when it wrote anything else. Blank text is an
// empty object.
std::optional<nlohmann::json> read_arguments(std::string_view arguments);

// The text that announces the pictures of a step, for formats in which they follow the tools' answers.
std::optional<std::string> image_note(ToolStep const& step);

// What the body of a refused request says: something about tools, or that the model cannot call them.
bool speaks_of_tools(std::string_view body);
bool is_tools_unsupported(std::string_view body);

} // namespace aiselkwin_core::providers
