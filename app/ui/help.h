#pragma once

// The list of keyboard shortcuts.

#include "app/gui/ui.h"

#include <span>
#include <string_view>

namespace AiSelkwin::ui::help {

constexpr float overlay_width = 460;

// The texts that name the keys; the same with ".Do" say what they do.
std::span<std::string_view const> shortcuts();

// Title, rows and a hint, in the dialog that the caller opened.
void show_overlay(gui::Ui& dialog);

} // namespace AiSelkwin::ui::help
