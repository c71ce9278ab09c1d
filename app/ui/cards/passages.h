#pragma once

// Which passages of a film a command keeps, as a bar: the kept ones are thick, what goes is a thin line.

#include "app/gui/ui.h"
#include "core/base/duration.h"
#include "core/ffmpeg/assemble.h"

#include <span>

namespace AiSelkwin::ui::cards {

// `kept` in their order. The exact times are told in a tooltip, and to those who do not see the bar.
void show_passages(gui::Ui& ui, std::span<aiselkwin_core::ffmpeg::assemble::Span const> kept,
                   aiselkwin_core::Duration film);

} // namespace AiSelkwin::ui::cards
