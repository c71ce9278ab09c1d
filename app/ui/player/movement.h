#pragma once

// What the commands that play, pause and jump mean: the same for a film and for a comparison.

#include "app/session/transport_command.h"
#include "core/player/controller.h"

#include <optional>

namespace AiSelkwin::ui {

struct Movement { // one after the other; none: as it is
    std::optional<bool> plays{};
    std::optional<aiselkwin_core::Duration> to{};
    int step = 0; // 1: to the next picture, -1: to the one before
};
// Empty for the commands that are about something else.
Movement movement_of(session::TransportCommand const& command,
                     aiselkwin_core::player::PlayerController const& player);

} // namespace AiSelkwin::ui
