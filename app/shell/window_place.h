#pragma once

// Where the window stands. It opens where it was at the last close, fitted to the screens that there are now,
// and what it looks like while it is an ordinary window is kept for the next time.

#include "app/gui/context.h"
#include "core/settings.h"

#include <optional>

namespace AiSelkwin::shell {

struct WindowPlace {
    std::optional<aiselkwin_core::settings::WindowSize> size;
    std::optional<aiselkwin_core::settings::WindowPosition> position;    // in points
    std::optional<aiselkwin_core::settings::WindowPosition> position_px; // in pixels
    friend bool operator==(WindowPlace const&, WindowPlace const&) = default;
};

class WindowKeeper {
public:
    // `tracked`: the place is kept, and an off-screen window is brought back.
    WindowKeeper(WindowPlace restored, bool tracked) : place_(restored), tracked_(tracked) {}
    void step(gui::Context& context); // once a frame
    [[nodiscard]] bool tracked() const { return tracked_; }
    [[nodiscard]] WindowPlace const& place() const { return place_; }

private:
    void fit(gui::Context& context);
    void keep(gui::Context& context);

    WindowPlace place_;
    bool tracked_;
    bool fitted_ = false;
    bool position_checked_ = false;
};

// The corner that brings a window back whose title bar is out of reach: the middle of the nearest screen. None:
// it can be moved by hand.
std::optional<gui::Point> way_back(gui::Rect const& window, std::vector<gui::Rect> const& screens);
// The size that fits on the screen; none when the window fits already.
std::optional<gui::Size> size_that_fits(gui::Size window, gui::Size screen);

} // namespace AiSelkwin::shell
