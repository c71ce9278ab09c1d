#pragma once

// How one file or folder looks in the list: its picture, its name, and its columns.

#include "app/gui/ui.h"
#include "app/ui/files/pictures.h"

namespace AiSelkwin::ui::files {

// How wide the columns at the right of the name are; those that have no room are left out, the date first.
struct Columns {
    static constexpr float scroll_bar = 8; // stands right of them
    float size = 84;
    float modified = 132;

    static Columns beside_names(float row_width);
    [[nodiscard]] float width() const { return size + modified + scroll_bar; }
};

void paint_selected(gui::Ui const& area); // the ground of a row that is selected, or being renamed
// `shown` may be missing.
void show_entry_row(gui::Ui const& area, gui::Response const& response, Row const& row,
                    Pictures::Shown const* shown, bool selected);

} // namespace AiSelkwin::ui::files
