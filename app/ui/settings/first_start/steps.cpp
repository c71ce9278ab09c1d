// How the three steps look.

#include "app/ui/look/widgets.h"
#include "app/ui/settings/first_start.h"
#include "app/ui/settings/parts.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "core/providers/base_address.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <utility>

namespace AiSelkwin::ui::settings {

namespace {

namespace catalog = core::providers::catalog;
namespace probe = core::providers::probe;
using core::i18n::tr;
using core::i18n::tr_args;
using widgets::ButtonKind;

// Limits for the width of the page's column. show clamps to them, so a small window gives up its
// margins before the column gets narrower than this.
constexpr float narrowest = 280, widest = 640;
constexpr float button_minimum = 110;
// Both lists of show_providers rest on these ids: the featured buttons look each one up and
// dereference the result unchecked, and other_providers leaves them out so that no provider is
// offered twice. An id that the catalogue does not know would be a null dereference.
constexpr std::array<std::string_view, 5> featured{"ollama_cloud", "openrouter", "openai", "anthropic",
                                                   "gemini"};
constexpr std::string_view local_server = "ollama", custom_server = "openai_compatible";

// In the catalogue's order, the local model server last.
std::vector<core::providers::ProviderEntry const*> other_providers() {
    // The pointers go to the catalogue's own entries, which is why the loop takes them by
    // reference. show_providers tells the chosen provider by its address, so a copy would not show
    // as chosen.
    std::vector<core::providers::ProviderEntry const*> others;
    for (auto const& entry : catalog::entries())
        if (entry.id != local_server && std::ranges::find(featured, entry.id) == featured.end())
            others.push_back(&entry);
    // Pushed without a check, and dereferenced by show_providers: the catalogue has to have this
    // entry.
    others.push_back(catalog::entry_by_id(local_server));
    return others;
}

std::string other_name(core::providers::ProviderEntry const& provider) {
    // The need for a key is looked at first, so a provider without one gets its name and the word
    // for local, whatever its id is. The caller passes the result on as a view, which holds
    // because the temporary string lives until the call has ended.
    if (provider.key == core::providers::KeyNeed::NotNeeded)
        return fmt::format("{} · {}", provider.name, tr("Onboarding.Local"));
    return std::string(provider.id == custom_server ? tr("Onboarding.CustomProvider") : provider.name);
}

// Several texts have another wording for providers that are reached without a key.
std::string_view tr_for(core::providers::ProviderEntry const& provider, std::string_view key) {
    // "Onboarding.Testing" stays as it is where a key is needed and becomes
    // "Onboarding.TestingKeyless" elsewhere. Whoever passes a new key to this function has to add
    // both texts.
    return tr(needs_key(provider) ? std::string(key) : fmt::format("{}Keyless", key));
}

std::string text_of_outcome(core::providers::ProviderEntry const& provider,
                            probe::ProbeOutcome const& outcome) {
    // Picks the text for outcomes that carry nothing to fill in. A failure and a connection are
    // handled apart below, since the one puts its error into the text and the other the number of
    // models.
    auto const key = core::match(
        outcome, [](probe::Connected) { return ""; },
        [](probe::KeyRefused) { return "Onboarding.TestBadKey"; },
        [](probe::NoApiKey) { return "Onboarding.TestMissingKey"; },
        [](probe::Unreachable) { return "Onboarding.TestUnreachable"; },
        [](probe::RateLimited) { return "Onboarding.TestRateLimited"; },
        [](probe::WasCancelled) { return "Onboarding.TestCancelled"; },
        [](probe::Failed const&) { return "Onboarding.TestFailed"; });
    auto const* const connected = std::get_if<probe::Connected>(&outcome);
    if (auto const* const failed = std::get_if<probe::Failed>(&outcome))
        return tr_args("Settings.ProbeFailedBecause",
                       {core::providers::text_of(failed->error, core::i18n::language())});
    if (!connected) return std::string(tr(key));
    return tr_args(needs_key(provider) ? "Onboarding.TestOk" : "Onboarding.TestOkKeyless",
                   {std::to_string(connected->models)});
}

} // namespace

// Draws the page for one frame and hands back the example that was clicked, if there was one.
// page_ is dereferenced without a check, so this may be called only while is_open() is true.
std::optional<std::string> FirstStart::show(gui::Ui const& window) {
    gui::Rect const all = window.rect();
    theme::paint_ground(window.painter(), all, window.context().dark());
    // A window 1000 wide leaves 952, which is cut to 640 and starts at 180. One 300 wide leaves
    // 252, which is raised to 280, so that the margins shrink from 24 to 10 on either side.
    float const width = std::clamp(all.width() - 48, narrowest, widest);
    float const left = all.centre().x - width / 2;
    gui::Ui page = window.child({left, all.top + 24, left + width, all.bottom - 24}, "first start");
    show_heading(page);
    std::optional<std::string> example;
    // The step's number is part of the id, which keeps the cards of one step apart from those of
    // the next.
    gui::Rect const below = show_cards(page, {"step", static_cast<int>(page_->step)}, [&](gui::Ui& cards) {
        card(cards, "step", [&](gui::Ui& inside) {
            // Three separate questions and no else: the step is read anew before each, so when
            // Enter in the key field moves the page on, the examples can appear in the same frame.
            if (page_->step == Step::Provider) show_providers(inside);
            if (page_->step == Step::Key) show_key(inside);
            if (page_->step == Step::Examples) example = show_examples(inside);
        });
    });
    // Comes after the cards because it gets the room they left over. It may close the page, so
    // page_ has to be tested again before anything below reads it.
    show_buttons(page.child(below, "buttons", gui::Flow::Left));
    // Not before the buttons are drawn, as show_buttons still reads the page's step. The example
    // is a string of its own and outlasts the page.
    if (example) close();
    // What is drawn in this frame is still the page. Another frame is asked for, so that the
    // window does not wait for the next input to show something else.
    if (!page_) window.context().repaint();
    return example;
}

void FirstStart::show_heading(gui::Ui& page) {
    auto const& palette = theme::palette_for(page.context());
    gui::Rect const row = page.place({page.rest().width(), 44});
    auto const title = page.layout(tr("Onboarding.Title"), gui::display(22));
    // The steps count from 0, the text from 1: the choice of the provider reads as 1, the examples
    // as 3.
    auto const step = page.layout(
        tr_args("Onboarding.Step", {std::to_string(static_cast<int>(page_->step) + 1)}), gui::body(13));
    // Painted by hand into the placed row, each text centred on its own height: a title 28 high
    // starts 8 below the top of the 44.
    page.painter().text({row.left, row.centre().y - title.height() / 2}, title, palette.ink_1);
    page.painter().text({row.right - step.width(), row.centre().y - step.height() / 2}, step, palette.ink_3);
}

void FirstStart::show_providers(gui::Ui& card) {
    auto const& palette = theme::palette_for(card.context());
    // Shared by both groups of buttons. The place is a parameter because the featured ones stand
    // in the card itself and the others in rows of three.
    auto const offer = [&](gui::Ui& place, Provider const& provider, std::string_view name, float width) {
        if (widgets::answer_button(place, name, &provider == page_->provider, width).clicked)
            choose(provider);
    };
    widgets::section_title(card, tr("Onboarding.ChooseProvider"));
    if (!page_->imported.empty()) {
        std::vector<std::string_view> names;
        for (auto const* const provider : page_->imported)
            names.push_back(provider->name);
        widgets::add_small_widget(card,
                                  tr_args("Onboarding.Imported", {fmt::format("{}", fmt::join(names, ", "))}),
                                  palette.success);
    }
    for (auto const id : featured) {
        Provider const& provider = *catalog::entry_by_id(id);
        offer(card, provider, provider.name, card.rest().width());
    }
    widgets::section_title(card, tr("Onboarding.Others"));
    auto const others = other_providers();
    constexpr std::size_t columns = 3;
    // Rounded down, so that three buttons and the 16 kept back never need more than the row has:
    // 600 gives 194 for each, 582 together.
    float const width = std::floor((card.rest().width() - 16) / columns);
    // With seven providers the rows begin at 0, 3 and 6, and the last holds one button. The index
    // of the first is part of the row's id, so that no two rows share one.
    for (std::size_t first = 0; first < others.size(); first += columns) {
        gui::Ui cells = row(card, {"others", first});
        for (std::size_t i = first; i < std::min(first + columns, others.size()); i++)
            offer(cells, *others[i], other_name(*others[i]), width);
    }
}

void FirstStart::show_key(gui::Ui& card) {
    auto const& palette = theme::palette_for(card.context());
    Provider const& provider = *page_->provider;
    widgets::section_title(card, tr_for(provider, "Onboarding.KeySection"));
    // needs_key is asked before takes_key, as a key can be welcome without being needed. Such a
    // provider gets its own text and still a field in show_key_row; one that takes no key gets the
    // third text and no field.
    auto const key = needs_key(provider)   ? "Onboarding.KeyFor"
                     : takes_key(provider) ? "Onboarding.KeyForKeyless"
                                           : "Onboarding.NoKeyFor";
    auto const name = provider.id == custom_server ? tr("Onboarding.CustomProvider") : provider.name;
    widgets::add_small_widget(card, tr_args(key, {name}), palette.ink_2);
    // The address is shown where no key is needed. It is worked out with the server address from
    // the settings, and the line is left out when there is none.
    if (auto const address = catalog::base_url_for(provider, store_->now().ollama_base_url);
        address && !needs_key(provider))
        widgets::add_small_widget(card, tr_args("Onboarding.ServerAddress", {*address}), palette.ink_2);
    // Drawn before the result, so that a test started or forgotten by this row already counts for
    // the line of text below.
    show_key_row(row(card, "key"));
    key_page_link(card, provider);
    // Asked before the outcome: a server can have answered and still be of no use here, and its
    // success must not be shown then.
    if (page_->lacks_model) {
        widgets::add_small_widget(card, tr("Onboarding.NoModels"), palette.danger);
    } else if (page_->outcome) {
        bool const connected = std::holds_alternative<probe::Connected>(*page_->outcome);
        widgets::add_small_widget(card, text_of_outcome(provider, *page_->outcome),
                                  connected ? palette.success : palette.danger);
    } else {
        // Before a test a blank text takes the place of the message. The card so has one widget
        // here in all cases, and a result does not have to push in a new line.
        widgets::add_small_widget(card, testing() ? tr_for(provider, "Onboarding.Testing") : " ",
                                  palette.ink_3);
    }
}

// A field gets the keyboard in any case; a button would only look chosen to those who use the pointer.
void FirstStart::take_keyboard(gui::Ui const& step, gui::Response const& first, bool is_field) {
    // The wish is used up by the first control that asks, even when the keyboard is not given to
    // it. After a click with the pointer, a button as first control gets nothing, and neither does
    // a later one.
    if (std::exchange(page_->gives_keyboard, false) && (is_field || page_->by_keyboard))
        step.context().focus(first.id);
}

void FirstStart::show_key_row(gui::Ui row) {
    // What the key field has to leave free at its side for the test button and a gap: 118 for a
    // button of 110.
    float const beside = widgets::button_width(row.context(), tr("Onboarding.Test"), button_minimum) + 8;
    bool entered = false;
    if (takes_key(*page_->provider)) {
        auto const field =
            key_field(row, page_->key, page_->key_shown, tr("Onboarding.KeyHint"), button_minimum, beside);
        take_keyboard(row, field, true);
        // The last result was about another key.
        if (field.changed) forget_test();
        // Enter is taken only while the field has the keyboard. Otherwise it stays in the input
        // for whichever button is focused.
        entered = field.focused && row.take(gui::Key::Enter) > 0;
    }
    auto const tests =
        widgets::relief_button(row, tr("Onboarding.Test"), ButtonKind::Secondary, button_minimum);
    // Finds the wish already used up if there was a key field above, so this gives the keyboard to
    // the button only for providers that take no key.
    take_keyboard(row, tests, false);
    if (tests.clicked) test();
    // Enter does what the main button does, and is held back under the same condition: while the
    // models are still being listed for saving, a second Enter must not go on again. show_key
    // reads page_ after this, so going on from here must not close the page.
    if (entered && !page_->saves_when_listed) go_on(true);
}

std::optional<std::string> FirstStart::show_examples(gui::Ui& card) {
    widgets::section_title(card, tr("Onboarding.ExamplesSection"));
    widgets::add_small_widget(card, tr("Onboarding.ExamplesNote"), theme::palette_for(card.context()).ink_2);
    // Empty as long as no model was saved; the line is left out then.
    if (!page_->model.empty())
        widgets::add_small_widget(card, tr_args("Onboarding.Model", {page_->provider->name, page_->model}),
                                  theme::palette_for(card.context()).ink_2);
    // Holds the text in the user's language and not its key, because it is handed on as the user's
    // first request.
    std::optional<std::string> chosen;
    for (auto const key :
         {"Onboarding.ExampleCut", "Onboarding.ExampleAudio", "Onboarding.ExampleSubtitles"}) {
        auto const example =
            widgets::relief_button(card, tr(key), ButtonKind::Secondary, card.rest().width());
        // It may have come in the place of "Save".
        if (example.clicked && !example.second_half) chosen = tr(key);
    }
    return chosen;
}

void FirstStart::show_buttons(gui::Ui row) {
    // In the order of the enum Step, whose value is the index. A new step needs a text here, or
    // at() throws.
    constexpr std::array<std::string_view, 3> texts{"Onboarding.Continue", "Onboarding.Save",
                                                    "Onboarding.Finish"};
    bool const waits = page_->saves_when_listed;
    bool const skipped =
        widgets::relief_button(row, tr("Onboarding.Skip"), ButtonKind::Secondary, button_minimum).clicked;
    // While the listing is awaited only this part of the row is disabled. Skip stands outside it,
    // so the user can still leave.
    gui::Ui main = row.child(row.rest(), "main", gui::Flow::Left).disabled(waits);
    auto const next = widgets::relief_button(main, tr(texts.at(static_cast<std::size_t>(page_->step))),
                                             ButtonKind::Primary, button_minimum);
    // On an example, a second Enter would choose it, and a third one send it.
    if (page_->step == Step::Examples) take_keyboard(main, next, false);
    if (waits) {
        // Laid out after the button, so that the width is what the button has left, and a long
        // translation wraps there.
        auto const note =
            main.layout(tr("Onboarding.ListingModels"), gui::body(13), {.width = main.rest().width()});
        main.painter().text({main.rect().left, main.rect().centre().y - note.height() / 2}, note,
                            theme::palette_for(main.context()).ink_3);
    }
    // Skipping comes first and excludes going on, which needs a page that is still open.
    if (skipped)
        close();
    else if (next.clicked && !next.second_half) // else a double click would skip a step
        go_on(next.by_keyboard);
}

} // namespace AiSelkwin::ui::settings
