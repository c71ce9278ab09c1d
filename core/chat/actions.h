#pragma once

// The eleven actions that the model may ask for. The same rows describe them to the model, in the system
// prompt and as tools, and say what a proposed action must hold.

#include "core/chat/schema.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace aiselkwin_core::chat::actions {

enum class ActionClass : std::uint8_t {
    ActsAtOnce,    // on the player, the file browser or the conversation's context
    WritesFiles,   // so a video must be loaded
    DrivesProgram, // its settings and its view
};

struct ActionSpec {
    std::string_view name;
    std::string_view description; // for the model
    std::vector<schema::ParamSpec> parameters;
    ActionClass action_class;
};

std::span<ActionSpec const> all(); // the order of ParsedAction's alternatives
ActionSpec const* find(std::string_view name);

} // namespace aiselkwin_core::chat::actions
