#pragma once

// Some containers have no index: sent to a moment, ffmpeg lands on whatever packet bears its time, or behind it, and
// has no picture before the next key frame. Whoever wants to have a film from a moment on asks here how far before
// it ffmpeg must begin to read, and drops behind the input what is too much.

#include "core/base/duration.h"

#include <filesystem>
#include <string>
#include <vector>

namespace aiselkwin_core::ffmpeg {

Duration lead_in(std::filesystem::path const& film, Duration moment); // at most the moment itself

// The options of an input, with its "-ss" written so that the first picture and the first sound that come out are
// those of that moment, in every container. What copies packets needs an "-ss 0" behind the input besides.
std::vector<std::string> with_exact_seek(std::filesystem::path const& film, std::vector<std::string> options);

} // namespace aiselkwin_core::ffmpeg
