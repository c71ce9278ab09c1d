// The file browser's card above its list: the title that folds it, the buttons, the folder and the message.

#include "app/ui/files/files_view.h"
#include "app/ui/look/progress_bar.h"
#include "app/ui/look/relief.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "app/ui/main_layout.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace AiSelkwin::ui::files {

namespace {

using core::i18n::tr;
using gui::Colour;
using gui::Painter;
using gui::Point;
using gui::Rect;
using gui::Ui;

// Draws the card from top to bottom once a frame and hands the space that remains to the list.
// show() sets the order: finished pictures and keys come first, so that the same frame already
// shows what they changed. The title only reports a click, and folding is up to the caller. The
// buttons change the folder or push a wish, while the line below them just shows folder_, message_
// and transfers_, which other methods set.
constexpr float title_height = 34;
constexpr float gap = 6;
constexpr float line_height = 18;
constexpr float button = 34;
// Three buttons and the two gaps between them: 114.
constexpr float buttons_width = 3 * button + 2 * gap;
constexpr float chevron_room = 20;
constexpr gui::TextStyle line_text = gui::body(12.5f);

// A shaft of 12 with two strokes from its upper end, given around the middle, with y growing
// downwards.
void draw_up_arrow(Painter const& painter, Point middle, Colour ink) {
    painter.line({middle + Point{0, 6}, middle + Point{0, -6}}, 1.6f, ink);
    painter.line({middle + Point{-4.5f, -1.5f}, middle + Point{0, -6}, middle + Point{4.5f, -1.5f}}, 1.6f,
                 ink);
}

// A circle that is open at the top, with a point at its end.
void draw_round_arrow(Painter const& painter, Point middle, Colour ink) {
    constexpr float pi = std::numbers::pi_v<float>;
    constexpr float opening = 0.55f, radius = 6.5f, barb = 4.2f, spread = 0.65f;
    // The angle -pi/2 points up. The arc begins 0.55 after it and ends 0.55 before it comes round
    // again, which leaves a gap of 1.1 radians at the top.
    auto const circle = gui::arc(middle, radius, opening - pi / 2, 3 * pi / 2 - opening);
    painter.line(circle, 1.6f, ink);
    Point const tip = circle.back();
    // At the end of the arc the way forward is the angle there plus a quarter turn, 2 pi -
    // opening; half a turn from that gives pi - opening.
    float const back = pi - opening; // along the circle, away from its end
    auto const end = [&](float turn) {
        return tip + Point{std::cos(back + turn), std::sin(back + turn)} * barb;
    };
    painter.line({end(-spread), tip, end(spread)}, 1.6f, ink);
}

void draw_folder(Painter const& painter, Point middle, Colour ink) {
    std::array<Point, 10> outline{{{-8, -4.5f},
                                   {-6.5f, -6},
                                   {-2.5f, -6},
                                   {-0.5f, -3.5f},
                                   {6.5f, -3.5f},
                                   {8, -2},
                                   {8, 4.5f},
                                   {6.5f, 6},
                                   {-6.5f, 6},
                                   {-8, 4.5f}}};
    for (Point& point : outline)
        point = point + middle;
    painter.line(outline, 1.5f, ink);
    // The line through the points stays open, so the last edge, on the left, is drawn by itself.
    painter.line({outline.back(), outline.front()}, 1.5f, ink);
}

// The end of a path says more than its beginning.
gui::TextLayout end_that_fits(Ui const& ui, std::string const& text, float room) {
    auto whole = ui.layout(text, line_text);
    // This also settles the empty text, so the search below starts from a text that is too long.
    if (whole.width() <= room) return whole;
    auto const shortened = [&](std::size_t count) {
        return ui.layout("…" + std::string(core::text::last_characters(text, count)), line_text);
    };
    // Halves the range between a count that fits and one that does not, in characters and not
    // bytes, so none is cut in two. Of 40 characters it tries the last 20, then 30 or 10, and
    // needs at most six layouts. If not even one fits, the dots stand alone.
    std::size_t fits = 0, too_long = core::text::count_characters(text);
    while (too_long - fits > 1) {
        std::size_t const middle = (fits + too_long) / 2;
        (shortened(middle).width() <= room ? fits : too_long) = middle;
    }
    return shortened(fits);
}

} // namespace

// True when it was clicked, which folds the browser. The chevron that says so is always there in a low window,
// where folding matters.
bool FilesView::show_title(Ui const& ui) {
    auto const& palette = theme::palette_for(ui.context());
    Rect const panel = ui.rect();
    // What the buttons and the chevron leave: a panel of 300 gives the title 160. In a very narrow
    // one the sum would be negative.
    float const room = std::max(0.f, panel.width() - buttons_width - gap - chevron_room);
    auto const title = ui.layout(tr("Nav.FileBrowser"), gui::strong(15), {.width = room, .rows = 1});
    // Only the title and its chevron can be clicked, not the empty space up to the buttons.
    Rect const row = Rect::at(panel.corner(), {title.width() + chevron_room, title_height});
    auto const response = ui.sense(row, "fold", gui::Senses::Button,
                                   {.role = gui::Role::Button, .name = std::string(tr("FileBrowser.Fold"))});
    ui.painter().text({row.left, row.centre().y - title.height() / 2}, title, palette.ink_1);
    bool const lit = response.hovered || response.focused;
    // In a higher window the chevron appears only under the pointer or with the keyboard on it.
    if (lit || ui.context().area().height() < lowest_unfolded_with_film) {
        Point const tip{row.left + title.width() + 13, row.centre().y + 2.5f};
        ui.painter().line({tip + Point{-5, -5}, tip, tip + Point{5, -5}}, 1.6f,
                          lit ? palette.focus_ring : palette.ink_2);
    }
    if (response.focused) widgets::paint_focus_ring(ui, row, 7);
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
    ui.tooltip(response, tr("FileBrowser.Fold"));
    return response.clicked;
}

void FilesView::show_buttons(Ui const& ui) {
    float left = ui.rect().right - buttons_width;
    // Places the buttons from left to right: each call moves left on, also for a disabled button,
    // so the order of the calls is the order on the screen.
    auto const clicked = [&](std::string_view name, bool enabled, auto glyph) {
        Rect const place = Rect::at({left, ui.rect().top}, {button, button});
        left += button + gap;
        return widgets::icon_button(ui.disabled(!enabled), place, {.name = name, .radius = 8}, glyph).clicked;
    };
    // Empty without a folder and where a folder has no parent. The button is disabled then, and on
    // that relies the access to *parent after a click.
    auto const parent = folder_ ? core::path_parts::parent(*folder_) : std::nullopt;
    if (clicked(tr("FileBrowser.ParentDir"), parent.has_value(), draw_up_arrow)) go_to_folder(*parent);
    if (clicked(tr("FileBrowser.Refresh"), folder_.has_value(), draw_round_arrow)) refresh_folder();
    // Works without a folder too, as the way to get a first one.
    if (clicked(tr("FileBrowser.OpenFolder"), true, draw_folder)) wishes_->push(session::wish::PickFolder{});
}

// The folder from the left, the message from the right, and between them a bar while files are copied or moved.
void FilesView::show_folder_line(Ui const& ui, Rect line) const {
    constexpr float bar_width = 120, apart = 12;
    auto const& palette = theme::palette_for(ui.context());
    auto const message = ui.layout(message_, line_text, {.width = line.width(), .rows = 1});
    // Each part takes its width from the right end of room. On a line from 0 to 500, a message of
    // 100 begins at 400, the bar goes from 268 to 388, and the path has the space up to 256.
    Rect room = line;
    if (!message_.empty()) {
        Rect const place{line.right - message.width(), line.top, line.right, line.bottom};
        ui.painter().text(place.corner(), message, palette.ink_2);
        ui.sense(place, "message", gui::Senses::Nothing, {.role = gui::Role::Notice, .name = message_});
        room.right = place.left - apart;
    }
    // Counts copies and moves only, so renaming and the trash show no bar.
    if (transfers_ > 0) {
        Rect const bar{room.right - bar_width, line.top, room.right, line.bottom};
        progress_bar::show(ui, bar, message_, std::nullopt);
        room.right = bar.left - apart;
    }
    std::string const whole =
        folder_ ? core::path_parts::display(*folder_) : std::string(tr("FileBrowser.Empty"));
    // Message and bar may have used up the line, and a negative width would suit no text, not even
    // an empty one.
    auto const shown = end_that_fits(ui, whole, std::max(0.f, room.width()));
    ui.clipped(line).painter().text(line.corner(), shown, palette.ink_3);
    auto const response =
        ui.sense(line, "folder", gui::Senses::Nothing, {.role = gui::Role::Label, .name = shown.text()});
    // The whole path, since the line may show only its end, and the message as well if it was cut.
    if (folder_) ui.tooltip(response, message.cut() ? whole + "\n" + message_ : whole);
}

bool FilesView::show(Ui& ui) {
    Rect const panel = ui.rect();
    pictures_.take_in(ui.context());
    // Before the list, so that a selection, a clipboard or a renaming changed by a key is drawn in
    // this frame.
    take_keys(ui);
    bool const fold = show_title(ui);
    show_buttons(ui);
    Rect const line = Rect::at({panel.left, panel.top + title_height + gap}, {panel.width(), line_height});
    show_folder_line(ui, line);
    Rect const body{panel.left, line.bottom + gap, panel.right, panel.bottom};
    // No list is drawn then, and no question about the trash is asked.
    if (unreadable_) {
        Ui notice = ui.child(body, "unreadable");
        notice.label(tr("FileBrowser.Unreadable"), gui::body(13), theme::palette_for(ui.context()).ink_2);
    } else if (folder_) {
        show_list(ui, body);
        // After the list, whose menu may just have filled the queue: the question then comes in
        // the same frame.
        ask_about_trash(ui);
    }
    return fold;
}

} // namespace AiSelkwin::ui::files
