/*
 * Finds out which pixels of the window differ from the frame before and how to divide them for
 * painting. since_last sums up the shapes touching each tile in a digest, compares it with the one
 * kept in tiles_ and returns the changed places as rectangles. find_cover looks for an opaque
 * picture shown at its own size, and divided cuts rectangles into what lies under that picture and
 * what lies around it. Each call of since_last replaces the kept digests, so changes it has
 * returned are not returned again by the next call.
 */
#include "app/gui/changes.h"

#include "app/gui/texture_data.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace AiSelkwin::gui {

namespace {

constexpr int tile = 32;
constexpr std::size_t most_rectangles = 12; // each is painted for itself

class Digest {
public:
    // The result depends on the order of the values, so two overlapping shapes that swap places
    // change the digest. The rotation brings high bits down, as a multiplication only carries
    // upwards.
    void add(std::uint64_t value) { state_ = std::rotl((state_ ^ value) * 0x9E3779B97F4A7C15u, 29); }
    void add(float a, float b) {
        // Packs both floats into one step by their bits, so 0.0 and -0.0 count as different.
        add(std::uint64_t{std::bit_cast<std::uint32_t>(a)} << 32 | std::bit_cast<std::uint32_t>(b));
    }
    [[nodiscard]] std::uint64_t value() const { return state_; }

private:
    // Not 0, because adding 0 to a state of 0 would leave it unchanged and the value would go
    // unnoticed.
    std::uint64_t state_ = 1;
};

std::uint64_t digest_of(DrawList const& list, DrawCommand const& command, Shape const& shape) {
    Digest digest;
    // A texture counts by its stamp, not its pixels; 0 stands for the glyph atlas. Positions
    // within the lists are left out, so a shape that merely moved there because others came or
    // went keeps its digest.
    digest.add(command.texture ? command.texture->stamp : 0);
    digest.add(command.clip.left, command.clip.top);
    digest.add(command.clip.right, command.clip.bottom);
    digest.add(shape.indices);
    for (std::uint32_t i = shape.first_vertex; i < shape.first_vertex + shape.vertices; i++) {
        Vertex const& vertex = list.vertices[i];
        digest.add(vertex.at.x, vertex.at.y);
        digest.add(vertex.u, vertex.v);
        digest.add(std::bit_cast<std::uint32_t>(vertex.colour));
    }
    return digest.value();
}

// Runs of changed tiles, each joined with the one above when they are equally wide.
std::vector<PixelRect> joined(std::vector<bool> const& changed, int columns, int rows) {
    // Measured in tiles, with right and bottom just behind the last one.
    std::vector<PixelRect> rectangles;
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++) {
            auto const is_changed = [&](int at) {
                return changed[static_cast<std::size_t>(row * columns + at)];
            };
            if (!is_changed(column)) continue;
            int const first = column;
            // Stops behind the run: with tiles 2, 3 and 4 changed, first is 2 and column 5. Tile 5
            // is known to be unchanged or past the end, so the loop may step over it.
            while (column < columns && is_changed(column))
                column++;
            auto const above = std::ranges::find_if(rectangles, [&](PixelRect const& r) {
                // Only a rectangle ending exactly at this row with the same sides can grow; the
                // same run in rows 0 and 1 becomes one rectangle two tiles high.
                return r.left == first && r.right == column && r.bottom == row;
            });
            if (above != rectangles.end())
                above->bottom = row + 1;
            else
                rectangles.push_back({first, row, column, row + 1});
        }
    return rectangles;
}

} // namespace

PixelRect pixels_of(Rect points, float density) {
    // Rounds each edge instead of the size, so neighbours that share an edge in points share it in
    // pixels too, without gap or overlap.
    auto const pixels = [&](float at) { return static_cast<int>(std::lround(at * density)); };
    return {pixels(points.left), pixels(points.top), pixels(points.right), pixels(points.bottom)};
}

PixelRect pixels_of(Shape const& shape, DrawCommand const& command, float density) {
    PixelRect const clip = pixels_of(command.clip, density);
    // Bounds go outwards, since a partly covered pixel changes as well: at density 1.5, 3 to 5
    // points cover pixels 4 to 8. A shape outside its clip comes out empty, which the caller has
    // to check.
    auto const before = [&](float at) { return static_cast<int>(std::floor(at * density)); };
    auto const behind = [&](float at) { return static_cast<int>(std::ceil(at * density)); };
    return {std::max(clip.left, before(shape.bounds.left)), std::max(clip.top, before(shape.bounds.top)),
            std::min(clip.right, behind(shape.bounds.right)),
            std::min(clip.bottom, behind(shape.bounds.bottom))};
}

std::vector<PixelRect> Changes::since_last(Canvas const& canvas, int width, int height) {
    // Rounded up, so a partial tile at the edge counts: a width of 100 gives 4 columns.
    int const columns = (width + tile - 1) / tile;
    int const rows = (height + tile - 1) / tile;
    std::vector<Digest> digests(static_cast<std::size_t>(columns * rows));
    for (auto const& [layer, list] : canvas.layers)
        for (DrawCommand const& command : list.commands)
            for (std::uint32_t i = command.first_shape; i < command.first_shape + command.shapes; i++) {
                Shape const& shape = list.shapes[i];
                PixelRect const place = pixels_of(shape, command, canvas.density);
                if (place.empty()) continue;
                std::uint64_t const digest = digest_of(list, command, shape);
                // The ends are exclusive and limited to the grid, the starts below are kept from
                // going negative. Pixels 30 to 70 touch columns 0, 1 and 2. Shapes are added in
                // drawing order, from the lowest layer up.
                int const last_row = std::min((place.bottom + tile - 1) / tile, rows);
                int const last_column = std::min((place.right + tile - 1) / tile, columns);
                for (int row = std::max(place.top, 0) / tile; row < last_row; row++)
                    for (int column = std::max(place.left, 0) / tile; column < last_column; column++)
                        digests[static_cast<std::size_t>(row * columns + column)].add(digest);
            }

    // The columns are compared too, because 4 by 6 and 6 by 4 tiles have equal counts. On the
    // first call and after a change of grid, every tile counts as changed.
    bool const comparable = columns == columns_ && tiles_.size() == digests.size();
    columns_ = columns;
    std::vector<bool> changed(digests.size());
    // tiles_ may be shorter than digests when the two are not comparable, so that test must come
    // first.
    for (std::size_t i = 0; i < digests.size(); i++)
        changed[i] = !comparable || tiles_[i] != digests[i].value();
    tiles_.resize(digests.size());
    std::ranges::transform(digests, tiles_.begin(), &Digest::value);

    auto rectangles = joined(changed, columns, rows);
    // Beyond the limit a single rectangle around all of them is used, at the price of painting
    // some unchanged tiles.
    if (rectangles.size() > most_rectangles) {
        PixelRect all = rectangles.front();
        for (PixelRect const& r : rectangles)
            all = {std::min(all.left, r.left), std::min(all.top, r.top), std::max(all.right, r.right),
                   std::max(all.bottom, r.bottom)};
        rectangles = {all};
    }
    // From tiles to pixels, cut at the window's edge: at a width of 100 the fourth column ends at
    // 100, not 128.
    for (PixelRect& r : rectangles)
        r = {r.left * tile, r.top * tile, std::min(r.right * tile, width), std::min(r.bottom * tile, height)};
    return rectangles;
}

std::optional<Cover> find_cover(Canvas const& canvas) {
    // A later match replaces an earlier one, and layers run upwards, so the one drawn last wins.
    std::optional<Cover> cover;
    for (auto const& [layer, list] : canvas.layers)
        for (std::size_t i = 0; i < list.commands.size(); i++) {
            DrawCommand const& command = list.commands[i];
            if (!command.texture || !command.texture->opaque || command.shapes != 1) continue;
            Shape const& shape = list.shapes[command.first_shape];
            Vertex const& first = list.vertices[shape.first_vertex];
            Vertex const& opposite = list.vertices[shape.first_vertex + 2];
            // Takes the first and third corners as opposite ones. Together with four vertices and
            // plain white this means the entire texture, neither mirrored nor tinted.
            bool const whole = first.u == 0 && first.v == 0 && opposite.u == 1 && opposite.v == 1;
            if (shape.vertices != 4 || !whole || first.colour != white) continue;
            // A film is decoded in even sizes: a pixel more or less is no other size.
            auto const width = static_cast<int>(command.texture->width);
            auto const height = static_cast<int>(command.texture->height);
            PixelRect const wanted = pixels_of(shape.bounds, canvas.density);
            if (std::abs(wanted.width() - width) > 2 || std::abs(wanted.height() - height) > 2) continue;
            // Takes the size of the texture, not of the shape, so pixels map one to one: a shape
            // 1281 wide with a texture of 1280 gets a place 1280 wide.
            PixelRect const place{wanted.left, wanted.top, wanted.left + width, wanted.top + height};
            // The place is clipped, but the corner beside it is not: it tells where the texture's
            // first pixel belongs.
            cover = {place.common(pixels_of(command.clip, canvas.density)), place.left, place.top, layer, i};
        }
    return cover;
}

std::vector<Part> divided(std::vector<PixelRect> const& places, std::optional<Cover> const& cover) {
    std::vector<Part> parts;
    for (PixelRect const& place : places) {
        PixelRect const under = cover ? place.common(cover->place) : PixelRect{};
        if (under.empty()) {
            parts.push_back({place});
            continue;
        }
        // The strips above and below take the full width and those at the sides only the height
        // between, so nothing is covered twice. A place of 0, 0, 100, 100 around 20, 30, 60, 70
        // leaves 100 by 30 above and below, 20 by 40 left and 40 by 40 right.
        for (PixelRect const& rest : {PixelRect{place.left, place.top, place.right, under.top},
                                      PixelRect{place.left, under.top, under.left, under.bottom},
                                      PixelRect{under.right, under.top, place.right, under.bottom},
                                      PixelRect{place.left, under.bottom, place.right, place.bottom}})
            if (!rest.empty()) parts.push_back({rest});
        // The flag marks the piece that lies within the cover; all other parts leave it at its
        // default.
        parts.push_back({under, true});
    }
    return parts;
}

} // namespace AiSelkwin::gui
