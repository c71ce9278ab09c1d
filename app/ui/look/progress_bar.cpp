/*
 * Paints a thin bar with an optional text at its right end and describes it to accessibility as
 * progress. It keeps nothing between frames: the filled part follows from the fraction, or from
 * the clock if there is none.
 */
#include "app/ui/look/progress_bar.h"

#include "app/ui/look/relief.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui::progress_bar {

using gui::Rect;

namespace {

constexpr float height = 8, radius = height / 2;

// Every bar follows the same clock, so they sweep in step.
Rect sweeping_piece(Rect bar, gui::Instant now) {
    constexpr double one_sweep = 1.4;
    double const time = gui::Seconds(now.time_since_epoch()).count();
    auto const phase = static_cast<float>(std::fmod(time, one_sweep) / one_sweep);
    float const length = 0.3f * bar.width();
    // The piece starts wholly left of the bar and ends wholly right of it. In a bar from 0 to 200
    // it is 60 long and its left end runs from -60 to 200, being at 70 halfway; the intersection
    // cuts off what sticks out.
    float const left = bar.left - length + (bar.width() + length) * phase;
    return Rect{left, bar.top, left + length, bar.bottom}.intersected(bar);
}

} // namespace

gui::Response show(gui::Ui const& ui, Rect rect, std::string_view label, std::optional<float> fraction,
                   std::string_view text) {
    auto const& palette = theme::palette_for(ui.context());
    gui::Painter const& painter = ui.painter();
    if (fraction) fraction = std::clamp(*fraction, 0.f, 1.f);
    gui::Access access{gui::Role::Progress, std::string(label)};
    // In whole percent, so 0.256 is told as 26. Without a fraction no range is set.
    if (fraction) access.range = {.value = std::round(100.0 * *fraction), .maximum = 100};
    gui::Response const response = ui.sense(rect, {"progress-bar", label}, gui::Senses::Nothing, access);

    float const middle = rect.centre().y;
    Rect bar{rect.left, middle - height / 2, rect.right, middle + height / 2};
    if (!text.empty()) {
        auto const shown = ui.layout(text, gui::body(13));
        float const left = rect.right - shown.width();
        painter.text({left, middle - shown.height() / 2}, shown, palette.ink_2);
        // A text wider than the place leaves a bar of no width instead of one whose right end lies
        // before its left.
        bar.right = std::max(rect.left, left - 10);
    }

    widgets::gradient_mesh(painter, bar, radius, palette.well_top, palette.well_bottom);
    Rect filled = bar;
    if (fraction) {
        filled.right = bar.left + *fraction * bar.width();
    } else {
        filled = sweeping_piece(bar, ui.context().now());
        // About thirty frames a second, asked for only while the bar can be seen, so a hidden one
        // does not keep the window repainting.
        if (painter.shows(bar)) ui.context().repaint_after(std::chrono::milliseconds(33));
    }
    painter.fill(filled, radius, palette.brand_strong);
    painter.stroke(bar, radius, 1, palette.track_edge);
    return response;
}

} // namespace AiSelkwin::ui::progress_bar
