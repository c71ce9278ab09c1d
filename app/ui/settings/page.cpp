#include "app/ui/settings/page.h"

#include "app/ui/look/segments.h"
#include "app/ui/settings/about_tab.h"
#include "app/ui/settings/parts.h"
#include "core/i18n.h"

#include <algorithm>
#include <string>
#include <vector>

namespace AiSelkwin::ui::settings {

namespace {

using aiselkwin_core::i18n::tr;
using gui::Rect;

constexpr float margin = 20; // around the page, and room for the shadows of its cards
constexpr float widest = 760;
constexpr float title_height = 40;
constexpr float gap = 12;

struct TabTitle {
    SettingsPage::Tab tab;
    std::string_view text; // the key of an interface text
};
constexpr TabTitle tab_titles[] = {{SettingsPage::Tab::General, "Settings.TabGeneral"},
                                   {SettingsPage::Tab::About, "Settings.TabAbout"}};

std::optional<SettingsPage::Tab> show_tab_bar(gui::Ui& page, SettingsPage::Tab selected) {
    std::vector<std::string> items;
    for (auto const& title : tab_titles)
        items.emplace_back(tr(title.text));
    auto const index = std::ranges::find(tab_titles, selected, &TabTitle::tab) - std::begin(tab_titles);
    auto const chosen = widgets::segments(page, tr("Settings.Title"), static_cast<std::size_t>(index), items,
                                          {.kind = widgets::SegmentKind::Tabs});
    return chosen ? std::optional(tab_titles[*chosen].tab) : std::nullopt;
}

} // namespace

void SettingsPage::open(Tab tab) {
    if (!open_) general_.open();
    open_ = true;
    tab_ = tab;
}

void SettingsPage::show(gui::Ui const& window) {
    auto const& palette = theme::palette_for(window.context());
    Rect const all = window.rect();
    theme::paint_ground(window.painter(), all, window.context().dark());
    float const width = std::clamp(all.width() - 2 * margin, 0.f, widest);
    float const left = all.centre().x - width / 2;
    gui::Ui page = window.child({left, all.top + margin, left + width, all.bottom - margin}, "settings");

    Rect const title = page.place({width, title_height});
    auto const text = page.layout(tr("Settings.Title"), gui::display(22));
    page.painter().text({title.left, title.centre().y - text.height() / 2}, text, palette.ink_1);

    if (auto const chosen = show_tab_bar(page, tab_)) open(*chosen);

    // The buttons follow the cards, and stay in the window when those are too high for it.
    Rect const room = page.rest();
    Rect const body{room.left - margin, room.top, room.right + margin, room.bottom - row_height};
    auto const scrolled =
        page.scroll({"tab", static_cast<int>(tab_)}, body, {}, [&](gui::Ui& inside, gui::Visible) {
            gui::Ui cards = inside.child(inside.rect().without(gui::Insets::sides(margin, gap / 2)), "cards");
            cards.set_gap(gap);
            show_tab(cards);
            inside.place({width, cards.used().height + gap + gap / 2});
        });
    float const top = std::min(body.top + scrolled.content, body.bottom);
    gui::Ui buttons = page.child({room.left, top, room.right, top + row_height}, "buttons", gui::Flow::Left);
    buttons.set_gap(gap);
    bool const closed =
        widgets::relief_button(buttons, tr("Settings.Close"), widgets::ButtonKind::Secondary, 90).clicked;

    bool const asked = general_.asking();
    (void)general_.ask(window);
    if (closed || (!asked && window.take(gui::Key::Escape) > 0)) {
        close();
        window.context().repaint();
    }
}

void SettingsPage::show_tab(gui::Ui& area) {
    switch (tab_) {
    case Tab::General:
        return general_.show(area);
    case Tab::Provider:
    case Tab::Transcription:
        return;
    case Tab::About:
        return show_about(area);
    }
}

} // namespace AiSelkwin::ui::settings
