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
        if (key) continue;
        logger.warn("the key of {} could not be read for the first start: {}", provider.id,
                    text_of(key.error()));
        if (std::holds_alternative<core::secrets::StoreLocked>(key.error()))
            return false; // nor would the next
    }
    return false;
}

// The one that the provider is usually asked for, as far as it has it; its list may give it a longer name.
// Lists begin with whatever comes first in the alphabet.
std::string first_model(core::providers::ProviderEntry const& provider,
                        std::vector<std::string> const& listed) {
    std::string const usual(provider.default_model.value_or(""));
    if (listed.empty()) return usual;
    auto const found =
        std::ranges::find_if(listed, [&](auto const& model) { return model.starts_with(usual); });
    return found == listed.end() ? listed.front() : *found;
}

} // namespace

void FirstStart::look_for_keys(bool may_open) {
    may_open = may_open && !store_->now().onboarding_seen;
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
            found.has_keys = !found.imported.empty() || (may_open && has_keys(*keyring));
            return found;
        },
        [this, may_open](std::optional<Found> found) { take_found(found.value_or(Found{}), may_open); });
}

void FirstStart::take_found(Found const& found, bool may_open) {
    if (found.import_done) store_->change([](auto& settings) { settings.legacy_keys_imported = true; });
    if (!may_open || store_->now().onboarding_seen) return;
    auto const* const active = catalog::entry_by_id(store_->now().active_provider);
    bool const needs_key = !active || takes_key(*active);
    if (!found.imported.empty() || (!found.has_keys && needs_key)) open(found.imported);
}

void FirstStart::open(std::vector<std::string_view> const& imported) {
    logger.info("first start: the guided page opens ({} keys were taken over)", imported.size());
    auto const* provider =
        catalog::entry_by_id(imported.empty() ? store_->now().active_provider : imported.front());
    if (!provider || !takes_key(*provider)) provider = catalog::entry_by_id("openai");
    page_ = Page{.provider = provider, .imported = {}};
    for (auto const id : imported)
        if (auto const* const entry = catalog::entry_by_id(id)) page_->imported.push_back(entry);
}

void FirstStart::close() {
    tasks_.drop(test_task);
    page_.reset();
    store_->change([](auto& settings) { settings.onboarding_seen = true; });
}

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
    page_->saves_when_listed = false;
}

void FirstStart::test() {
    if (testing()) return;
    auto provider = whom_to_ask(*page_->provider, store_->now().ollama_base_url, address_, page_->key);
    if (!provider) {
        page_->outcome = probe::Unreachable{};
        page_->saves_when_listed = false;
        return;
    }
    page_->outcome.reset();
    tasks_.start(
        test_task,
        [provider = *std::move(provider)](core::CancelToken const& token) {
            return ask_for_models(provider, token);
        },
        [this](std::optional<ModelList> listing) { take_listing(std::move(listing)); });
}

void FirstStart::take_listing(std::optional<ModelList> listing) {
    page_->outcome = listing ? probe::outcome_from_listing(*listing) : probe::WasCancelled{};
    logger.info("onboarding: the connection test of {} ended ({})", page_->provider->id,
                text_of(*page_->outcome));
    page_->models.clear();
    if (listing && *listing)
        std::ranges::transform(**listing, std::back_inserter(page_->models),
                               &core::providers::models::ModelInfo::name);
    if (std::exchange(page_->saves_when_listed, false) && !page_->models.empty()) save();
}

// A provider without a usual model is asked for one first.
void FirstStart::save() {
    KeyChange change = typed_key(page_->provider->id, page_->key);
    if (takes_key(*page_->provider) && !change.key) {
        page_->outcome = probe::NoApiKey{};
        return;
    }
    std::string const model = first_model(*page_->provider, page_->models);
    if (model.empty()) {
        page_->saves_when_listed = true;
        return test();
    }
    store_->change([&](auto& settings) {
        settings.active_provider = change.provider;
        settings.provider_models[change.provider] = model;
    });
    if (change.key) keys_->store(std::move(change));
    forget_test();
    page_->key.clear();
    page_->key_shown = false;
    page_->step = Step::Examples;
}

void FirstStart::go_on() {
    switch (page_->step) {
    case Step::Provider:
        if (std::ranges::find(page_->imported, page_->provider) == page_->imported.end()) {
            page_->step = Step::Key;
            return;
        }
        store_->change([&](auto& settings) { settings.active_provider = page_->provider->id; });
        page_->step = Step::Examples;
        return;
    case Step::Key:
        return save();
    case Step::Examples:
        return close();
    }
}

} // namespace AiSelkwin::ui::settings
