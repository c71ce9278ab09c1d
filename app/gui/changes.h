#pragma once

// Finds where a frame looks different from the one before it, by comparing what the painters made and not its
// pixels. Without a graphics card, painting costs more than everything else: a playing film should then cost
// its picture, and a hovered button its button.

#include "app/gui/canvas.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

namespace AiSelkwin::gui {

struct PixelRect { // from the window's top left
    int left, top, right, bottom;
    [[nodiscard]] int width() const { return right - left; }
    [[nodiscard]] int height() const { return bottom - top; }
    [[nodiscard]] bool empty() const { return right <= left || bottom <= top; }
    [[nodiscard]] PixelRect common(PixelRect const& o) const {
        return {std::max(left, o.left), std::max(top, o.top), std::min(right, o.right),
                std::min(bottom, o.bottom)};
    }
    friend bool operator==(PixelRect const&, PixelRect const&) = default;
};
PixelRect pixels_of(Rect clip, float density);
// Where a shape can leave a trace.
PixelRect pixels_of(Shape const& shape, DrawCommand const& command, float density);

class Changes {
public:
    // Rectangles that do not meet; together they hold everything that differs.
    std::vector<PixelRect> since_last(Canvas const& canvas, int width, int height);
    void forget() { tiles_.clear(); } // the next frame differs everywhere

private:
    int columns_ = 0;
    std::vector<std::uint64_t> tiles_; // what each one shows, as a number
};

// An opaque picture that is shown in its own size. Nothing under it needs painting.
struct Cover {
    PixelRect place;
    int left, top; // of the picture, a part of which may be cut off
    int layer;
    std::size_t command; // in that layer
};
// The last one, which is the player's when a film is open.
std::optional<Cover> find_cover(Canvas const& canvas);

struct Part {
    PixelRect place;
    bool covered = false; // painting begins with the cover
};
std::vector<Part> divided(std::vector<PixelRect> const& places, std::optional<Cover> const& cover);

} // namespace AiSelkwin::gui
