#pragma once

// The one drop-down list of the interface: a button that shows the current choice and opens all of them. The
// caller owns the choice and applies what comes back.

#include "app/ui/look/relief.h"

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace AiSelkwin::ui::widgets {

// What was picked in this frame, which may be what was `selected` already. `label` is not painted: it tells
// those who do not see the list what it is for. A `selected` beyond the items shows no choice.
std::optional<std::size_t> dropdown_list(gui::Ui&, std::string_view label, std::size_t selected,
                                         std::span<std::string const> items, float width);
// How wide it must be to show every item whole.
float dropdown_width(gui::Context&, std::span<std::string const> items);
void paint_choice(gui::Ui const&, gui::Response const& button, std::string_view shown, bool open);

} // namespace AiSelkwin::ui::widgets
