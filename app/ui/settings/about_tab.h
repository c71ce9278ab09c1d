#pragma once

// Who made the program, which version runs, whether there is a newer one, and whose work is in it.

#include "app/ui/settings/updates.h"

namespace AiSelkwin::ui::settings {

void show_about(gui::Ui& area, Updates& updates);

} // namespace AiSelkwin::ui::settings
