#pragma once

// One proposed work under an answer: what it is, how far it is, and the buttons that its state offers.

#include "app/gui/ui.h"
#include "app/session/card.h"
#include "app/session/chat_view.h"
#include "app/session/wish.h"

#include <optional>

namespace AiSelkwin::ui::cards {

// Placed in the area, which is as wide as the message list. Its height is what the area has used afterwards. The
// button that starts the work comes back while there is one.
std::optional<gui::Id> show_card(gui::Ui& area, session::ActionCard const& card, session::ChatView& chat,
                                 session::Wishes& wishes);

} // namespace AiSelkwin::ui::cards
