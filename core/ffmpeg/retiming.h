#pragma once

// What filters make of the times of pictures and sounds: "setpts=0.5*PTS" halves them, "atempo=2" too, and
// "setpts=PTS-STARTPTS" counts them anew. An expression can be written in a hundred ways: it isn't compared with
// any, but worked out for a few moments.

#include "core/ffmpeg/graph.h"

#include <optional>

namespace aiselkwin_core::ffmpeg {

struct Retiming {
    double factor = 1;        // 0.5: all comes twice as fast
    double shift = 0;         // seconds by which it comes later then
    bool counts_anew = false; // from the first that the filter gets

    [[nodiscard]] bool only_shifts() const { return factor == 1 && !counts_anew; }
    bool operator==(Retiming const&) const = default;
};

// Most filters leave the times as they are. None where an expression does more than this.
std::optional<Retiming> retiming_of(graph::FilterNode const& filter);

// What a filter goes by besides the moment itself.
enum class Memory {
    None,
    Before, // what came before: it counts pictures, closes gaps, or puts one thing behind another
    Whole   // all that it gets: it makes something of many pictures, or sounds
};
Memory memory_of(graph::FilterNode const& filter);

} // namespace aiselkwin_core::ffmpeg
