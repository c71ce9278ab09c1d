/*
 * Feeds a view with events on an 800 by 600 area and a clock that moves only when a frame is
 * drawn, so tests never have to sleep. Clicks, key presses and typing go through act(), which adds
 * the follow-up frames a window would draw. Lookups by name or text read the record of the last
 * frame, so they see the state after those.
 */
#pragma once

// Drives a view without a window: events in, the record of texts and controls out.

#include "app/gui/ui.h"

#include <gtest/gtest.h>

namespace AiSelkwin::gui {

class Bench {
public:
    explicit Bench(std::function<void(Ui&)> view) : view_(std::move(view)) {
        frame();
        frame();
    }

    Context context;
    std::string clipboard;
    std::vector<WindowRequest> requests;

    Frame frame(std::vector<Event> events = {}, Seconds later = Seconds(1)) {
        now_ += std::chrono::duration_cast<Instant::duration>(later);
        Frame frame = context.frame({.events = std::move(events), .now = now_, .size = {800, 600}}, view_);
        // Copied text is kept across frames until another copy replaces it; within one frame the
        // last request wins.
        for (WindowRequest const& request : frame.requests)
            if (auto const* copied = std::get_if<SetClipboard>(&request)) clipboard = copied->text;
        return frame;
    }
    // As the window does it: further frames for as long as one is wanted at once.
    void act(std::vector<Event> events) {
        Frame last = frame(std::move(events));
        // A frame due at or before the present time is drawn at once, a sixtieth of a second later
        // on the clock. After ten of them it stops, so a view that keeps asking for frames cannot
        // hang the test.
        for (int i = 0; i < 10 && last.next && *last.next <= now_; i++)
            last = frame({}, Seconds(1 / 60.));
    }

    Control control(std::string_view name) const {
        Control const* const found = context.last().named(name);
        if (!found) throw std::runtime_error("no control " + std::string(name));
        return *found;
    }
    bool shows(std::string_view text) const { return context.last().shows(text); }

    static std::vector<Event> click_at(Point at, Button button = Button::Primary) {
        std::vector<Event> events;
        events.push_back(PointerPressed{at, button});
        events.push_back(PointerReleased{at, button});
        return events;
    }
    void click(std::string_view name, Button button = Button::Primary) {
        // The place comes from the last frame drawn, and a name that is not in it throws before
        // any event is sent.
        act(click_at(control(name).rect.centre(), button));
    }
    void press(Key key, Modifiers modifiers = {}) {
        act({KeyPressed{key, modifiers}, KeyReleased{key, modifiers}});
    }
    void type(std::string_view text) { act({Typed(text)}); }

private:
    std::function<void(Ui&)> view_;
    Instant now_{std::chrono::hours(1)};
};

} // namespace AiSelkwin::gui
