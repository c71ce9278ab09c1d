#pragma once

// Laid-out text with places for a caret. Places are bytes of the UTF-8 text that was given.

#include "app/gui/fonts.h"

#include <optional>
#include <utility>

namespace AiSelkwin::gui {

enum class Step : std::uint8_t { Character, Word };

class EditableText {
public:
    EditableText();
    ~EditableText(); // wipes its copy of the text

    // Does nothing when nothing has changed.
    void lay_out(Fonts& fonts, std::string_view text, TextStyle const& style, float width);

    [[nodiscard]] int rows() const;
    [[nodiscard]] float width() const; // of the longest row
    [[nodiscard]] std::vector<Glyph> const& glyphs() const;
    [[nodiscard]] Point place(std::size_t byte) const; // the top of the caret
    [[nodiscard]] std::size_t byte_at(Point place) const;
    [[nodiscard]] std::size_t before(std::size_t byte, Step step) const;
    [[nodiscard]] std::size_t after(std::size_t byte, Step step) const;
    [[nodiscard]] std::pair<std::size_t, std::size_t> word_around(std::size_t byte) const;
    [[nodiscard]] std::pair<std::size_t, std::size_t> row_around(std::size_t byte) const;
    // What the characters between two places cover, row by row.
    [[nodiscard]] std::vector<Rect> marks(std::size_t from, std::size_t to) const;

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

} // namespace AiSelkwin::gui
