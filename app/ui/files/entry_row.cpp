/*
 * Paints one row of the file list: its ground, picture, name with details, size and date.
 * show_entry_row measures from the right edge inwards: Columns::beside_names says which columns
 * have room, the rest goes to the name, and paint_details takes its share of that before the name
 * is laid out. All is painted straight into the given area, and nothing is kept between calls.
 */
#include "app/ui/files/entry_row.h"

#include "app/ui/look/theme.h"

#include <algorithm>

namespace AiSelkwin::ui::files {

namespace {

using core::media::MediaKind;
using gui::Colour;
using gui::Point;
using gui::Rect;
using theme::ThemePalette;

constexpr gui::TextStyle column_text = gui::body(12.5f);
constexpr float beside_picture = 80; // where the name of a film begins
constexpr float gap = 8;

void paint_line(gui::Painter const& painter, float left, float middle, gui::TextLayout const& text,
                Colour ink) {
    painter.text({left, middle - text.height() / 2}, text, ink);
}

// The film's picture, or a sign in its place.
void paint_picture(gui::Painter const& painter, ThemePalette const& palette, Rect cell,
                   gui::Texture const& picture) {
    gui::Size const size =
        picture ? gui::Size{static_cast<float>(picture.width()), static_cast<float>(picture.height())}
                : gui::Size{};
    auto const place = fitted(size, cell);
    // A picture less than 1 short of the cell both ways is stretched over it: 64 by 35.5 is
    // painted as 64 by 36, with round corners and no ground beside it.
    bool const fills = place && place->width() > cell.width() - 1 && place->height() > cell.height() - 1;
    if (!fills) painter.fill(cell, 4, palette.line); // beside a film that stands upright
    if (place) return painter.image(picture, fills ? cell : *place, fills ? 4 : 0);
    Point const middle = cell.centre();
    painter.polygon({middle + Point{-4, -7}, middle + Point{7, 0}, middle + Point{-4, 7}}, palette.ink_3);
}

// At the right end of the name's area, if enough is left for the name. Gives where the name has to end.
float paint_details(gui::Ui const& area, Rect names, std::string const& details, Colour ink) {
    // With the name's area from 80 to 280, details 90 wide begin at 190, and the name ends at 182
    // and keeps 102. Details 140 wide would leave it 52, so they are left out.
    constexpr float least_name = 60;
    if (details.empty()) return names.right;
    auto const text = area.layout(details, gui::body(11.5f));
    float const left = names.right - text.width();
    if (left - gap - names.left < least_name) return names.right;
    paint_line(area.painter(), left, names.centre().y, text, ink);
    return left - gap;
}

} // namespace

Columns Columns::beside_names(float row_width) {
    constexpr float least_name = 120;
    Columns columns;
    // Reads the widths anew at each call, so the second one sees the date gone. Both columns need
    // a row of 80 + 224 + 8 + 120 = 432, the size alone needs 300. The picture's room is counted
    // for rows without one too, so that the columns of all rows agree.
    auto const is_narrow = [&] { return row_width - beside_picture - columns.width() - gap < least_name; };
    if (is_narrow()) columns.modified = 0;
    if (is_narrow()) columns.size = 0;
    return columns;
}

void paint_selected(gui::Ui const& area) {
    auto const& palette = theme::palette_for(area.context());
    area.painter().fill(area.rect(), 6, mix(palette.bg, palette.brand_strong, 0.35f));
}

void show_entry_row(gui::Ui const& area, gui::Response const& response, Row const& row,
                    Pictures::Shown const* shown, bool selected) {
    auto const& palette = theme::palette_for(area.context());
    Rect const place = area.rect();
    float const middle = place.centre().y;
    if (selected)
        paint_selected(area);
    else if (response.hovered)
        area.painter().fill(place, 6, palette.line);

    bool const is_video = row.is(MediaKind::Video);
    if (is_video)
        paint_picture(area.painter(), palette, Rect::at({place.left + 8, middle - 18}, {64, 36}),
                      shown ? shown->picture : gui::Texture());
    auto const columns = Columns::beside_names(place.width());
    float const right = place.right - Columns::scroll_bar;
    // Without its column this is empty and lies at the right end, so the size moves there.
    Rect const date{right - columns.modified, place.top, right, place.bottom};
    Rect names{place.left + (is_video ? beside_picture : gap), place.top, date.left - columns.size - gap,
               place.bottom};
    // In a very narrow row the right end would otherwise fall before the left one.
    names.right = std::max(names.left, names.right);
    if (shown) names.right = paint_details(area, names, shown->details, palette.ink_3);
    auto const name = area.layout(row.is_folder() ? row.entry.name + "/" : row.entry.name,
                                  row.is_folder() ? gui::strong(13) : gui::body(13),
                                  {.width = std::max(names.width(), 1.f), .rows = 1});
    paint_line(area.clipped(names).painter(), names.left, middle, name,
               row.is_folder() || is_video ? palette.ink_1 : palette.ink_2);

    if (columns.size > 0) {
        auto const size = area.layout(row.size, column_text);
        paint_line(area.painter(), date.left - gap - size.width(), middle, size, palette.ink_3);
    }
    if (columns.modified > 0)
        paint_line(area.clipped(date).painter(), date.left + gap, middle, area.layout(row.date, column_text),
                   palette.ink_3);
    // Painted last, so that nothing else of the row covers the ring.
    if (response.focused) area.painter().stroke(place, 6, 2, palette.focus_ring);
}

} // namespace AiSelkwin::ui::files
