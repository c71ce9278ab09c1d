/*
 * Shows the general settings and writes every change to the store at once, reading the current
 * values from there again in each frame. open comes before show: it looks for the older edition's
 * settings, on which the second card depends, and drops the question and the result of an earlier
 * visit. The button in that card only opens the question; ask draws it over the window and runs
 * the reimport once it is confirmed. The result waits in outcome_ for the next time the card is
 * drawn.
 */
#include "app/ui/settings/general_tab.h"

#include "app/ui/look/drop_down.h"
#include "app/ui/look/segments.h"
#include "app/ui/settings/parts.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "core/legacy/settings.h"
#include "core/paths.h"

#include <algorithm>
#include <array>
#include <utility>

namespace AiSelkwin::ui::settings {

namespace {

namespace core = aiselkwin_core;
using core::i18n::tr;

constexpr core::log::Logger logger{"AiSelkwin::ui::settings_view"};

// What the settings hold for each choice, in the order of the choices. An unknown value shows as the first.
constexpr std::array<std::string_view, 3> themes{"auto", "light", "dark"};
// "dark" gives 2, and so does its place among the segments.
std::size_t index_in(std::array<std::string_view, 3> const& values, std::string_view value) {
    auto const found = std::ranges::find(values, value);
    return found == values.end() ? 0 : static_cast<std::size_t>(found - values.begin());
}

std::vector<std::string> texts(std::initializer_list<std::string_view> keys) {
    std::vector<std::string> texts;
    for (auto const key : keys)
        texts.emplace_back(tr(key));
    return texts;
}

} // namespace

void GeneralTab::open() {
    // Stays empty when nothing is found, and show then leaves out the whole card, with the only
    // button that leads to reimport.
    older_settings_ = core::legacy::find_old_config(core::paths::old_version_folders());
    question_ = {};
    outcome_.reset();
}

void GeneralTab::show(gui::Ui& area) {
    card(area, "choices", [&](gui::Ui& inside) {
        show_language(row(inside, "language"));
        show_theme(row(inside, "theme"));
        show_reopening(row(inside, "reopening"));
    });
    if (older_settings_) show_older_edition(area);
}

void GeneralTab::show_language(gui::Ui row) {
    std::vector<std::string> items;
    for (auto const& language : core::i18n::languages)
        items.emplace_back(tr(language.name_key));
    // The language's enum value serves as index into the list, and the picked index goes back into
    // the same table. The enum and the table therefore have to keep the same order.
    auto const selected = static_cast<std::size_t>(core::i18n::lang_of_code(store_->now().language));
    widgets::themed_label(row, tr("Settings.Language"), label_width);
    if (auto const picked = widgets::dropdown_list(row, tr("Settings.Language"), selected, items, 200))
        store_->change([&](auto& settings) { settings.language = core::i18n::languages.at(*picked).code; });
}

void GeneralTab::show_theme(gui::Ui row) {
    // Same order as in themes, as the two are tied by index alone: the third segment stores
    // "dark".
    auto const items = texts({"Settings.ThemeAuto", "Settings.ThemeLight", "Settings.ThemeDark"});
    std::size_t const selected = index_in(themes, store_->now().theme);
    widgets::themed_label(row, tr("Settings.Theme"), label_width);
    if (auto const chosen =
            widgets::segments(row, tr("Settings.Theme"), selected, items, {.minimum_width = 90}))
        store_->change([&](auto& settings) { settings.theme = themes.at(*chosen); });
}

void GeneralTab::show_reopening(gui::Ui row) {
    bool const on = store_->now().reopen_last_video;
    auto const ink = theme::palette_for(row.context()).ink_2;
    // The switch reports that it was changed, not its new state, so the opposite of the value read
    // above is stored.
    if (widgets::switch_with_text(row, tr("Settings.ReopenLastVideo"), on, gui::body(14), ink).changed)
        store_->change([&](auto& settings) { settings.reopen_last_video = !on; });
}

void GeneralTab::show_older_edition(gui::Ui& area) {
    auto const& palette = theme::palette_for(area.context());
    card(area, "older edition", [&](gui::Ui& inside) {
        widgets::section_title(inside, tr("Settings.LegacySection"));
        widgets::add_small_widget(inside, tr("Settings.LegacyHint"), palette.ink_2);
        gui::Ui button = row(inside, "reimport");
        if (widgets::relief_button(button, tr("Settings.ReimportLegacy"), widgets::ButtonKind::Secondary, 90)
                .clicked)
            question_.open();
        if (outcome_)
            widgets::add_small_widget(inside, tr(outcome_->text),
                                      outcome_->done ? palette.success : palette.danger);
    });
}

bool GeneralTab::ask(gui::Ui const& window) {
    auto const answer = confirm::ask(window, question_, tr("Settings.ReimportQuestion"),
                                     tr("Settings.ReimportLegacy"), tr("FileBrowser.Cancel"));
    // The right side runs only after a confirmation. A reimport that fails gives false as well,
    // and leaves its reason in outcome_.
    return answer == confirm::Answer::Confirmed && reimport();
}

bool GeneralTab::reimport() {
    // Asked first, because the import needs the path of the settings file and dereferences it
    // below.
    if (!store_->file()) {
        logger.warn("settings: no settings file this session, nothing reimported");
        outcome_ = {"Settings.ReimportNoFile", false};
        return false;
    }
    // Dereferenced unchecked: the question can be opened only from the card that is shown when
    // older settings were found, and open resets both together.
    auto const name = core::path_parts::display(*older_settings_);
    auto imported = core::legacy::reimport_settings(*older_settings_, *store_->file());
    if (!imported) {
        logger.warn("settings: the older edition's {} could not be read, nothing reimported", name);
        outcome_ = {"Settings.ReimportFailed", false};
        return false;
    }
    logger.info("settings: the older edition's settings reimported from {}", name);
    outcome_ = {"Settings.ReimportDone", true};
    // The imported settings replace the whole of the present ones, so whatever must survive is
    // copied into them first. The move comes last, since imported is not to be read after it. A
    // field that the import cannot fill either has to be added to this list, or it falls back to
    // what the import holds.
    store_->change([&](auto& settings) {
        // What the file does not hold yet.
        imported->presets = settings.presets;
        imported->legacy_keys_imported = settings.legacy_keys_imported;
        imported->onboarding_seen = settings.onboarding_seen;
        settings = *std::move(imported);
    });
    // Read after the change, so the wish carries the imported volume. Taken earlier it would set
    // the old one again.
    wishes_->push(session::wish::SetVolume{store_->now().volume});
    return true;
}

} // namespace AiSelkwin::ui::settings
