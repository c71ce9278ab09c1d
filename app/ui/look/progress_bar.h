#pragma once

// One thin bar for every long piece of work: as full as the work is far, or with a piece sweeping across
// while nobody knows.

#include "app/gui/ui.h"

#include <optional>
#include <string_view>

namespace AiSelkwin::ui::progress_bar {

// `label` is not painted: it names the work for those who do not see the bar. `text`, if any, stands at the
// right end and shortens the bar.
gui::Response show(gui::Ui const&, gui::Rect, std::string_view label, std::optional<float> fraction,
                   std::string_view text = {});

} // namespace AiSelkwin::ui::progress_bar
