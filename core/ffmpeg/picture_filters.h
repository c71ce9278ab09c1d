#pragma once

// Some films can't be encoded as they are: camcorders take half pictures, in recordings of a screen a picture may
// stand for long, and those of a window have odd sides. What mends that goes in front of all other filters.

#include "core/ffmpeg/probe.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg {

constexpr std::string_view deinterlacing = "yadif=deint=interlaced"; // leaves whole pictures as they are

// In their order; none for most films.
std::vector<std::string> picture_filters(probe::MediaInfo const& film);

// How many pictures a second are shown where parts of a film are joined, with each other or with other films.
std::optional<double> joining_rate(probe::MediaInfo const& film);

} // namespace aiselkwin_core::ffmpeg
