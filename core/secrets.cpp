/*
 * Finds, stores and deletes API keys in the desktop's keyring, under one fixed service name with
 * the provider's id as the account. A call enters KeyStore, where ask() trims the id, decides
 * whether the call has to wait for others and hands it to the backend. CredentialStoreBackend
 * checks the name, and for set() the length of the key, before it goes to the platform, and turns
 * platform errors into KeyStoreError. Threads share answered_, which once true ends the waiting
 * for good, and changes_, which counts successful writes.
 */
#include "core/secrets.h"

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/platform/secret_store.h"

#include <fmt/format.h>

namespace aiselkwin_core::secrets {

namespace {

// What every system's keyring takes, so that a key stored on one desktop could be stored on another.
constexpr std::size_t longest_provider = 513; // bytes
constexpr std::size_t longest_key = 1280;     // UTF-16 units

// The limit for keys is in UTF-16 units while the text is UTF-8, so characters are decoded one by
// one. Those above U+FFFF take two units: "a" and U+1F511 together count 3, though they are 5
// bytes.
std::size_t utf16_length(std::string_view text) {
    std::size_t length = 0;
    for (std::size_t byte = 0; byte < text.size();) {
        auto const c = text::character_at(text, byte);
        length += c.value > 0xFFFF ? 2 : 1;
        byte += c.length;
    }
    return length;
}

std::expected<platform::SecretName, KeyStoreError> entry_name(std::string const& provider) {
    // A std::string can hold a NUL, at which a C interface would end the name, so that two
    // providers could meet in one entry.
    if (provider.empty() || provider.find('\0') != std::string::npos || !text::is_valid_utf8(provider))
        return std::unexpected(StoreRefused{"an invalid entry name"});
    if (provider.size() > longest_provider)
        return std::unexpected(StoreRefused{"a name or the key is too long for this keyring"});
    return platform::SecretName{.service = "AiSelkwin", .account = provider};
}

// The choice matters to ask(): StoreLocked leaves answered_ as it is, while StoreRefused counts as
// an answer.
KeyStoreError error_of(platform::SecretStoreError error) {
    if (error.kind == platform::SecretStoreError::Kind::SeveralEntries)
        return StoreRefused{"several entries match"};
    return StoreLocked{std::move(error.detail)};
}

} // namespace

std::string text_of(KeyStoreError const& error) {
    return match(
        error, [](NoProviderName) { return std::string("no provider name"); },
        [](StoreLocked const&) { return std::string("the system keyring is locked or did not answer: ***"); },
        [](StoreRefused const& refused) {
            return fmt::format("the system keyring refused the operation: {}", refused.reason);
        });
}

std::expected<std::optional<SecretText>, KeyStoreError>
CredentialStoreBackend::get(std::string const& provider, Prompt prompt, CancelToken const& token) {
    auto const name = TRY(entry_name(provider));
    auto key = platform::find_secret(name, prompt, token);
    if (!key) return std::unexpected(error_of(std::move(key).error()));
    // No entry at all is a success without a value, so the check applies only when a key was
    // found.
    if (*key && !text::is_valid_utf8((*key)->view()))
        return std::unexpected(StoreRefused{"the stored key is not UTF-8 text"});
    return *std::move(key);
}

std::expected<void, KeyStoreError> CredentialStoreBackend::set(std::string const& provider,
                                                               SecretText const& key, Prompt prompt) {
    auto const name = TRY(entry_name(provider));
    // Tested before the platform is called, so a key that is too long leaves the stored one as it
    // was. Exactly 1280 units still pass.
    if (utf16_length(key.view()) > longest_key)
        return std::unexpected(StoreRefused{"a name or the key is too long for this keyring"});
    auto stored = platform::store_secret(name, key, prompt);
    if (!stored) return std::unexpected(error_of(std::move(stored).error()));
    return {};
}

std::expected<void, KeyStoreError> CredentialStoreBackend::remove(std::string const& provider,
                                                                  Prompt prompt) {
    auto const name = TRY(entry_name(provider));
    auto removed = platform::remove_secret(name, prompt);
    if (!removed) return std::unexpected(error_of(std::move(removed).error()));
    return {};
}

template <class Call> auto KeyStore::ask(std::string_view provider, Prompt prompt, Call const& call) const {
    std::string const id(text::trim(provider));
    using Result = decltype(call(id));
    if (id.empty()) return Result(std::unexpect, NoProviderName{});
    // Read without the lock, so that calls run side by side after the first answer. Threads that
    // already wait at the lock by then still go through it one after another.
    if (answered_) return call(id);
    std::unique_lock lock(mutex_, std::defer_lock);
    // A call that may prompt goes ahead without the lock, since it can last as long as a person
    // needs.
    if (prompt == Prompt::Never) lock.lock();
    Result result = call(id);
    // A refusal is an answer too; only StoreLocked keeps later calls in line.
    if (result || !std::holds_alternative<StoreLocked>(result.error())) answered_ = true;
    return result;
}

std::expected<std::optional<SecretText>, KeyStoreError>
KeyStore::get_key(std::string_view provider, Prompt prompt, CancelToken const& token) const {
    return ask(provider, prompt, [&](std::string const& id) { return backend_->get(id, prompt, token); });
}

std::expected<void, KeyStoreError> KeyStore::set_key(std::string_view provider, SecretText const& key,
                                                     Prompt prompt) const {
    auto stored =
        ask(provider, prompt, [&](std::string const& id) { return backend_->set(id, key, prompt); });
    // Raised after the backend is done, so whoever sees the higher number asks again after the
    // write, not during it.
    if (stored) ++changes_;
    return stored;
}

std::expected<void, KeyStoreError> KeyStore::delete_key(std::string_view provider, Prompt prompt) const {
    auto deleted = ask(provider, prompt, [&](std::string const& id) { return backend_->remove(id, prompt); });
    if (deleted) ++changes_;
    return deleted;
}

} // namespace aiselkwin_core::secrets
