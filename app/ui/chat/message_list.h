#pragma once

// The conversation: messages, each with the cards that belong under it, in one scrolled list that follows its end.
// Before anything was said, a few examples of what to ask.

#include "app/session/chat_view.h"
#include "app/ui/chat/message.h"

#include <map>
#include <optional>
#include <variant>
#include <vector>

namespace AiSelkwin::ui::chat {

class MessageList {
public:
    void show(gui::Ui const& panel, gui::Rect place, session::ChatView& chat, session::Wishes& wishes);
    void reveal(session::CardId card) { scroll_to_ = card; }
    // A card, for the click that starts it. The keyboard can go to that button.
    [[nodiscard]] bool waits() const { return waiting_.button.has_value(); }
    void go_to_waiting(gui::Context& context);
    [[nodiscard]] float room_for_card() const { return waiting_.height; } // that waits, or works

private:
    struct ContinueButton {};
    struct SettingsButton {
        session::RowId under;
    };
    struct Thinking {};
    struct Waiting { // of the cards that came after the newest question
        session::RowId under{};
        std::optional<gui::Id> button{}; // of the newest answer's cards the first
        float height = 0;                // of the highest card that waits or works
    };
    struct CardShape {
        float height = 0;
        float to_buttons = 0;               // from its top to the end of the buttons that must be seen
        std::optional<float> before_work{}; // its height, for as long as it works
        bool awaits_user = true;            // before it works
    };
    struct Entry {
        std::variant<session::RowId, session::CardId, ContinueButton, SettingsButton, Thinking> what;
        float height;
        bool is_outcome = false; // of an action: the answer's own words stand above it
    };

    // `hit` is what the search leads to now.
    void lay_out(gui::Context& context, session::ChatView const& chat, float width,
                 std::optional<session::RowId> hit);
    void forget_old(session::ChatView const& chat);
    void add_cards(session::ChatView const& chat, session::RowId under);
    void note_proposals(session::Cards const& cards);
    void keep_in_view(session::CardId card);
    [[nodiscard]] std::optional<float> place_for_proposal(session::Cards const& cards, float view);
    // Gives what of it the search has found.
    std::optional<gui::Rect> show_entry(gui::Ui const& list, gui::Rect place, Entry const& entry,
                                        session::ChatView& chat, session::Wishes& wishes);
    void show_card(gui::Ui const& list, gui::Rect place, session::CardId id, session::ChatView& chat,
                   session::Wishes& wishes);

    std::map<session::RowId, Message> messages_;
    std::map<session::CardId, CardShape> card_shapes_; // as they were last drawn
    std::vector<Entry> entries_;                       // of this frame, from the top
    std::optional<session::CardId> scroll_to_;
    std::optional<session::RowId> question_;     // the newest one, as it was last drawn
    std::optional<session::CardId> newest_card_; // also as it was last drawn
    std::optional<session::CardId> proposal_;    // the card that is kept in view
    std::optional<float> place_;                 // how far the list is scrolled for it; none: it has changed
    float scrolled_to_ = 0;                      // as the user last saw the list
    Waiting waiting_;
    bool reveals_waiting_ = false;
    bool continue_clicked_ = false;
};

} // namespace AiSelkwin::ui::chat
