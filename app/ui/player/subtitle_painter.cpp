/*
 * Paints cues and notices over the rectangle of the picture. paint_cue lays out every line before
 * it draws the first, because the block is placed from its lower edge and its whole height must be
 * known. paint_line then draws each from back to front: shadow, black edge, white letters.
 */
#include "app/ui/player/subtitle_painter.h"

#include "core/base/text.h"

#include <algorithm>

namespace AiSelkwin::ui::subtitle_painter {

using gui::Point;
using gui::Rect;

namespace {

void paint_line(gui::Painter const& painter, Point corner, gui::TextLayout const& line) {
    constexpr float edge = 1.6f;
    // To a screen reader all these letters, painted over each other, are one text.
    painter.text(corner + Point{2, 2.5f}, line, gui::Colour::straight(0, 0, 0, 150));
    // Eight black copies, the 3 by 3 grid without its middle, make the edge. The white text must
    // come last or they would cover it.
    for (float const y : {-edge, 0.f, edge})
        for (float const x : {-edge, 0.f, edge})
            if (x != 0 || y != 0) painter.text(corner + Point{x, y}, line, gui::black);
    painter.text(corner, line, gui::white);
}

} // namespace

void paint_cue(gui::Ui const& ui, Rect picture, std::string_view text) {
    // A picture 400 high gives letters of 20; one of 200 stops at 14, one of 1000 at 40.
    auto const style = gui::strong(std::clamp(0.05f * picture.height(), 14.f, 40.f));
    std::vector<gui::TextLayout> lines;
    float height = 0;
    for (auto const line : aiselkwin_core::text::lines(text)) {
        lines.push_back(ui.layout(line, style, {.width = 0.9f * picture.width(), .centred = true}));
        height += lines.back().height();
    }
    float top = picture.bottom - 0.06f * picture.height() - height;
    for (auto const& line : lines) {
        paint_line(ui.painter(), {picture.centre().x - line.width() / 2, top}, line);
        top += line.height();
    }
}

void paint_notice(gui::Ui const& ui, Rect picture, std::string_view text) {
    auto const line = ui.layout(text, gui::body(13), {.width = 0.9f * picture.width()});
    Rect const place = Rect::at({picture.centre().x - line.width() / 2, picture.top + 12}, line.size());
    // Negative insets widen the box, by 10 at the sides and 5 above and below.
    ui.painter().fill(place.without({-10, -5, -10, -5}), 6, gui::Colour::straight(0, 0, 0, 190));
    ui.painter().text(place.corner(), line, gui::white);
    ui.sense(place, "notice", gui::Senses::Nothing, {gui::Role::Notice, line.text()});
}

} // namespace AiSelkwin::ui::subtitle_painter
