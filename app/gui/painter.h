#pragma once

// Shapes in points with smooth edges, each vertex in a colour of its own. Later shapes cover earlier ones;
// all of them end at the painter's clip. A Painter belongs to one area in one frame and is cheap to copy.

#include "app/gui/colour.h"
#include "app/gui/function_ref.h"
#include "app/gui/geometry.h"
#include "app/gui/id.h"
#include "app/gui/text_layout.h"
#include "app/gui/texture.h"

#include <cstddef>
#include <initializer_list>
#include <span>
#include <vector>

namespace AiSelkwin::gui {

class Canvas;
struct Glyph;

// One colour, or a function that gives the colour at each point.
class Ink {
public:
    Ink(Colour colour) : colour_(colour) {}
    template <class ColourAt>
    requires std::is_invocable_r_v<Colour, ColourAt const&, Point> Ink(ColourAt const& colour_at)
        : function_(&colour_at),
          call_([](void const* f, Point p) -> Colour { return (*static_cast<ColourAt const*>(f))(p); }) {}

    Colour operator()(Point point) const { return call_ ? call_(function_, point) : colour_; }

private:
    Colour colour_{};
    void const* function_ = nullptr;
    Colour (*call_)(void const*, Point) = nullptr;
};

class Painter {
public:
    Painter(Canvas& canvas, int layer, Rect clip, Id area = {})
        : canvas_(&canvas), layer_(layer), clip_(clip), area_(area) {}

    [[nodiscard]] Rect clip() const { return clip_; }
    [[nodiscard]] Painter clipped(Rect to) const { return {*canvas_, layer_, clip_.intersected(to), area_}; }
    [[nodiscard]] Painter of(Id area) const { return {*canvas_, layer_, clip_, area}; }
    // Whether any of it can be seen: long lists leave out what cannot.
    [[nodiscard]] bool shows(Rect rect) const { return clip_.meets(rect); }
    [[nodiscard]] float density() const; // pixels in a point

    // `radius` rounds the corners, and is limited to half the shorter side.
    void fill(Rect rect, float radius, Ink const& ink) const;
    void stroke(Rect rect, float radius, float width, Ink const& ink) const; // inside the edge
    // A rectangle whose edge fades over `blur`: a shadow. It is not painted where `hidden`, an opaque shape
    // that comes next, will cover it.
    void soft(Rect rect, float radius, float blur, Colour colour, Rect hidden = {}) const;
    void line(std::span<Point const> points, float width, Colour colour) const;
    void line(std::initializer_list<Point> points, float width, Colour colour) const;
    void polygon(std::span<Point const> convex, Colour colour) const;
    void polygon(std::initializer_list<Point> convex, Colour colour) const;
    // `part` is what of the picture to show, its whole extent being 0 to 1.
    void image(Texture const& texture, Rect rect, float radius = 0, Colour tint = white,
               Rect part = {0, 0, 1, 1}) const;
    void text(Point corner, TextLayout const& text, Colour colour) const; // enters the frame's record

    // Paints `ground` under what `content` painted, for frames that are as large as what they hold.
    void under(FunctionRef<void()> content, FunctionRef<void()> ground) const;

    // The kit's own: letters without an entry in the record.
    void glyphs(Point corner, std::span<Glyph const> glyphs, float row_height, Colour colour) const;

private:
    Canvas* canvas_;
    int layer_;
    Rect clip_;
    Id area_;
};

// Points on a circle, for Painter::line. Angles are in radians, clockwise from the right.
std::vector<Point> arc(Point centre, float radius, float from, float to);

} // namespace AiSelkwin::gui
