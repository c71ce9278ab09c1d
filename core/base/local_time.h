#pragma once

// A moment as people read it, in the time zone that the system is set to.

#include <chrono>
#include <string>

namespace aiselkwin_core {

// The format is strftime's: local_time(now, "%Y-%m-%d %H:%M").
std::string local_time(std::chrono::system_clock::time_point moment, char const* format);

} // namespace aiselkwin_core
