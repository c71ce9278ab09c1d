#pragma once

// The second half of a double click may meet a button that has only just come there: "Cancel" in the place of
// "Run", or "Run" behind the settings' "Close". It was not meant. Nor was a second Enter where a question has come.

#include "app/gui/ui.h"

#include <cmath>
#include <utility>

namespace AiSelkwin::ui::widgets {

struct LastClicks {
    struct Click {
        gui::Instant time{};
        gui::Point at{};
        bool by_keyboard = false;
    } last{}, before{};
};

inline LastClicks& last_clicks(gui::Context& context) {
    return context.memory<LastClicks>(gui::Salt("last-clicks").in({}));
}

// Every button with a text tells its clicks.
inline void note_click(gui::Context& context, gui::Response const& click) {
    auto& clicks = last_clicks(context);
    clicks.before = std::exchange(clicks.last, {context.now(), click.at, click.by_keyboard});
}

// Of the click that a button has just told.
inline bool is_second_half(gui::Context& context) {
    auto const& [now, last] = last_clicks(context);
    if (now.by_keyboard != last.by_keyboard || now.time - last.time >= context.window().double_click_time)
        return false;
    auto const way = now.at - last.at;
    float const near = context.window().double_click_distance;
    return now.by_keyboard || (std::abs(way.x) <= near && std::abs(way.y) <= near);
}

} // namespace AiSelkwin::ui::widgets
