/*
 * Shows what lies over the page: a context menu, a dialog, a question, a notice of work and a
 * toast. Whether one is open is kept between frames, mostly in Page, and the buttons only set that
 * state; the overlay is then drawn from it in each frame. When a part is looked at alone,
 * is_alone() stands in for the first click, except for the notice of work, which simply stays.
 */
#include "app/ui/help.h"
#include "app/ui/look/dialog.h"
#include "app/ui/look/widgets.h"
#include "parts.h"

#include <fmt/format.h>
#include <utility>

namespace AiSelkwin::gallery {

using namespace ui::widgets;
using gui::Ui;

namespace {

// True once, in the first frame in which the part is alone, so an overlay that was closed does not
// open again by itself. The name is compared first, because the exchange marks the part as opened
// and must not run for a part that is not alone. The flag lies in the memory of the context, under
// an id made from this ui.
bool is_alone(Ui const& ui, Page const& page, std::string_view name) {
    bool& opened = ui.context().memory<bool>(ui.id("opened"));
    return page.alone == name && !std::exchange(opened, true);
}

std::string files(int count) {
    std::string text = "These files go to the trash. They can be taken back from there.";
    for (int i = 1; i <= count; i++)
        text += fmt::format("\nfilm {}.mp4", i);
    return text;
}

} // namespace

void show_menu(Ui& ui, Page& page) {
    gui::Rect const place = ui.place({ui.rest().width(), 60});
    auto const& palette = ui::theme::palette_for(ui.context());
    paint_well(ui.painter(), palette, place, 10, inset_deep);
    gui::Response file = ui.sense(place, "file", gui::Senses::Button, {gui::Role::Button, "film.mp4"});
    paint_centred(ui, place, ui.layout("Right click here, or the menu key", gui::body(14)), palette.ink_2);
    if (file.focused) paint_focus_ring(ui, place, 10);
    if (is_alone(ui, page, "menu")) {
        // Pretends a right click in the middle of the field. It has to come before context_menu(),
        // which is handed this response.
        file.secondary_clicked = true;
        file.at = place.centre();
    }
    constexpr float width = 140;
    ui.context_menu(file, width, [&](Ui& menu) {
        bool chosen = false;
        for (char const* const item : {"Copy", "Cut", "Paste", "Rename", "Delete"})
            chosen = menu_item(menu, item, width).clicked || chosen;
        return chosen;
    });
}

void show_dialog(Ui& ui, Page& page) {
    if (relief_button(ui, "Shortcuts", ButtonKind::Secondary).clicked || is_alone(ui, page, "dialog"))
        page.dialog = true;
    if (!page.dialog) return;
    // The result is kept until the dialog is drawn; it and Escape, which is taken inside the
    // dialog, both close it by clearing the flag.
    bool const beside = ui::message::show_dialog(
        ui, "help", {.title = "Shortcuts", .width = ui::help::overlay_width}, [&](Ui& dialog) {
            ui::help::show_overlay(dialog);
            if (dialog.take(gui::Key::Escape) > 0) page.dialog = false;
        });
    if (beside) page.dialog = false;
}

void show_question(Ui& ui, Page& page) {
    // Kept between frames: a click is reported in one frame, but the question is drawn with its
    // list of files for as long as it is open.
    static int count = 2;
    Ui line = row(ui, "questions");
    for (auto const& [label, number] : {std::pair("Short question", 2), {"Long question", 100}})
        if (relief_button(line, label, ButtonKind::Secondary).clicked) {
            count = number;
            page.question.open();
        }
    if (is_alone(ui, page, "question")) page.question.open();
    // Called in each frame, open or not. The answer is not used, so no choice has an effect on
    // files.
    ui::confirm::ask(ui, page.question, files(count), "Put in the trash", "Keep");
}

void show_working(Ui& ui, Page& page) {
    constexpr gui::Seconds length{3};
    static gui::Instant until;
    bool const alone = page.alone == "working"; // and then for good
    if (relief_button(ui, "Work for three seconds", ButtonKind::Secondary).clicked) {
        page.working = true;
        until = ui.context().now() + std::chrono::duration_cast<gui::Instant::duration>(length);
    }
    // Tested before drawing, so the notice is already gone in the frame that reaches the end.
    if (page.working && ui.context().now() >= until) page.working = false;
    if (!page.working && !alone) return;
    ui::confirm::show_working(ui, files(2), "Moving the files to the trash…");
    // Asks for a frame at the moment the time runs out; without input nothing else here would
    // bring one, and the notice would stay. Alone without a click there is no end to wait for.
    if (page.working) ui.context().repaint_after(until - ui.context().now());
}

void show_toast(Ui& ui, Page& page) {
    Ui line = row(ui, "toasts");
    // Only stores the text and the time. The drawing is done by show() of the page, after its
    // parts.
    auto const tell = [&](char const* text) { page.toast.set(text, ui.context().now()); };
    if (relief_button(line, "Short notice", ButtonKind::Secondary).clicked || is_alone(ui, page, "toast"))
        tell("File created: été.mp4");
    if (relief_button(line, "Long notice", ButtonKind::Secondary).clicked)
        tell("Failed: the encoder could not be opened, since the film's width of 1921 points is odd, which "
             "this format does not allow; choose an even width, or let the program scale it 🎬");
}

} // namespace AiSelkwin::gallery
