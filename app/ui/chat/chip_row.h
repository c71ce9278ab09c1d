#pragma once

// What one click does while the composer is empty: a ready text is put into it, or the last action is undone.

#include "app/gui/ui.h"
#include "app/session/chat_view.h"

#include <span>
#include <string>
#include <vector>

namespace AiSelkwin::ui::chat {

// Something to ask that one click puts into the composer: the user's presets, and what suits the film.
struct ReadyText {
    std::string label;
    std::string text;
};

struct Chip {
    gui::Rect place;
    std::string label;
    std::string text{}; // for the composer
    bool undoes = false;
};

// At the bottom of `room`. Where it is too low for all of them, or they would cover the card that waits, only the undo
// is offered, or nothing.
std::vector<Chip> place_chips(gui::Context& context, session::ChatView const& chat,
                              std::span<ReadyText const> ready_texts, gui::Rect room, float below_card);

// `field` gets the keyboard after a click.
void show_chips(gui::Ui const& panel, std::vector<Chip> const& chips, session::ChatView& chat, gui::Id field);

} // namespace AiSelkwin::ui::chat
