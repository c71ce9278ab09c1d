/*
 * Leads a new user from a search for existing keys to a provider with a model. look_for_keys()
 * imports and searches in a task, and take_found() decides whether open() creates the page. From
 * there go_on() moves through the steps; at the key step save() asks for the model list,
 * take_listing() judges it and keep() stores the choice. All of this works on page_, which exists
 * only between open() and close(), so the methods for the page must not be called outside that
 * time.
 */
#include "app/ui/settings/first_start.h"

#include "core/base/log.h"
#include "core/base/text.h"
#include "core/legacy/keys.h"
#include "core/paths.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace AiSelkwin::ui::settings {

namespace {

namespace catalog = core::providers::catalog;
namespace probe = core::providers::probe;
using core::secrets::KeyStore;

constexpr core::log::Logger logger{"AiSelkwin::ui::onboarding_view"};

// The keyring is never made to ask for its password: nobody has asked for anything yet.
bool has_keys(KeyStore const& keyring) {
    for (auto const& provider : catalog::entries()) {
        if (!takes_key(provider)) continue;
        auto const key = keyring.get_key(provider.id);
        if (key && *key) return true;
        // The keyring answered, but holds nothing for this provider.
        if (key) continue;
        logger.warn("the key of {} could not be read for the first start: {}", provider.id,
                    text_of(key.error()));
        if (std::holds_alternative<core::secrets::StoreLocked>(key.error()))
            return false; // nor would the next
    }
    return false;
}

// Lists also hold models for other purposes, and begin with whatever comes first in the alphabet.
bool can_talk(std::string_view model) {
    constexpr std::string_view others[] = {"embed", "whisper", "tts",        "transcribe", "audio",
                                           "image", "dall-e",  "moderation", "realtime",   "rerank",
                                           "guard", "babbage", "davinci"};
    // Lowered first, so that "Whisper-1" is caught by "whisper". One matching part is enough to
    // rule a model out.
    auto const name = core::text::ascii_lower(model);
    return std::ranges::none_of(others, [&](auto other) { return name.contains(other); });
}

// The one that the provider is usually asked for, as far as it has it; its list may give it a longer name.
std::string first_model(core::providers::ProviderEntry const& provider,
                        std::vector<std::string> const& listed) {
    // An exact match is taken as it is. Otherwise, if the usual one is "chat-2" and the list has
    // "chat-2-tts" and "chat-2-large", the first is passed over for its "tts" and the second is
    // chosen.
    if (auto const usual = provider.default_model) {
        if (std::ranges::find(listed, *usual) != listed.end()) return std::string(*usual);
        auto const found = std::ranges::find_if(
            listed, [&](auto const& model) { return model.starts_with(*usual) && can_talk(model); });
        if (found != listed.end()) return *found;
    }
    auto const found = std::ranges::find_if(listed, can_talk);
    // With nothing suitable listed, the default is returned although the list lacks it; the result
    // is empty only if there is no default either.
    return found == listed.end() ? std::string(provider.default_model.value_or("")) : *found;
}

} // namespace

void FirstStart::look_for_keys(bool may_open) {
    may_open = may_open && !store_->now().onboarding_seen;
    // An import that is still due runs even when the page may not open; once it is done, only the
    // page is a reason to search.
    if (!keys_->keyring() || (store_->now().legacy_keys_imported && !may_open)) return;
    tasks_.start(
        looking_for_keys,
        [settings = store_->now(), keyring = keys_->keyring(), may_open](core::CancelToken const&) mutable {
            Found found;
            auto const import =
                core::legacy_keys::run_import(settings, core::paths::old_version_folders(), *keyring);
            found.import_done = settings.legacy_keys_imported;
            if (auto const* const imported = std::get_if<core::legacy_keys::Imported>(&import))
                found.imported = imported->stored;
            // The keyring is searched only if nothing was imported and the page could open at all.
            found.has_keys = !found.imported.empty() || (may_open && has_keys(*keyring));
            return found;
        },
        [this, may_open](std::optional<Found> found) { take_found(found.value_or(Found{}), may_open); });
}

// The mark is stored first, whether or not the page opens. onboarding_seen is looked at again
// because it may have changed while the task ran.
void FirstStart::take_found(Found const& found, bool may_open) {
    if (found.import_done) store_->change([](auto& settings) { settings.legacy_keys_imported = true; });
    if (!may_open || store_->now().onboarding_seen) return;
    auto const* const active = catalog::entry_by_id(store_->now().active_provider);
    // An active provider that is not in the catalogue counts as one that needs a key.
    bool const lacks_key = !found.has_keys && (!active || needs_key(*active));
    if (!found.imported.empty() || lacks_key) open(found.imported);
}

void FirstStart::open(std::vector<std::string_view> const& imported) {
    logger.info("first start: the guided page opens ({} keys were taken over)", imported.size());
    // Whom the older edition asked goes on answering.
    std::string_view const active = store_->now().active_provider;
    // If keys of A and B were imported, an active A stays, while an active C gives way to A, the
    // first of them.
    bool const goes_on = imported.empty() || std::ranges::find(imported, active) != imported.end();
    auto const* provider = catalog::entry_by_id(goes_on ? active : imported.front());
    if (!provider || !takes_key(*provider)) provider = catalog::entry_by_id("openai");
    page_ = Page{.provider = provider, .imported = {}};
    for (auto const id : imported)
        if (auto const* const entry = catalog::entry_by_id(id)) page_->imported.push_back(entry);
}

void FirstStart::close() {
    // Dropped before the page goes, because take_listing() uses page_ without checking it.
    tasks_.drop(test_task);
    page_.reset();
    store_->change([](auto& settings) { settings.onboarding_seen = true; });
}

// A key typed for one provider must not be sent to another, so a real change clears it along with
// the test's results. Choosing the same provider again keeps both.
void FirstStart::choose(Provider const& provider) {
    if (&provider == page_->provider) return;
    page_->provider = &provider;
    page_->key.clear();
    page_->key_shown = false;
    forget_test();
}

void FirstStart::forget_test() {
    tasks_.drop(test_task);
    page_->outcome.reset();
    page_->models.clear();
    page_->saves_when_listed = page_->lacks_model = false;
}

void FirstStart::test() {
    // A save during a running test starts no second one: save() has already set saves_when_listed,
    // so the running test ends in saving.
    if (testing()) return;
    auto provider = whom_to_ask(*page_->provider, store_->now().ollama_base_url, address_, page_->key);
    if (!provider) {
        // Nobody can be asked, so the outcome is set without a task, and the wish to save is
        // withdrawn because no listing will come to fulfil it.
        tell(probe::Unreachable{});
        page_->saves_when_listed = false;
        return;
    }
    page_->outcome.reset();
    page_->lacks_model = false;
    tasks_.start(
        test_task,
        [provider = *std::move(provider)](core::CancelToken const& token) {
            return ask_for_models(provider, token);
        },
        [this](std::optional<ModelList> listing) { take_listing(std::move(listing)); });
}

void FirstStart::take_listing(std::optional<ModelList> listing) {
    tell(listing ? probe::outcome_from_listing(*listing) : probe::WasCancelled{});
    logger.info("onboarding: the connection test of {} ended ({})", page_->provider->id,
                text_of(*page_->outcome));
    page_->models.clear();
    if (listing && *listing)
        std::ranges::transform(**listing, std::back_inserter(page_->models),
                               &core::providers::models::ModelInfo::name);
    // A plain test ends here. When saving was asked for, a connection leads to a listed model and
    // a refused key saves nothing; after other outcomes the provider's default is kept
    // unconfirmed, if it has one.
    if (!std::exchange(page_->saves_when_listed, false)) return;
    if (std::holds_alternative<probe::Connected>(*page_->outcome))
        keep_listed_model();
    else if (!std::holds_alternative<probe::KeyRefused>(*page_->outcome) && page_->provider->default_model)
        keep(std::string(*page_->provider->default_model));
}

// Who is told to type a key can type it at once.
void FirstStart::tell(probe::ProbeOutcome outcome) {
    if (std::holds_alternative<probe::NoApiKey>(outcome)) page_->gives_keyboard = true;
    page_->outcome = std::move(outcome);
}

// The provider is asked for its models first: the usual one may have gone out of service.
void FirstStart::save() {
    auto const& provider = *page_->provider;
    if (needs_key(provider) && !typed_key(provider.id, page_->key).key) return tell(probe::NoApiKey{});
    // A finished test is used again instead of asking anew, unless its list had no usable model;
    // then a fresh list is fetched.
    if (page_->outcome && !page_->lacks_model) {
        if (std::holds_alternative<probe::Connected>(*page_->outcome)) return keep_listed_model();
        // There are keys that may talk but not list the models: whoever saves such a one twice means it.
        if (std::holds_alternative<probe::KeyRefused>(*page_->outcome) && provider.default_model)
            return keep(std::string(*provider.default_model));
    }
    // Set before test(), which clears it again if the provider cannot be asked.
    page_->saves_when_listed = true;
    test();
}

void FirstStart::keep_listed_model() {
    auto model = first_model(*page_->provider, page_->models);
    page_->lacks_model = model.empty();
    if (!model.empty()) keep(std::move(model));
}

void FirstStart::keep(std::string model) {
    // Taken before the field is cleared below.
    KeyChange change = typed_key(page_->provider->id, page_->key);
    store_->change([&](auto& settings) {
        settings.active_provider = change.provider;
        settings.provider_models[change.provider] = model;
    });
    // An empty field must not be passed on, since store() would delete the key that the keyring
    // may already hold.
    if (change.key) keys_->store(std::move(change));
    forget_test();
    page_->key.clear();
    page_->key_shown = false;
    page_->model = std::move(model);
    go_to(Step::Examples);
}

void FirstStart::go_to(Step step) {
    page_->step = step;
    page_->gives_keyboard = true;
}

void FirstStart::go_on(bool by_keyboard) {
    page_->by_keyboard = by_keyboard;
    switch (page_->step) {
    case Step::Provider:
        // The key of an imported provider is already in the keyring, so the key step is skipped
        // and only the active provider changes.
        if (std::ranges::find(page_->imported, page_->provider) == page_->imported.end())
            return go_to(Step::Key);
        store_->change([&](auto& settings) { settings.active_provider = page_->provider->id; });
        page_->model = model_of(*page_->provider, store_->now().provider_models);
        return go_to(Step::Examples);
    case Step::Key:
        return save();
    case Step::Examples:
        // Destroys the page, so nothing after this may touch page_.
        return close();
    }
}

} // namespace AiSelkwin::ui::settings
