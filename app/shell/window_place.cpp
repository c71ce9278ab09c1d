/*
 * Fits the window to the present screens and keeps its place for the next start.
 * WindowKeeper::step runs once a frame: it calls fit a single time, as soon as the sizes are
 * known, and keep on each frame in which a tracked window is in its ordinary state. Both ask the
 * context for changes and take the geometry from it. The free functions do the arithmetic and
 * touch no window.
 */
#include "app/shell/window_place.h"

#include "app/gui/window.h"
#include "core/base/log.h"
#include "core/base/numbers.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::shell {

namespace {

namespace numbers = aiselkwin_core::numbers;
using aiselkwin_core::settings::WindowPosition;
using aiselkwin_core::settings::WindowSize;

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::app"};

// A coordinate beyond the range of 32 bits ends at its limit instead of overflowing.
WindowPosition rounded(gui::Point point) {
    return {.x = numbers::saturate<std::int32_t>(std::round(point.x)),
            .y = numbers::saturate<std::int32_t>(std::round(point.y))};
}

// Leaves out rectangles without a usable area, which could otherwise be chosen as the nearest
// screen.
bool counts(gui::Rect const& screen) {
    return screen.width() >= 1 && screen.height() >= 1;
}

// The square of the distance, enough for comparing; it is 0 for a point on the screen. With a
// right edge at 1920, a point at x = 2000 and within the height gives 80 × 80 = 6400.
float distance_to(gui::Rect const& screen, gui::Point point) {
    float const x = point.x - std::clamp(point.x, screen.left, screen.right);
    float const y = point.y - std::clamp(point.y, screen.top, screen.bottom);
    return x * x + y * y;
}

// By its title bar, of which enough must be on the screen to be found and held.
bool can_be_moved(gui::Rect const& window, gui::Rect const& screen) {
    // On a screen that ends at 1920, a window 1000 wide with its left edge at 1800 shows 120 of
    // the 200 and is out of reach. A window narrower than 200 must show its whole width. In
    // height, 15 of the 30 are enough.
    constexpr float title_height = 30, enough = 200;
    auto const seen = screen.intersected({window.left, window.top, window.right, window.top + title_height});
    return seen.width() >= std::min(enough, window.width()) && seen.height() >= title_height / 2;
}

std::optional<gui::Point> middle_of_nearest(gui::Rect const& window, std::vector<gui::Rect> const& screens) {
    gui::Rect const* nearest = nullptr;
    for (auto const& screen : screens)
        if (counts(screen) &&
            (!nearest || distance_to(screen, window.centre()) < distance_to(*nearest, window.centre())))
            nearest = &screen;
    if (!nearest) return std::nullopt;
    // A window larger than the screen would begin outside it. On a screen from 0 to 1600 a window
    // 2000 wide is centred at -200, and the maximum puts its left edge at 0, so the title bar's
    // beginning stays visible.
    gui::Rect const middle = gui::Rect::around(nearest->centre(), window.size());
    return gui::Point{std::round(std::max(middle.left, nearest->left)),
                      std::round(std::max(middle.top, nearest->top))};
}

} // namespace

// Each side is limited on its own, with the frame's room taken off the screen. An unusable screen
// size gives none as well, and the window keeps its size.
std::optional<gui::Size> size_that_fits(gui::Size window, gui::Size screen) {
    if (screen.width < 1 || screen.height < 1) return std::nullopt;
    gui::Size const size{std::min(window.width, screen.width - gui::room_for_frame.width),
                         std::min(window.height, screen.height - gui::room_for_frame.height)};
    return size == window ? std::nullopt : std::optional(size);
}

// One screen on which the title bar can be held is enough. Without a usable screen the answer is
// none too, since there is nowhere to move to.
std::optional<gui::Point> way_back(gui::Rect const& window, std::vector<gui::Rect> const& screens) {
    bool const reachable = std::ranges::any_of(
        screens, [&](gui::Rect const& screen) { return counts(screen) && can_be_moved(window, screen); });
    return reachable ? std::nullopt : middle_of_nearest(window, screens);
}

void WindowKeeper::step(gui::Context& context) {
    auto const& window = context.window();
    // The sizes may be absent in the first frames, and fitting waits until both are there.
    if (!fitted_ && window.inner && window.screen) fit(context);
    if (tracked_ && !window.minimised && !window.maximised && !window.full_screen) keep(context);
}

void WindowKeeper::fit(gui::Context& context) {
    auto const& window = context.window();
    // Set before the state is looked at: a window that starts maximised is not fitted later
    // either.
    fitted_ = true;
    if (window.minimised || window.maximised || window.full_screen) return;
    auto const size = size_that_fits(window.inner->size(), *window.screen);
    if (!size) return;
    logger.info("the window is larger than the screen, it is shrunk to {} × {}", size->width, size->height);
    context.ask(gui::ResizeWindow{*size});
    if (!window.outer) return;
    // Where it stood, a part of it would hang over the screen's edge.
    if (auto const middle = middle_of_nearest(gui::Rect::at(window.outer->corner(), *size), window.screens))
        context.ask(gui::MoveWindow{*middle});
}

void WindowKeeper::keep(gui::Context& context) {
    auto const& window = context.window();
    // The size is kept even when the position is unknown or out of reach.
    if (window.inner && counts(*window.inner))
        place_.size =
            WindowSize{.width = numbers::saturate<std::uint32_t>(std::round(window.inner->width())),
                       .height = numbers::saturate<std::uint32_t>(std::round(window.inner->height()))};
    if (!window.outer) return;
    auto const back = way_back(*window.outer, window.screens);
    // Only a position within reach is stored. If the user later drags the window off the screen,
    // the last reachable one stays.
    if (!back) {
        place_.position = rounded(window.outer->corner());
        place_.position_px =
            window.outer_pixels ? std::optional(rounded(*window.outer_pixels)) : std::nullopt;
    } else if (!position_checked_) {
        logger.info("the restored window position is off the screen, the window is moved back");
        context.ask(gui::MoveWindow{*back});
        // The restored position is dropped, so that closing now does not store it again; a later
        // frame within reach fills it in.
        place_.position = place_.position_px = std::nullopt;
    }
    // From here on the window is not pulled back any more: where it goes now is the user's doing.
    position_checked_ = true;
}

} // namespace AiSelkwin::shell
