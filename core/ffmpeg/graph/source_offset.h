#pragma once

// Where in its source an output begins, read from the command that made it, so that both can be shown at the
// same moment side by side.

#include "core/base/duration.h"

#include <optional>
#include <span>
#include <string>

namespace aiselkwin_core::ffmpeg::graph {

// None when the command changes the timing in another way than by "-ss", so that no one offset fits.
std::optional<Duration> source_offset_of_command(std::span<std::string const> arguments);

} // namespace aiselkwin_core::ffmpeg::graph
