#pragma once

// What an edit field holds while it is used: the text, the caret, the selection, what an input method is still
// composing, and the steps that can be undone. It keeps copies that are wiped, since the field may be for a
// password. Places are bytes of the text.

#include "app/gui/context.h"
#include "app/gui/editable_text.h"
#include "core/base/secret_text.h"

#include <utility>

namespace AiSelkwin::gui {

class Editor {
public:
    using SecretText = aiselkwin_core::SecretText;
    using Part = std::pair<std::size_t, std::size_t>; // of the text, from and to

    // As the field is now.
    bool lines = false;
    bool masked = false;
    bool secret = false; // nothing of it is kept to be undone
    int page = 1;        // rows that the Page keys move by

    bool dragged = false; // since the last press
    Point scrolled;
    Point followed; // where the caret was when the text was last scrolled to it

    [[nodiscard]] SecretText const& text() const { return text_; }
    [[nodiscard]] std::size_t caret() const { return caret_; }
    [[nodiscard]] std::size_t anchor() const {
        return anchor_;
    } // the selection lies between it and the caret
    [[nodiscard]] Part selection() const { return std::minmax(caret_, anchor_); }
    [[nodiscard]] SecretText const& composing() const { return composing_; }

    void load(std::string_view text); // another text, with nothing to undo
    void lay_out(Fonts& fonts, TextStyle const& style, float width);
    void replace(Part part, std::string_view with);
    void select(std::size_t anchor, std::size_t caret);

    [[nodiscard]] std::size_t byte_of_unit(int utf16_unit) const;

    // Whether the event meant something here; others may still want the rest.
    bool take(Event const& event, Context& context);
    void stop_composing() { composing_.clear(); }

    // A press, and where the pointer is dragged to. The second click selects a word, the third a row, and a drag
    // after them goes on in words or rows.
    void press_at(Point place, int clicks, bool extend);
    void drag_to(Point place);

    // The text as it is shown: masked, and with what is being composed.
    [[nodiscard]] EditableText const& shown() const { return shown_; }
    [[nodiscard]] float row_height() const { return row_height_; }
    [[nodiscard]] Point caret_place() const;
    [[nodiscard]] std::vector<Rect> selection_marks() const;
    [[nodiscard]] std::vector<Rect> composing_marks() const;

private:
    struct Step {
        SecretText text;
        std::size_t caret;
    };
    enum class Deed : std::uint8_t { Other, Typing, Erasing };
    enum class Unit : std::uint8_t { Character, Word, Row };

    bool press(KeyPressed const& key, Instant now);
    bool press_chord(KeyPressed const& key);
    bool use_clipboard(Event const& event, Context& context);
    void compose(Composing const& composing);
    void type(std::string_view typed, Instant now);
    void erase_neighbour(bool forwards, bool word, Instant now);
    void remember(Deed deed, std::string_view changed, Instant now);
    void swap_state(std::vector<Step>& from, std::vector<Step>& to);

    void move(std::size_t to, bool selecting);
    void move_by_rows(int rows, bool selecting);
    [[nodiscard]] std::size_t neighbour(bool forwards, bool word) const;
    [[nodiscard]] Part unit_at(Point place) const;
    [[nodiscard]] SecretText as_shown(SecretText const& text) const;
    [[nodiscard]] SecretText cleaned(std::string_view given) const;
    [[nodiscard]] std::size_t to_shown(std::size_t byte) const;
    [[nodiscard]] std::size_t to_text(std::size_t byte) const;

    SecretText text_;
    std::size_t caret_ = 0;
    std::size_t anchor_ = 0;
    SecretText composing_; // shown at the caret, not yet part of the text
    std::size_t composing_caret_ = 0;
    EditableText shown_;
    float row_height_ = 1;
    std::optional<float> wanted_x_; // kept while moving through shorter rows

    Unit drag_unit_ = Unit::Character;
    Part drag_start_;

    std::vector<Step> undo_, redo_;
    Deed last_deed_ = Deed::Other;
    bool last_was_space_ = false;
    Instant last_deed_at_{};
};

} // namespace AiSelkwin::gui
