#pragma once

// A list of rows of one height, of which only those in view are made, however many there are. Tab reaches it
// as a whole; inside it the arrows, Home, End and the Page keys lead from row to row. The keyboard's place is a
// row's number and no control, so the wheel may carry it out of view. What is selected belongs to the view,
// which keeps it in its own terms and is told how it changes:
//
//     ListOutcome const files = list(ui, rect, folder, {.name = tr("Files"), .rows = entries.size()},
//         [&](std::size_t i) { return ListRow{entries[i].path, entries[i].name, is_selected(entries[i])}; },
//         [&](Ui& row, Response const& response, std::size_t i) { show_entry(row, response, entries[i]); });
//     for (RowsSelected const& change : files.selected) apply(change);
//     if (files.opened) open(entries[*files.opened]);

#include "app/gui/ui.h"

namespace AiSelkwin::gui {

// Who moves from row to row.
enum class ListKeys : std::uint8_t {
    WithFocus, // the keys, once Tab or a click has given the list the focus
    Always,    // the keys, whoever has the focus: the list of an open menu
    Never,     // only the view, through ListOptions::place: the results under a search field
};

struct ListOptions {
    std::string name{}; // for those who do not see it
    std::size_t rows = 0;
    float pitch = 34;     // from one row to the next
    bool several = false; // Ctrl and Shift select several rows
    ListKeys keys = ListKeys::WithFocus;
    Role role = Role::Row; // of each row: a menu's are items
    // Puts the keyboard there, for instance after the rows changed their order. It may be said again in each
    // frame: the list scrolls to it when it changes.
    std::optional<std::size_t> place{};
    std::optional<std::size_t> reveal{}; // scrolls to this row, whoever stands where
    std::optional<std::size_t> typed{};  // in this row stands a field: it is made also out of view
};

// What the list asks of a row before it shows it.
struct ListRow {
    Salt salt; // of the thing shown, not of its number: what is open or moving stays with it
    std::string name;
    bool selected = false;
};

// Rows `first` to `last` were chosen.
struct RowsSelected {
    std::size_t first = 0;
    std::size_t last = 0;
    enum How : std::uint8_t {
        Alone,  // they are the selection now
        Added,  // to what is selected already
        Turned, // the one row joins the selection, or leaves it
    } how = Alone;
};

struct ListOutcome {
    Response response;                  // of the list as a whole; its id takes the focus
    std::size_t place = 0;              // the keyboard's row
    std::size_t first = 0, end = 0;     // the rows that were made in this frame
    std::vector<RowsSelected> selected; // in order
    std::optional<std::size_t> clicked; // by pointer or screen reader
    std::optional<std::size_t> opened;  // by a double click, or by Enter
};

// `show` paints a row into its area. The response is that of the row: focused where the keyboard stands, and
// ready for Ui::context_menu.
ListOutcome list(Ui const& ui, Rect rect, Salt salt, ListOptions const& options,
                 FunctionRef<ListRow(std::size_t)> row,
                 FunctionRef<void(Ui&, Response const&, std::size_t)> show);

} // namespace AiSelkwin::gui
