#pragma once

// Who made the program, which version runs, and whose work is in it.

#include "app/gui/ui.h"

namespace AiSelkwin::ui::settings {

void show_about(gui::Ui& area);

} // namespace AiSelkwin::ui::settings
