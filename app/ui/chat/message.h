#pragma once

// One entry of the conversation as a bubble: the kind of entry shows in its colours and its side. It is laid
// out when its text or the room for it changes, and kept, so that a long conversation costs no more than what
// is new in it.

#include "app/gui/long_text.h"
#include "app/gui/ui.h"
#include "app/session/rows.h"

#include <string>
#include <vector>

namespace AiSelkwin::ui::chat {

class Message {
public:
    void lay_out(gui::Context& context, session::ChatRow const& row, float room);
    [[nodiscard]] float height() const { return height_; } // 0: there is nothing to show

    // In an area as high as the message. Only what is in view is painted, but every control is there: for the
    // keyboard and for screen readers.
    void show(gui::Ui const& row);

private:
    struct Item {
        bool is_block = false;
        bool open = false;
        std::string action{}; // that the block describes
        gui::LongText text{};
        std::string source{}; // of a block
        [[nodiscard]] float height() const;
    };

    void split(gui::Context& context, float width);
    void measure();
    void show_block(gui::Ui const& row, gui::Rect place, Item& item, std::size_t index);
    void show_copy_button(gui::Ui const& row, gui::Rect place);

    session::RowKind kind_ = session::RowKind::Note;
    std::string text_;
    float room_ = -1;
    std::vector<Item> items_;
    float width_ = 0; // of the content
    float height_ = 0;
    gui::Instant copied_until_{};
};

} // namespace AiSelkwin::ui::chat
