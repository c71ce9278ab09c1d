/*
 * Draws the settings page and carries its drafts from the store to the tabs and back. open fills
 * the drafts, show draws the current tab with its buttons and questions, and save hands the drafts
 * to the store and the typed keys to the keyring. The results come later: take_in, called once a
 * frame, lets follow_saving move saving_ on, and status turns that into the text beside the
 * buttons.
 */
#include "app/ui/settings/page.h"

#include "app/ui/look/segments.h"
#include "app/ui/settings/about_tab.h"
#include "app/ui/settings/parts.h"
#include "core/i18n.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <vector>

namespace AiSelkwin::ui::settings {

namespace {

using core::i18n::tr;
using gui::Rect;
using widgets::ButtonKind;

constexpr float widest = 760;
constexpr float title_height = 32;

// In the order of their numbers.
constexpr std::string_view tab_titles[] = {"Settings.TabGeneral", "Settings.TabProvider",
                                           "Settings.TabTranscription", "Settings.TabAbout"};

void show_title(gui::Ui& page) {
    Rect const row = page.place({page.rest().width(), title_height});
    auto const text = page.layout(tr("Settings.Title"), gui::display(22));
    page.painter().text({row.left, row.centre().y - text.height() / 2}, text,
                        theme::palette_for(page.context()).ink_1);
}

// The position in the bar is cast to a Tab and back, so the titles must match the enum's values
// from 0 on without a gap.
std::optional<SettingsPage::Tab> show_tab_bar(gui::Ui& page, SettingsPage::Tab selected) {
    std::vector<std::string> items;
    std::ranges::transform(tab_titles, std::back_inserter(items),
                           [](auto key) { return std::string(tr(key)); });
    auto const chosen = widgets::segments(page, tr("Settings.Title"), static_cast<std::size_t>(selected),
                                          items, {.kind = widgets::SegmentKind::Tabs});
    return chosen ? std::optional(static_cast<SettingsPage::Tab>(*chosen)) : std::nullopt;
}

} // namespace

// Drafts are filled when the page was closed. The tab bar comes through here as well, and what was
// typed has to survive a change of tab.
void SettingsPage::open(Tab tab) {
    if (!open_) {
        general_.open();
        fill();
    }
    if (tab == Tab::About) updates_->forget_answer();
    // Uses the path known at this moment, so know_ffmpeg has to come before the tab is opened.
    if (tab == Tab::Transcription) transcription_.look_at(ffmpeg_);
    open_ = true;
    tab_ = tab;
}

// writing_ is left alone: follow_saving still receives the result of a write after the page is
// closed.
void SettingsPage::close() {
    open_ = false;
    key_.forget();
    provider_.close();
}

// Also runs when general_.ask returns true, to replace the drafts with what the store now holds.
void SettingsPage::fill() {
    key_.forget();
    provider_.open(store_->now());
    transcription_.open(store_->now());
    saving_ = Saving::NotAskedFor;
}

void SettingsPage::take_in() {
    provider_.take_in();
    if (open_) provider_.follow(store_->now(), tab_ == Tab::Provider);
    transcription_.take_in();
    follow_saving();
}

void SettingsPage::save() {
    // Checked before anything is handed over, so a wrong address leaves both the stored settings
    // and the typed keys as they are.
    if (!provider_.address_is_usable()) {
        saving_ = Saving::WrongAddress;
        return;
    }
    writing_ = store_->change_and_tell([&](auto& settings) {
        provider_.write_to(settings);
        transcription_.write_to(settings);
    });
    // Without a receiver there is no write to wait for, and the change counts as held in memory.
    only_in_memory_ = !writing_;
    for (auto& change : key_.take_typed())
        keys_->store(std::move(change));
    saving_ = Saving::UnderWay;
}

// Saved is what the disk and the keyring have taken. The keyring may wait for its owner first.
void SettingsPage::follow_saving() {
    if (writing_) {
        auto const written = writing_->try_receive();
        // A closed channel will bring no answer any more, so it counts as a failed write.
        // Otherwise the page would stay at "saving" for good.
        if (written || written.error() == core::Nothing::Closed) {
            writing_.reset();
            only_in_memory_ = !written.value_or(false);
            if (only_in_memory_) store_->tell_failure();
        }
    }
    // The disk's result is handled above even while the page is closed, so that a failure is still
    // told. Refused keys are left with keys_ until the page is open to take them back.
    if (!open_) return;
    for (auto& failed : keys_->take_failures()) {
        // The key returns to its field so that the user need not type it again. If several are
        // refused, the last reason is shown.
        key_.give_back(std::move(failed.change));
        saving_ = Saving::KeyRefused;
        why_no_key_ = std::move(failed.reason);
    }
    // Both the disk and the keyring must be done. KeyRefused is not UnderWay, so a good write to
    // disk does not cover it up.
    if (saving_ == Saving::UnderWay && !writing_ && !keys_->storing())
        saving_ = only_in_memory_ ? Saving::OnlyInMemory : Saving::Done;
}

std::string SettingsPage::status() const {
    bool const key_unavailable = (tab_ == Tab::Provider && provider_.key_unavailable()) ||
                                 (tab_ == Tab::Transcription && transcription_.key_unavailable());
    switch (saving_) {
    case Saving::NotAskedFor:
        return key_unavailable ? std::string(tr("Settings.KeyUnavailable")) : "";
    case Saving::WrongAddress:
        // The complaint vanishes as soon as the address is usable, without another save.
        return provider_.address_is_usable() ? "" : std::string(tr("Settings.InvalidUrl"));
    case Saving::UnderWay:
        return std::string(tr("Settings.Saving"));
    case Saving::KeyRefused:
        return core::i18n::tr_args("Settings.KeyNotSaved", {why_no_key_});
    case Saving::OnlyInMemory:
        return std::string(tr("Settings.SavedSessionOnly"));
    case Saving::Done:
        return std::string(tr("Settings.Saved"));
    }
    return {};
}

void SettingsPage::show(gui::Ui const& window) {
    Rect const all = window.rect();
    theme::paint_ground(window.painter(), all, window.context().dark());
    // In a window 1000 wide, 960 remain between the margins and are cut to 760, which starts at
    // 500 - 380 = 120.
    float const width = std::clamp(all.width() - 2 * page_margin, 0.f, widest);
    float const left = all.centre().x - width / 2;
    gui::Ui page =
        window.child({left, all.top + page_margin, left + width, all.bottom - page_margin}, "settings");
    show_title(page);
    // Comes before the cards, so the chosen tab's content appears in this same frame.
    if (auto const chosen = show_tab_bar(page, tab_)) open(*chosen);

    Rect const below =
        show_cards(page, {"tab", static_cast<int>(tab_)}, [&](gui::Ui& cards) { show_tab(cards); });
    show_buttons(page.child(below, "buttons", gui::Flow::Left));
    show_questions(window);
}

void SettingsPage::show_tab(gui::Ui& area) {
    switch (tab_) {
    case Tab::General:
        return general_.show(area);
    case Tab::Provider:
        return provider_.show(area);
    case Tab::Transcription:
        return transcription_.show(area);
    case Tab::About:
        return show_about(area, *updates_);
    }
}

void SettingsPage::show_buttons(gui::Ui row) {
    row.set_gap(card_gap);
    bool const closes = widgets::relief_button(row, tr("Settings.Close"), ButtonKind::Secondary, 90).clicked;
    if (widgets::relief_button(row, tr("Settings.Save"), ButtonKind::Primary, 90).clicked) save();
    // Closing waits until Save is handled: close forgets the typed keys, and save must have taken
    // them by then.
    if (closes) close();
    auto const status = this->status();
    if (status.empty()) return;
    auto const text = row.layout(status, gui::body(13.5f), {.width = row.rest().width(), .rows = 2});
    Rect const rest = row.rest();
    Rect const place = Rect::at({rest.left, rest.centre().y - text.height() / 2}, text.size());
    row.painter().text(place.corner(), text, theme::palette_for(row.context()).ink_1);
    row.sense(place, "status", gui::Senses::Nothing, {gui::Role::Notice, text.text()});
}

void SettingsPage::show_questions(gui::Ui const& window) {
    // Read before the questions run, since one may end on this very Escape. The key would then
    // close the page as well.
    bool const asking = general_.asking() || provider_.asking();
    if (general_.ask(window)) fill();
    provider_.ask(window);
    if (!asking && window.take(gui::Key::Escape) > 0) close();
    // Closing happens in the middle of a frame that already shows the page, so another one is
    // needed to draw what comes after it.
    if (!open_) window.context().repaint();
}

} // namespace AiSelkwin::ui::settings
