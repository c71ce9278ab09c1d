#pragma once

// A cut that copies the picture from between two keyframes may end up without one. The same command, with the
// picture encoded anew, cuts precisely.

#include "app/session/card.h"

#include <optional>
#include <string>
#include <string_view>

namespace AiSelkwin::session {

// None when that would change nothing, or when it cannot be said for certain.
std::optional<std::string> reencoding_arguments(std::string_view arguments);
std::string reencoded_name(std::string_view file_name); // "clip-reencoded.mp4"

} // namespace AiSelkwin::session
