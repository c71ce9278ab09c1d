#pragma once

// What a running ffmpeg job reports of itself.

#include "core/base/duration.h"

#include <optional>

namespace aiselkwin_core::ffmpeg::run {

struct Eta {
    double speed; // output seconds made per second of work
    Duration remaining;
};

struct ProgressUpdate {
    std::optional<double> fraction; // 0 to 1; none when the job's length is not known
    std::optional<Duration> out_time;
    bool ended = false;
    std::optional<Eta> eta;
};

} // namespace aiselkwin_core::ffmpeg::run
