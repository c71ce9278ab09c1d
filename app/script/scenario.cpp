/*
 * Looks up a scenario by its name in a fixed table and words the error for a name that is not in
 * it.
 */
#include "app/script/scenario.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <ranges>

namespace AiSelkwin::script {

namespace {

// The error message lists the names in this order.
constexpr ScenarioEntry table[] = {
    {Scenario::Smoke, "smoke", false},        {Scenario::VideoOpen, "video-open", true},
    {Scenario::Playing, "playing", true},     {Scenario::Playing10s, "playing-10s", true},
    {Scenario::Subtitles, "subtitles", true}, {Scenario::Chat, "chat", false},
    {Scenario::ChatSeek, "chat-seek", true},  {Scenario::Compare, "compare", true},
    {Scenario::Retry, "retry", true},         {Scenario::Settings, "settings", false},
    {Scenario::Full, "full", false},
};

} // namespace

// The whole name must match, case included, so "Playing" gives null. The pointer goes into the
// static table and stays valid for the whole run.
ScenarioEntry const* scenario_by_name(std::string_view name) {
    auto const* const found = std::ranges::find(table, name, &ScenarioEntry::name);
    return found == std::end(table) ? nullptr : found;
}

std::string unknown_scenario_message(std::string_view name) {
    return fmt::format("unknown scenario « {} », known scenarios: {}", name,
                       fmt::join(std::views::transform(table, &ScenarioEntry::name), ", "));
}

} // namespace AiSelkwin::script
