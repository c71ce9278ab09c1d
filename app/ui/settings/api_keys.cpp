/*
 * Reads, writes and deletes providers' keys in the keyring through background tasks, whose answers
 * are collected by take_in(). The tasks for one provider share a Gate: its mutex lets one of them
 * at a time ask the keyring, and its counter tells which write is the newest. A write that fails
 * lands in failures_ until take_failures() hands it out.
 */
#include "app/ui/settings/api_keys.h"

#include "core/base/log.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <utility>

namespace AiSelkwin::ui::settings {

namespace {

using core::secrets::KeyStoreError;
using core::secrets::Prompt;

constexpr core::log::Logger logger{"AiSelkwin::ui::settings_view"};

// One name per provider, so that writes for different providers are separate tasks and storing()
// can ask after each.
std::string storing_task(std::string const& provider) {
    return "settings-key-write " + provider;
}

// Without the system's own words, which nobody else is to read.
std::string reason_of(KeyStoreError const& error) {
    auto const* const refused = std::get_if<core::secrets::StoreRefused>(&error);
    return std::string(refused ? refused->reason : core::i18n::tr("Settings.KeyringLocked"));
}

} // namespace

bool takes_key(core::providers::ProviderEntry const& provider) {
    return provider.auth != core::providers::AuthKind::None;
}
bool needs_key(core::providers::ProviderEntry const& provider) {
    return provider.key == core::providers::KeyNeed::Required;
}

// Surrounding blanks are cut off, and a field of blanks alone gives no key, which store() carries
// out as a deletion.
KeyChange typed_key(std::string_view provider, core::SecretText const& typed) {
    auto const key = core::text::trim(typed.view());
    return {std::string(provider), key.empty() ? std::nullopt : std::optional<core::SecretText>(key)};
}

std::shared_ptr<ApiKeys::Gate> ApiKeys::gate(std::string const& provider) {
    auto& gate = gates_[provider];
    if (!gate) gate = std::make_shared<Gate>();
    return gate;
}

void ApiKeys::read(std::string const& provider, std::function<void(Stored)> then) {
    // Stands in for the answer both when there is no keyring and when the task ends without a
    // result, so the callback has an error to show either way.
    KeyStoreError const no_answer = core::secrets::StoreRefused{"it did not answer"};
    reading_.start(
        "settings-key-read",
        [store = store_, gate = gate(provider), provider,
         no_answer](core::CancelToken const& token) -> Stored {
            std::lock_guard const lock(gate->asking); // a key that is being stored is the one to show
            core::throw_if_cancelled(token);
            Stored stored =
                store ? store->get_key(provider, Prompt::Allowed) : Stored(std::unexpect, no_answer);
            if (!stored)
                logger.warn("settings: the key of {} could not be read: {}", provider,
                            text_of(stored.error()));
            return stored;
        },
        [then = std::move(then), no_answer](std::optional<Stored> stored) {
            then(stored ? *std::move(stored) : Stored(std::unexpect, no_answer));
        });
}

void ApiKeys::store(KeyChange change) {
    auto const gate = this->gate(change.provider);
    // The number is drawn here and not in the task, so the order of the calls decides: of two
    // writes numbered 1 and 2, the second is the newest whichever gets the lock first.
    toast::FailedKeyWrite const write{gate->newest, ++*gate->newest};
    using Outcome = std::expected<void, KeyStoreError>;
    Outcome const no_answer = std::unexpected(core::secrets::StoreLocked{});
    storing_.start(
        storing_task(change.provider),
        [store = store_, gate, write, change, no_answer](core::CancelToken const&) {
            std::lock_guard const lock(gate->asking);
            // Checked under the lock, because a newer key may have been given while this task
            // waited for it. The error returned for an outdated write is filtered out again in
            // take_failures().
            if (write.superseded() || !store) return no_answer;
            auto const stored = change.key ? store->set_key(change.provider, *change.key, Prompt::Allowed)
                                           : store->delete_key(change.provider, Prompt::Allowed);
            if (!stored)
                logger.warn("settings: the key of {} could not be written: {}", change.provider,
                            text_of(stored.error()));
            return stored;
        },
        [this, write, change, no_answer](std::optional<Outcome> const& answer) {
            auto const& stored = answer ? *answer : no_answer;
            if (!stored) failures_.push_back({change, write, reason_of(stored.error())});
        });
}

bool ApiKeys::storing() const {
    return std::ranges::any_of(
        gates_, [this](auto const& each) { return storing_.running(storing_task(each.first)); });
}

std::vector<FailedKeyChange> ApiKeys::take_failures() {
    auto failures = std::exchange(failures_, {});
    // A failure may have been current when it was recorded and outdated since, so this is checked
    // at the time of taking.
    std::erase_if(failures, [](auto const& failure) { return failure.write.superseded(); });
    return failures;
}

void ApiKeys::take_in() {
    reading_.take_in();
    storing_.take_in();
}

void ApiKeys::finish_by(std::chrono::steady_clock::time_point deadline) {
    // Only writes are waited for; a read that is still running changes nothing in the keyring.
    storing_.finish_by(deadline);
    if (storing()) logger.warn("settings: a key was not stored in time");
}

} // namespace AiSelkwin::ui::settings
