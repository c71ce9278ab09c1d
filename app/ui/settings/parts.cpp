/*
 * Lays out the building blocks of the settings: scrolling cards, rows, notes, key fields and
 * links. The helpers keep no state: they take their room from the area given to them, and what
 * lasts, such as whether a key is shown, belongs to the caller. Rows, notes and key fields share
 * the measures of the header, which keeps their columns in line.
 */
#include "app/ui/settings/parts.h"

#include "app/ui/look/widgets.h"
#include "core/i18n.h"
#include "core/net/url.h"

#include <algorithm>

namespace AiSelkwin::ui::settings {

gui::Rect show_cards(gui::Ui& page, gui::Salt salt, gui::FunctionRef<void(gui::Ui&)> content) {
    constexpr float half_gap = card_gap / 2; // above and below the cards, for their shadows
    gui::Rect const room = page.rest();
    // The buttons follow the cards but stop at the bottom of the page. In a room from 0 to 600,
    // lowest is 566: content 300 high puts them at 306, and content 900 high leaves them at 566.
    float const lowest = room.bottom - row_height;
    // Wider than the room by the margin on both sides, so that the shadows are not cut off. The
    // insets inside bring the cards back in line with the title.
    gui::Rect const body{room.left - page_margin, room.top, room.right + page_margin, lowest - half_gap};
    auto const scrolled = page.scroll(salt, body, {}, [&](gui::Ui& inside, gui::Visible) {
        gui::Ui cards =
            inside.child(inside.rect().without(gui::Insets::sides(page_margin, half_gap)), "cards");
        cards.set_gap(card_gap);
        content(cards);
        // Tells the scroll area its full height: the cards and the half gaps above and below them.
        inside.place({room.width(), cards.used().height + card_gap});
    });
    float const top = std::min(body.top + scrolled.content + half_gap, lowest);
    return {room.left, top, room.right, top + row_height};
}

void card(gui::Ui& area, gui::Salt salt, gui::FunctionRef<void(gui::Ui&)> content) {
    auto const& palette = theme::palette_for(area.context());
    area.framed(
        salt, gui::Insets::all(18),
        [&](gui::Painter const& painter, gui::Rect box) { widgets::paint_card(painter, palette, box); },
        content);
}

gui::Ui row(gui::Ui& card, gui::Salt salt) {
    return card.child(card.place({card.rest().width(), row_height}), salt, gui::Flow::Right);
}

void note(gui::Ui& card, gui::Salt salt, std::string_view text, gui::Colour ink) {
    // The line is taken before the test for an empty text, so the controls below do not jump when
    // a message comes or goes.
    gui::Rect line = card.place({card.rest().width(), 18});
    line.left += label_width + 8;
    if (text.empty()) return;
    gui::Ui place = card.child(line, salt);
    widgets::add_small_widget(place, text, ink);
}

gui::Response key_field(gui::Ui& row, aiselkwin_core::SecretText& key, bool& shown, std::string_view name,
                        float button_minimum, float beside) {
    auto const label = aiselkwin_core::i18n::tr(shown ? "Settings.HideKey" : "Settings.ShowKey");
    float const button = widgets::button_width(row.context(), label, button_minimum);
    // In a row of 500 with a button of 90 and nothing beside, the field gets 500 - 90 - 8 = 402.
    // It does not shrink below 80.
    float const width = std::max(row.rest().width() - button - 8 - beside, 80.f);
    gui::Ui field = row.child(row.place({width, row_height}), "key");
    gui::Response const response = widgets::text_field(field, key, name, {}, !shown);
    // The label changes with each click, so the button gets a fixed name of its own. The field
    // above is already drawn by then and follows the new state in the next frame.
    if (widgets::relief_button(row, label, widgets::ButtonKind::Secondary, button_minimum, "show key")
            .clicked)
        shown = !shown;
    return response;
}

// Draws and reports but opens nothing: the caller acts on the click.
gui::Response link(gui::Ui const& ui, gui::Rect place, gui::TextLayout const& text) {
    auto const& palette = theme::palette_for(ui.context());
    auto const response = ui.sense(place, text.text(), gui::Senses::Button, {gui::Role::Link, text.text()});
    ui.painter().text(place.corner(), text, ui.enabled() ? palette.brand_ink : palette.ink_3);
    if (response.hovered || response.focused)
        ui.painter().fill({place.left, place.bottom - 1, place.right, place.bottom}, 0, palette.brand_ink);
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
    return response;
}

void key_page_link(gui::Ui& card, aiselkwin_core::providers::ProviderEntry const& provider, float indent) {
    if (!provider.key_page) return;
    auto const page = aiselkwin_core::net::Url::parse(*provider.key_page);
    auto const text =
        card.layout(aiselkwin_core::i18n::tr_args("Settings.KeyPage", {page->host}), gui::body(13));
    // The line includes the indent, which is then cut from the clickable part. The text shows the
    // host alone, while the click opens the full address.
    auto const line = card.place({indent + text.width(), text.height()});
    if (link(card, line.without({.left = indent}), text).clicked)
        card.context().ask(gui::OpenLink{std::string(*provider.key_page)});
}

} // namespace AiSelkwin::ui::settings
