#pragma once

// An example of each action, about the very video that is loaded: the model copies its form.

#include "core/chat/prompt.h"

#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::chat::prompt {

// A JSON object; none where nothing fits. A video must be loaded.
std::optional<std::string> example_of(std::string_view action, PromptContext const& context);

} // namespace aiselkwin_core::chat::prompt
