#include "app/ui/look/drop_down.h"

#include <algorithm>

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

struct ListState {
    bool open = false;
    std::size_t highlight = 0; // the row that the arrow keys are on
};

// Below the button, or above it where there is more room; at least one row shows.
Rect place_list(Rect button, std::size_t items, Rect window) {
    constexpr float highest = 320, lowest = row_height + 2 * list_margin, narrowest = 180, gap = 6;
    float const wanted = std::min(static_cast<float>(items) * row_height + 2 * list_margin, highest);
    float const below = window.bottom - button.bottom - window_margin;
    float const above = button.top - window.top - window_margin;
    bool const drops = below >= wanted || below >= above;
    float const height = std::min(wanted, std::max(drops ? below : above, lowest));
    float const width = std::max(button.width(), narrowest);
    float const left =
        std::max(window.left + window_margin, std::min(button.left, window.right - width - window_margin));
    return Rect::at({left, drops ? button.bottom + gap : button.top - gap - height}, {width, height});
}

void paint_list(gui::Painter const& painter, ThemePalette const& palette, Rect list) {
    shadow_shapes(painter, palette, list, corner, 0, {}, 1);
    gradient_mesh(painter, list, corner, mix(palette.panel, gui::white, palette.sheen),
                  mix(palette.panel, gui::black, palette.dusk));
    paint_layer(painter, palette, list, corner, 1);
    painter.stroke(list, corner, 1, palette.track_edge);
}

void paint_choice(Ui const& ui, ThemePalette const& palette, Response const& button, std::string_view shown,
                  bool open) {
    constexpr float margin = 12, room_for_arrow = 28;
    gui::Painter const& painter = ui.painter();
    Rect const rect = button.rect;
    ControlMotion const motion = ui.enabled() ? control_motion(ui, button) : ControlMotion{};
    Colour const face = mix(palette.panel_raised, palette.panel_raised_hover, motion.hover);
    painter.fill(rect, corner, mix(face, gui::black, 0.1f * motion.press));
    painter.stroke(rect, corner, 1, mix(palette.ink_3, palette.ink_1, 0.3f * motion.hover));

    Rect const room = rect.without({margin, 0, room_for_arrow, 0});
    auto const text = ui.layout(shown, gui::strong(14), {.width = std::max(room.width(), 0.f), .rows = 1});
    painter.clipped(room).text({room.left, room.centre().y - text.height() / 2}, text,
                               ui.enabled() ? palette.ink_1 : palette.ink_3);
    if (text.cut()) ui.tooltip(button, shown);

    gui::Point const middle{rect.right - 16, rect.centre().y};
    float const tip = open ? -2.5f : 2.5f;
    painter.polygon(
        {middle + gui::Point{-4, -tip}, middle + gui::Point{4, -tip}, middle + gui::Point{0, tip}},
        palette.ink_2);

    if (button.focused) paint_focus_ring(ui, rect, corner);
    if (button.hovered) ui.context().set_cursor(gui::Cursor::Hand);
}

std::optional<std::size_t> show_rows(Ui& ui, ThemePalette const& palette, std::span<std::string const> items,
                                     std::size_t selected, std::size_t highlight) {
    std::optional<std::size_t> picked;
    gui::Painter const& painter = ui.painter();
    for (std::size_t i = 0; i < items.size(); i++) {
        Rect const row = Rect::at({ui.rect().left, ui.rect().top + static_cast<float>(i) * row_height},
                                  {ui.rect().width(), row_height});
        Response const response = ui.sense(
            row, i, Senses::Button, {.role = gui::Role::MenuItem, .name = items[i], .on = i == selected});
        if (response.clicked) picked = i;
        if (!painter.shows(row)) continue;

        bool const marked = response.hovered || response.focused || i == highlight;
        if (i == selected)
            painter.fill(row, row_corner, palette.control_on);
        else if (marked)
            painter.fill(row, row_corner, palette.panel_raised_hover);
        auto const text = ui.layout(items[i], gui::body(14));
        painter.text({row.left + 10, row.centre().y - text.height() / 2}, text,
                     i == selected ? palette.on_control : palette.ink_1);
        if (response.focused) paint_focus_ring(ui, row, row_corner);
        if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
    }
    return picked;
}

// The keys of the open list, while the focus is still on its button.
std::optional<std::size_t> read_keys(Ui const& list, std::size_t items, std::size_t& highlight) {
    for (int i = list.take(Key::Down); i > 0; i--)
        highlight = items == 0 ? 0 : std::min(highlight + 1, items - 1);
    for (int i = list.take(Key::Up); i > 0; i--)
        highlight = highlight > 0 ? highlight - 1 : 0;
    int const confirmed = list.take(Key::Enter) + list.take(Key::Space);
    if (confirmed > 0 && highlight < items) return highlight;
    return {};
}

} // namespace

std::optional<std::size_t> dropdown_list(Ui& ui, std::string_view label, std::size_t selected,
                                         std::span<std::string const> items, float width) {
    auto const& palette = theme::palette_for(ui.context());
    std::string_view const shown = selected < items.size() ? std::string_view(items[selected]) : "";
    Rect const rect = ui.place({width, button_height});
    ListState& state = ui.context().memory<ListState>(ui.id(label));
    Response const button = ui.sense(rect, label, Senses::Button | Senses::Arrows | Senses::Escape,
                                     {gui::Role::Choice, std::string(label), std::string(shown), state.open});
    if (button.clicked) {
        state = {!state.open, selected};
        ui.context().repaint();
    }
    paint_choice(ui, palette, button, shown, state.open);
    if (!state.open || !ui.painter().shows(rect)) {
        state.open = false;
        return {};
    }

    std::optional<std::size_t> picked;
    Rect const place = place_list(rect, items.size(), ui.context().area());
    bool const left = ui.popup({label, "list"}, place, button.id, [&](Ui& list) {
        if (button.focused) picked = read_keys(list, items.size(), state.highlight);
        paint_list(list.painter(), palette, place);
        float const content = static_cast<float>(items.size()) * row_height;
        list.scroll("rows", place.shrunk(list_margin), {.content = content}, [&](Ui& rows, gui::Visible) {
            if (auto const clicked = show_rows(rows, palette, items, selected, state.highlight))
                picked = clicked;
        });
    });
    if (picked || left) {
        state.open = false;
        ui.context().repaint();
    }
    return picked;
}

} // namespace AiSelkwin::ui::widgets
