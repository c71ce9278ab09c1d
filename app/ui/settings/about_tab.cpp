/*
 * Draws the about page as separate cards: the program's name and version, the updates, and the
 * licences. show_about() is the entry and hands each card to a function that fills it. Nothing is
 * kept here between frames; the updates card draws from the Updates object that the caller passes
 * in.
 */
#include "app/ui/settings/about_tab.h"

#include "app/ui/look/brand.h"
#include "app/ui/look/widgets.h"
#include "app/ui/settings/parts.h"
#include "core/i18n.h"
#include "core/version.h"

namespace AiSelkwin::ui::settings {

namespace {

using core::i18n::tr;

void show_identity(gui::Ui& card) {
    auto const& palette = theme::palette_for(card.context());
    card.set_gap(6);
    card.label(tr("App.Title"), gui::display(22), palette.ink_1);
    card.label(core::i18n::tr_args("About.Version", {core::program_version}), gui::body(14), palette.ink_2);
    card.label(tr("App.Subtitle"), gui::body(14), palette.ink_2);
    gui::Ui brand = row(card, "brand");
    brand::show_brand(brand);
    card.label(tr("About.Rights"), gui::body(13), palette.ink_3);
}

void show_licences(gui::Ui& card) {
    card.set_gap(6);
    widgets::section_title(card, tr("About.LicensesSection"));
    for (auto const key : {"About.FontsLicense", "About.LibrariesLicense", "About.FfmpegLicense"})
        widgets::add_small_widget(card, tr(key), theme::palette_for(card.context()).ink_2);
}

} // namespace

void show_about(gui::Ui& area, Updates& updates) {
    card(area, "identity", show_identity);
    // Without an update service the card is left out altogether, and the licences follow the
    // identity directly.
    if (updates.has_service()) card(area, "updates", [&](gui::Ui& inside) { updates.show_card(inside); });
    card(area, "licences", show_licences);
}

} // namespace AiSelkwin::ui::settings
