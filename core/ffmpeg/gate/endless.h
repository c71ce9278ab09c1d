#pragma once

// Finds what would let a command write until the disk is full. Not everything can be foreseen from its text:
// the runner watches the free space as well.

#include "core/ffmpeg/gate.h"

#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::gate {

// What such an input goes on with for ever; none where it ends.
std::optional<std::string> endless_source(ExtraInput const& input);

// The input or filter that goes on without end while nothing ends the output.
std::optional<std::string> endless_part(PreparedCommand const& command);

// Whether a time, written as ffmpeg reads it, ends anything: of a zero it makes "without end".
bool is_positive_time(std::string_view text);

} // namespace aiselkwin_core::ffmpeg::gate
