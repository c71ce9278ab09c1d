/*
 * Finds, stores and removes secrets in the desktop's keyring through libsecret. Each public
 * function packs its work into a question, which ask_keyring puts first without a prompt and, if
 * the keyring is locked and the caller allows it, once more with one. Every try runs on its own
 * thread with its own connection and answers through a channel. Because that thread may still be
 * running after the caller has left, the questions hold copies of the name and the secret, not
 * references.
 */
#include "core/platform/secret_store.h"

#include "core/base/channel.h"
#include "core/base/result.h"
#include "core/base/thread.h"

#include <chrono>
#include <functional>
#include <libsecret/secret.h>
#include <memory>
#include <vector>

namespace aiselkwin_core::platform {

namespace {

constexpr std::chrono::seconds service_limit(5);
constexpr std::chrono::seconds person_limit(120); // to find and type a password

// unique_ptr calls this for non-null pointers only, which g_object_unref requires.
struct Release {
    void operator()(void* object) const { g_object_unref(object); }
};
template <class Object> using Owned = std::unique_ptr<Object, Release>;
using Attributes = std::unique_ptr<GHashTable, decltype(&g_hash_table_unref)>;

// Final for ask_keyring: a dialog would not help.
SecretStoreError unavailable(std::string detail) {
    return {SecretStoreError::Kind::Unavailable, std::move(detail)};
}
// The one kind of error that lets ask_keyring try again with a prompt.
SecretStoreError locked(std::string detail) {
    return {SecretStoreError::Kind::Locked, std::move(detail)};
}

// A GLib call's error, released when it goes out of scope.
class Fault {
public:
    Fault() = default;
    Fault(Fault const&) = delete;
    Fault& operator=(Fault const&) = delete;
    ~Fault() { g_clear_error(&error_); }
    // GLib wants the pointer to be null before each call, so a Fault may be used again only after
    // a check that it is still empty.
    GError** out() { return &error_; }
    explicit operator bool() const { return error_ != nullptr; }
    [[nodiscard]] SecretStoreError taken() const {
        return unavailable(error_ ? error_->message : "no reason given");
    }

private:
    GError* error_ = nullptr;
};

// With SECRET_SCHEMA_NONE a search also matches the schema's name, so another name here would no
// longer find entries stored earlier. The unnamed, zeroed attributes after the two end the list.
SecretSchema const& schema() {
    static SecretSchema const it = {.name = "org.freedesktop.Secret.Generic",
                                    .flags = SECRET_SCHEMA_NONE,
                                    .attributes = {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING},
                                                   {"username", SECRET_SCHEMA_ATTRIBUTE_STRING}}};
    return it;
}

Attributes attributes_of(SecretName const& name) {
    // The final null ends the list of names and values.
    return {secret_attributes_build(&schema(), "service", name.service.c_str(), "username",
                                    name.account.c_str(), nullptr),
            g_hash_table_unref};
}

// The library's blocking calls can be cancelled, but not every step of theirs listens. So each runs on a
// thread of its own, and the caller waits no longer than the limit, or until its token asks.
template <class Value> using Answer = std::expected<Value, SecretStoreError>;
// The prompt it is given is that of the current try, which can be stricter than what the caller
// allowed.
template <class Value> using Question = std::function<Answer<Value>(Prompt, GCancellable*)>;
template <class Value>
Answer<Value> within_limit(std::chrono::seconds limit, Prompt prompt, Question<Value> const& ask,
                           CancelToken const& token) {
    // Shared with the thread, which may still use it after this function has returned.
    std::shared_ptr<GCancellable> const cancellable(g_cancellable_new(), g_object_unref);
    // Owns nothing: its deleter cancels the call on every way out, by timeout and exception too.
    // After an answer has come, that changes nothing.
    std::unique_ptr<GCancellable, decltype(&g_cancellable_cancel)> const until_left(cancellable.get(),
                                                                                    g_cancellable_cancel);
    auto [sender, answers] = channel<Answer<Value>>();
    auto const thread =
        start_thread("slk-keyring", [ask, prompt, sender = std::move(sender), cancellable]() mutable {
            sender.send(ask(prompt, cancellable.get()));
        });
    if (!thread) return std::unexpected(unavailable(thread.error().detail));
    if (auto answer = answers.receive_for(limit, token)) return *std::move(answer);
    return std::unexpected(unavailable("no answer in time"));
}

// The long wait is for a dialog that is there: first the keyring has to say that it needs one.
template <class Value>
Answer<Value> ask_keyring(Prompt prompt, Question<Value> const& ask, CancelToken const& token = {}) {
    // A service that does not answer costs 5 seconds and ends here, since only Locked leads on.
    // With a dialog the two waits add up to at most 125 seconds.
    auto answer = within_limit(service_limit, Prompt::Never, ask, token);
    if (answer || answer.error().kind != SecretStoreError::Kind::Locked || prompt == Prompt::Never)
        return answer;
    return within_limit(person_limit, prompt, ask, token);
}

// A fresh connection each time: a keyring service that was restarted knows nothing of older ones.
Answer<Owned<SecretService>> connect(GCancellable* cancellable) {
    Fault fault;
    Owned<SecretService> service(secret_service_open_sync(
        SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_OPEN_SESSION, cancellable, fault.out()));
    if (!service) return std::unexpected(fault.taken());
    return service;
}

Answer<std::vector<Owned<SecretItem>>> search(SecretService* service, SecretName const& name, Prompt prompt,
                                              GCancellable* cancellable) {
    Fault fault;
    // Without this flag, locked entries come back still locked and no dialog appears.
    int const unlock = prompt == Prompt::Allowed ? SECRET_SEARCH_UNLOCK : 0;
    // SECRET_SEARCH_ALL is what makes duplicates visible; without it one match at most would come
    // back. The secrets have to be loaded here, because secret_item_get_secret only hands out what
    // is already there.
    auto const flags =
        static_cast<SecretSearchFlags>(SECRET_SEARCH_ALL | SECRET_SEARCH_LOAD_SECRETS | unlock);
    GList* const found = secret_service_search_sync(service, &schema(), attributes_of(name).get(), flags,
                                                    cancellable, fault.out());
    std::vector<Owned<SecretItem>> items;
    // The references in the list pass to the vector, so g_list_free must release the links alone.
    // This comes before the check for a fault, so that nothing leaks then.
    for (GList const* each = found; each; each = each->next)
        items.emplace_back(static_cast<SecretItem*>(each->data));
    g_list_free(found);
    if (fault) return std::unexpected(fault.taken());
    // One locked entry makes the whole answer Locked, even beside open ones: its secret could not
    // be loaded.
    for (auto const& item : items)
        if (secret_item_get_locked(item.get())) return std::unexpected(locked("the keyring is locked"));
    return items;
}

// The keyring that new entries go to. The library's own way to store would always ask for it.
Answer<Owned<SecretCollection>> default_keyring(SecretService* service, Prompt prompt,
                                                GCancellable* cancellable) {
    Fault fault;
    Owned<SecretCollection> keyring(secret_collection_for_alias_sync(
        service, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, cancellable, fault.out()));
    // Null without a fault means that no keyring bears the default alias, which is not a failure
    // of the service.
    if (fault) return std::unexpected(fault.taken());
    if (!keyring && prompt == Prompt::Allowed)
        keyring.reset(secret_collection_create_sync(service, "Default keyring", SECRET_COLLECTION_DEFAULT,
                                                    SECRET_COLLECTION_CREATE_NONE, cancellable, fault.out()));
    if (fault) return std::unexpected(fault.taken());
    // Reported as Locked, so that ask_keyring comes back with the prompt and the keyring can be
    // made then.
    if (!keyring) return std::unexpected(locked("there is no keyring"));
    if (!secret_collection_get_locked(keyring.get())) return keyring;
    // A list of one on the stack, which the call only reads.
    GList wanted{.data = keyring.get(), .next = nullptr, .prev = nullptr};
    // The result counts what was unlocked: 0 when the person dismissed the dialog. An error here
    // is also reported as Locked.
    if (prompt == Prompt::Allowed &&
        secret_service_unlock_sync(service, &wanted, cancellable, nullptr, fault.out()) > 0)
        return keyring;
    return std::unexpected(locked("the keyring is locked"));
}

} // namespace

std::expected<std::optional<SecretText>, SecretStoreError> find_secret(SecretName const& name, Prompt prompt,
                                                                       CancelToken const& token) {
    using Found = std::optional<SecretText>;
    auto const ask = [name](Prompt now, GCancellable* cancellable) -> Answer<Found> {
        auto const service = TRY(connect(cancellable));
        auto const items = TRY(search(service.get(), name, now, cancellable));
        // No entry is an answer, not an error.
        if (items.empty()) return std::nullopt;
        // Nothing tells which of several is meant, so none is chosen.
        if (items.size() > 1)
            return std::unexpected(SecretStoreError{SecretStoreError::Kind::SeveralEntries, ""});
        std::unique_ptr<SecretValue, void (*)(gpointer)> const value(secret_item_get_secret(items[0].get()),
                                                                     secret_value_unref);
        if (!value) return std::unexpected(unavailable("the entry has no secret"));
        gsize size = 0;
        // Read with its length, so a zero byte inside does not cut the secret short.
        char const* const bytes = secret_value_get(value.get(), &size);
        return SecretText({bytes, size});
    };
    return ask_keyring<Found>(prompt, ask, token);
}

std::expected<void, SecretStoreError> store_secret(SecretName const& name, SecretText const& secret,
                                                   Prompt prompt) {
    return ask_keyring<void>(prompt, [name, secret](Prompt now, GCancellable* cancellable) -> Answer<void> {
        auto const service = TRY(connect(cancellable));
        auto const keyring = TRY(default_keyring(service.get(), now, cancellable));
        Fault fault;
        std::unique_ptr<SecretValue, void (*)(gpointer)> const value(
            secret_value_new(secret.view().data(), static_cast<gssize>(secret.size()), "text/plain"),
            secret_value_unref);
        // For people who look through their keyring: account "me" and service "mail" give
        // "me.mail". Searches go by the attributes.
        std::string const label = name.account + "." + name.service;
        // An entry with the same attributes is replaced, so storing twice leaves one in this
        // keyring. One in another keyring stays, and find_secret then reports several.
        Owned<SecretItem> const item(
            secret_item_create_sync(keyring.get(), &schema(), attributes_of(name).get(), label.c_str(),
                                    value.get(), SECRET_ITEM_CREATE_REPLACE, cancellable, fault.out()));
        if (!item) return std::unexpected(fault.taken());
        return {};
    });
}

std::expected<void, SecretStoreError> remove_secret(SecretName const& name, Prompt prompt) {
    return ask_keyring<void>(prompt, [name](Prompt now, GCancellable* cancellable) -> Answer<void> {
        auto const service = TRY(connect(cancellable));
        auto const items = TRY(search(service.get(), name, now, cancellable));
        // Removes duplicates too, which makes this a way out of SeveralEntries. Finding none is
        // success; the first failure stops the loop, and what was deleted before it stays deleted.
        for (auto const& item : items) {
            Fault fault;
            if (!secret_item_delete_sync(item.get(), cancellable, fault.out()))
                return std::unexpected(fault.taken());
        }
        return {};
    });
}

} // namespace aiselkwin_core::platform
