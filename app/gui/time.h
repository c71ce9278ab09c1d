#pragma once

// The clock of animations and deadlines.

#include <chrono>

namespace AiSelkwin::gui {

using Instant = std::chrono::steady_clock::time_point;
using Seconds = std::chrono::duration<double>;

} // namespace AiSelkwin::gui
