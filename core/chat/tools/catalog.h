#pragma once

// The tools that a turn offers to the model: each action as a tool, two that tell about the installed ffmpeg,
// and those that let the model perceive the loaded video.

#include <nlohmann/json_fwd.hpp>
#include <string_view>
#include <vector>

namespace aiselkwin_core::chat::perception {
struct PerceptionContext;
}

namespace aiselkwin_core::chat::tools {

constexpr std::string_view ffmpeg_help = "ffmpeg_help";
constexpr std::string_view recipe = "recipe";
constexpr std::string_view analyze = "analyze";
constexpr std::string_view look_at = "look_at";
constexpr std::string_view read_transcript = "read_transcript";

std::vector<nlohmann::json> action_tools();
std::vector<nlohmann::json> knowledge_tools(); // ffmpeg_help and recipe
// Those that the context can serve.
std::vector<nlohmann::json> read_only_tool_specs(perception::PerceptionContext const& context);
// The same rule for one call: whether the tool perceives the video and this turn offers it.
bool offers(perception::PerceptionContext const& context, std::string_view tool);

} // namespace aiselkwin_core::chat::tools
