#pragma once

// Finds what would let a command write until the disk is full. Not everything can be foreseen from its text:
// the runner watches the free space as well.

#include "core/ffmpeg/flow.h"
#include "core/ffmpeg/gate.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::gate {

// For flow::follow, the film first, of which nothing is known here.
std::vector<flow::Length> lengths_of(std::span<ExtraInput const> inputs);

// The input or filter that goes on without end while nothing ends the output.
std::optional<std::string> endless_part(std::span<std::string const> output_options,
                                        std::span<ExtraInput const> inputs);

// Whether a time, written as ffmpeg reads it, ends anything: of a zero it makes "without end".
bool is_positive_time(std::string_view text);

} // namespace aiselkwin_core::ffmpeg::gate
