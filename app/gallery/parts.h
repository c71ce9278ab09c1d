#pragma once

// The parts of the page.

#include "page.h"

namespace AiSelkwin::gallery {

constexpr float gap = 12;
gui::Ui row(gui::Ui& column, gui::Salt salt, float height = 34); // from left to right

// What otherwise needs a pointer or a keyboard to be seen.
void show_states(gui::Ui&, Page&);

// To try out.
void show_buttons(gui::Ui&, Page&);
void show_chips(gui::Ui&, Page&);
void show_segments(gui::Ui&, Page&);
void show_fields(gui::Ui&, Page&);
void show_several_lines(gui::Ui&, Page&);
void show_drop_downs(gui::Ui&, Page&);
void show_list(gui::Ui&, Page&);
void show_sliders(gui::Ui&, Page&);

// What lies over the page. Looked at alone, it is open from the start.
void show_menu(gui::Ui&, Page&);
void show_dialog(gui::Ui&, Page&);
void show_question(gui::Ui&, Page&);
void show_working(gui::Ui&, Page&);
void show_toast(gui::Ui&, Page&);

// To look at.
void show_progress(gui::Ui&, Page&);
void show_texts(gui::Ui&, Page&);
void show_surfaces(gui::Ui&, Page&);

} // namespace AiSelkwin::gallery
