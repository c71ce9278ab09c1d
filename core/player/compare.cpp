/*
 * Stops both halves of a comparison and starts them anew, one after the other, going on to the
 * second even when the first cannot start.
 */
#include "core/player/compare.h"

#include "core/base/log.h"

namespace aiselkwin_core::player {

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::compare"};

} // namespace

std::expected<void, VideoPipeError> ComparePair::seek_both(Duration position, std::uint64_t generation) {
    for (auto& side : sides)
        side = {}; // both decoders are gone before the first new one starts
    std::expected<void, VideoPipeError> result;
    for (auto const half : {Half::Source, Half::Result}) {
        // If the result begins at 30 s of the source, position 5 s starts the source at 35 s and
        // the result at 5 s.
        auto const from = half == Half::Source ? position + source_offset.value_or(Duration()) : position;
        auto pipe = start(half, from, generation);
        if (pipe) {
            (*this)[half].pipe = std::move(*pipe);
            continue;
        }
        logger.warn("the comparison's {} pipe could not start ({})",
                    half == Half::Source ? "Source" : "Result", pipe.error().detail);
        (*this)[half].failed = true;
        if (half == Half::Result) result = std::unexpected(pipe.error());
    }
    return result;
}

} // namespace aiselkwin_core::player
