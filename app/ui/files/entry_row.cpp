#include "app/ui/files/entry_row.h"

#include "app/ui/look/relief.h"
#include "app/ui/look/theme.h"

#include <algorithm>

namespace AiSelkwin::ui::files {

namespace {

using core::media::MediaKind;
using gui::Colour;
using gui::Point;
using gui::Rect;

constexpr gui::TextStyle column_text = gui::body(12.5f);

void paint_line(gui::Painter const& painter, float left, float middle, gui::TextLayout const& text,
                Colour ink) {
    painter.text({left, middle - text.height() / 2}, text, ink);
}

} // namespace

void show_entry_row(gui::Ui const& area, gui::Response const& response, Row const& row, bool selected) {
    auto const& palette = theme::palette_for(area.context());
    Rect const place = area.rect();
    float const middle = place.centre().y;
    if (selected)
        area.painter().fill(place, 6, mix(palette.bg, palette.brand_strong, 0.35f));
    else if (response.hovered)
        area.painter().fill(place, 6, palette.line);
    if (response.focused) widgets::paint_focus_ring(area, place.shrunk(2), 4);

    bool const is_video = row.is(MediaKind::Video);
    float const name_left = place.left + 8;
    float const name_right = std::max(name_left, place.right - size_width - date_width - 8);
    auto const name = row.is_folder() ? area.layout(row.entry.name + "/", gui::strong(13))
                                      : area.layout(row.entry.name, gui::body(13));
    paint_line(area.clipped({name_left, place.top, name_right, place.bottom}).painter(), name_left, middle,
               name, row.is_folder() || is_video ? palette.ink_1 : palette.ink_2);

    auto const size = area.layout(row.size, column_text);
    paint_line(area.painter(), place.right - date_width - 8 - size.width(), middle, size, palette.ink_3);
    Rect const date{place.right - date_width, place.top, place.right, place.bottom};
    paint_line(area.clipped(date).painter(), date.left + 8, middle, area.layout(row.date, column_text),
               palette.ink_3);
}

} // namespace AiSelkwin::ui::files
