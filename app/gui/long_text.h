#pragma once

// A text of any length that may still grow, such as an answer while it streams. It is laid out in pieces of a
// few rows: those that did not change are kept, and only those in view are painted.

#include "app/gui/context.h"
#include "app/gui/painter.h"

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::gui {

class LongText {
public:
    void lay_out(Context& context, std::string_view text, TextStyle const& style, float width);
    [[nodiscard]] Size size() const { return size_; }
    void paint(Painter const& painter, Point corner, Colour colour) const;
    // What the characters between two bytes cover, row by row, from its corner.
    [[nodiscard]] std::vector<Rect> marks(Context& context, std::size_t from, std::size_t to) const;

private:
    // Where a piece ends depends on nothing but its window, so equal windows give equal pieces.
    struct Piece {
        std::string window;
        bool last = false;      // of the text: it takes all of its window
        std::size_t length = 0; // of the window that it takes
        TextLayout layout{};
        float top = 0;
    };
    static Piece piece_of(Context& context, std::string_view window, bool last, TextStyle const& style,
                          float width);

    std::vector<Piece> pieces_;
    TextStyle style_;
    float width_ = 0;
    Size size_;
};

} // namespace AiSelkwin::gui
