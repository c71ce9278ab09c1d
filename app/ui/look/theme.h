#pragma once

// The program's two looks, "pearl" (light) and "graphite" (dark): named colours and a few relief numbers,
// read from the embedded design tokens. Whatever paints takes its colours from the palette of the current
// theme.

#include "app/gui/colour.h"
#include "core/base/json.h"

#include <optional>
#include <string_view>

namespace AiSelkwin::gui {
class Context;
class Painter;
struct Rect;
} // namespace AiSelkwin::gui

namespace AiSelkwin::ui::theme {

using gui::Colour;

// Named after the tokens: "panel-raised-top" is `panel_raised_top`.
struct ThemePalette {
    Colour bg, bg_top, bg_bottom;
    Colour panel, panel_top, panel_bottom;
    Colour panel_raised, panel_raised_top, panel_raised_bottom;
    Colour panel_raised_hover, panel_raised_hover_top, panel_raised_hover_bottom;

    // Relief: what a raised or sunken shape casts and catches.
    Colour shade, glow, contact, lip, rim, brand_shade, inset_shade, inset_light, engrave;
    float engrave_dy = 0; // how far below a text its engraved copy lies, in points
    float sheen = 0;      // how far a domed face is mixed towards white at its top
    float dusk = 0;       // ... and towards black at its bottom

    Colour well, well_top, well_bottom, screen_top, screen_bottom;
    Colour line, ink_1, ink_2, ink_3;

    Colour brand, brand_strong, brand_hover, brand_pressed, on_brand;
    Colour control_on, control_on_top, control_on_bottom, control_on_hollow_bottom, on_control;
    Colour on_edge; // transparent where a control that is on looks hollow instead of raised
    Colour track_edge, brand_ink, screen_ink, focus_ring;

    Colour info, info_soft, info_soft_top, info_soft_bottom;
    Colour danger, danger_soft, danger_soft_top, danger_soft_bottom;
    Colour danger_soft_hover, danger_soft_hover_top, danger_soft_hover_bottom;
    Colour success, success_soft, success_soft_top, success_soft_bottom;
    Colour success_soft_hover, success_soft_hover_top, success_soft_hover_bottom;

    Colour gauge_edge, trough_top, trough_bottom, water_top, water_bottom, gauge_halo;
};

ThemePalette const& pearl();
ThemePalette const& graphite();
ThemePalette const& palette_for(gui::Context const& context); // of the theme that the context shows now

// Called every frame before anything paints: chooses the context's theme, and gives the kit's own parts
// (selections, cursors, tooltips, scroll bars) their colours.
void install_tokens(gui::Context& context, bool dark);

// The ground of the window, under every card.
void paint_ground(gui::Painter const& painter, gui::Rect const& area, bool dark);

// The tokens are part of the program: one that is missing or unreadable is a broken build, so these throw
// std::logic_error.
using DesignTokens = aiselkwin_core::Json;
DesignTokens const& tokens();
ThemePalette palette_from_tokens(DesignTokens const& tokens, std::string_view theme);

// "#rrggbb", "#rrggbbaa" or "rgba(r, g, b, a)" with an a from 0 to 1.
std::optional<Colour> colour_from_text(std::string_view text);

} // namespace AiSelkwin::ui::theme
