#pragma once

// The chat's card in the window: the conversation, and under it what the user writes to the model. From the top:
// the title, the search while it is open, the messages, chips with something to say, the attached pictures, the
// works under way and the composer.

#include "app/gui/ui.h"
#include "app/session/chat_view.h"
#include "app/session/wish.h"
#include "app/ui/chat/attachment_strip.h"
#include "app/ui/chat/chip_row.h"
#include "app/ui/chat/message_list.h"
#include "app/ui/look/confirm.h"

#include <span>

namespace AiSelkwin::ui::chat {

class ChatPanel {
public:
    void show(gui::Ui const& card, session::ChatView& chat, session::Wishes& wishes,
              std::span<ReadyText const> ready_texts = {});
    void go_to_composer() { focus_composer_ = true; } // the keyboard, once the panel is shown
    [[nodiscard]] gui::Id composer() const { return composer_field_; }
    // In the window's footer. A click brings the batch into view.
    void show_batch_progress(gui::Ui const& footer, gui::Rect place, session::ChatView const& chat);

private:
    void keep_keyboard(gui::Ui const& panel) const;
    void take_keys(gui::Ui const& panel, session::Search& search);
    void show_search(gui::Ui const& panel, gui::Rect row, session::ChatView& chat);
    void show_undo(gui::Ui const& panel, session::ChatView& chat);
    void show_clearing(gui::Ui const& panel, session::ChatView& chat);

    MessageList messages_;
    AttachmentStrip attachments_;
    confirm::ConfirmState undo_question_;
    confirm::ConfirmState clearing_question_;
    gui::Id composer_field_;
    gui::Id search_field_;
    bool focus_search_ = false;
    bool focus_composer_ = false;
};

} // namespace AiSelkwin::ui::chat
