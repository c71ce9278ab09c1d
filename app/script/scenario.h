#pragma once

// The scripted runs of the real window, by their names on the command line.

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace AiSelkwin::script {

enum class Scenario { Smoke, VideoOpen, Playing, Playing10s, Subtitles };

struct ScenarioEntry {
    Scenario scenario;
    std::string_view name;
    bool needs_video;
};

std::span<ScenarioEntry const> scenarios();
ScenarioEntry const* scenario_by_name(std::string_view name);
ScenarioEntry const& entry_of(Scenario scenario);
std::string unknown_scenario_message(std::string_view name);

} // namespace AiSelkwin::script
