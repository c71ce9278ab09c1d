/*
 * Lays out and runs the field in which the user writes, with its buttons. composer_height measures
 * the text first, and show_composer then fills the place that came of it: it takes Enter, senses
 * the ground, shows the field and puts the buttons over the right end. Both leave the same width
 * to the buttons, or the measured rows would not be the shown ones. Text, sending and stopping
 * belong to the ChatView; only the moment when Stop went is kept here, in the context's memory.
 */
#include "app/ui/chat/composer_view.h"

#include "app/gui/edit.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <string>
#include <string_view>
#include <utility>

namespace AiSelkwin::ui::chat {

namespace {

using aiselkwin_core::i18n::tr;
using gui::Colour;
using gui::Painter;
using gui::Point;
using gui::Rect;
using gui::Ui;
using session::ChatView;
using widgets::ButtonKind;

// show_composer makes the field's id from this before the field is shown, to see whether it has
// the keyboard. gui::edit has to get the same salt.
constexpr std::string_view field_salt = "composer";

gui::EditOptions field_options() {
    return {.name = std::string(tr("Chat.Watermark")),
            .style = gui::body(15),
            .margins = gui::Insets::sides(10, 6),
            .lines = true,
            .keeps_steps = true}; // a card may put its command in the place of what was written
}

// Each button takes a step of 32, beside 6 at the edge: 3 * 32 + 6 = 102 with Stop, 2 * 32 + 6 =
// 70 without it. A change of the steps in show_buttons has to be made here too.
float room_for_buttons(ChatView const& chat) {
    return chat.answering() ? 102 : 70;
}

void paint_arrow(Painter const& painter, Point c, Colour ink) {
    painter.line({c + Point{0, 5.5f}, c + Point{0, -5.5f}}, 1.8f, ink);
    painter.line({c + Point{-4.5f, -1}, c + Point{0, -5.5f}, c + Point{4.5f, -1}}, 1.8f, ink);
}

void paint_square(Painter const& painter, Point c, Colour ink) {
    painter.fill(Rect::around(c, {9, 9}), 2, ink);
}

void paint_camera(Painter const& painter, Point c, Colour ink) {
    constexpr float line = 1.5f, lens = 3;
    Rect const body{c.x - 8, c.y - 4.5f, c.x + 8, c.y + 6.5f};
    painter.stroke(body, 2, line, ink);
    // The radius is half the side, 3.75 of 7.5, which makes the square a circle.
    painter.stroke(Rect::around(body.centre(), {2 * lens + line, 2 * lens + line}), lens + line / 2, line,
                   ink);
    painter.line({c + Point{-3.5f, -4.5f}, c + Point{-3.5f, -7}, c + Point{3.5f, -7}, c + Point{3.5f, -4.5f}},
                 line, ink);
}

// When the answer ends, the capture moves to where Stop was. For a moment a click there goes nowhere: it was
// meant for Stop.
struct StopButton {
    bool shown = false;
    gui::Instant gone{};
};
void catch_late_stop(Ui const& panel, Rect stop, bool answering) {
    constexpr gui::Seconds moment{0.6};
    gui::Context& context = panel.context();
    auto& button = context.memory<StopButton>(panel.id("stop-button"));
    // The exchange stores the present state and gives the former one, so the time is taken once,
    // in the first frame after the answer.
    if (std::exchange(button.shown, answering) && !answering) button.gone = context.now();
    gui::Seconds const left = moment - (context.now() - button.gone);
    if (answering || left <= gui::Seconds(0)) return;
    // Sensed after the capture button, which has the same place by now, so that the click ends
    // here.
    panel.sense(stop, "late-stop", gui::Senses::Nothing, {});
    context.repaint_after(left);
}

void show_buttons(Ui const& panel, Rect composer, ChatView& chat, gui::Id field) {
    constexpr float side = 28, step = 32, radius = 8;
    Rect place = Rect::at({composer.right - side - 6, composer.bottom - side - 6}, {side, side});
    Rect const send = place;
    bool const answering = chat.answering();
    // From right to left. In a composer that ends at 400, Send begins at 366 and Stop at 334; the
    // capture begins at 302 during an answer and at 334 otherwise.
    Rect const stop = place = place.moved({-step, 0});
    if (answering) place = place.moved({-step, 0});

    auto const clicked = [&](Rect where, bool enabled, widgets::IconButton const& button, auto const& glyph) {
        auto const pressed = widgets::icon_button(panel.disabled(!enabled), where, button, glyph);
        return pressed.clicked && !pressed.second_half; // the first half may have closed the settings
    };
    if (clicked(place, chat.can_capture(), {.name = tr("Chat.CaptureFrame"), .radius = radius}, paint_camera))
        chat.capture_frame();
    catch_late_stop(panel, stop, answering);
    if (answering &&
        clicked(stop, !chat.stopping(), {.name = tr("Chat.Stop"), .radius = radius}, paint_square)) {
        chat.stop();
        panel.context().focus(field); // the button goes, and who stops an answer has something else to say
    }
    bool const ready = chat.can_send();
    bool const loading = chat.hold() == session::Hold::HistoryLoading;
    widgets::IconButton const button{.name = tr("Chat.Send"),
                                     .kind = ready ? ButtonKind::Primary : ButtonKind::Secondary,
                                     .radius = radius,
                                     .hint = tr(loading ? "Chat.HistoryLoadingSend" : "Chat.Send")};
    if (clicked(send, ready, button, paint_arrow) && chat.submit_input())
        panel.context().focus(field); // whoever writes goes on writing
}

} // namespace

float composer_height(gui::Context& context, ChatView const& chat, float width, float room) {
    constexpr float two_rows = 68;
    constexpr std::size_t enough = 2000; // bytes, for five rows
    auto const options = field_options();
    auto const beginning = aiselkwin_core::text::first_bytes(chat.composer.text, enough);
    int const rows = gui::rows_in_edit(context, width - room_for_buttons(chat), beginning, options);
    float const row_height = context.layout("Ag", options.style).height();
    // For four rows of 20 in a room of 100 this is min(2, 1.6), cut to one whole row: 68 + 20 =
    // 88. A room below 68 still gives two rows.
    float const further =
        std::min(static_cast<float>(std::clamp(rows, 2, 5) - 2), (room - two_rows) / row_height);
    return two_rows + std::floor(std::max(further, 0.f)) * row_height;
}

gui::Id show_composer(Ui const& panel, Rect place, ChatView& chat) {
    constexpr float radius = 10;
    gui::Context& context = panel.context();
    auto const& palette = theme::palette_for(context);
    gui::Id const id = panel.id(field_salt);
    // Before the field, which has several lines and would take Enter as a new one. The exact match
    // leaves Shift+Enter to it. While the history loads the key is taken all the same, and nothing
    // is sent.
    if (context.focused() == id && panel.take(gui::Key::Enter, {}, gui::Match::Exact)) {
        if (chat.hold() != session::Hold::HistoryLoading) chat.submit_input();
        context.repaint();
    }

    widgets::paint_well(panel.painter(), palette, place, radius, widgets::inset_deep);
    // Sensed before the field and the buttons, which lie on it, so it gets the clicks that they
    // leave.
    auto const well = panel.sense(place, "well", gui::Senses::Clicks, {});
    if (well.pressed) context.focus(id); // between the buttons
    Rect const left{place.left, place.top, place.right - room_for_buttons(chat), place.bottom};
    auto options = field_options();
    options.ink = palette.ink_1;
    auto const field = gui::edit(panel, left, field_salt, chat.composer.text, options);
    if (field.blank) {
        Rect const inside = left.without(options.margins);
        auto const hint = panel.layout(tr("Chat.Watermark"), options.style,
                                       {.width = std::max(inside.width(), 1.f), .rows = 2});
        panel.painter().text(inside.corner(), hint, palette.ink_3); // where the caret is
    }
    if (field.focused) widgets::paint_focus_ring(panel, place, radius);

    show_buttons(panel, place, chat, field.id);
    return field.id;
}

} // namespace AiSelkwin::ui::chat
