#pragma once

// The moments that filters name: when a fade begins and ends, and while which seconds a text is seen.

#include "core/base/duration.h"
#include "core/ffmpeg/graph.h"

#include <vector>

namespace aiselkwin_core::ffmpeg::clock {

struct Moments {
    std::vector<Duration> named; // both ends of fades, and what "t" is compared with or reckoned from
    Duration lit_from;           // a fade-in leaves black what lies before
    Duration lit_until = Duration::longest();

    // `frame_rate`: some fades count pictures.
    void add(graph::FilterNode const& filter, double frame_rate);
};

// Most name no start. It is the part's beginning: nobody has a film fade in before the part that they cut out of it.
bool fades_in_from_zero(graph::FilterNode const& filter);

} // namespace aiselkwin_core::ffmpeg::clock
