/*
 * Joins the pieces of tool calls, reads their arguments and words what goes along with tools. The
 * pieces go through accumulate_tool_call one at a time, matched by index, and finish_tool_calls
 * turns the list into calls at the end. Arguments stay plain text until then, since a single piece
 * need not be valid JSON.
 */
#include "core/providers/tool_calls.h"

#include "core/base/json.h"
#include "core/base/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {

std::expected<void, ProviderError> accumulate_tool_call(std::vector<PendingToolCall>& calls,
                                                        ToolCallPiece const& piece) {
    constexpr std::size_t most_calls = 64;
    auto call = std::ranges::find(calls, piece.index, &PendingToolCall::index);
    // The limit applies to new calls only; pieces for a call already in the list are still
    // accepted when 64 are there.
    if (call == calls.end()) {
        if (calls.size() >= most_calls)
            return std::unexpected(Unreadable{"an answer with too many tool calls"});
        call = calls.insert(calls.end(), {.index = piece.index, .id = {}, .name = {}, .arguments = {}});
    }
    // An empty id counts as missing, so a later piece can still supply it. The same holds for the
    // name.
    if (call->id.empty()) call->id = piece.id.value_or("");
    if (call->name.empty()) call->name = piece.name.value_or("");
    call->arguments += piece.arguments.value_or("");
    return {};
}

std::vector<ToolCall> finish_tool_calls(std::vector<PendingToolCall> calls) {
    std::vector<ToolCall> finished;
    for (auto& call : calls) {
        // The number is the call's place in the list, not its index: if the second call lacks an
        // id, it becomes "call_1".
        auto id = call.id.empty() ? fmt::format("call_{}", finished.size()) : std::move(call.id);
        finished.push_back({std::move(id), std::move(call.name), std::move(call.arguments)});
    }
    return finished;
}

std::optional<Json> read_arguments(std::string_view arguments) {
    auto const written = text::trim(arguments);
    if (written.empty()) return Json::object();
    auto value = json::parse(written, json::DuplicateKeys::LastWins);
    if (!value || !value->is_object()) return std::nullopt;
    return *std::move(value);
}

std::optional<std::string> image_note(ToolStep const& step) {
    std::vector<std::string_view> names, captions;
    // Calls and images belong together by position, so whatever has no partner in the other list
    // is left out.
    for (std::size_t i = 0; i < std::min(step.calls.size(), step.images.size()); ++i) {
        if (step.images[i].empty()) continue;
        // Names are listed once, captions each time: two calls of "shot" with the captions "a" and
        // "b" give "Images returned by shot, in order: a, b".
        if (std::ranges::find(names, step.calls[i].name) == names.end()) names.push_back(step.calls[i].name);
        for (auto const& image : step.images[i])
            captions.push_back(image.caption);
    }
    if (names.empty()) return std::nullopt;
    return fmt::format("Images returned by {}, in order: {}", fmt::join(names, ", "),
                       fmt::join(captions, ", "));
}

bool speaks_of_tools(std::string_view body) {
    auto const lower = text::ascii_lower(body);
    return lower.contains("tool") || lower.contains("function calling");
}

// Both signs are needed. "Model not available" says nothing of tools, and "invalid tool name"
// refuses the request, not tools as such.
bool is_tools_unsupported(std::string_view body) {
    constexpr std::string_view refusals[] = {"not support",         "unsupported", "not enabled",
                                             "not available",       "not allowed", "no endpoints",
                                             "tool choice requires"}; // vLLM, started without that option
    auto const lower = text::ascii_lower(body);
    return speaks_of_tools(body) &&
           std::ranges::any_of(refusals, [&](std::string_view words) { return lower.contains(words); });
}

} // namespace aiselkwin_core::providers
