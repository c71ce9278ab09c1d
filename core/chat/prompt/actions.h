#pragma once

// The part of the system prompt that tells the model which actions there are and how one is written.

#include "core/chat/prompt.h"

#include <string>

namespace aiselkwin_core::chat::prompt {

// Without a video, only the program's own commands.
void write_actions(std::string& prompt, PromptContext const& context);

} // namespace aiselkwin_core::chat::prompt
