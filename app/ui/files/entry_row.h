#pragma once

// How one file or folder looks in the list: its picture, its name, and its columns.

#include "app/gui/ui.h"
#include "app/ui/files/rows.h"

namespace AiSelkwin::ui::files {

constexpr float size_width = 84; // the columns at the right of the name
constexpr float date_width = 132;

void show_entry_row(gui::Ui const& area, gui::Response const& response, Row const& row, bool selected);

} // namespace AiSelkwin::ui::files
