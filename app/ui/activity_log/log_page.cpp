/*
 * Draws the activity log as a page of its own, with its buttons and a scrolling list, anew in each
 * frame. LogPage keeps only whether it is open and whether it shows errors alone; the lines stay
 * in the ActivityLog, which it may clear. show lays out the title, buttons and card, show_lines
 * walks the log, and show_line places each entry. A click on a folder does not open it here but
 * pushes a wish for the session to carry out.
 */
#include "app/ui/activity_log/log_page.h"

#include "app/ui/look/widgets.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/format.h>

namespace AiSelkwin::ui::activity_log {

namespace {

namespace core = aiselkwin_core;
using core::i18n::tr;
using gui::Rect;
using gui::Ui;
using widgets::ButtonKind;

constexpr float margin = 20;
constexpr float widest = 900;
constexpr float title_height = 40;
constexpr float before_text = 12;
constexpr float around_lines = 12; // on their right the scroll bar stands in it
constexpr float between_lines = 2;
constexpr gui::TextStyle line_text = gui::body(13);

// 3725 seconds give "01:02:05". The hours do not wrap at 24, and from 100 on they take a third
// digit.
std::string clock_text(std::chrono::seconds time) {
    auto const seconds = time.count();
    return fmt::format("{:02}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

// The list reaches to the panel's edge, and this keeps the texts clear of the scroll bar there.
float width_of(Ui const& lines) {
    return lines.rect().width() - around_lines;
}

// The folder that a line speaks of: one click shows it in the desktop's file manager.
void show_folder(Ui& lines, float indent, std::filesystem::path const& folder, std::size_t number,
                 session::Wishes& wishes) {
    auto const& palette = theme::palette_for(lines.context());
    std::string const name = core::path_parts::display(folder);
    auto const text = lines.layout(name, line_text, {.width = width_of(lines) - indent});
    // The row takes the full width, but only the text itself answers to the pointer, so a click in
    // the empty space beside it does nothing.
    Rect const row = lines.place({lines.rect().width(), text.height()});
    Rect const place = Rect::at({row.left + indent, row.top}, text.size());
    // The word and the entry's number together form the identity, which keeps the link apart from
    // the line of the same number.
    auto const response =
        lines.sense(place, {"folder", number}, gui::Senses::Button, {gui::Role::Link, name});
    // Keyboard focus lights the link just as the pointer does.
    bool const lit = response.hovered || response.focused;
    lines.painter().text(place.corner(), text, lit ? palette.focus_ring : palette.ink_2);
    if (lit) {
        lines.painter().line({{place.left, place.bottom}, {place.right, place.bottom}}, 1,
                             palette.focus_ring);
        lines.context().set_cursor(gui::Cursor::Hand);
    }
    if (response.clicked) wishes.push(session::wish::OpenFile{folder});
}

void show_line(Ui& lines, LogEntry const& entry, std::size_t number, gui::Visible visible,
               session::Wishes& wishes) {
    auto const& palette = theme::palette_for(lines.context());
    auto const time = lines.layout(clock_text(entry.time), line_text);
    // Digits differ in width, and the texts begin in one line all the same: no time of a day is wider than this.
    float const indent = lines.layout("09:09:09", line_text).width() + before_text;
    auto const text = lines.layout(entry.text, line_text, {.width = width_of(lines) - indent});
    // The row is placed even when it is out of view, because the content's height and the position
    // of the following rows depend on it.
    Rect const row = lines.place({lines.rect().width(), text.height()});
    // Counted from the top of the content, as `visible` is. With 400 to 900 visible, a row from
    // 390 to 410 is drawn and one from 380 to 400 is not.
    float const top = row.top - lines.rect().top;
    if (top < visible.bottom && top + row.height() > visible.top) {
        lines.painter().text(row.corner(), time, palette.ink_3);
        lines.painter().text({row.left + indent, row.top}, text,
                             entry.error ? palette.danger : palette.ink_1);
        lines.sense(row, {"line", number}, gui::Senses::Nothing,
                    {gui::Role::Label, fmt::format("{} {}", time.text(), entry.text)});
    }
    // Stands outside the check for visibility, since the folder's row takes up height too.
    if (entry.folder) show_folder(lines, indent, *entry.folder, number, wishes);
}

} // namespace

// How many entries pass the present filter; the folder rows beneath them are not counted.
std::size_t LogPage::shown(ActivityLog const& log) const {
    return errors_only_ ? log.errors() : log.entries().size();
}

// Copies what the filter lets through, including lines scrolled out of view. Each folder follows
// its entry on a line of its own.
std::string LogPage::copied(ActivityLog const& log) const {
    std::string text;
    for (auto const& entry : log.entries()) {
        if (!shows(entry)) continue;
        text += fmt::format("{}  {}\n", clock_text(entry.time), entry.text);
        if (entry.folder) text += fmt::format("    {}\n", core::path_parts::display(*entry.folder));
    }
    return text;
}

void LogPage::show(Ui const& window, ActivityLog& log, session::Wishes& wishes) {
    Rect const all = window.rect();
    auto const& palette = theme::palette_for(window.context());
    theme::paint_ground(window.painter(), all, window.context().dark());
    // A window 1000 wide gives 900, one 500 wide gives 460, and one narrower than both margins
    // gives 0 instead of a negative width.
    float const width = std::clamp(all.width() - 2 * margin, 0.f, widest);
    float const left = all.centre().x - width / 2;
    Rect const title = Rect::at({left, all.top + margin}, {width, title_height});
    auto const name = window.layout(tr("Log.Title"), gui::strong(20));
    window.painter().text({left, title.centre().y - name.height() / 2}, name, palette.ink_1);
    show_buttons(window.child(title, "log-buttons", gui::Flow::Left), log);

    // In a very low window the bottom edge would rise above the top one, so the card keeps a
    // height of at least 1.
    Rect const card{left, title.bottom + 12, left + width, std::max(all.bottom - margin, title.bottom + 13)};
    widgets::paint_card(window.painter(), palette, card);
    Rect const inside = card.shrunk(18);
    window.painter().fill(inside, 12, palette.panel_raised);
    Rect const lines = inside.shrunk(around_lines);
    // The right side goes on to the panel's edge, where the scroll bar gets its room.
    show_lines(window, {lines.left, lines.top, inside.right, lines.bottom}, log, wishes);

    // Counts only without modifier keys, and is taken after the buttons and the list have been
    // handled.
    if (window.take(gui::Key::Escape, {}, gui::Match::Exact) > 0) open_ = false;
    // This frame has already drawn the page, so closing it by button or key needs one more frame
    // to take it off the screen.
    if (!open_) window.context().repaint();
}

void LogPage::show_buttons(Ui row, ActivityLog& log) {
    row.set_gap(12);
    // `useful` decides whether the button can be pressed; a disabled one is still drawn and keeps
    // its place in the row.
    auto const button = [&](std::string_view label, bool useful) {
        Rect const place = row.place({widgets::button_width(row.context(), label, 90), title_height});
        Ui inside = row.child(place, "button").disabled(!useful);
        return widgets::relief_button(inside, label, ButtonKind::Secondary, 90).clicked;
    };
    if (button(tr("Log.Close"), true)) open_ = false;
    // Asks for any entry at all, so the log can be cleared even while the filter hides everything.
    // Copying below asks for what is shown.
    if (button(tr("Log.Clear"), !log.entries().empty())) log.clear();
    if (button(tr("Log.CopyAll"), shown(log) > 0)) row.context().copy(copied(log));
    auto const ink = theme::palette_for(row.context()).ink_1;
    if (widgets::switch_with_text(row, tr("Log.ErrorsOnly"), errors_only_, gui::strong(14), ink).changed)
        errors_only_ = !errors_only_;
}

void LogPage::show_lines(Ui const& page, Rect place, ActivityLog const& log, session::Wishes& wishes) const {
    // Keeps the newest lines in view as the log grows.
    gui::ScrollOptions const options{.stick_to_end = true, .name = std::string(tr("Log.Title"))};
    page.scroll("lines", place, options, [&](Ui& lines, gui::Visible visible) {
        lines.set_gap(between_lines);
        // An empty log and one without errors get different texts, so that a hidden list is not
        // taken for an empty one.
        if (shown(log) == 0)
            lines.label(tr(log.entries().empty() ? "Log.Empty" : "Log.NoErrors"), line_text,
                        theme::palette_for(lines.context()).ink_3);
        // The number is the place in the whole log, so switching the filter does not change an
        // entry's identity.
        for (std::size_t i = 0; i < log.entries().size(); i++)
            if (shows(log.entries()[i])) show_line(lines, log.entries()[i], i, visible, wishes);
    });
}

} // namespace AiSelkwin::ui::activity_log
