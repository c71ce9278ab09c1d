#pragma once

// Compares a key press with a wanted one.

#include "app/gui/context.h"

namespace AiSelkwin::gui {

inline bool agree(Modifiers pressed, Modifiers wanted, Match match) {
    if (match == Match::Exact) return pressed == wanted;
    return pressed.ctrl == wanted.ctrl && (pressed.shift || !wanted.shift) && (pressed.alt || !wanted.alt);
}

inline bool is_press(Event const& event, Key key, Modifiers wanted, Match match) {
    auto const* pressed = std::get_if<KeyPressed>(&event);
    return pressed && pressed->key == key && agree(pressed->modifiers, wanted, match);
}

} // namespace AiSelkwin::gui
