#pragma once

// What the painters of one frame make and the renderer draws: triangles in points, in layers from the window
// itself upwards.

#include "app/gui/colour.h"
#include "app/gui/fonts.h"
#include "app/gui/record.h"
#include "app/gui/texture.h"

#include <map>

namespace AiSelkwin::gui {

struct Vertex {
    Point at;
    float u, v; // of its texture, 0 to 1; in pixels where that is the glyph atlas
    Colour colour;
};
constexpr float white_spot = 1.5f; // in the atlas, both across and down, for shapes without a picture

// What one call of a painter made. Its indices stand among those of its command, in the same order.
struct Shape {
    Rect bounds;
    std::uint32_t first_vertex;
    std::uint32_t vertices;
    std::uint32_t first_index;
    std::uint32_t indices;
};

struct DrawCommand {
    Rect clip;
    std::shared_ptr<Texture::Data> texture; // none: the glyph atlas
    std::uint32_t first_index;
    std::uint32_t indices;
    std::uint32_t first_shape;
    std::uint32_t shapes;
};

struct DrawList {
    std::vector<Vertex> vertices;
    std::vector<std::uint32_t> indices;
    std::vector<Shape> shapes;
    std::vector<DrawCommand> commands;
    bool sealed = false; // the next shape starts a command of its own

    void clear() {
        vertices.clear();
        indices.clear();
        shapes.clear();
        commands.clear();
        sealed = false;
    }
};

class Canvas {
public:
    Canvas(Fonts& all_fonts, Record& entries) : fonts(all_fonts), record(entries) {}

    void start(float pixels_in_a_point) {
        density = pixels_in_a_point;
        for (auto& [layer, list] : layers)
            list.clear(); // and keep its memory
    }

    Fonts& fonts;
    Record& record;
    float density = 1;
    std::map<int, DrawList> layers;
};

} // namespace AiSelkwin::gui
