/*
 * Runs the command palette: a dialog with a search field and a list of the commands that fit.
 * While open_ holds a Search, show() draws the dialog in every frame, and show_search() takes its
 * keys, filters entries() by the query and returns a command once Enter or a click has chosen one.
 * show() then drops the Search and hands the command to the caller, so that the next opening
 * starts with an empty query and the first row.
 */
#include "app/ui/palette/palette.h"

#include "app/gui/list.h"
#include "app/ui/look/dialog.h"
#include "app/ui/look/widgets.h"
#include "app/ui/palette/search.h"
#include "core/i18n.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace AiSelkwin::ui::palette {

namespace {

using core::chat::UiCommand;
using core::i18n::tr;
using gui::Key;
using gui::Ui;

constexpr float row_height = 34;
constexpr float highest_list = 300;
constexpr float above_keys = 8;
constexpr float below_keys = 20 + 12; // the dialog's margin, and some shade
constexpr float scroll_bar = 12;      // stands in the dialog's margin

// Wraps around at both ends. In C++ the remainder keeps the sign, so from row 0 of 5 one step up
// gives -1, which becomes 4. A selection beyond a list that has shrunk is brought back too: 7 in 3
// rows gives 1. `rows` must not be 0, which show_search makes sure of.
std::size_t moved(std::size_t selected, int by, std::size_t rows) {
    auto const count = static_cast<std::ptrdiff_t>(rows);
    auto const to = (static_cast<std::ptrdiff_t>(selected) + by) % count;
    return static_cast<std::size_t>(to < 0 ? to + count : to);
}

void show_row(Ui& row, gui::Response const& response, std::string const& label, bool selected) {
    auto const& palette = theme::palette_for(row.context());
    gui::Rect place = row.rect();
    // Takes back the width that show_results adds for the scroll bar, so that the highlight ends
    // where the dialog's content does.
    place.right -= scroll_bar;
    if (selected)
        row.painter().fill(place, 10, palette.control_on);
    else if (response.hovered)
        row.painter().fill(place, 10, palette.panel_raised_hover);
    constexpr float margin = 12;
    auto const text = row.layout(label, gui::body(15), {.width = place.width() - 2 * margin, .rows = 1});
    row.painter().text({place.left + margin, place.centre().y - text.height() / 2}, text,
                       selected ? palette.on_control : palette.ink_1);
}

// The number of the clicked row. In a low window the list is low, too, so that the chosen row is always seen.
std::optional<std::size_t> show_results(Ui& dialog, std::vector<PaletteEntry> const& found,
                                        std::size_t selected) {
    // Laid out only for its height: show_search paints this same line under the list, and room
    // must be left for it.
    auto const keys = dialog.layout(tr("Palette.Keys"), gui::body(13), {.width = dialog.rest().width()});
    float const below = above_keys + keys.height() + below_keys;
    float const room = dialog.context().area().bottom - below - dialog.rest().top;
    // At least one row, even if the window has no room at all. With the area's bottom at 400, the
    // list starting at 150 and a line of keys 18 high, the room is 400 - (8 + 18 + 32) - 150 =
    // 192.
    float const highest = std::max(std::min(highest_list, room), row_height);
    float const height = std::min(static_cast<float>(found.size()) * row_height, highest);
    gui::Rect place = dialog.place({dialog.rest().width(), height});
    // Widened after it was placed, so that the scroll bar stands in the dialog's margin and takes
    // no width from the rows.
    place.right += scroll_bar;
    // The list handles no keys itself, because show_search has already taken them; it is told the
    // selected row as its place.
    return gui::list(
               dialog, place, "results",
               {.name = std::string(tr("Palette.Title")),
                .rows = found.size(),
                .pitch = row_height,
                .keys = gui::ListKeys::Never,
                .place = selected},
               [&](std::size_t i) {
                   return gui::ListRow{found[i].label, found[i].label, i == selected};
               },
               [&](Ui& row, gui::Response const& response, std::size_t i) {
                   show_row(row, response, found[i].label, i == selected);
               })
        .clicked;
}

} // namespace

void Palette::take_keys(gui::Context& context) {
    if (context.take(Key::K, {.ctrl = true}) == 0) return;
    // Opening starts with a new Search; closing throws the old one away.
    open_ = open_ ? std::nullopt : std::optional(Search{});
    context.repaint();
}

std::optional<UiCommand> Palette::show(Ui const& window) {
    if (!open_) return std::nullopt;
    std::optional<UiCommand> chosen;
    bool left = false;
    message::DialogOptions const options{.title = std::string(tr("Palette.Title")), .width = 520, .top = 72};
    bool const beside = message::show_dialog(window, "palette", options, [&](Ui& dialog) {
        // Taken before the search field is shown, and only without modifiers.
        left = dialog.take(Key::Escape, {}, gui::Match::Exact) > 0;
        chosen = show_search(dialog);
    });
    if (!chosen && !left && !beside) return std::nullopt;
    // Only now, because show_search works on open_ while the dialog is being shown.
    open_.reset();
    window.context().repaint();
    // Escape wins if a command was chosen in the same frame.
    return left ? std::nullopt : chosen;
}

std::optional<UiCommand> Palette::show_search(Ui& dialog) {
    auto const& palette = theme::palette_for(dialog.context());
    // The keys are taken before the text field is shown, so that the field does not get them.
    auto const presses = [&](Key key) { return dialog.take(key, {}, gui::Match::Exact); };
    int const steps = presses(Key::Down) - presses(Key::Up);
    bool const run = presses(Key::Enter) > 0;

    dialog.set_gap(0);
    dialog.label(tr("Palette.Title"), gui::strong(17), palette.ink_1);
    dialog.space(10);
    std::string const before = open_->query;
    auto const field = widgets::text_field(dialog, open_->query, tr("Palette.Hint"));
    if (!field.focused) dialog.context().focus(field.id); // whatever was clicked
    // A new query gives a new list, so the selection returns to the best match. The steps are
    // added afterwards: a letter and Down in one frame select the second row.
    if (open_->query != before) open_->selected = 0;
    dialog.space(10);

    auto const found = fuzzy_filter(entries(), open_->query);
    std::optional<std::size_t> clicked;
    if (found.empty()) {
        dialog.label(tr("Palette.Empty"), gui::body(15), palette.ink_3);
    } else {
        open_->selected = moved(open_->selected, steps, found.size());
        clicked = show_results(dialog, found, open_->selected);
    }
    dialog.space(above_keys);
    dialog.label(tr("Palette.Keys"), gui::body(13), palette.ink_3);

    // Enter is applied after filtering, so it runs what the current query selects and not a row of
    // the previous frame's list.
    if (run && !found.empty()) clicked = open_->selected;
    return clicked ? std::optional(found[*clicked].command) : std::nullopt;
}

} // namespace AiSelkwin::ui::palette
