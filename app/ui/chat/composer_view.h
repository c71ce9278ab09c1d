#pragma once

// Where the user writes to the model. Enter sends, Shift+Enter begins a new line, and the field grows with its
// text from two rows to five, as far as there is room. At its right end stand the buttons that capture a frame,
// stop the answer and send.

#include "app/gui/ui.h"
#include "app/session/chat_view.h"

namespace AiSelkwin::ui::chat {

float composer_height(gui::Context& context, session::ChatView const& chat, float width, float room);

// Gives the text field.
gui::Id show_composer(gui::Ui const& panel, gui::Rect place, session::ChatView& chat);

} // namespace AiSelkwin::ui::chat
