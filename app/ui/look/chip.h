#pragma once

// A chip: a small round-ended button that offers something to say or to do. `wrapped_rows.h` finds the places
// of many.

#include "app/ui/look/widgets.h"

namespace AiSelkwin::ui::widgets {

constexpr float chip_height = 28;
gui::Size chip_size(gui::Context&, std::string_view label);

// Placed at the area's next position.
gui::Response chip(gui::Ui&, std::string_view label, OwnSalt = {});

} // namespace AiSelkwin::ui::widgets
