#pragma once

// Tells people who look at another window that something has ended.

#include <string>

namespace AiSelkwin::platform::notify {

// Without waiting for the desktop. One that shows no notifications is only logged.
void show(std::string const& title, std::string const& text);

} // namespace AiSelkwin::platform::notify
