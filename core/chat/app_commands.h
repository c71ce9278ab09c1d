#pragma once

// The commands of the program itself that the command palette and the model may give. The same rows make the
// palette's entries, tell the model what there is, and say which value a command takes.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::chat::app_commands {

enum class AppCommandArg : std::uint8_t {
    None,
    Choice,
    OptionalChoice, // without a value: the first one
    ProviderId,
    ModelId,
    FolderPath,
    VideoPath,
};

struct Choice {
    std::string_view value;
    std::string_view label_key; // of its interface text
};

struct AppCommandSpec {
    std::string_view name;
    AppCommandArg argument;
    std::vector<Choice> choices;
    std::string_view palette_key; // of its interface text
    std::string description;      // for the model
};

std::span<AppCommandSpec const> all();
AppCommandSpec const* find(std::string_view name);   // in any ASCII letter case
std::string listed(std::span<Choice const> choices); // "auto, light or dark"

} // namespace aiselkwin_core::chat::app_commands
