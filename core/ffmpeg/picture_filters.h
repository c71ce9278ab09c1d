#pragma once

// Some films can't be encoded as they are: camcorders take half pictures, in recordings of a screen a picture may
// stand for long, and those of a window have odd sides. What mends that goes in front of all other filters.

#include "core/ffmpeg/probe.h"

#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg {

constexpr std::string_view deinterlacing = "yadif=deint=interlaced"; // leaves whole pictures as they are

// In their order; none for most films.
std::vector<std::string> picture_filters(probe::MediaInfo const& film);

} // namespace aiselkwin_core::ffmpeg
