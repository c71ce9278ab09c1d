// The file browser's list: the header that sorts it, and what the rows under it do.

#include "app/ui/files/entry_row.h"
#include "app/ui/files/files_view.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace AiSelkwin::ui::files {

namespace {

using core::i18n::tr;
using core::i18n::tr_args;
using core::media::MediaKind;
using gui::Point;
using gui::Rect;
using gui::Ui;

// Draws the sortable header and the rows, and carries out what the user did to them. The header
// comes first, so a click on it sorts rows_ before the list is drawn from them. While the rows are
// drawn, their menu and the rename field only leave a note in chosen_ and renaming_; show_list()
// acts on it afterwards, when nobody is going through the rows any more. Selection, menu and
// renaming remember paths, because row numbers change with each sort.
constexpr float header_height = 38;
constexpr float row_height = 38;

// Names one column, and says with an arrow whether the rows are sorted by it. True when it is clicked.
bool show_heading(Ui const& ui, Rect cell, std::string_view label, std::optional<bool> ascending,
                  bool at_right) {
    // The name also tells the direction of the sort, which the eye gets from the arrow alone.
    std::string name(label);
    if (ascending)
        name = tr_args(*ascending ? "FileBrowser.SortedUpwards" : "FileBrowser.SortedDownwards", {name});
    auto const response =
        ui.sense(cell, label, gui::Senses::Button, {.role = gui::Role::Button, .name = name});
    auto const& palette = theme::palette_for(ui.context());
    gui::Colour const ink = response.hovered ? palette.ink_1 : palette.ink_3;
    auto const text = ui.layout(label, gui::strong(12.5f));
    // The right edge of the text. In a cell that ends at 300, a label at the right ends at 292, or
    // at 280 when sorted, where the arrow then takes 284.5 to 291.5.
    float const right = at_right ? cell.right - (ascending ? 20 : 8) : cell.left + 8 + text.width();
    float const middle = cell.centre().y;
    ui.painter().text({right - text.width(), middle - text.height() / 2}, text, ink);
    if (ascending) {
        // y grows downwards. With the middle at 19, ascending puts the base at 22 and the tip,
        // mirrored at the middle, at 16; descending swaps the two.
        float const base = *ascending ? middle + 3 : middle - 3;
        ui.painter().polygon({{right + 4.5f, base}, {right + 11.5f, base}, {right + 8, 2 * middle - base}},
                             ink);
    }
    if (response.focused) widgets::paint_focus_ring(ui, cell.shrunk(4), 6);
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
    return response.clicked;
}

} // namespace

void FilesView::show_header(Ui const& ui, Rect header) {
    // The columns are laid out from the right, past the scroll bar, and the names get what
    // remains.
    auto const widths = Columns::beside_names(header.width());
    float const right = header.right - Columns::scroll_bar;
    float const date_left = right - widths.modified;
    float const size_left = date_left - widths.size;
    struct {
        std::string_view label;
        Sort::Key key;
        float left, right;
    } const columns[] = {{"FileBrowser.Name", Sort::Key::Name, header.left, size_left},
                         {"FileBrowser.Size", Sort::Key::Size, size_left, date_left},
                         {"FileBrowser.Modified", Sort::Key::Modified, date_left, right}};
    for (auto const& column : columns) {
        // In a narrow panel a column may have no width left, and then it can be neither seen nor
        // clicked.
        if (column.left >= column.right) continue;
        bool const sorts = sort_.key == column.key;
        if (!show_heading(ui, {column.left, header.top, column.right, header.bottom}, tr(column.label),
                          sorts ? std::optional(sort_.ascending) : std::nullopt,
                          column.key == Sort::Key::Size))
            continue;
        // Another column starts ascending; a click on the one that sorts already turns it round.
        sort_ = {.key = column.key, .ascending = !sorts || !sort_.ascending};
        sort_rows(rows_, sort_);
        // The keyboard's place is a row number, which the sort has just made stale. The selected
        // path leads to the new one.
        place_ = row_of(selection_.primary());
    }
    ui.painter().fill({header.left, header.bottom, header.right, header.bottom + 1}, 0,
                      theme::palette_for(ui.context()).line);
}

void FilesView::show_list(Ui const& ui, Rect area) {
    Rect const header{area.left, area.top, area.right, area.top + header_height};
    show_header(ui, header);
    Rect const body{area.left, header.bottom + 3, area.right, area.bottom};
    if (body.empty()) return;
    auto& context = ui.context();
    auto const list = show_rows(ui, body);
    // Only now is it known which rows are in view, and their pictures come first.
    pictures_.want(rows_, list.first, list.end);
    // Who opens folders with the keyboard goes on with it in the next one.
    auto const left = std::exchange(list_, list.response.id);
    if (left != list_ && left && context.focused() == left) context.focus(list_);
    take_drops(ui, body);

    // The numbers in list mean the rows as they were just drawn, so nothing before this may sort
    // or replace rows_.
    for (auto const& rows : list.selected)
        select(rows);
    if (list.opened) open(rows_[*list.opened]);
    if (auto const choice = std::exchange(chosen_, std::nullopt)) {
        // A menu opened on a selected row acts on the whole selection, on any other row for that
        // one alone. With three files selected, Delete on one of them asks about three, on a
        // fourth file only about that.
        if (!selection_.contains(choice->path)) selection_.clear();
        selection_.add(choice->path);
        start(choice->action, context);
    }
    // The name that is being typed goes with the keyboard.
    if (renaming_ && renaming_->end == Renaming::End::None && renaming_->field &&
        context.focused() != renaming_->field)
        renaming_.reset();
    // Ends here and not in show_rename(), which still needs renaming_ after it has read the keys.
    // The keyboard goes back to the list, since the field it was in is gone.
    if (renaming_ && renaming_->end != Renaming::End::None) {
        auto const done = *std::exchange(renaming_, std::nullopt);
        context.focus(list_);
        // What was only looked at stays as it is, also a name that this field could not have given.
        bool const changed = done.name != core::path_parts::display(done.path.filename());
        if (done.end == Renaming::End::Given && changed) rename(done.path, done.name);
    }
}

gui::ListOutcome FilesView::show_rows(Ui const& ui, Rect area) {
    // Empty also when the file is no longer among the rows.
    auto const renamed = renaming_ ? row_of(&renaming_->path) : std::nullopt;
    // The place is handed over once, or it would pull the keyboard back in each frame. The renamed
    // row is revealed only until its field has been shown, so that one can scroll away from it
    // later.
    gui::ListOptions const options{.name = std::string(tr("Nav.FileBrowser")),
                                   .rows = rows_.size(),
                                   .pitch = row_height,
                                   .several = true,
                                   .place = std::exchange(place_, std::nullopt),
                                   .reveal = renaming_ && !renaming_->field ? renamed : std::nullopt,
                                   .typed = renamed};
    return gui::list(
        ui, area, folder_->native(), options,
        [this](std::size_t i) {
            auto const& entry = rows_[i].entry;
            // The path identifies a row, so that it stays the same row when a sort moves it.
            return gui::ListRow{entry.path.native(), entry.name, selection_.contains(entry.path)};
        },
        [this](Ui& row, gui::Response const& response, std::size_t i) { show_row(row, response, rows_[i]); });
}

void FilesView::show_row(Ui& area, gui::Response const& response, Row const& row) {
    // The field takes the place of the whole row, which has no menu meanwhile.
    if (renaming_ && renaming_->path == row.entry.path) return show_rename(area);
    show_entry_row(area, response, row, pictures_.find(row), selection_.contains(row.entry.path));
    show_menu(area, response, row);
}

// Its keys count only while it has the keyboard: Enter in the chat sends a message and no half-typed name.
void FilesView::show_rename(Ui& area) {
    using enum Renaming::End;
    Rect const row = area.rect();
    paint_selected(area);
    // The field stays within the column of names: a row of 600 with 200 for the other columns
    // leaves it 388.
    float const width = row.width() - Columns::beside_names(row.width()).width() - 12;
    Ui field = area.child(Rect::at({row.left + 8, row.centre().y - 17}, {width, 34}), "rename");
    // The keys are read before text_field() runs, so that it does not get them first. The id is
    // made from the same "name" that is passed to it below.
    if (area.context().focused() == field.id("name")) {
        if (field.take(gui::Key::Escape) > 0)
            renaming_->end = Dropped;
        else if (field.take(gui::Key::Enter) > 0)
            renaming_->end = Given;
    }
    auto const response =
        widgets::text_field(field, renaming_->name, tr("FileBrowser.Rename"), "name", renaming_->stem);
    // Only the first frame, when no id was stored, asks for the keyboard. Asking each time would
    // never let the user leave the field.
    if (!std::exchange(renaming_->field, response.id)) area.context().focus(response.id);
}

void FilesView::show_menu(Ui const& area, gui::Response const& response, Row const& row) {
    static constexpr std::pair<Action, std::string_view> items[] = {{Action::Copy, "FileBrowser.Copy"},
                                                                    {Action::Cut, "FileBrowser.Cut"},
                                                                    {Action::Paste, "FileBrowser.Paste"},
                                                                    {Action::Rename, "FileBrowser.Rename"},
                                                                    {Action::Delete, "FileBrowser.Delete"}};
    area.context_menu(response, 140, [&](Ui& menu) {
        for (auto const& [action, text] : items)
            if (widgets::menu_item(menu, tr(text), 140).clicked)
                chosen_ = {.path = row.entry.path, .action = action};
        return chosen_.has_value();
    });
}

void FilesView::take_drops(Ui const& ui, Rect area) {
    auto const& context = ui.context();
    if (!context.hovering_files().empty() && context.pointer() && area.contains(*context.pointer()))
        ui.painter().stroke(area, 7, 2, theme::palette_for(context).focus_ring);
    // A drop outside the list is left for others. One inside counts as taken even if drop() has to
    // refuse it, for then the message tells the user why.
    ui.take<gui::FilesDropped>([&](gui::FilesDropped const& dropped) {
        if (!area.contains(dropped.at) || dropped.files.empty()) return false;
        drop(dropped.files);
        return true;
    });
}

void FilesView::select(gui::RowsSelected const& rows) {
    std::vector<Path> chosen;
    // The last row belongs to the range: 2 to 4 are three rows.
    for (std::size_t i = rows.first; i <= rows.last; ++i)
        chosen.push_back(rows_[i].entry.path);
    if (rows.how == gui::RowsSelected::Alone) return selection_.replace_by(std::move(chosen));
    // Turned switches each row by itself, so a range that is partly selected comes out the other
    // way round. Whatever is neither that nor Alone adds to the selection.
    for (auto const& path : chosen)
        rows.how == gui::RowsSelected::Turned ? selection_.turn(path) : selection_.add(path);
}

// Folders open here and films and sound in the player; for other files nothing happens.
void FilesView::open(Row const& row) {
    if (row.is_folder())
        go_to_folder(row.entry.path);
    else if (row.is(MediaKind::Video) || row.is(MediaKind::Audio))
        wishes_->push(session::wish::OpenVideo{row.entry.path});
}

} // namespace AiSelkwin::ui::files
