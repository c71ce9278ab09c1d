/*
 * Runs a button that opens a list of strings in a popup and gives back what was picked. Whether
 * the list is open, and how wide its items are, is kept in the context's memory under ids made
 * from the label, so both last from frame to frame while the choice stays with the caller. In a
 * frame the button is sensed first, a click flips the open state, the button is painted, and only
 * then is the popup placed and its rows asked for a pick. A pick, leaving the popup, or the button
 * going out of sight closes the list.
 */
#include "app/ui/look/drop_down.h"

#include "app/gui/list.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui::widgets {

using gui::Colour;
using gui::Key;
using gui::Rect;
using gui::Response;
using gui::Senses;
using gui::Ui;

namespace {

constexpr float button_height = 34, row_height = 30;
constexpr float corner = 10, row_corner = 7;
constexpr float list_margin = 6;
constexpr float window_margin = 8;
// Shared by `dropdown_width`, which adds both to the text, and `paint_choice`, which takes both
// off the button again. They must stay the same in both, or texts that were measured to fit are
// cut.
constexpr float text_margin = 12, room_for_arrow = 28;
constexpr gui::TextStyle choice_text = gui::strong(14);

// As wide as its items, since long ones often differ only at their end. Below the button, or above it where there is more room; at least one row shows.
Rect place_list(Rect button, std::size_t items, float widest, Rect window) {
    constexpr float highest = 320, lowest = row_height + 2 * list_margin, narrowest = 180, gap = 6;
    // Five items want 5 * 30 + 12 = 162 points. Ten want 312; from eleven on the limit of 320
    // holds and the rest is reached by scrolling.
    float const wanted = std::min(static_cast<float>(items) * row_height + 2 * list_margin, highest);
    float const below = window.bottom - button.bottom - window_margin;
    float const above = button.top - window.top - window_margin;
    // Below wins whenever the whole list fits there, and also a tie. With 320 wanted, 100 below
    // and 250 above, the list opens upwards and is 250 high.
    bool const drops = below >= wanted || below >= above;
    float const height = std::min(wanted, std::max(drops ? below : above, lowest));
    float const width = std::clamp(widest, std::max(button.width(), narrowest),
                                   std::max(window.width() - 2 * window_margin, button.width()));
    // Lined up with the button, but moved left where it would pass the window's right margin: a
    // list 300 wide under a button at 500, in a window that ends at 700, starts at 392. The outer
    // maximum has the last word, so the left margin holds even if the list is too wide.
    float const left =
        std::max(window.left + window_margin, std::min(button.left, window.right - width - window_margin));
    return Rect::at({left, drops ? button.bottom + gap : button.top - gap - height}, {width, height});
}

// Painted from the lowest layer up: shadow, body, lit edge, then the outline over that edge.
void paint_list(gui::Painter const& painter, ThemePalette const& palette, Rect list) {
    shadow_shapes(painter, palette, list, corner, 0, {}, 1);
    gradient_mesh(painter, list, corner, mix(palette.panel, gui::white, palette.sheen),
                  mix(palette.panel, gui::black, palette.dusk));
    paint_layer(painter, palette, list, corner, 1);
    painter.stroke(list, corner, 1, palette.track_edge);
}

void paint_row(Ui const& ui, ThemePalette const& palette, Response const& row, std::string const& text,
               bool selected) {
    constexpr float margin = 10;
    gui::Painter const& painter = ui.painter();
    // The choice keeps its own colour under the pointer. The focus ring is a separate step, so it
    // also shows on the selected row.
    if (selected)
        painter.fill(row.rect, row_corner, palette.control_on);
    else if (row.hovered || row.focused)
        painter.fill(row.rect, row_corner, palette.panel_raised_hover);
    // Inside the row, since the list ends where its rows do.
    if (row.focused) painter.stroke(row.rect, row_corner, 2, palette.focus_ring);

    Rect const room = row.rect.without(gui::Insets::sides(margin, 0));
    auto const shown = ui.layout(text, gui::body(14), {.width = room.width(), .rows = 1});
    painter.text({room.left, room.centre().y - shown.height() / 2}, shown,
                 selected ? palette.on_control : palette.ink_1);
    // Only a text that did not fit in its one line needs the tooltip with the whole of it.
    if (shown.cut()) ui.tooltip(row, text);
    if (row.hovered) ui.context().set_cursor(gui::Cursor::Hand);
}

// The open list has the keys, whoever has the focus: it may have been opened with the mouse.
std::optional<std::size_t> show_rows(Ui const& ui, Rect place, std::span<std::string const> items,
                                     std::size_t selected, bool just_opened) {
    auto const& palette = theme::palette_for(ui.context());
    gui::ListOptions options{.rows = items.size(),
                             .pitch = row_height,
                             .keys = gui::ListKeys::Always,
                             .role = gui::Role::MenuItem};
    // Given in the opening frame alone, so that later frames do not ask for the selected row
    // again. A `selected` beyond the items starts at the first row.
    if (just_opened) options.place = options.reveal = selected < items.size() ? selected : 0;
    auto const rows = gui::list(
        ui, place, "rows", options,
        [&](std::size_t i) { return gui::ListRow{.salt = i, .name = items[i], .selected = i == selected}; },
        [&](Ui& row, Response const& response, std::size_t i) {
            paint_row(row, palette, response, items[i], i == selected);
        });
    if (rows.clicked || rows.opened) return rows.clicked ? rows.clicked : rows.opened;
    // Space picks the row that the list stands on. The range check keeps an empty list, whose
    // place may be 0, from reporting an item that does not exist.
    return ui.take(Key::Space) > 0 && rows.place < items.size() ? std::optional(rows.place) : std::nullopt;
}

} // namespace

std::optional<std::size_t> dropdown_list(Ui& ui, std::string_view label, std::size_t selected,
                                         std::span<std::string const> items, float width) {
    auto const& palette = theme::palette_for(ui.context());
    std::string_view const shown = selected < items.size() ? std::string_view(items[selected]) : "";
    Rect const rect = ui.place({width, button_height});
    // A reference into the context's memory: what is written to it here is what the next frame
    // finds. The key is the label, so two lists in the same `Ui` need different labels.
    bool& open = ui.context().memory<bool>(ui.id(label));
    Response const button = ui.sense(rect, label, Senses::Button | Senses::Arrows | Senses::Escape,
                                     {gui::Role::Choice, std::string(label), std::string(shown), open});
    // Written only when the list opens. Items that change while it is open keep the old width
    // until it is opened again.
    float& widest = ui.context().memory<float>(ui.id({label, "widest"}));
    if (button.clicked) {
        open = !open;
        if (open) widest = dropdown_width(ui.context(), items); // measured once: there may be hundreds
        ui.context().repaint();
    }
    paint_choice(ui, button, shown, open);
    // A button that is scrolled out of sight forgets that it was open, so its list does not spring
    // up again when it comes back.
    if (!open || !ui.painter().shows(rect)) {
        open = false;
        return {};
    }

    std::optional<std::size_t> picked;
    Rect const place = place_list(rect, items.size(), widest, ui.context().area());
    // A click that closes the list has returned above, so here `button.clicked` can only mean that
    // it has just opened.
    bool const left = ui.popup({label, "list"}, place, button.id, [&](Ui& list) {
        paint_list(list.painter(), palette, place);
        picked = show_rows(list, place.shrunk(list_margin), items, selected, button.clicked);
    });
    // The list is already painted in this frame; the repaint brings the one without it. Picking
    // the item that was selected before closes it too.
    if (picked || left) {
        open = false;
        ui.context().repaint();
    }
    return picked;
}

// A widest text of 101.3 gives 102 + 12 + 28 = 142. Rounding up keeps the fraction from cutting
// the last letter. The rows of the list lose only 2 * (6 + 10) = 32 to their margins, less than
// the 40 added here. Without items it is 40.
float dropdown_width(gui::Context& context, std::span<std::string const> items) {
    float widest = 0;
    for (auto const& item : items)
        widest = std::max(widest, context.layout(item, choice_text).width());
    return std::ceil(widest) + text_margin + room_for_arrow;
}

void paint_choice(Ui const& ui, Response const& button, std::string_view shown, bool open) {
    auto const& palette = theme::palette_for(ui.context());
    gui::Painter const& painter = ui.painter();
    Rect const rect = button.rect;
    // A disabled button skips `control_motion`, so it neither lifts nor sinks and is painted at
    // the reduced opacity.
    ControlMotion const motion = ui.enabled() ? control_motion(ui, button) : disabled_motion;
    Colour const face = mix(palette.panel_raised, palette.panel_raised_hover, motion.hover);
    painter.fill(rect, corner, mix(face, gui::black, 0.1f * motion.press) * motion.opacity);
    painter.stroke(rect, corner, 1, mix(palette.ink_3, palette.ink_1, 0.3f * motion.hover) * motion.opacity);

    // The room may be negative in a button narrower than both margins, hence the maximum of 0
    // where the text is laid out.
    Rect const room = rect.without({text_margin, 0, room_for_arrow, 0});
    auto const text = ui.layout(shown, choice_text, {.width = std::max(room.width(), 0.f), .rows = 1});
    painter.clipped(room).text({room.left, room.centre().y - text.height() / 2}, text,
                               (ui.enabled() ? palette.ink_1 : palette.ink_3) * motion.opacity);
    if (text.cut() && !open) ui.tooltip(button, shown);

    gui::Point const middle{rect.right - 16, rect.centre().y};
    // The height of the point against the middle, with y growing downwards: +2.5 points the arrow
    // down while closed, -2.5 turns it up while open.
    float const tip = open ? -2.5f : 2.5f;
    painter.polygon(
        {middle + gui::Point{-4, -tip}, middle + gui::Point{4, -tip}, middle + gui::Point{0, tip}},
        palette.ink_2 * motion.opacity);

    if (button.focused) paint_focus_ring(ui, rect, corner);
    if (button.hovered) ui.context().set_cursor(gui::Cursor::Hand);
}

} // namespace AiSelkwin::ui::widgets
