/*
 * Builds raised and sunken shapes out of a few layers: shadows, a body with a vertical gradient, a
 * lit edge and rings inside the edge. The painters are given all they need and keep nothing;
 * `paint_relief` blends the raised layers with the sunken ones by the press amount. That amount
 * comes from `control_motion`, which keeps its timing in the context under the control's id and
 * asks for the frames that the movement needs.
 */
#include "app/ui/look/relief.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui::widgets {

using gui::Colour;
using gui::Painter;
using gui::Point;
using gui::Rect;

void shadow_shapes(Painter const& painter, ThemePalette const& palette, Rect rect, float radius, float lift,
                   std::optional<Colour> tint, float alpha) {
    lift = std::clamp(lift, 0.f, 1.f);
    radius = std::round(std::min({radius, rect.width() / 2, rect.height() / 2}));
    Rect const hidden = alpha == 1 ? rect : Rect{}; // by the shape itself, unless one sees through it
    auto const cast = [&](Point by, Colour colour, float blur) {
        painter.soft(rect.moved(by), radius, blur, colour * alpha, hidden);
    };
    cast({-1.8f, -1.8f}, palette.glow, 4);
    // The lift moves the main shadow away and softens it: at 0 it lies (2.4, 3) off with a blur of
    // 6, at 1 it lies (3.3, 4.2) off with a blur of 9.
    cast({0.6f * (4 + 1.5f * lift), 0.6f * (5 + 2 * lift)}, tint.value_or(palette.shade),
         std::round(0.6f * (10 + 5 * lift)));
    cast({1, 1}, palette.contact, 3);
}

void gradient_mesh(Painter const& painter, Rect rect, float radius, Colour top, Colour bottom) {
    // At least 1, since the height divides below and a flat rectangle would make it 0.
    float const height = std::max(rect.height(), 1.f);
    painter.fill(rect, radius, [=](Point at) {
        return mix(top, bottom, std::clamp((at.y - rect.top) / height, 0.f, 1.f));
    });
}

void paint_layer(Painter const& painter, ThemePalette const& palette, Rect rect, float radius, float alpha) {
    // How far the light and the dark reach along the sides before they fade to nothing: 9 points
    // for a radius of 10. On a higher shape the sides between stay without a line.
    float const reach = 0.8f * radius + 1;
    painter.stroke(rect, radius, 1, [&](Point at) {
        float const upper = std::clamp(1 - (at.y - rect.top) / reach, 0.f, 1.f);
        float const lower = std::clamp(1 - (rect.bottom - at.y) / reach, 0.f, 1.f);
        return upper >= lower ? palette.lip * (upper * alpha) : palette.rim * (lower * alpha);
    });
}

void paint_shadow(Painter const& painter, ThemePalette const& palette, Rect rect, float radius,
                  InsetShadow const& shadow, float alpha) {
    // `rings` must not exceed the seven places of the arrays. Strengths left out of an
    // `InsetShadow` are 0, so its light may end some rings before its shade.
    for (std::size_t ring = 0; ring < shadow.rings; ring++) {
        float const shade = shadow.shade[ring] * alpha, light = shadow.light[ring] * alpha;
        auto const inset = static_cast<float>(ring);
        // The radius shrinks along with the ring, so that the curves stay parallel at the corners.
        painter.stroke(rect.grown(-inset), std::max(radius - inset, 0.f), 1, [&](Point at) {
            // 1 along the top and left edges, 0 along the others, crossing over at the corners between.
            float const from_light = std::min(rect.right - at.x, rect.bottom - at.y);
            float const from_shade = std::min(at.x - rect.left, at.y - rect.top);
            float const side = std::clamp((from_light - from_shade) / (radius + 3) + 0.5f, 0.f, 1.f);
            // Both strengths are 0 at a side of 0.5, so shade turns into light without a seam. A
            // side of 0.75 gives half the shade, 0.25 half the light.
            return side >= 0.5f ? palette.inset_shade * (shade * (2 * side - 1))
                                : palette.inset_light * (light * (1 - 2 * side));
        });
    }
}

Rect paint_relief(Painter const& painter, ThemePalette const& palette, Rect rect, float radius,
                  Gradient colours, std::optional<Colour> tint, ControlMotion motion) {
    // The two looks fade into each other: at a press of 0.25 the outer shadow and lit edge have
    // three quarters of their strength, the inner shadow one quarter, and the face is a quarter
    // point lower. Fully pressed, the gradient is upside down. The outer shadow stays at the
    // unmoved place.
    float const pressed = motion.press, raised = 1 - pressed;
    Rect const face = rect.moved({0, pressed});
    if (raised > 0)
        shadow_shapes(painter, palette, rect, radius, motion.hover, tint, raised * motion.opacity);
    gradient_mesh(painter, face, radius, mix(colours.top, colours.bottom, pressed) * motion.opacity,
                  mix(colours.bottom, colours.top, pressed) * motion.opacity);
    if (raised > 0) paint_layer(painter, palette, face, radius, raised * motion.opacity);
    if (pressed > 0) paint_shadow(painter, palette, face, radius, inset_pressed, pressed * motion.opacity);
    return face;
}

void paint_well(Painter const& painter, ThemePalette const& palette, Rect rect, float radius,
                InsetShadow const& shadow) {
    gradient_mesh(painter, rect, radius, palette.well_top, palette.well_bottom);
    paint_shadow(painter, palette, rect, radius, shadow, 1);
    painter.stroke(rect, radius, 1, palette.track_edge);
}

void paint_card(Painter const& painter, ThemePalette const& palette, Rect rect) {
    constexpr float radius = 20;
    shadow_shapes(painter, palette, rect, radius, 0, {}, 1);
    gradient_mesh(painter, rect, radius, palette.panel_top, palette.panel_bottom);
    paint_layer(painter, palette, rect, radius, 1);
}

void paint_focus_ring(gui::Ui const& ui, Rect rect, float radius) {
    auto const& palette = theme::palette_for(ui.context());
    constexpr float width = 2; // lies outside the control: a gap, then the ring
    // For a corner of 10 the two strokes have radii 12 and 14. The ring reaches 4 points beyond
    // the control, so a clip closer than that cuts it.
    ui.painter().stroke(rect.grown(width), radius + width, width, palette.panel);
    ui.painter().stroke(rect.grown(2 * width), radius + 2 * width, width, palette.focus_ring);
}

ControlMotion control_motion(gui::Ui const& ui, gui::Response const& response) {
    constexpr gui::Seconds lifting{0.12}, held{0.14}, rising{0.12}; // held: so that a short click is seen
    gui::Context& context = ui.context();
    ControlMotion motion{.hover =
                             context.animate(gui::Salt("hover").in(response.id), response.hovered, lifting)};

    struct Press {
        std::optional<gui::Instant> until;
    };
    auto& until = context.memory<Press>(response.id).until;
    // Renewed in every frame that the control is held, so the time counts from the release. A
    // click counts too, even if no frame saw the button held.
    if (response.held || response.clicked)
        until = context.now() + std::chrono::duration_cast<gui::Instant::duration>(held);
    if (!until) return motion;
    gui::Seconds const since = context.now() - *until;
    // Before `until` the difference is negative and the clamp keeps the press at 1. After it the
    // press falls evenly: 0.06 s later it is 0.5, and from 0.12 s on it is 0.
    motion.press = std::clamp(static_cast<float>(1 - since / rising), 0.f, 1.f);
    if (motion.press == 0)
        until.reset();
    else if (!response.held) // letting go is what brings the next frame
        context.repaint_after(std::max(-since, gui::Seconds(0)));
    return motion;
}

} // namespace AiSelkwin::ui::widgets
