#pragma once

// One proposed work under an answer: what it is, how far it is, and the buttons that its state offers.

#include "app/gui/ui.h"
#include "app/session/card.h"
#include "app/session/chat_view.h"
#include "app/session/wish.h"

#include <optional>

namespace AiSelkwin::ui::cards {

struct ShownCard {
    float height = 0;
    float to_buttons = 0;            // from its top to the end of its first row of buttons
    std::optional<gui::Id> starts{}; // the button that starts the work, while there is one
};
// Placed in the area, which is as wide as the message list.
ShownCard show_card(gui::Ui& area, session::ActionCard const& card, session::ChatView& chat,
                    session::Wishes& wishes);

} // namespace AiSelkwin::ui::cards
