#pragma once

// The program's own version, as it tells it to servers and to people.

#include <string_view>

namespace aiselkwin_core {

constexpr std::string_view program_version = "2.0.37";

} // namespace aiselkwin_core
