/*
 * Each helper passes its events to the context as a single frame. Look-ups read the last frame
 * drawn, so a control can be found or clicked by name only after a frame has shown it.
 */
#pragma once

// A window without a desktop: draws a view frame by frame, with a clock that only the test moves.

#include "app/gui/ui.h"
#include "app/ui/look/theme.h"

#include <functional>

namespace AiSelkwin::ui::test {

class Screen {
public:
    // The first frame is drawn here, so whatever the callback uses must exist before the screen
    // does.
    explicit Screen(std::function<void(gui::Ui&)> draw) : draw_(std::move(draw)) { frame(); }

    gui::Frame frame(std::vector<gui::Event> events = {}) {
        return context.frame({.events = std::move(events), .now = now_, .size = size}, [this](gui::Ui& ui) {
            theme::install_tokens(ui.context(), false);
            draw_(ui);
        });
    }
    // Moves the clock first and draws once, however long the time.
    gui::Frame after(double seconds) {
        now_ += std::chrono::duration_cast<gui::Instant::duration>(gui::Seconds(seconds));
        return frame();
    }

    gui::Frame press(gui::Point at) { return frame({gui::PointerMoved{at}, gui::PointerPressed{at}}); }
    gui::Frame release(gui::Point at) { return frame({gui::PointerReleased{at}}); }
    void click(gui::Point at) {
        frame({gui::PointerMoved{at}, gui::PointerPressed{at}, gui::PointerReleased{at}});
    }
    void click(std::string_view name) { click(control(name).rect.centre()); }
    gui::Frame key(gui::Key key) { return frame({gui::KeyPressed{key}}); }

    // An unknown name gives an empty control and no failure, so a click on it goes to the centre
    // of an empty rect.
    gui::Control control(std::string_view name) const {
        auto const* found = context.last().named(name);
        return found ? *found : gui::Control{};
    }
    gui::Rect text(std::string_view shown) const { // where it is painted; nowhere if it is not
        for (auto const& painted : context.last().texts)
            if (painted.text == shown) return painted.rect;
        return {};
    }

    gui::Context context;
    // May be changed between frames and counts from the next one.
    gui::Size size{800, 600};

private:
    std::function<void(gui::Ui&)> draw_;
    gui::Instant now_{std::chrono::hours(1)};
};

} // namespace AiSelkwin::ui::test
