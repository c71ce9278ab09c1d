#pragma once

// Compares a key press with a wanted one. A view with a table of shortcuts carries out every press, in the
// order typed:
//
//     ui.take<KeyPressed>([&](KeyPressed const& press) {
//         if (matches(press, Key::Left)) return step_back();
//         ...
//         return false; // stays for others
//     });

#include "app/gui/context.h"

namespace AiSelkwin::gui {

inline bool agree(Modifiers pressed, Modifiers wanted, Match match) {
    if (match == Match::Exact) return pressed == wanted;
    return pressed.ctrl == wanted.ctrl && (pressed.shift || !wanted.shift) && (pressed.alt || !wanted.alt);
}

inline bool matches(KeyPressed const& pressed, Key key, Modifiers wanted = {}, Match match = Match::Usual) {
    return pressed.key == key && agree(pressed.modifiers, wanted, match);
}

inline bool is_press(Event const& event, Key key, Modifiers wanted, Match match) {
    auto const* pressed = std::get_if<KeyPressed>(&event);
    return pressed && matches(*pressed, key, wanted, match);
}

} // namespace AiSelkwin::gui
