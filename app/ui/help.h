#pragma once

// The list of keyboard shortcuts.

#include "app/gui/ui.h"

#include <string_view>

namespace AiSelkwin::ui::help {

constexpr float overlay_width = 460;

// Title, rows and a hint, in the dialog that the caller opened.
void show_overlay(gui::Ui& dialog);

} // namespace AiSelkwin::ui::help
