/*
 * Lays a text out in windows of at most 1500 bytes and keeps the layouts for the next call. The
 * lay_out method walks the text, lets piece_of decide where a window is cut, and stacks the pieces
 * below one another; marks and paint walk the same pieces and rely on the lengths and tops it
 * left. While a text grows at its end, the windows before the end stay equal, so their pieces are
 * kept.
 */
#include "app/gui/long_text.h"

#include "app/gui/context_state.h"
#include "app/gui/editable_text.h"
#include "core/base/text.h"

#include <algorithm>
#include <utility>

namespace AiSelkwin::gui {

namespace {

constexpr std::size_t longest_window = 1500; // in bytes: most messages are one piece

// A text without line feeds can only be parted where a row ends. The last row may not be whole yet.
std::size_t start_of_last_row(Context& context, std::string_view window, TextStyle const& style,
                              float width) {
    EditableText rows;
    rows.lay_out(context.state().fonts, window, style, width);
    return rows.row_around(window.size()).first;
}

} // namespace

LongText::Piece LongText::piece_of(Context& context, std::string_view window, bool last,
                                   TextStyle const& style, float width) {
    Piece piece{.window = std::string(window), .last = last, .length = window.size()};
    std::string_view shown = window;
    if (!last) {
        // The line feed belongs to the piece but is not shown, as the next piece starts a new row
        // anyway. With the last feed at byte 1200 the piece takes 1201 bytes and shows 1200.
        if (auto const line_feed = window.rfind('\n'); line_feed != window.npos) {
            piece.length = line_feed + 1;
            shown = window.substr(0, line_feed);
        } else if (auto const start = start_of_last_row(context, window, style, width); start > 0) {
            piece.length = start;
            shown = window.substr(0, start);
        }
    }
    piece.layout = context.layout(shown, style, {.width = width});
    return piece;
}

void LongText::lay_out(Context& context, std::string_view text, TextStyle const& style, float width) {
    // Both exchanges run before the test, so neither field keeps its old value when the other
    // differs.
    bool const same_style = std::exchange(style_, style) == style;
    bool const same_width = std::exchange(width_, width) == width;
    if (!same_style || !same_width) pieces_.clear();
    size_ = {};
    std::size_t count = 0;
    do {
        std::string_view const window = aiselkwin_core::text::first_bytes(text, longest_window);
        bool const last = window.size() == text.size();
        if (count == pieces_.size()) pieces_.emplace_back();
        // Length 0 means a new piece, or the one piece of an empty text, for which the loop also
        // runs once.
        if (Piece& piece = pieces_[count]; piece.last != last || piece.window != window || !piece.length)
            piece = piece_of(context, window, last, style, width);
        Piece& piece = pieces_[count++];
        piece.top = size_.height;
        size_ = {std::max(size_.width, piece.layout.width()), piece.top + piece.layout.height()};
        text.remove_prefix(piece.length);
    } while (!text.empty());
    pieces_.resize(count);
}

std::vector<Rect> LongText::marks(Context& context, std::size_t from, std::size_t to) const {
    std::vector<Rect> found;
    std::size_t start = 0;
    for (Piece const& piece : pieces_) {
        std::size_t const end = start + piece.length;
        if (from < end && to > start) {
            EditableText rows;
            rows.lay_out(context.state().fonts, std::string_view(piece.window).substr(0, piece.length),
                         style_, width_);
            // Bytes count from the piece's own start: 1100 to 1300 over a first piece of 1201
            // bytes become 1100 to 1201 there and 0 to 99 in the next.
            for (Rect const& mark : rows.marks(std::max(from, start) - start, std::min(to, end) - start))
                found.push_back(mark.moved({0, piece.top}));
        }
        start = end;
    }
    return found;
}

void LongText::paint(Painter const& painter, Point corner, Colour colour) const {
    for (Piece const& piece : pieces_) {
        Point const at = corner + Point{0, piece.top};
        if (painter.shows(Rect::at(at, piece.layout.size()))) painter.text(at, piece.layout, colour);
    }
}

} // namespace AiSelkwin::gui
