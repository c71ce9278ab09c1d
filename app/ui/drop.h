#pragma once

// The names in the notice about dropped files: all of them where they fit, otherwise the first ones and a
// count.

#include <span>
#include <string>
#include <string_view>

namespace AiSelkwin::ui::drop {

// At most 32 characters long whenever there is a form that short. `language` is the code of one of the interface's.
std::string dropped_names_text(std::string_view language, std::span<std::string const> names);

} // namespace AiSelkwin::ui::drop
