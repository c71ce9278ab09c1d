/*
 * Lays out, paints and senses a row of equally wide segments in a sunken bar. `segments` keeps no
 * choice itself: it compares what was clicked or stepped to with `selected` and returns only a
 * difference, so the caller must pass the new choice in the next frame. The arrows work from the
 * segment with the focus, and the focus moves along with the choice.
 */
#include "app/ui/look/segments.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui::widgets {

using gui::Rect;
using gui::Response;
using gui::Ui;

namespace {

constexpr float bar_height = 34, edge = 3;
constexpr float bar_corner = 10, corner = 7;

float segment_width(Ui const& ui, std::span<std::string const> items, float minimum_width) {
    constexpr float narrowest = 40;
    // An equal share of the room, rounded down so that together they do not exceed it: with 400
    // points and three items, 394 / 3 gives 131. The items must not be empty, as their number
    // divides. A segment is never below 40 points, even if the bar then outgrows the area.
    float const room = std::floor((ui.rest().width() - 2 * edge) / static_cast<float>(items.size()));
    return std::max(narrowest, std::min(measure_items(ui.context(), items, minimum_width), room));
}

// Only the chosen segment, and what the pointer is on, stand out of the bar.
ButtonFace paint_segment(Ui const& ui, Response const& response, bool selected) {
    auto const& palette = theme::palette_for(ui.context());
    ControlMotion const motion = ui.enabled() ? control_motion(ui, response) : disabled_motion;
    Rect face = response.rect;
    gui::Colour ink = response.hovered ? palette.ink_1 : palette.ink_2;
    // The chosen segment is raised at all times. The others get a body only while hovered or
    // pressed; at rest, or disabled, the well shows through and only their text is painted.
    if (selected) {
        Gradient const body{palette.control_on_top,
                            mix(palette.control_on_bottom, palette.control_on_top, motion.hover / 2)};
        face = paint_relief(ui.painter(), palette, face, corner, body, palette.brand_shade, motion);
        if (palette.on_edge.alpha > 0) ui.painter().stroke(face, corner, 1, palette.on_edge * motion.opacity);
        ink = palette.on_control;
    } else if (motion.hover > 0 || motion.press > 0) {
        face = paint_relief(ui.painter(), palette, face, corner, domed(palette, motion.hover), {}, motion);
    }
    return {face, ink * motion.opacity, motion.opacity};
}

Response show_segment(Ui const& bar, Rect rect, std::size_t index, std::string const& text, bool selected,
                      gui::Role role) {
    constexpr float margin = 6;
    // `segments` builds the same id from "segment" and the index to move the focus, so the two
    // must change together.
    Response const response = bar.sense(rect, {"segment", index}, gui::Senses::Button,
                                        {.role = role, .name = text, .on = selected});
    // The text is centred in the face that comes back, not in `rect`, so that it sinks along with
    // a press.
    ButtonFace const face = paint_segment(bar, response, selected);
    auto const shown = bar.layout(text, gui::strong(14), {.width = rect.width() - 2 * margin, .rows = 1});
    paint_centred(bar, face.rect, shown, face.ink);
    if (shown.cut()) bar.tooltip(response, text);
    if (response.hovered) bar.context().set_cursor(gui::Cursor::Hand);
    return response;
}

} // namespace

std::optional<std::size_t> segments(Ui& ui, std::string_view label, std::size_t selected,
                                    std::span<std::string const> items, SegmentOptions const& options) {
    // Leaves before any place is taken, and before `segment_width` would divide by zero.
    if (items.empty()) return {};
    auto const& palette = theme::palette_for(ui.context());
    bool const tabs = options.kind == SegmentKind::Tabs;
    float const width = segment_width(ui, items, options.minimum_width);
    Rect const bar = ui.place({static_cast<float>(items.size()) * width + 2 * edge, bar_height});
    Response const whole = ui.sense(bar, label, gui::Senses::Nothing,
                                    {tabs ? gui::Role::TabList : gui::Role::RadioGroup, std::string(label)});
    paint_well(ui.painter(), palette, bar, bar_corner, inset_deep);

    // Shrunk by the edge that was added to the bar's width, so the segments fill it exactly, each
    // 34 - 2 * 3 = 28 points high.
    Ui const inside = ui.child(bar.shrunk(edge), label).part_of(whole);
    gui::Role const role = tabs ? gui::Role::Tab : gui::Role::RadioButton;
    std::size_t chosen = selected;
    std::optional<Response> focused;
    std::optional<std::size_t> stepped_to;
    for (std::size_t i = 0; i < items.size(); i++) {
        Rect const place = Rect::at({inside.rect().left + static_cast<float>(i) * width, inside.rect().top},
                                    {width, inside.rect().height()});
        Response const response = show_segment(inside, place, i, items[i], i == selected, role);
        if (response.clicked) chosen = i;
        if (!response.focused) continue;
        focused = response;
        int const last = static_cast<int>(items.size()) - 1;
        // Counts every press of the frame: two to the right and one to the left are one step
        // right. It stops at both ends instead of going round.
        if (int const steps = inside.take(gui::Key::Right) - inside.take(gui::Key::Left); steps != 0)
            stepped_to = std::clamp(static_cast<int>(i) + steps, 0, last);
    }
    // After the loop, because the ring reaches beyond its segment and the next one would paint
    // over it.
    if (focused) paint_focus_ring(inside, focused->rect, corner);
    // Comes after the clicks, so the arrows win if both happen in one frame. Without moving the
    // focus, the next arrow would step from the old segment again.
    if (stepped_to) {
        chosen = *stepped_to;
        ui.context().focus(inside.id({"segment", chosen}));
    }
    return chosen != selected ? std::optional(chosen) : std::nullopt;
}

} // namespace AiSelkwin::ui::widgets
