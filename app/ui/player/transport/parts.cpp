/*
 * Paints the bar's buttons and sliders, reads their input and formats the times. `slider` joins
 * most of it: it senses the pointer and the keys, lets a Track turn a pixel into a fraction of the
 * range, and paints the value it is about to return, so the thumb follows within the same frame.
 * Nothing is stored here between frames; callers keep the outcome and pass the value in again.
 * `time_text` and `time_width` belong together, since the width depends on the shape of the texts.
 */
#include "app/ui/player/transport/parts.h"

#include "app/ui/look/widgets.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <numbers>

namespace AiSelkwin::ui::transport {

using gui::Colour;
using gui::Painter;
using gui::Point;
using gui::Rect;

namespace {

// A box and a cone that share the edge at x - 3.15, so they join without a seam.
void paint_speaker(Painter const& painter, Point c, Colour ink) {
    painter.fill({c.x - 7, c.y - 2.45f, c.x - 3.15f, c.y + 2.45f}, 0, ink);
    painter.polygon(
        {c + Point{-3.15f, -2.45f}, c + Point{1.05f, -7}, c + Point{1.05f, 7}, c + Point{-3.15f, 2.45f}},
        ink);
}

// The corners of each shape stay within 7 pixels of `c` in both directions, which keeps the icons
// alike in size.
void paint_icon(Painter const& painter, Icon icon, Point c, Colour ink) {
    constexpr float stroke = 1.6f;
    auto const triangle = [&](Point a, Point b, Point d) { painter.polygon({c + a, c + b, c + d}, ink); };
    switch (icon) {
    case Icon::Play:
        return triangle({-4.2f, -7}, {7, 0}, {-4.2f, 7});
    case Icon::Pause:
        painter.fill({c.x - 5.6f, c.y - 7, c.x - 1.4f, c.y + 7}, 1, ink);
        return painter.fill({c.x + 1.4f, c.y - 7, c.x + 5.6f, c.y + 7}, 1, ink);
    case Icon::Stop:
        return painter.fill(Rect::around(c, {10.5f, 10.5f}), 2, ink);
    case Icon::Rewind:
        triangle({0, -5.25f}, {0, 5.25f}, {-7, 0});
        return triangle({7, -5.25f}, {7, 5.25f}, {0, 0});
    case Icon::Forward:
        triangle({-7, -5.25f}, {0, 0}, {-7, 5.25f});
        return triangle({0, -5.25f}, {7, 0}, {0, 5.25f});
    case Icon::Speaker:
        paint_speaker(painter, c, ink);
        // The arcs are centred on the mouth of the cone, at 1.05; the outer one reaches 1.05 +
        // 5.95 = 7.
        for (float const radius : {3.15f, 5.95f})
            painter.line(gui::arc(c + Point{1.05f, 0}, radius, -std::numbers::pi_v<float> / 4,
                                  std::numbers::pi_v<float> / 4),
                         stroke, ink);
        return;
    case Icon::SpeakerMuted:
        paint_speaker(painter, c, ink);
        painter.line({c + Point{3.15f, -2.45f}, c + Point{7, 2.45f}}, stroke, ink);
        return painter.line({c + Point{3.15f, 2.45f}, c + Point{7, -2.45f}}, stroke, ink);
    }
}

// Where the keys lead from `value`.
std::optional<double> read_keys(gui::Ui const& ui, gui::Range const& range) {
    using gui::Key;
    // Home and End are infinite steps, which the clamp below turns into the ends of the range.
    struct {
        Key key;
        double by;
    } const steps[] = {{Key::Left, -range.step},       {Key::Right, range.step},
                       {Key::PageUp, 10 * range.step}, {Key::PageDown, -10 * range.step},
                       {Key::Home, -INFINITY},         {Key::End, INFINITY}};
    // Stays empty without a key. Several keys in one frame add up, and clamping after each keeps
    // the sum finite even for Home with End. From a volume of 80 with a step of 5, PageUp asks for
    // 130 and gets 100.
    std::optional<double> value;
    for (auto const& [key, by] : steps)
        if (ui.take(key) > 0)
            value = std::clamp(value.value_or(range.value) + by, range.minimum, range.maximum);
    return value;
}

void paint_slider(gui::Ui const& ui, gui::Response const& response, Track const& track, double fraction) {
    auto const& palette = theme::palette_for(ui.context());
    bool const enabled = response.enabled;
    auto const motion = enabled ? widgets::control_motion(ui, response) : widgets::disabled_motion;
    float const opacity = enabled ? 1 : widgets::disabled_motion.opacity;
    // The groove covers the track and not the whole rectangle, so the thumb, 16 wide and centred
    // on the value, sticks out by 8 at either end.
    Rect const groove{track.left, track.middle - 3, track.left + track.width, track.middle + 3};
    float const value_x = track.left + track.width * static_cast<float>(fraction);

    widgets::gradient_mesh(ui.painter(), groove, 3, palette.well_top * opacity,
                           palette.well_bottom * opacity);
    ui.painter().stroke(groove, 3, 1, palette.track_edge * opacity);
    // At the start of the range the played part has no width and is left out.
    if (enabled && value_x > groove.left)
        ui.painter().fill({groove.left, groove.top, value_x, groove.bottom}, 3, palette.brand_strong);
    Rect const thumb = Rect::around({value_x, track.middle}, {16, 16});
    widgets::paint_relief(ui.painter(), palette, thumb, 8, widgets::domed(palette, motion.hover), {}, motion);
    if (response.focused) widgets::paint_focus_ring(ui, thumb, 8);
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
}

} // namespace

gui::Response transport_button(gui::Ui const& ui, Rect rect, std::string_view salt, Icon icon,
                               std::string_view label) {
    // The two faces of the toggle get the primary style, the other buttons the secondary one.
    bool const accent = icon == Icon::Play || icon == Icon::Pause;
    return widgets::icon_button(
        ui, rect,
        {.name = label, .kind = accent ? widgets::ButtonKind::Primary : widgets::ButtonKind::Secondary},
        [icon](Painter const& painter, Point middle, Colour ink) { paint_icon(painter, icon, middle, ink); },
        gui::Salt("transport-button", salt));
}

// Without hours the minutes run past 59: 3725 seconds give "62:05", and "01:02:05" with hours.
std::string clock_text(Duration time, bool with_hours) {
    auto const seconds = time.whole_seconds();
    if (!with_hours) return fmt::format("{:02}:{:02}", seconds / 60, seconds % 60);
    return fmt::format("{:02}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

// The duration decides the shape of both texts, so 75 seconds into a film of two hours read
// "00:01:15". With an unknown duration the position decides for itself. A position past the end is
// shown as the end.
TimeTexts time_text(Duration position, Duration duration) {
    constexpr Duration hour = aiselkwin_core::seconds(3600);
    if (duration.is_zero()) return {clock_text(position, position >= hour), "--:--"};
    return {clock_text(std::min(position, duration), duration >= hour),
            clock_text(duration, duration >= hour)};
}

float time_width(gui::Context& context, TimeTexts const& times) {
    // "00:00" and "--:--" have five characters, so anything longer has hours.
    bool const hours = std::max(times.elapsed.size(), times.total.size()) > 5;
    // Zeros are measured in place of the real digits, so the width stays the same while the time
    // runs.
    return std::ceil(context.layout(hours ? "00:00:00" : "00:00", time_style).width()) + 2;
}

// Half a thumb, 8 pixels, is kept free at each end: a slider from 0 to 216 has its track from 8 to
// 208. One narrower than the thumb gets a track of zero width at its centre.
Track::Track(Rect slider) : width(std::max(slider.width() - 16, 0.f)), middle(slider.centre().y) {
    left = slider.centre().x - width / 2;
}

// Places beyond the ends count as the ends, and the divisor of at least 1 avoids dividing by a
// zero width. With a track from 8 to 208, x = 58 gives 0.25.
double Track::fraction_at(float x) const {
    return std::clamp(double(x - left) / std::max(double(width), 1.0), 0.0, 1.0);
}

// `whole` must not be zero, which callers check first. Times past the end land on the right end.
float Track::x_of(Duration time, Duration whole) const {
    return left + width * static_cast<float>(std::min(1.0, time.seconds() / whole.seconds()));
}

SliderOutcome slider(gui::Ui const& ui, Rect rect, SliderParams const& params) {
    using gui::Senses;
    auto const& range = params.range;
    gui::Ui const area = ui.disabled(!params.enabled);
    SliderOutcome outcome{
        .response = area.sense(
            rect, {"slider", params.name}, Senses::Clicks | Senses::Drags | Senses::Focus | Senses::Arrows,
            {.role = gui::Role::Slider, .name = params.name, .value = params.value_text, .range = range})};
    auto const& response = outcome.response;
    Track const track(rect);
    double const length = range.maximum - range.minimum;
    // The click covers the frame of the release, when the slider is no longer held. A click made
    // by keyboard has no place on the track, so it is left out.
    if (response.held || response.pressed || (response.clicked && !response.by_keyboard))
        outcome.pointed = range.minimum + track.fraction_at(response.at.x) * length;
    if (response.focused) outcome.typed = read_keys(area, range);
    // Comes after the keys and so replaces what they gave in the same frame.
    if (response.wanted_value)
        outcome.typed = std::clamp(*response.wanted_value, range.minimum, range.maximum);

    // A range without length, as the position has while the duration is unknown, is painted at its
    // start instead of dividing by zero.
    double const value = outcome.pointed.value_or(outcome.typed.value_or(range.value));
    paint_slider(area, response, track,
                 length > 0 ? std::clamp((value - range.minimum) / length, 0.0, 1.0) : 0);
    return outcome;
}

} // namespace AiSelkwin::ui::transport
