#pragma once

// The API keys, one for each provider. They live in the desktop's keyring and nowhere else. The calls block:
// never make one on the window's thread.

#include "core/base/cancel.h"
#include "core/base/secret_text.h"
#include "core/platform/secret_store.h"

#include <atomic>
#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::secrets {

using platform::Prompt;

struct NoProviderName {};
struct StoreLocked {
    std::string detail; // the system's own words; never shown
};
struct StoreRefused {
    std::string_view reason;
};
using KeyStoreError = std::variant<NoProviderName, StoreLocked, StoreRefused>;
std::string text_of(KeyStoreError const& error);

// Where keys are kept, by the trimmed id of their provider.
class SecretBackend {
public:
    virtual ~SecretBackend() = default;
    [[nodiscard]] virtual std::expected<std::optional<SecretText>, KeyStoreError>
    get(std::string const& provider, Prompt prompt, CancelToken const& token) = 0;
    [[nodiscard]] virtual std::expected<void, KeyStoreError> set(std::string const& provider,
                                                                 SecretText const& key, Prompt prompt) = 0;
    [[nodiscard]] virtual std::expected<void, KeyStoreError> remove(std::string const& provider,
                                                                    Prompt prompt) = 0;
};

class CredentialStoreBackend : public SecretBackend {
public:
    std::expected<std::optional<SecretText>, KeyStoreError> get(std::string const& provider, Prompt prompt,
                                                                CancelToken const& token) override;
    std::expected<void, KeyStoreError> set(std::string const& provider, SecretText const& key,
                                           Prompt prompt) override;
    std::expected<void, KeyStoreError> remove(std::string const& provider, Prompt prompt) override;
};

// One for the whole program, shared by all threads. Until the backend has once answered, calls wait for each
// other: several at a time would all run into the same silence. None waits for a person who types a password.
class KeyStore {
public:
    explicit KeyStore(std::unique_ptr<SecretBackend> backend) : backend_(std::move(backend)) {}

    // Work that was cancelled leaves at once, also while the desktop asks for the keyring's password.
    [[nodiscard]] std::expected<std::optional<SecretText>, KeyStoreError>
    get_key(std::string_view provider, Prompt prompt = Prompt::Never, CancelToken const& token = {}) const;
    [[nodiscard]] std::expected<void, KeyStoreError> set_key(std::string_view provider, SecretText const& key,
                                                             Prompt prompt = Prompt::Never) const;
    [[nodiscard]] std::expected<void, KeyStoreError> delete_key(std::string_view provider,
                                                                Prompt prompt = Prompt::Never) const;
    // How many were stored or deleted so far. Whoever has looked for a key looks again once there are more.
    [[nodiscard]] std::uint64_t changes() const { return changes_; }

private:
    template <class Call> auto ask(std::string_view provider, Prompt prompt, Call const& call) const;

    std::unique_ptr<SecretBackend> backend_;
    mutable std::mutex mutex_;
    mutable std::atomic<bool> answered_ = false;
    mutable std::atomic<std::uint64_t> changes_ = 0;
};

} // namespace aiselkwin_core::secrets
