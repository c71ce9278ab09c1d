#pragma once

// One entry of the conversation as a bubble: the kind of entry shows in its colours and its side. It is laid
// out when its text or the room for it changes, and kept, so that a long conversation costs no more than what
// is new in it.

#include "app/gui/long_text.h"
#include "app/gui/ui.h"
#include "app/session/rows.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::ui::chat {

class Message {
public:
    void lay_out(gui::Context& context, session::ChatRow const& row, float room);
    [[nodiscard]] float height() const { return height_; } // 0: there is nothing to show

    // In an area as high as the message. Only what is in view is painted, but every control is there: for the
    // keyboard and for screen readers. What the search has found is framed: gives where its words stand.
    std::optional<gui::Rect> show(gui::Ui const& row, bool is_found);
    void find_words(gui::Context& context, std::string_view words); // in lower case; the message has them
    void open_words();                                              // their block, if they are in one

private:
    struct Item {
        bool is_block = false;
        bool open = false;
        std::string action{}; // that the block describes
        gui::LongText text{};
        std::string source{};  // of a block
        std::size_t start = 0; // in the message
        std::size_t end = 0;
        [[nodiscard]] float height() const;
    };

    struct Words { // that are searched for
        std::string text;
        std::size_t item = 0;
        std::vector<gui::Rect> marks{}; // in the item's text
    };

    void split(gui::Context& context, float width);
    void measure();
    [[nodiscard]] std::string text_beside_blocks() const;
    void tell(gui::Ui const& row, gui::Rect bubble);
    gui::Rect mark_words(gui::Ui const& row, gui::Point text) const; // where that begins
    void show_block(gui::Ui const& row, gui::Rect place, Item& item, std::size_t index);
    void show_copy_button(gui::Ui const& row, gui::Rect place);

    session::RowKind kind_ = session::RowKind::Note;
    std::string text_;
    float room_ = -1;
    std::vector<Item> items_;
    float width_ = 0; // of the content
    float height_ = 0;
    std::optional<Words> words_;
    bool just_said_ = false;
    bool told_ = false;
    gui::Instant copied_until_{};
};

} // namespace AiSelkwin::ui::chat
