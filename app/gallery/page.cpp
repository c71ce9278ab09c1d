/*
 * Lays out the gallery. show() installs the theme, paints the ground and fills a scrolled area
 * with either two columns of cards or the one card that was asked for by name. Both ways go
 * through show_card(), which frames a part and calls its function from the table. The toast comes
 * last, over the rest.
 */
#include "page.h"

#include "app/ui/look/widgets.h"
#include "parts.h"

#include <algorithm>

namespace AiSelkwin::gallery {

using gui::Rect;
using gui::Ui;

namespace {

constexpr float margin = 20;

// The name is at once the title of the card, its id and the word by which the part is found, so
// names must differ. The order decides where the cards land.
constexpr Part all_parts[] = {
    {"states", show_states},     {"buttons", show_buttons},   {"chips", show_chips},
    {"segments", show_segments}, {"fields", show_fields},     {"lines", show_several_lines},
    {"sliders", show_sliders},   {"progress", show_progress}, {"drop-downs", show_drop_downs},
    {"list", show_list},         {"menu", show_menu},         {"dialog", show_dialog},
    {"question", show_question}, {"working", show_working},   {"toast", show_toast},
    {"texts", show_texts},       {"surfaces", show_surfaces},
};

void show_card(Ui& column, Part const& part, Page& page) {
    auto const ground = [&](gui::Painter const& painter, Rect rect) {
        ui::widgets::paint_card(painter, ui::theme::palette_for(column.context()), rect);
    };
    column.framed(part.name, gui::Insets::all(18), ground, [&](Ui& inside) {
        inside.set_gap(gap);
        ui::widgets::section_title(inside, part.name);
        part.show(inside, page);
    });
}

// Each card goes where there is more room.
void show_columns(Ui& ui, Page& page) {
    // Half a margin is kept free on each side of the middle. A width of 1120 gives an area from 20
    // to 1100 with its middle at 560: the left column ends at 550 and the right one begins at 570.
    Rect const area = ui.rect().shrunk(margin);
    float const middle = area.centre().x;
    Ui left = ui.child({area.left, area.top, middle - margin / 2, area.bottom}, "left");
    Ui right = ui.child({middle + margin / 2, area.top, area.right, area.bottom}, "right");
    left.set_gap(margin);
    right.set_gap(margin);
    for (Part const& part : all_parts)
        show_card(left.used().height <= right.used().height ? left : right, part, page);
    // The columns were laid out as children, so the height of the taller one is claimed here for
    // the scrolled area, with a margin above and below.
    ui.place({area.width(), std::max(left.used().height, right.used().height) + 2 * margin});
}

void show_alone(Ui& ui, Part const& part, Page& page) {
    constexpr float widest = 560;
    Rect area = ui.rect().shrunk(margin);
    // What is left beyond the widest column is split between both sides: an area of 1080 leaves
    // 520, so 260 each. A narrower area gives 0 and is used in full.
    float const spare = std::max(area.width() - widest, 0.f);
    Ui column = ui.child(area.without({spare / 2, 0, spare / 2, 0}), "alone");
    show_card(column, part, page);
    ui.place({area.width(), column.used().height + 2 * margin});
}

} // namespace

std::span<Part const> parts() {
    return all_parts;
}

Ui row(Ui& column, gui::Salt salt, float height) {
    Ui line = column.child(column.place({column.rest().width(), height}), salt, gui::Flow::Right);
    line.set_gap(gap);
    return line;
}

void show(Ui& window, Page& page) {
    // Must come before the parts, which read their colours from the context.
    ui::theme::install_tokens(window.context(), page.dark);
    ui::theme::paint_ground(window.painter(), window.rect(), page.dark);
    window.scroll("page", window.rect(), {}, [&](Ui& ui, gui::Visible) {
        // An empty or unknown name is not found, and the full page is shown.
        auto const* const alone = std::ranges::find(all_parts, page.alone, &Part::name);
        if (alone == std::end(all_parts))
            show_columns(ui, page);
        else
            show_alone(ui, *alone, page);
    });
    // Drawn on the window and not inside the scrolled area, so it stays in place while the page
    // moves.
    page.toast.draw(window);
}

} // namespace AiSelkwin::gallery
