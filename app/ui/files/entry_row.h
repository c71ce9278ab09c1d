#pragma once

// How one file or folder looks in the list: its picture, its name, and its columns.

#include "app/gui/ui.h"
#include "app/ui/files/pictures.h"

namespace AiSelkwin::ui::files {

constexpr float size_width = 84; // the columns at the right of the name
constexpr float date_width = 132;

void paint_selected(gui::Ui const& area); // the ground of a row that is selected, or being renamed
// `shown` may be missing.
void show_entry_row(gui::Ui const& area, gui::Response const& response, Row const& row,
                    Pictures::Shown const* shown, bool selected);

} // namespace AiSelkwin::ui::files
