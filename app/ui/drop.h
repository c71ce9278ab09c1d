#pragma once

// The names in the notice about dropped files: all of them where they fit, otherwise the first ones and a
// count.

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace AiSelkwin::ui::drop {

// At most 32 characters long whenever there is a form that short. `language` is "en", "fr" or "es".
std::string dropped_names_text(std::string_view language, std::span<std::string const> names);

// What stands at "{0}" in a line that was made from the template; none when it was made from another one.
std::optional<std::string> dropped_name(std::string_view message, std::string_view line);

} // namespace AiSelkwin::ui::drop
