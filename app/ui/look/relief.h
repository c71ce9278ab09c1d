#pragma once

// The soft relief that makes the program recognisable: raised shapes cast a shadow and catch light on their
// upper edge, wells are sunk into the surface, and a pressed shape moves into it. These only paint; the one
// function that looks at input is `control_motion`, which turns a control's response into amounts of
// movement.

#include "app/gui/painter.h"
#include "app/gui/ui.h"
#include "app/ui/look/theme.h"

#include <array>

namespace AiSelkwin::ui::widgets {

using theme::ThemePalette;

struct ControlMotion {
    float hover = 0; // 0 to 1: how far the pointer has lifted the control
    float press = 0; // 0 to 1: how far it is pushed in
    float opacity = 1;
};
constexpr ControlMotion disabled_motion{.opacity = 0.55f};

struct Gradient {
    gui::Colour top, bottom;
};

// Strengths of the one-point rings inside a sunken edge, the outermost first: shade at the top left, light at
// the bottom right.
struct InsetShadow {
    std::size_t rings;
    std::array<float, 7> shade, light;
};
constexpr InsetShadow inset_pressed{4, {0.9f, 0.55f, 0.3f, 0.12f}, {0.8f, 0.3f}};
constexpr InsetShadow inset_deep{7, {1, 0.75f, 0.52f, 0.34f, 0.2f, 0.1f, 0.04f}, {0.9f, 0.45f, 0.15f}};

// The layers that relief is made of. A raised shape is, from the lowest up, its outer shadow (which grows
// with the lift, 0 to 1), its body and the lit edge; a sunken one is its body and the shadow inside.
void shadow_shapes(gui::Painter const&, ThemePalette const&, gui::Rect, float radius, float lift,
                   std::optional<gui::Colour> tint, float alpha);
void gradient_mesh(gui::Painter const&, gui::Rect, float radius, gui::Colour top, gui::Colour bottom);
void paint_layer(gui::Painter const&, ThemePalette const&, gui::Rect, float radius, float alpha);
void paint_shadow(gui::Painter const&, ThemePalette const&, gui::Rect, float radius, InsetShadow const&,
                  float alpha);

// A raised control. The face that comes back has moved with the press: draw the control's content in it.
gui::Rect paint_relief(gui::Painter const&, ThemePalette const&, gui::Rect, float radius, Gradient,
                       std::optional<gui::Colour> tint, ControlMotion);
void paint_well(gui::Painter const&, ThemePalette const&, gui::Rect, float radius, InsetShadow const&);
void paint_card(gui::Painter const&, ThemePalette const&, gui::Rect); // what groups the parts of a view
void paint_focus_ring(gui::Ui const&, gui::Rect, float radius); // around a control that has the keyboard

ControlMotion control_motion(gui::Ui const&, gui::Response const&);

} // namespace AiSelkwin::ui::widgets
