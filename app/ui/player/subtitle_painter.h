#pragma once

// Subtitles over the picture: white letters with a dark edge, readable on anything.

#include "app/gui/ui.h"

#include <string_view>

namespace AiSelkwin::ui::subtitle_painter {

void paint_cue(gui::Ui const& ui, gui::Rect picture, std::string_view text);
void paint_notice(gui::Ui const& ui, gui::Rect picture, std::string_view text); // why there is none

} // namespace AiSelkwin::ui::subtitle_painter
