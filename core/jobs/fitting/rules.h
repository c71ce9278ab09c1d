#pragma once

// What is changed in a model's command, and why. Each rule leaves alone what it isn't about.

#include "core/ffmpeg/probe.h"
#include "core/jobs/fitting/command.h"

namespace aiselkwin_core::jobs::fitting {

using Film = ffmpeg::probe::MediaInfo;

// Where the picture is copied, in copying.cpp.

// A copied picture begins at a key frame. Where the output seeks, that is the next one, which a short cut never
// reaches; where the film is sought, it is the one before.
void begin_at_key_frame(Command& command, Film const& film);

// When things happen, in timing.cpp.

// Has ffmpeg seek where the filters' times are those that were meant, and cuts the part out before filters that must
// not see more: "-ss 60 -t 3 -vf reverse" would play three other seconds.
void settle_clock(Command& command, Film const& film);

// Where the picture is encoded, in picture.cpp.

// H.264 keeps the film's own kind of pixels, or a filter's, and phones, browsers and televisions play only the plain
// kind.
void make_playable(Command& command, Film const& film);

} // namespace aiselkwin_core::jobs::fitting
