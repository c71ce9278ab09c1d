/*
 * Paints controls side by side in five states without any input. in_every_state() makes up a
 * Response for each state and hands it to the paint function of a control, so the look comes from
 * the same painting code while nothing can be clicked. show_states() writes the headings and then
 * calls it once for each row of samples. Headings and rows go through the same table of states,
 * which keeps the columns in step.
 */
#include "app/ui/look/chip.h"
#include "app/ui/look/drop_down.h"
#include "app/ui/look/segments.h"
#include "parts.h"

#include <array>
#include <cmath>

namespace AiSelkwin::gallery {

using namespace ui::widgets;
using gui::Response;
using gui::Ui;

namespace {

enum class State { AtRest, PointedAt, Pressed, Focused, Disabled };
// The order here is the order of the columns; a new state also needs its flag set in
// in_every_state() and the size of the array raised.
constexpr std::array<std::pair<State, char const*>, 5> states{{{State::AtRest, "at rest"},
                                                               {State::PointedAt, "pointed at"},
                                                               {State::Pressed, "pressed"},
                                                               {State::Focused, "focused"},
                                                               {State::Disabled, "disabled"}}};
// Used by the headings and the cells alike. A control wider than this would run into the next
// column.
constexpr float column_width = 88;

template <class Paint>
void in_every_state(Ui& column, std::string_view name, gui::Size size, Paint const& paint) {
    Ui line = row(column, name, size.height);
    for (auto const& [state, label] : states) {
        // The cell has the full column width even when the control is smaller: an icon of 34 sits
        // at the left of its 88, and the next state still begins under its heading.
        gui::Rect const cell = line.place({column_width, size.height});
        Ui const area = line.disabled(state == State::Disabled);
        // At most one of the three flags is set, so the pressed sample is held without being
        // hovered. At rest and disabled have none and differ only in enabled, which is taken from
        // the area. The id joins row and state, so no two cells of a row share one.
        paint(area, Response{.id = line.id({name, label}),
                             .rect = gui::Rect::at(cell.corner(), size),
                             .enabled = area.enabled(),
                             .hovered = state == State::PointedAt,
                             .held = state == State::Pressed,
                             .focused = state == State::Focused});
    }
    column.context().set_cursor(gui::Cursor::Arrow); // nothing is really pointed at
}

void paint_star(gui::Painter const& painter, gui::Point at, gui::Colour ink) {
    // The angles are in radians, about 0, 60 and 120 degrees. Each line runs 7 points to both
    // sides of the centre, so three lines give six rays; the first goes from 7 left to 7 right.
    for (float const angle : {0.f, 1.05f, 2.09f}) {
        gui::Point const way{7 * std::cos(angle), 7 * std::sin(angle)};
        painter.line({at - way, at + way}, 1.5f, ink);
    }
}

} // namespace

void show_states(Ui& ui, Page&) {
    Ui names = row(ui, "names", 16);
    for (auto const& [state, label] : states)
        names.child(names.place({column_width, 16}), label)
            .label(label, gui::body(12), ui::theme::palette_for(ui.context()).ink_3);

    struct {
        ButtonKind kind;
        char const* label;
    } const kinds[] = {{ButtonKind::Primary, "Export"},
                       {ButtonKind::Secondary, "取り消す"},
                       {ButtonKind::Danger, "Delete 🗑"}};
    for (auto const& [kind, label] : kinds)
        in_every_state(ui, label, {column_width, 34}, [&](Ui const& area, Response const& response) {
            // The label goes by the rectangle and ink that paint_button returns, not by those of
            // the response, so it follows whatever the state does to the face.
            auto const face = paint_button(area, response, kind, 10);
            paint_centred(area, face.rect, area.layout(label, gui::strong(13)), face.ink);
        });
    for (ButtonKind const kind : {ButtonKind::Primary, ButtonKind::Secondary})
        in_every_state(ui, kind == ButtonKind::Primary ? "blue icon" : "icon", {34, 34},
                       [&](Ui const& area, Response const& response) {
                           auto const face = paint_button(area, response, kind, 8);
                           paint_star(area.painter(), face.rect.centre(), face.ink);
                       });
    for (bool const on : {true, false})
        in_every_state(ui, on ? "on" : "off", {44, 34},
                       [&](Ui const& area, Response const& response) { paint_switch(area, response, on); });
    in_every_state(ui, "chip", {column_width, chip_height}, [](Ui const& area, Response const& response) {
        paint_chip(area, response, "Cut a clip");
    });
    for (bool const chosen : {true, false})
        in_every_state(ui, chosen ? "chosen segment" : "segment", {column_width, 28},
                       [&](Ui const& area, Response const& response) {
                           paint_segment(area, response, "Light", chosen);
                           // The ring is added here, after the segment, so that the focused column
                           // shows it on top.
                           if (response.focused) paint_focus_ring(area, response.rect, 7);
                       });
    for (bool const open : {false, true})
        in_every_state(
            ui, open ? "open choice" : "choice", {column_width, 34},
            [&](Ui const& area, Response const& response) { paint_choice(area, response, "French", open); });
}

} // namespace AiSelkwin::gallery
