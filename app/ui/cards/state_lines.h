#pragma once

// How far a card's work is, in a few lines: what it will cost before the run, a bar while it runs, and what has
// come of it.

#include "app/gui/ui.h"
#include "app/session/card.h"

namespace AiSelkwin::ui::cards {

void show_state(gui::Ui& ui, session::ActionCard const& card);

} // namespace AiSelkwin::ui::cards
