/*
 * Frames a modal dialog and fits a text of any length into it. show_dialog() draws the ground and
 * hands the inside to the caller's content, which may call show_dialog_text() there. That one
 * measures first: a short text is a plain label, a long one scrolls, so that what follows it stays
 * within the window.
 */
#include "app/ui/look/dialog.h"

#include "app/ui/look/relief.h"

#include <algorithm>

namespace AiSelkwin::ui::message {

using gui::Key;
using gui::Rect;
using gui::Ui;

namespace {

constexpr gui::TextStyle dialog_text = gui::strong(16);
constexpr float around_dialog = 68; // of the window: the margins of the dialog, and some shade
// The space above the buttons and their height, as in confirm.cpp; they have to change together.
constexpr float below_text = 18 + 34;
constexpr float gap = 4;

float dialog_text_height(Ui const& ui, std::string_view text) {
    return ui.layout(text, dialog_text, {.width = std::max(ui.rest().width(), 1.f)}).height();
}

void dialog_label(Ui& ui, std::string_view text) {
    ui.label(text, dialog_text, theme::palette_for(ui.context()).ink_1);
}

// How far the waiting key presses scroll, taking them as it counts. A page keeps one row in view:
// with a page of 200 and rows of 20 it moves by 180, and never by less than a row.
float asked_by_keys(Ui const& ui, float page) {
    auto const presses = [&ui](Key key) { return static_cast<float>(ui.take(key, {}, gui::Match::Exact)); };
    float const row = dialog_text_height(ui, " ");
    return row * (presses(Key::Down) - presses(Key::Up)) +
           std::max(page - row, row) * (presses(Key::PageDown) - presses(Key::PageUp));
}

} // namespace

bool show_dialog(Ui const& window, gui::Salt salt, DialogOptions const& options,
                 gui::FunctionRef<void(Ui&)> content) {
    auto const& palette = theme::palette_for(window.context());
    auto const ground = [&](gui::Painter const& painter, Rect frame) {
        // From back to front: the shadow, the panel, its edge.
        painter.soft(frame.moved({0, 14}), options.corner, 36, palette.shade, frame);
        painter.fill(frame, options.corner, palette.panel);
        painter.stroke(frame, options.corner, 1, palette.line);
    };
    // The limit applies to the content; the margins are added on top.
    float const room = window.context().area().width() - around_dialog;
    float const width = std::min(room, options.width) + 2 * options.margin;
    gui::ModalOptions const modal{
        .title = options.title, .width = width, .top = options.top, .shade = palette.shade};
    return window.modal(salt, modal, [&](Ui& box) {
        box.framed("frame", gui::Insets::all(options.margin), ground, [&](Ui& inside) {
            inside.set_gap(gap);
            content(inside);
        });
    });
}

bool show_dialog_text(Ui& dialog, std::string_view text, bool reset_scroll) {
    // A window 600 high leaves 600 - 68 - 52 - 4 = 476 for the text.
    float room = dialog.context().area().height() - around_dialog - below_text - gap;
    if (dialog_text_height(dialog, text) <= room) {
        dialog_label(dialog, text);
        return false;
    }
    // The first line stays put above the scrolled rest, unless it would take more than half of the
    // room.
    if (auto const end = text.find('\n'); end != text.npos) {
        std::string_view const first = text.substr(0, end);
        if (float const height = dialog_text_height(dialog, first); height <= room / 2) {
            dialog_label(dialog, first);
            room -= height + gap;
            text.remove_prefix(end + 1);
        }
    }
    // Not below zero in a very low window.
    float const height = std::max(std::min(room, dialog_text_height(dialog, text)), 0.f);
    // Keys are taken only here, so a text that fits leaves them to others.
    gui::ScrollOptions scroll{.scroll_by = asked_by_keys(dialog, height)};
    if (reset_scroll) scroll.jump_to = 0;
    Rect const place = dialog.place({dialog.rest().width(), height});
    dialog.scroll("text", place, scroll, [&](Ui& inside, gui::Visible) { dialog_label(inside, text); });
    return true;
}

} // namespace AiSelkwin::ui::message
