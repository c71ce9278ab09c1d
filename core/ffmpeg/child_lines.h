#pragma once

// What an ffmpeg that runs has to say, line by line.

#include "core/platform/child.h"

#include <functional>
#include <string_view>

namespace aiselkwin_core::ffmpeg {

// Until the pipe's end. Lines end at line feeds and carriage returns; empty ones are left out, long ones cut
// off, and broken UTF-8 is replaced.
void read_lines(platform::Descriptor const& pipe, std::function<void(std::string_view)> const& on_line);

} // namespace aiselkwin_core::ffmpeg
