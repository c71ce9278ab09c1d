/*
 * Turns rectangles, lines, polygons, pictures and text into coloured triangles in the draw list of
 * the painter's layer. A drawing method opens a Mesh on that list and adds vertices and indices;
 * the Mesh's destructor then records the shape's bounds and brings the counts of the draw command
 * up to date. Rounded shapes go through RoundedRings, which lays rings of vertices into the mesh
 * to be filled or joined. Commands name ranges of shared lists, so one Mesh must end before the
 * next begins on the same layer. Text also enters the canvas's record before its glyphs are drawn.
 */
#include "app/gui/painter.h"

#include "app/gui/canvas.h"
#include "app/gui/texture_data.h"

#include <array>
#include <numbers>

namespace AiSelkwin::gui {

namespace {

// Where a vertex looks into its texture: a fixed white spot for plain shapes, or a picture stretched over
// `rect`.
struct TexturePlace {
    Rect rect{};
    Rect part{};
    bool plain = true;

    // Maps a point linearly from `rect` to `part`: with `rect` from 100 to 300 and `part` from 0
    // to 1, x = 150 looks at 0.25. It divides by the sides of `rect`, which therefore must not be
    // empty; Painter::image sees to that.
    Point at(Point p) const {
        if (plain) return {white_spot, white_spot};
        return {part.left + (p.x - rect.left) / rect.width() * part.width(),
                part.top + (p.y - rect.top) / rect.height() * part.height()};
    }
};

// Every shape is made of rings: closed rows of vertices that lie inside one another, with the coverage
// falling to nothing from the one just inside the edge to the one just outside. That is the whole smoothing.
class Mesh {
public:
    Mesh(DrawList& list, Rect clip, std::shared_ptr<Texture::Data> const& texture = {},
         TexturePlace place = {})
        : list_(list), place_(place), first_vertex_(next()), first_index_(index()) {
        auto& commands = list.commands;
        // Neighbouring shapes with the same clip and texture share one command. Plain shapes and
        // letters both name no texture, so they can share one too. A sealed list forces a new
        // command even when both match, which Painter::under depends on.
        if (commands.empty() || list.sealed || commands.back().texture != texture ||
            commands.back().clip != clip)
            commands.push_back({clip, texture, first_index_, 0, shape(), 0});
        list.sealed = false;
    }
    ~Mesh() {
        // Without triangles there is no shape to record, and perhaps not even the first vertex
        // that is read next.
        if (index() == first_index_) return;
        DrawCommand& command = list_.commands.back();
        Point const first = list_.vertices[first_vertex_].at;
        Rect bounds{first.x, first.y, first.x, first.y};
        for (std::uint32_t i = first_vertex_ + 1; i < next(); i++) {
            Point const at = list_.vertices[i].at;
            bounds = {std::min(bounds.left, at.x), std::min(bounds.top, at.y), std::max(bounds.right, at.x),
                      std::max(bounds.bottom, at.y)};
        }
        list_.shapes.push_back(
            {bounds, first_vertex_, next() - first_vertex_, first_index_, index() - first_index_});
        // Counted from the command's start to the end of the list, not added up: this holds only
        // while the command is the last one and its range reaches the end.
        command.indices = index() - command.first_index;
        command.shapes = shape() - command.first_shape;
    }
    Mesh(Mesh const&) = delete;
    Mesh& operator=(Mesh const&) = delete;

    std::uint32_t next() const { return static_cast<std::uint32_t>(list_.vertices.size()); }
    void vertex(Point at, Colour colour) {
        Point const texture = place_.at(at);
        list_.vertices.push_back({at, texture.x, texture.y, colour});
    }
    void vertex(Point at, Point texture, Colour colour) {
        list_.vertices.push_back({at, texture.x, texture.y, colour});
    }
    void triangle(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
        list_.indices.insert(list_.indices.end(), {a, b, c});
    }
    // A fan around the ring's first vertex, so the ring must be convex. Four vertices give the
    // triangles 0, 1, 2 and 0, 2, 3; fewer than three give none.
    void fill(std::uint32_t ring, std::uint32_t count) {
        for (std::uint32_t i = 2; i < count; i++)
            triangle(ring, ring + i - 1, ring + i);
    }
    // Fills the band between two rings with two triangles per side, the last side leading back to
    // vertex 0. Vertices are paired by number, so both rings need the same count, order and
    // starting corner.
    void join(std::uint32_t inner, std::uint32_t outer, std::uint32_t count) {
        for (std::uint32_t i = 0; i < count; i++) {
            std::uint32_t const j = i + 1 == count ? 0 : i + 1;
            triangle(inner + i, inner + j, outer + i);
            triangle(outer + i, inner + j, outer + j);
        }
    }

private:
    std::uint32_t index() const { return static_cast<std::uint32_t>(list_.indices.size()); }
    std::uint32_t shape() const { return static_cast<std::uint32_t>(list_.shapes.size()); }

    DrawList& list_;
    TexturePlace place_;
    std::uint32_t first_vertex_, first_index_;
};

struct Direction {
    float sine, cosine;
};

// A quarter of a circle from its top to its side, in so many points.
std::span<Direction const> quarter_circle(std::uint32_t points) {
    static std::array<std::vector<Direction>, 16> tables;
    // Filled at the first request and unchanged afterwards, so the returned span stays valid. Five
    // points give 0, 22.5, 45, 67.5 and 90 degrees. One point would divide by zero, which is why
    // ring() handles that case itself, and 16 or more are out of the table's range.
    auto& table = tables.at(points);
    if (table.empty())
        for (std::uint32_t i = 0; i < points; i++) {
            float const angle =
                static_cast<float>(i) / static_cast<float>(points - 1) * std::numbers::pi_v<float> / 2;
            table.push_back({std::sin(angle), std::cos(angle)});
        }
    return table;
}

std::uint32_t points_for_corner(float radius) {
    return radius < 0.6f ? 1 : radius < 4 ? 5 : radius < 12 ? 7 : radius < 40 ? 10 : 15;
}

// The rings of a rounded rectangle: all have the same number of vertices, clockwise from the top right.
class RoundedRings {
public:
    // The radius is limited first, since the number of points follows from it: a rectangle of 200
    // by 30 with radius 50 gets 15. `widest` is how far the outermost ring lies beyond the edge,
    // so that ring sets the count for the others. The ink is held by reference and must outlive
    // this object.
    RoundedRings(Mesh& mesh, Rect rect, float radius, float widest, Ink const& ink)
        : mesh_(mesh), rect_(rect),
          radius_(std::min({std::max(radius, 0.f), rect.width() / 2, rect.height() / 2})),
          corner_(points_for_corner(radius_ + widest)), ink_(ink) {}

    std::uint32_t count() const { return 4 * corner_; }

    // Grown by `distance` on every side.
    std::uint32_t ring(float distance, float coverage) {
        // The radius changes along with the distance, so the arcs of neighbouring rings keep a
        // common centre and the band between them an even width. A negative distance leads
        // inwards.
        return ring(rect_.grown(distance), radius_ + distance, coverage);
    }
    std::uint32_t ring(Rect rect, float radius, float coverage) {
        radius = std::max(radius, 0.f);
        // A ring shrunk by more than half a side collapses onto the middle line instead of turning
        // inside out, as happens with a stroke thicker than the shape.
        if (rect.width() < 0) rect.left = rect.right = rect.centre().x;
        if (rect.height() < 0) rect.top = rect.bottom = rect.centre().y;
        std::uint32_t const first = mesh_.next();
        Rect const centres = rect.shrunk(radius);
        auto const add = [&](Point p) { mesh_.vertex(p, coverage < 1 ? ink_(p) * coverage : ink_(p)); };
        if (corner_ == 1) {
            add({rect.right, rect.top});
            add({rect.right, rect.bottom});
            add({rect.left, rect.bottom});
            add({rect.left, rect.top});
            return first;
        }
        // Each quarter begins at the side where the one before it ended: top to right, right to
        // bottom, bottom to left, left to top. The square case above also goes clockwise from the
        // top right.
        auto const quarter = quarter_circle(corner_);
        for (auto const [s, c] : quarter)
            add({centres.right + s * radius, centres.top - c * radius});
        for (auto const [s, c] : quarter)
            add({centres.right + c * radius, centres.bottom + s * radius});
        for (auto const [s, c] : quarter)
            add({centres.left - s * radius, centres.bottom + c * radius});
        for (auto const [s, c] : quarter)
            add({centres.left - c * radius, centres.top - s * radius});
        return first;
    }

private:
    Mesh& mesh_;
    Rect rect_;
    float radius_;
    std::uint32_t corner_;
    Ink const& ink_;
};

// The edge fades over one pixel, half of it on either side. At density 2 a pixel is 0.5 points, so
// the rings lie 0.25 inside and 0.25 outside.
void fill_rounded(Mesh& mesh, Rect rect, float radius, float pixel, Ink const& ink) {
    float const half = pixel / 2;
    RoundedRings rings(mesh, rect, radius, half, ink);
    std::uint32_t const inside = rings.ring(-half, 1);
    std::uint32_t const outside = rings.ring(half, 0);
    mesh.fill(inside, rings.count());
    mesh.join(inside, outside, rings.count());
}

Point direction(Point from, Point to) {
    Point const d = to - from;
    float const length = std::hypot(d.x, d.y);
    // Two equal points have no direction; a fixed one avoids dividing by zero.
    return length > 0 ? d * (1 / length) : Point{1, 0};
}

// Beside the corner between two directions, at distance 1 from both lines; sharp corners are cut off.
Point mitre(Point before, Point after) {
    // `m` is the mean of the two normals, and dividing it by its squared length gives the distance
    // 1. For (1, 0) followed by (0, 1) it is (-0.5, 0.5) with square 0.5, which gives (-1, 1). The
    // floor of 0.25 takes effect at turns beyond 120 degrees, keeps the result no longer than 2,
    // and turns a complete reversal into zero rather than a division by zero.
    Point const m{-(before.y + after.y) / 2, (before.x + after.x) / 2};
    return m * (1 / std::max(m.x * m.x + m.y * m.y, 0.25f));
}

} // namespace

float Painter::density() const {
    return canvas_->density;
}

void Painter::fill(Rect rect, float radius, Ink const& ink) const {
    // The fade reaches beyond the rectangle, so the test takes in one point more on each side.
    if (rect.empty() || !shows(rect.grown(1))) return;
    Mesh mesh(canvas_->layers[layer_], clip_);
    fill_rounded(mesh, rect, radius, 1 / canvas_->density, ink);
}

void Painter::stroke(Rect rect, float radius, float width, Ink const& ink) const {
    if (rect.empty() || !shows(rect.grown(1))) return;
    Mesh mesh(canvas_->layers[layer_], clip_);
    float const pixel = 1 / canvas_->density;
    float const half = pixel / 2;
    // A stroke thinner than a pixel is drawn one pixel wide and correspondingly fainter: 0.5 at
    // density 1 becomes width 1 with coverage 0.5.
    float const coverage = std::min(1.f, width / pixel);
    width = std::max(width, pixel);
    RoundedRings rings(mesh, rect, radius, half, ink);
    std::uint32_t const outside = rings.ring(half, 0);
    std::uint32_t outer = rings.ring(-half, coverage);
    mesh.join(outer, outside, rings.count());
    // At density 1 a width of 3 has rings at 0.5, -0.5, -2.5 and -3.5, with coverage 0, 1, 1 and
    // 0. At one pixel the two middle rings would coincide, so the second is left out; the factor
    // 1.01 allows for rounding.
    if (width > pixel * 1.01f) {
        std::uint32_t const inner = rings.ring(half - width, coverage);
        mesh.join(inner, outer, rings.count());
        outer = inner;
    }
    mesh.join(rings.ring(-half - width, 0), outer, rings.count());
}

void Painter::soft(Rect rect, float radius, float blur, Colour colour, Rect hidden) const {
    if (rect.empty() || colour == transparent || !shows(rect.grown(blur))) return;
    constexpr int steps = 6; // along an S-shaped curve, which is what a blurred edge looks like
    float const half = std::max(blur, 1 / canvas_->density) / 2;
    Mesh mesh(canvas_->layers[layer_], clip_);
    // Needs a name of its own: RoundedRings keeps a reference, and a temporary made from the
    // colour would be gone after its constructor.
    Ink const ink(colour);
    RoundedRings rings(mesh, rect, radius, half, ink);
    std::uint32_t inner = rings.ring(-half, 1);
    if (hidden.empty())
        mesh.fill(inner, rings.count());
    else
        mesh.join(rings.ring(hidden.shrunk(1), radius - 1, 1), inner, rings.count());
    for (int i = 1; i <= steps; i++) {
        float const t = static_cast<float>(i) / steps;
        // Distance runs from -half to half while coverage falls from 1 to 0. Halfway, at i = 3,
        // the ring lies on the rectangle's edge with coverage 0.5.
        std::uint32_t const outer = rings.ring(half * (2 * t - 1), 1 - t * t * (3 - 2 * t));
        mesh.join(inner, outer, rings.count());
        inner = outer;
    }
}

void Painter::line(std::span<Point const> points, float width, Colour colour) const {
    if (points.size() < 2) return;
    float const pixel = 1 / canvas_->density;
    // Below one pixel the line gets fainter instead of thinner, and its solid core shrinks to
    // nothing.
    if (width < pixel) colour = colour * (width / pixel);
    float const inner = std::max((width - pixel) / 2, 0.f);
    float const outer = (width + pixel) / 2;
    Mesh mesh(canvas_->layers[layer_], clip_);
    std::uint32_t const first = mesh.next();
    for (std::size_t i = 0; i < points.size(); i++) {
        bool const starts = i == 0;
        bool const ends = i + 1 == points.size();
        Point const before = direction(points[starts ? 0 : i - 1], points[starts ? 1 : i]);
        Point const after = ends ? before : direction(points[i], points[i + 1]);
        Point const beside = mitre(before, after);
        // Both ends are pushed out by half a pixel along the line. Inner points stay where they
        // are.
        Point const at = points[i] + (starts ? before * (-pixel / 2) : ends ? after * (pixel / 2) : Point{});
        mesh.vertex(at - beside * outer, transparent);
        mesh.vertex(at - beside * inner, colour);
        mesh.vertex(at + beside * inner, colour);
        mesh.vertex(at + beside * outer, transparent);
    }
    for (std::uint32_t i = 0; i + 1 < points.size(); i++)
        for (std::uint32_t k = 0; k < 3; k++) {
            // Four vertices per point make three strips along a segment: fade, core, fade. For the
            // first segment's core `a` is 1, which gives the triangles 1, 2, 5 and 5, 2, 6.
            std::uint32_t const a = first + 4 * i + k;
            mesh.triangle(a, a + 1, a + 4);
            mesh.triangle(a + 4, a + 1, a + 5);
        }
}

void Painter::line(std::initializer_list<Point> points, float width, Colour colour) const {
    line(std::span(points.begin(), points.size()), width, colour);
}

void Painter::polygon(std::span<Point const> convex, Colour colour) const {
    std::size_t const count = convex.size();
    if (count < 3) return;
    auto const at = [&](std::size_t i) { return convex[i % count]; };
    float area = 0;
    for (std::size_t i = 0; i < count; i++)
        area += at(i).x * at(i + 1).y - at(i + 1).x * at(i).y;
    // Outwards, whichever way round it is given.
    float const half = (area > 0 ? -0.5f : 0.5f) / canvas_->density;

    Mesh mesh(canvas_->layers[layer_], clip_);
    auto const ring = [&](float distance, Colour c) {
        std::uint32_t const first = mesh.next();
        // Adding count - 1 reaches the previous point without going below zero at i = 0.
        for (std::size_t i = 0; i < count; i++)
            mesh.vertex(at(i) + mitre(direction(at(i + count - 1), at(i)), direction(at(i), at(i + 1))) *
                                    distance,
                        c);
        return first;
    };
    std::uint32_t const inside = ring(-half, colour);
    std::uint32_t const outside = ring(half, transparent);
    mesh.fill(inside, static_cast<std::uint32_t>(count));
    mesh.join(inside, outside, static_cast<std::uint32_t>(count));
}

void Painter::polygon(std::initializer_list<Point> convex, Colour colour) const {
    polygon(std::span(convex.begin(), convex.size()), colour);
}

void Painter::image(Texture const& texture, Rect rect, float radius, Colour tint, Rect part) const {
    if (!texture || rect.empty() || !shows(rect)) return;
    Mesh mesh(canvas_->layers[layer_], clip_, texture.data(), {rect, part, false});
    // A rounded picture gets the fading edge; with radius 0 it is four plain corners and ends
    // sharply at the rectangle.
    if (radius > 0) return fill_rounded(mesh, rect, radius, 1 / canvas_->density, tint);
    std::uint32_t const first = mesh.next();
    mesh.vertex({rect.left, rect.top}, tint);
    mesh.vertex({rect.right, rect.top}, tint);
    mesh.vertex({rect.right, rect.bottom}, tint);
    mesh.vertex({rect.left, rect.bottom}, tint);
    mesh.fill(first, 4);
}

void Painter::text(Point corner, TextLayout const& text, Colour colour) const {
    if (text.text().empty()) return;
    Rect const rect = Rect::at(corner, text.size());
    // Recorded even when it lies outside the clip, which goes into the entry as well. The number
    // of controls so far tells where the text stands among them.
    canvas_->record.texts.push_back(
        {text.text(), rect, clip_, layer_, canvas_->record.controls.size(), area_});
    glyphs(corner, text.shaped()->glyphs, text.height() / static_cast<float>(text.rows()), colour);
}

// Letters stand on whole pixels from top to bottom and on quarters from left to right: sharp, and evenly
// spaced.
void Painter::glyphs(Point corner, std::span<Glyph const> glyphs, float row_height, Colour colour) const {
    float const density = canvas_->density;
    Mesh mesh(canvas_->layers[layer_], clip_);
    for (Glyph const& glyph : glyphs) {
        Point const pen = corner + glyph.baseline;
        // Rows well outside the clip are skipped before an image is asked for. The margin is two
        // row heights above the baseline and one below it.
        if (pen.y - 2 * row_height > clip_.bottom || pen.y + row_height < clip_.top) continue;
        // At density 1, x = 10.3 gives 41 quarters: whole pixel 10 and quarter 1. Rounding down
        // keeps the remainder between 0 and 3 left of zero too: -1 becomes pixel -1 and quarter 3.
        float const quarters = std::round(pen.x * density * 4);
        float const whole = std::floor(quarters / 4);
        GlyphImage const image = canvas_->fonts.image(glyph, density, static_cast<int>(quarters - whole * 4));
        if (image.width == 0) continue;
        Rect const on_screen =
            Rect::at({whole + image.x, std::round(pen.y * density) + image.y}, {image.width, image.height});
        Rect const in_atlas = Rect::at({image.atlas_x, image.atlas_y}, {image.width, image.height});
        std::uint32_t const first = mesh.next();
        auto const add = [&](float x, float y, float u, float v) {
            mesh.vertex({x / density, y / density}, {u, v}, colour);
        };
        add(on_screen.left, on_screen.top, in_atlas.left, in_atlas.top);
        add(on_screen.right, on_screen.top, in_atlas.right, in_atlas.top);
        add(on_screen.right, on_screen.bottom, in_atlas.right, in_atlas.bottom);
        add(on_screen.left, on_screen.bottom, in_atlas.left, in_atlas.bottom);
        mesh.fill(first, 4);
    }
}

void Painter::under(FunctionRef<void()> content, FunctionRef<void()> ground) const {
    DrawList& list = canvas_->layers[layer_];
    std::size_t const start = list.commands.size();
    // Sealing keeps the content out of an earlier command, and the ground out of the content's, so
    // that the rotation below moves whole commands.
    list.sealed = true;
    content();
    std::size_t const middle = list.commands.size();
    list.sealed = true;
    ground();
    // After the rotation the last command may be one of the content's, whose range no longer
    // reaches the end of the list. A later shape that joined it would draw the ground again on
    // top.
    list.sealed = true;
    auto const at = [&](std::size_t i) { return list.commands.begin() + static_cast<std::ptrdiff_t>(i); };
    // Only commands change places; vertices and indices stay where they are. Commands [a, c, d,
    // g], with content c, d and ground g, become [a, g, c, d].
    std::rotate(at(start), at(middle), list.commands.end());
}

std::vector<Point> arc(Point centre, float radius, float from, float to) {
    // The number of steps grows with the angle and the square root of the radius: a quarter turn
    // at radius 4 gives 6 steps and so 7 points, both ends included. If `to` is less than `from`,
    // the arc runs the other way.
    int const steps = std::clamp(static_cast<int>(std::abs(to - from) * std::sqrt(radius) * 2), 4, 64);
    std::vector<Point> points;
    for (int i = 0; i <= steps; i++) {
        float const angle = from + (to - from) * static_cast<float>(i) / static_cast<float>(steps);
        points.push_back({centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)});
    }
    return points;
}

} // namespace AiSelkwin::gui
