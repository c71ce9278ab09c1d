/*
 * Shows things that are only looked at: progress bars, text styles and painted surfaces. Nothing
 * here reads or changes Page. The colours are fetched from the palette of the context on each
 * call, so the samples follow a switch between light and dark.
 */
#include "app/ui/look/progress_bar.h"
#include "app/ui/look/widgets.h"
#include "parts.h"

namespace AiSelkwin::gallery {

using namespace ui::widgets;
using gui::Colour;
using gui::Rect;
using gui::Ui;

void show_progress(Ui& ui, Page&) {
    // The name tells the bars apart. A fraction runs from 0 to 1, and an empty one stands for work
    // whose extent is not known, which is not the same as 0.
    auto const bar = [&](char const* name, std::optional<float> fraction, std::string_view text = {}) {
        ui::progress_bar::show(ui, ui.place({ui.rest().width(), 8}), name, fraction, text);
    };
    bar("nothing yet", 0.f);
    // On a bar 400 wide this is 8 points, just as much as the bar is high.
    bar("a little", 0.02f);
    bar("more", 0.62f, "62 % · 00:41 残り");
    bar("all", 1.f);
    bar("unknown", {});
}

void show_texts(Ui& ui, Page&) {
    auto const& colours = ui::theme::palette_for(ui.context());
    constexpr std::string_view sample = "Aiguille ñ é 東京物語 📷 0123";
    ui.label(sample, gui::display(22), colours.ink_1);
    ui.label(sample, gui::strong(15), colours.ink_1);
    ui.label(sample, gui::body(15), colours.ink_2);
    ui.label(sample, gui::body(13), colours.ink_3);
    ui.label("Couper les 10 premières secondes de la vidéo 🎬, puis traduire les sous-titres. "
             "日本語の字幕を翻訳してください。 مرحبا",
             gui::body(14), colours.ink_1);
    Ui inks = row(ui, "inks", 18);
    // Not static, unlike other tables of fixed samples: the colours come from the current palette
    // and would go stale when the theme changes.
    struct {
        char const* name;
        Colour colour;
    } const named[] = {{"link", colours.brand_ink},
                       {"info", colours.info},
                       {"danger", colours.danger},
                       {"success", colours.success},
                       {"screen", colours.screen_ink}};
    for (auto const& [name, colour] : named)
        inks.child(inks.place({70, 18}), name).label(name, gui::strong(13), colour);
}

void show_surfaces(Ui& ui, Page&) {
    auto const& colours = ui::theme::palette_for(ui.context());
    struct {
        char const* name;
        Colour top, bottom, ink;
    } const surfaces[] = {
        {"raised", colours.panel_raised_top, colours.panel_raised_bottom, colours.ink_1},
        {"info", colours.info_soft_top, colours.info_soft_bottom, colours.info},
        {"danger", colours.danger_soft_top, colours.danger_soft_bottom, colours.danger},
        {"success", colours.success_soft_top, colours.success_soft_bottom, colours.success},
        {"screen", colours.screen_top, colours.screen_bottom, colours.screen_ink},
    };
    // The height must match the 44 of the samples placed in it below.
    Ui line = row(ui, "surfaces", 44);
    for (auto const& [name, top, bottom, ink] : surfaces) {
        Rect const rect = line.place({88, 44});
        // The relief comes first and the name after it, on the same rectangle; the other way round
        // the surface would hide its text.
        paint_relief(line.painter(), colours, rect, 10, {top, bottom}, {}, {});
        paint_centred(line, rect, line.layout(name, gui::strong(13)), ink);
    }
}

} // namespace AiSelkwin::gallery
