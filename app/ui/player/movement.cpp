/*
 * Translates a transport command into a Movement, reckoned from where the player stands. It only
 * reads the player; the caller carries the movement out.
 */
#include "app/ui/player/movement.h"

#include "core/base/result.h"

#include <algorithm>
#include <cstdint>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using namespace session::transport;

// At 25 s Forward gives 35 s and Rewind 15 s. The targets are not compared with the length here.
Movement movement_of(session::TransportCommand const& command, player::PlayerController const& player) {
    constexpr Duration jump = seconds(10);
    auto const position = player.position();
    // With a zero length End does nothing, since seeking there would jump to the start.
    auto const end = player.media().duration;
    // The generic last function takes only commands without one of their own, because an exact
    // non-template match is preferred.
    return match(
        command, [&](Toggle) { return Movement{.plays = !player.wants_to_play()}; },
        [](Play) { return Movement{.plays = true}; }, [](Pause) { return Movement{.plays = false}; },
        [](Stop) { return Movement{.plays = false, .to = Duration()}; },
        [&](Forward) { return Movement{.to = position + jump}; },
        [&](Rewind) { return Movement{.to = position - jump}; },
        [&](SeekForward const& seek) { return Movement{.to = position + seek.by}; },
        [&](SeekBack const& seek) { return Movement{.to = position - seek.by}; },
        [](Start) { return Movement{.to = Duration()}; },
        [&](End) { return end.is_zero() ? Movement() : Movement{.to = end}; },
        [](StepForward) { return Movement{.plays = false, .step = 1}; },
        [](StepBack) { return Movement{.plays = false, .step = -1}; },
        [](Seek const& seek) { return Movement{.to = seek.to}; }, [](auto const&) { return Movement(); });
}

} // namespace AiSelkwin::ui
