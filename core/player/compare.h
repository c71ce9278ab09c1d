#pragma once

// The picture pipes of a before-and-after view: two films decoded side by side from the same moment. The
// source may be ahead of the result, which was cut out of its middle.

#include "core/player/video_pipe.h"

#include <array>
#include <functional>

namespace aiselkwin_core::player {

enum class Half { Source, Result };

struct ComparePair {
    struct Side {
        std::optional<VideoPipe> pipe;
        bool failed = false;
    };
    using Start = std::function<std::expected<VideoPipe, VideoPipeError>(Half, Duration from,
                                                                         std::uint64_t generation)>;

    Start start;
    std::optional<Duration> source_offset; // the source's time at which the result begins
    std::array<Side, 2> sides;             // by Half

    Side& operator[](Half half) { return sides[static_cast<std::size_t>(half)]; }
    // Both anew from this position of the result. Only a result that cannot start is an error: the source is
    // a help to the eye.
    [[nodiscard]] std::expected<void, VideoPipeError> seek_both(Duration position, std::uint64_t generation);
};

} // namespace aiselkwin_core::player
