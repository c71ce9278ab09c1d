#pragma once

// The files of a batch, each with how far it is, and what the user has to agree to before they are worked on.

#include "app/gui/ui.h"
#include "app/session/cards.h"

namespace AiSelkwin::ui::cards {

void show_batch(gui::Ui& ui, session::ActionCard const& card, session::Cards& cards);

} // namespace AiSelkwin::ui::cards
