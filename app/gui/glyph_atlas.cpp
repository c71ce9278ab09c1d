/*
 * Fills glyph outlines into one square of coverage bytes and remembers where each picture lies.
 * append_glyphs turns a broken layout into glyphs that name their font by its place in fonts_;
 * image looks such a glyph up or has draw place a new picture; take_changes tells which rows were
 * written since it was last called. When room runs out, full_ holds off new pictures until
 * start_over_if_full empties the atlas between frames.
 */
#include "app/gui/fonts_qt.h"

#include <QGlyphRun>
#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <cstring>

namespace AiSelkwin::gui {

namespace {
constexpr int side = Fonts::atlas_side;
constexpr int white_spot = 4;
} // namespace

GlyphAtlas::GlyphAtlas() {
    clear();
}

// Leaves fonts_ alone, since the glyphs of laid-out texts hold indexes into it. All rows count as
// changed, so the next take_changes hands over the whole square.
void GlyphAtlas::clear() {
    images_.clear();
    pixels_.assign(std::size_t{side} * side, 0);
    for (int row = 0; row < white_spot; row++)
        std::memset(&pixels_[static_cast<std::size_t>(row) * side], 255, white_spot);
    x_ = white_spot + 1;
    y_ = 0;
    row_height_ = white_spot;
    changed_first_ = 0;
    changed_end_ = side;
}

std::uint16_t GlyphAtlas::font_index(QRawFont const& font) {
    auto found = std::find(fonts_.begin(), fonts_.end(), font);
    if (found == fonts_.end()) found = fonts_.insert(found, font);
    return static_cast<std::uint16_t>(found - fonts_.begin());
}

void GlyphAtlas::append_glyphs(QTextLayout const& text, std::vector<Glyph>& glyphs) {
    // Row by row: the runs of the whole layout are merged by copying, which takes seconds for a pasted book.
    for (int row = 0; row < text.lineCount(); row++) {
        QTextLine const line = text.lineAt(row);
        // Accents may be piled up without end, and would cover what stands above and below: the further ones lie
        // over each other.
        double const baseline = line.y() + line.ascent(), farthest = line.height() / 2;
        for (QGlyphRun const& run : line.glyphRuns()) {
            std::uint16_t const font = font_index(run.rawFont());
            auto const indexes = run.glyphIndexes();
            auto const positions = run.positions();
            for (qsizetype i = 0; i < indexes.size(); i++)
                glyphs.push_back({{static_cast<float>(positions[i].x()) / layout_scale,
                                   static_cast<float>(std::clamp(positions[i].y(), baseline - farthest,
                                                                 baseline + farthest)) /
                                       layout_scale},
                                  indexes[i],
                                  font});
        }
    }
}

GlyphImage GlyphAtlas::image(Glyph const& glyph, float density, int quarter) {
    // The font starts at bit 48, the index at 24, the quarter at 20. A density of 1.5 gives 1536;
    // from 1024 on it would run into the quarter's bits.
    std::uint64_t const key = std::uint64_t{glyph.font} << 48 | std::uint64_t{glyph.index & 0xffffff} << 24 |
                              static_cast<std::uint64_t>(quarter) << 20 |
                              static_cast<std::uint64_t>(density * 1024);
    if (auto const found = images_.find(key); found != images_.end()) return found->second;
    if (full_) return {};
    GlyphImage const image = draw(fonts_[glyph.font], glyph.index, density, quarter);
    // A glyph that found no room is not remembered, so it is tried again after the atlas starts
    // over. Empty pictures, such as a space's, are kept.
    if (!full_) images_.emplace(key, image);
    return image;
}

// Outlines are filled here, since Qt's own glyph pictures do not tell where they sit on the line.
GlyphImage GlyphAtlas::draw(QRawFont const& font, std::uint32_t index, float density, int quarter) {
    QPainterPath outline = font.pathForGlyph(index);
    outline.setFillRule(Qt::WindingFill); // Manrope's outlines overlap
    QTransform place;
    // QTransform applies the later call first: the outline is scaled, then shifted by whole-pixel
    // quarters, so quarter 3 is 0.75 pixels at any density.
    place.translate(quarter / 4.0, 0);
    place.scale(density / layout_scale, density / layout_scale);
    outline = place.map(outline);
    QRect const box = outline.boundingRect().toAlignedRect();
    if (box.isEmpty() || box.width() >= side || box.height() >= side) return {};

    // Starts a new row below the tallest picture of this one, with an empty pixel between: after a
    // row of 20 at y 0 comes y 21.
    if (x_ + box.width() > side) {
        x_ = 0;
        y_ += row_height_ + 1;
        row_height_ = 0;
    }
    if (y_ + box.height() > side) {
        full_ = true;
        return {};
    }
    QImage picture(box.size(), QImage::Format_Grayscale8);
    picture.fill(0);
    {
        // The painter must be finished before the picture's bytes are read, hence the block around
        // it.
        QPainter painter(&picture);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.translate(-box.topLeft());
        painter.fillPath(outline, Qt::white);
    }
    // Copied row by row, since QImage pads its rows to multiples of four bytes.
    for (int row = 0; row < box.height(); row++)
        std::memcpy(&pixels_[static_cast<std::size_t>(y_ + row) * side + static_cast<std::size_t>(x_)],
                    picture.constScanLine(row), static_cast<std::size_t>(box.width()));
    changed_first_ = std::min(changed_first_, y_);
    changed_end_ = std::max(changed_end_, y_ + box.height());
    GlyphImage const image{static_cast<float>(box.x()),     static_cast<float>(box.y()),
                           static_cast<float>(box.width()), static_cast<float>(box.height()),
                           static_cast<float>(x_),          static_cast<float>(y_)};
    x_ += box.width() + 1;
    row_height_ = std::max(row_height_, box.height());
    return image;
}

Fonts::ChangedRows GlyphAtlas::take_changes() {
    Fonts::ChangedRows const changes{changed_first_, changed_end_, pixels_.data()};
    // An inside-out range stands for no changes, and the min and max in draw turn it into the next
    // picture's rows.
    changed_first_ = side;
    changed_end_ = 0;
    return changes;
}

// Not in the middle of a frame, whose shapes already point into the atlas.
bool GlyphAtlas::start_over_if_full() {
    if (!full_) return false;
    full_ = false;
    clear();
    return true;
}

} // namespace AiSelkwin::gui
