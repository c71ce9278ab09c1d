#pragma once

// Names of files and tracks come from outside. One that holds a line feed would write lines of its own into
// the system prompt.

#include <string>
#include <string_view>

namespace aiselkwin_core::chat::prompt {

std::string one_line(std::string_view text); // control characters become spaces

} // namespace aiselkwin_core::chat::prompt
