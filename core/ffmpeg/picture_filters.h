#pragma once

// Some films can't be encoded as they are: camcorders take half pictures, and pixels that aren't square, in recordings of
// a screen a picture may stand for long, and those of a window have odd sides. What mends that goes in front of all other
// filters.

#include "core/ffmpeg/probe.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg {

// Who places something on a film has seen it as it is shown, and not every player shows other pixels rightly.
constexpr std::string_view squaring = "scale=trunc(iw*sar/2)*2:ih,setsar=1";
constexpr std::string_view deinterlacing = "yadif=deint=interlaced"; // leaves whole pictures as they are
// For every screen. Phones write HLG, films PQ: the film itself tells which.
constexpr std::string_view hdr_to_sdr =
    "zscale=min=bt2020nc:pin=bt2020:rin=tv:t=linear:npl=100:m=bt2020nc:p=bt2020:r=tv,format=gbrpf32le,"
    "zscale=p=bt709,tonemap=hable:desat=0,zscale=t=bt709:m=bt709:r=tv,format=yuv420p";
// Silence where a sound pauses or has not yet begun, for all that counts samples and never looks at the time. From 40 ms
// on: a lost piece of that length makes it run ahead of its picture, while ffmpeg itself would let 100 pass.
constexpr std::string_view filling_pauses = "aresample=async=1:min_hard_comp=0.04:first_pts=0";

// Phones write at an uneven rate, too, but hardly leave out a picture.
bool has_standing_pictures(probe::MediaInfo const& film);

// Recordings may begin with a sound alone, or between two key frames.
bool may_begin_late(probe::MediaInfo const& film);

struct Entrance {
    bool from_beginning = false; // a picture for each moment from zero on, also before the film's first
    // Of the part, where nothing else ends it. The last picture stands until then.
    std::optional<Duration> end{};
};
// In their order; none for most films.
std::vector<std::string> picture_filters(probe::MediaInfo const& film, Entrance const& entrance = {});

// How many pictures a second are shown where parts of a film are joined, with each other or with other films, or where
// its speed changes.
std::optional<double> joining_rate(probe::MediaInfo const& film);

} // namespace aiselkwin_core::ffmpeg
