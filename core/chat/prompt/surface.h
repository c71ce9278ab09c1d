#pragma once

// The part of the system prompt that lists what the installed ffmpeg may be asked: what both it and the gate
// accept.

#include "core/ffmpeg/catalog.h"

#include <string>

namespace aiselkwin_core::chat::prompt {

void write_surface(std::string& prompt, ffmpeg::catalog::Catalog const& catalog);

} // namespace aiselkwin_core::chat::prompt
