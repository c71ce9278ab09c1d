/*
 * Picks the palette of the light or dark theme for whatever paints, and derives the colours of the
 * gui's own parts from it. `palette_for` reads the flag that `install_tokens` sets, so the latter
 * has to run first in a frame.
 */
#include "app/ui/look/theme.h"

#include "app/gui/context.h"
#include "app/gui/painter.h"
#include "app/ui/look/relief.h"

namespace AiSelkwin::ui::theme {

namespace {

gui::Visuals visuals_of(ThemePalette const& palette) {
    return {
        .ink = palette.ink_1,
        .ground = palette.panel,
        .line = palette.line,
        .selection = mix(palette.bg, palette.brand_strong, 0.35f),
        .caret = palette.focus_ring,
        .scroll_bar = palette.track_edge * 0.5f,
        .scroll_bar_held = palette.track_edge * 0.9f,
    };
}

} // namespace

ThemePalette const& palette_for(gui::Context const& context) {
    return context.dark() ? graphite() : pearl();
}

void install_tokens(gui::Context& context, bool dark) {
    bool& installed = context.memory<bool>(gui::Salt("quorbis-tokens-installed").in({}));
    // Once per context, for both themes; a later change of theme only has to flip the flag below.
    if (!installed) {
        context.set_visuals(false, visuals_of(pearl()));
        context.set_visuals(true, visuals_of(graphite()));
        installed = true;
    }
    context.set_dark(dark);
}

void paint_ground(gui::Painter const& painter, gui::Rect const& area, bool dark) {
    auto const& palette = dark ? graphite() : pearl();
    widgets::gradient_mesh(painter, area, 0, palette.bg_top, palette.bg_bottom);
}

} // namespace AiSelkwin::ui::theme
