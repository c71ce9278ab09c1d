#pragma once

// How far the batches are, as a link in the window's footer: the card that works may be out of view, or its
// conversation long.

#include "app/gui/ui.h"
#include "app/session/cards.h"

#include <optional>

namespace AiSelkwin::ui::chat {

// Nothing without a batch that runs or waits. A click gives the first one.
std::optional<session::CardId> show_batch_progress(gui::Ui const& footer, gui::Rect place,
                                                   session::Cards const& cards);

} // namespace AiSelkwin::ui::chat
