#pragma once

// The program's faces and everything that is made of them: laid-out texts and the pictures of their glyphs.
// Qt shapes the text, so that scripts which none of our faces holds work as on the rest of the desktop.

#include "app/gui/text_layout.h"

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

namespace AiSelkwin::gui {

struct Glyph {
    Point baseline; // from the text's corner, in points
    std::uint32_t index;
    std::uint16_t font;
};

struct TextLayout::Shaped {
    std::string text;
    Size size;
    int rows = 0;
    bool cut = false;
    float baseline = 0;
    std::vector<Glyph> glyphs;
};

// Where a glyph's picture lies in the atlas, and around its pen position. In pixels.
struct GlyphImage {
    float x = 0, y = 0, width = 0, height = 0;
    float atlas_x = 0, atlas_y = 0;
};

struct RowMetrics {
    float height;
    float baseline;
};
RowMetrics row_metrics(TextStyle const& style);

class Fonts {
public:
    Fonts();
    ~Fonts();

    TextLayout layout(std::string_view text, TextStyle const& style, Wrap wrap);

    // One byte of coverage a pixel. The first few pixels are white, for shapes without a picture.
    static constexpr int atlas_side = 2048;
    // `quarter`: the pen's position between two pixels, so that letters keep their distances.
    GlyphImage image(Glyph const& glyph, float density, int quarter);
    struct ChangedRows {
        int first = 0;
        int end = 0;
        std::uint8_t const* pixels = nullptr;
    };
    ChangedRows take_changes();
    // Forgets old texts. True when glyphs had to be left out: they will fit into the next frame.
    bool finish_frame();

    struct Parts;
    Parts& parts() { return *parts_; }

private:
    std::unique_ptr<Parts> parts_;
};

} // namespace AiSelkwin::gui
