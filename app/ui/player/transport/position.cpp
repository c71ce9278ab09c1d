/*
 * Turns presses, drags and keys on the position into times to seek to, and paints the marks, the
 * markers and the preview around it. A press opens a PositionDrag in TransportState, perhaps
 * snapped to a mark; held frames pass through `settle`, which holds targets back until the pointer
 * rests; the release sends what is still unsent and closes the drag. The marks must be sorted by
 * their starts, because both snapping and painting rely on that order. While the duration is zero
 * the slider is disabled and nothing is painted over it.
 */
#include "app/ui/look/theme.h"
#include "app/ui/player/transport/parts.h"
#include "core/base/numbers.h"
#include "core/i18n.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui::transport {

using gui::Point;
using gui::Rect;

namespace {

constexpr float snap_distance = 4;

Duration to_milliseconds(double seconds) {
    return aiselkwin_core::milliseconds(
        aiselkwin_core::numbers::saturate<std::uint64_t>(std::round(seconds * 1000)));
}

// Measured in a straight line: a move by (3, 2) is about 3.6 and still belongs to the press, while
// (3, 3) is about 4.2 and leaves it.
bool left_the_press(PositionDrag const& drag, Point pointer) {
    Point const way = pointer - drag.pressed_at;
    return std::hypot(way.x, way.y) > snap_distance;
}

// A target is sent once the pointer rests on it: each one restarts the decoder.
std::optional<Duration> settle(gui::Context& context, PositionDrag& drag, Duration target) {
    constexpr std::chrono::milliseconds rest(80);
    // Every change of target starts the rest anew, so a steady movement sends nothing until it
    // pauses.
    if (drag.target != target) {
        drag.target = target;
        drag.resting_since = context.now();
    }
    // Resting on a target that was already sent must not send it again.
    if (drag.sent == target) return std::nullopt;
    auto const rested = context.now() - drag.resting_since;
    if (rested < rest) {
        // A resting pointer may bring no input, so the frame that will send the target has to be
        // asked for. After 50 milliseconds of rest it is due in 30 more.
        context.repaint_after(rest - rested);
        return std::nullopt;
    }
    return drag.sent = target;
}

struct Span {
    float left, right;
};

// Marks that lie close together are painted as one.
void paint_spans(gui::Painter const& painter, std::span<Span const> spans, float top, float bottom,
                 gui::Colour ink) {
    // Needs the spans ordered by their left edges. 10 to 14, 12 to 20 and 25 to 30 become 10 to 20
    // and 25 to 30.
    for (auto next = spans.begin(); next != spans.end();) {
        Span whole = *next;
        for (++next; next != spans.end() && next->left <= whole.right; ++next)
            whole.right = std::max(whole.right, next->right);
        painter.fill({whole.left, top, whole.right, bottom}, 0, ink);
    }
}

// Painted from 9 pixels below the middle, just under the thumb, which reaches down 8. Moments go 2
// pixels lower than spans, so they can be told apart where they overlap.
void paint_marks(gui::Ui const& ui, Track const& track, std::span<TimelineMark const> marks,
                 Duration duration) {
    auto const ink = theme::palette_for(ui.context()).ink_2;
    std::vector<Span> spans, moments;
    for (auto const& mark : marks) {
        float const x = track.x_of(mark.start, duration);
        // A span is at least 2 pixels wide, so that a short one in a long video stays visible.
        if (mark.end)
            spans.push_back({x, std::max(track.x_of(*mark.end, duration), x + 2)});
        else
            moments.push_back({x - 1, x + 1});
    }
    paint_spans(ui.painter(), spans, track.middle + 9, track.middle + 12, ink);
    paint_spans(ui.painter(), moments, track.middle + 9, track.middle + 14, ink);
}

// They and the span between them lie on the part that was played and on the one that was not.
void paint_markers(gui::Ui const& ui, Track const& track, TransportSnapshot const& snapshot) {
    auto const ink = theme::palette_for(ui.context()).ink_1;
    auto const& painter = ui.painter();
    auto const& [in, out] = std::pair(snapshot.in_marker, snapshot.out_marker);
    // Only a complete pair has a span; its ink is thinned so the groove shows through. A single
    // marker still gets its own line below.
    if (in && out)
        painter.fill({track.x_of(*in, snapshot.duration), track.middle - 3,
                      track.x_of(*out, snapshot.duration), track.middle + 3},
                     3, ink * 0.35f);
    for (auto const& marker : {in, out})
        if (marker)
            painter.fill(Rect::around({track.x_of(*marker, snapshot.duration), track.middle}, {2, 12}), 1,
                         ink);
}

// The time under the pointer and its picture, above everything that lies around the bar.
void show_moment(gui::Ui const& ui, Rect slider, Point pointer, Duration time, Duration duration,
                 std::optional<PreviewSheet> const& sheet) {
    constexpr float margin = 6, gap = 8, edge = 4, below_picture = 4;
    // Without a sheet the picture has no size, and the box shrinks to fit the text.
    gui::Size const picture = sheet ? gui::Size{160, 90} : gui::Size{};
    auto const& palette = theme::palette_for(ui.context());
    auto const text = ui.layout(clock_text(time, duration >= aiselkwin_core::seconds(3600)), gui::body(12));
    gui::Size const size{std::max(text.width(), picture.width) + 2 * margin,
                         text.height() + 2 * margin + (sheet ? picture.height + below_picture : 0)};
    Rect const window = ui.context().area();
    // The left edge is applied last, so in a window narrower than the box it is the right side
    // that runs over.
    float const left =
        std::max(std::min(pointer.x - size.width / 2, window.right - edge - size.width), window.left + edge);
    // Goes below the slider if there is no room above. With the slider 100 pixels under the
    // window's top, a box must be lower than 88 to fit above; one with a picture takes at least
    // 106.
    bool const above = slider.top - gap - size.height > window.top + edge;
    Rect const box = Rect::at({left, above ? slider.top - gap - size.height : slider.bottom + gap}, size);
    gui::Ui const above_all = ui.overlay(box, "moment-under-pointer");
    auto const& painter = above_all.painter();
    painter.fill(box, 8, palette.panel_top);
    painter.stroke(box, 8, 1, palette.track_edge);
    if (sheet)
        painter.image(sheet->pictures, Rect::at(box.corner() + Point{margin, margin}, picture), 0, gui::white,
                      sheet->part_at(time.seconds() / duration.seconds()));
    painter.text({box.centre().x - text.width() / 2, box.bottom - margin - text.height()}, text,
                 palette.ink_1);
}

} // namespace

// The result is in fractions of the sheet, from 0 to 1. `count` and `columns` must not be zero:
// one is reduced by 1 and the other is a divisor.
Rect PreviewSheet::part_at(double fraction) const {
    // Picks the picture whose middle is nearest. Of ten, 0.37 gives round(3.2) = 3, and 1.0 gives
    // 10, which the next line brings back to 9.
    double const nearest = std::round(std::min(fraction, 1.0) * static_cast<double>(count) - 0.5);
    auto const index = std::min(aiselkwin_core::numbers::saturate<std::uint64_t>(nearest), count - 1);
    // Rounded up to count an unfilled last row: ten pictures in four columns make three rows, and
    // picture 9 lies in column 1 of row 2.
    auto const rows = (count + columns - 1) / columns;
    gui::Size const cell{1 / static_cast<float>(columns), 1 / static_cast<float>(rows)};
    return Rect::at(
        {static_cast<float>(index % columns) * cell.width, static_cast<float>(index / columns) * cell.height},
        cell);
}

std::optional<Duration> snap_to_mark(std::span<TimelineMark const> marks, Rect slider, Duration duration,
                                     Point pointer) {
    Track const track(slider);
    // Past this check, there is at least one mark to compare with and `x_of` can divide by the
    // duration.
    if (marks.empty() || duration.is_zero() || track.width <= 0) return std::nullopt;
    // The pointer may be on the thumb's overhang or, in a drag, far outside the slider; it then
    // counts as being at the nearer end.
    float const x = std::clamp(pointer.x, track.left, track.left + track.width);
    auto const x_of = [&](TimelineMark const& mark) { return track.x_of(mark.start, duration); };
    // The first mark to the right of `x`. The nearest start is either this one or the one before
    // it, so no others need measuring.
    auto const after = std::ranges::upper_bound(marks, x, {}, x_of);
    auto const distance = [&](auto mark) {
        // A missing neighbour is infinitely far away, so it neither wins over a real mark nor
        // passes the distance check.
        return mark == marks.end() ? INFINITY : std::abs(x_of(*mark) - x);
    };
    auto const before = after == marks.begin() ? marks.end() : after - 1;
    auto const nearest = distance(after) < distance(before) ? after : before;
    if (distance(nearest) <= snap_distance) return nearest->start;
    // Higher up, only a nearby start attracts the pointer. From the thumb's lower edge down, a
    // place anywhere within a span leads to that span's start.
    if (pointer.y < track.middle + 8) return std::nullopt;
    // On the strip of spans, the innermost one that holds the pointer.
    for (auto mark = after; mark != marks.begin();)
        if (--mark; mark->end && track.x_of(*mark->end, duration) >= x) return mark->start;
    return std::nullopt;
}

std::vector<Duration> position_slider(gui::Ui const& ui, Rect rect, TransportState& state,
                                      TransportSnapshot const& snapshot, TimeTexts const& times) {
    gui::Context& context = ui.context();
    Duration const duration = snapshot.duration;
    bool const enabled = !duration.is_zero();
    // The drag's target goes before the reported position, so the thumb does not jump back while
    // the player has yet to follow.
    Duration const shown = state.drag ? state.drag->target : snapshot.position;
    auto const outcome = slider(ui, rect,
                                {.name = std::string(aiselkwin_core::i18n::tr("Player.Position")),
                                 .value_text = times.elapsed + " / " + times.total,
                                 .range = {.value = enabled ? std::min(shown, duration).seconds() : 0,
                                           .maximum = duration.seconds(),
                                           .step = 10},
                                 .enabled = enabled});
    std::vector<Duration> targets;
    auto const& response = outcome.response;
    auto const snap = [&](Point at) { return snap_to_mark(state.timeline_marks, rect, duration, at); };
    // The snap is decided once, at the press, and kept in the drag.
    if (response.pressed)
        state.drag = PositionDrag{.pressed_at = response.at,
                                  .snapped = snap(response.at),
                                  .target = shown,
                                  .resting_since = context.now()};
    if (auto& drag = state.drag) {
        // Once the pointer has left, the snap is gone for the rest of the drag, even if the
        // pointer comes back.
        if (drag->snapped && left_the_press(*drag, response.at)) drag->snapped.reset();
        auto const pointed = to_milliseconds(Track(rect).fraction_at(response.at.x) * duration.seconds());
        Duration const target = drag->snapped.value_or(pointed);
        if (response.held) {
            if (auto const rested = settle(context, *drag, target)) targets.push_back(*rested);
        } else {
            // On release the target goes out without waiting for the rest, unless it was the last
            // one sent. A quick click thus gives exactly one target, even if press and release
            // fall into the same frame.
            if (drag->sent != target) targets.push_back(target);
            drag.reset();
        }
    }
    if (outcome.typed) targets.push_back(to_milliseconds(*outcome.typed));

    // Must come before the painting below, which divides by the duration.
    if (!enabled) return targets;
    Track const track(rect);
    paint_marks(ui, track, state.timeline_marks, duration);
    paint_markers(ui, track, snapshot);
    // A held slider keeps its preview even when the pointer has moved off it.
    if ((response.hovered || response.held) && track.width > 0) {
        auto const there = to_milliseconds(track.fraction_at(response.at.x) * duration.seconds());
        show_moment(ui, rect, response.at, snap(response.at).value_or(there), duration, state.sheet);
    }
    return targets;
}

} // namespace AiSelkwin::ui::transport
