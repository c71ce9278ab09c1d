#pragma once

// What one click does while the composer is empty: a ready text is put into it, or the last action is undone.

#include "app/gui/ui.h"
#include "app/session/chat_view.h"

#include <string>
#include <vector>

namespace AiSelkwin::ui::chat {

struct Chip {
    gui::Rect place;
    std::string label;
    std::string text{}; // for the composer
    bool undoes = false;
};

// At the bottom of `room`. Where it is too low for all of them only the undo is offered, or nothing.
std::vector<Chip> place_chips(gui::Context& context, session::ChatView const& chat, gui::Rect room);

// `field` gets the keyboard with the text.
void show_chips(gui::Ui const& panel, std::vector<Chip> const& chips, session::ChatView& chat, gui::Id field);

} // namespace AiSelkwin::ui::chat
