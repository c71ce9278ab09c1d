#pragma once

// The scripted runs of the real window, by their names on the command line.

#include <string>
#include <string_view>

namespace AiSelkwin::script {

enum class Scenario {
    Smoke,
    VideoOpen,
    Playing,
    Playing10s,
    Subtitles,
    Chat,
    ChatSeek,
    Compare,
    Retry,
    Settings,
    Full,
};

struct ScenarioEntry {
    Scenario scenario;
    std::string_view name;
    bool needs_video;
};

ScenarioEntry const* scenario_by_name(std::string_view name);
std::string unknown_scenario_message(std::string_view name);

} // namespace AiSelkwin::script
