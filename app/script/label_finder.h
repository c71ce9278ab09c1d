#pragma once

// Finds a label as the user would: by the text that the window shows. Scripted runs aim their clicks with it.

#include "app/gui/record.h"

#include <string_view>
#include <vector>

namespace AiSelkwin::script {

// The middle of each text that is exactly `label` and not scrolled or cut out of sight there, in painting
// order. Menus and dialogs are not searched.
std::vector<gui::Point> collect_text_centres(gui::Record const& shown, std::string_view label);

} // namespace AiSelkwin::script
