/*
 * Supplies two backends for a KeyStore that keep no stored secrets: one answers at once with a
 * fixed key, the other reports that it was asked and then blocks. The factories at the end wrap
 * them, and callers see only the KeyStore.
 */
#include "tests/support/one_key.h"

namespace aiselkwin_tests {

using namespace aiselkwin_core;
using secrets::KeyStoreError;

namespace {

class OneKey : public secrets::SecretBackend {
public:
    explicit OneKey(std::string_view key) : key_(key) {}
    std::expected<std::optional<SecretText>, KeyStoreError> get(std::string const&, secrets::Prompt,
                                                                CancelToken const&) override {
        return key_;
    }
    // Reports success but changes nothing, so get() goes on returning the first key.
    std::expected<void, KeyStoreError> set(std::string const&, SecretText const&, secrets::Prompt) override {
        return {};
    }
    std::expected<void, KeyStoreError> remove(std::string const&, secrets::Prompt) override { return {}; }

private:
    SecretText key_;
};

class AwaitedKey : public OneKey {
public:
    explicit AwaitedKey(Gate asked) : OneKey(""), asked_(std::move(asked)) {}
    std::expected<std::optional<SecretText>, KeyStoreError> get(std::string const&, secrets::Prompt,
                                                                CancelToken const& token) override {
        // Opened before the wait, so a test that waits for its copy of the gate knows that the
        // lookup has begun; copies of a Gate share one state.
        asked_.open();
        // Nobody else holds this new gate, so nothing can open it and ending the wait is left to
        // the token.
        Gate().wait(token);
        return std::nullopt;
    }

private:
    Gate asked_;
};

} // namespace

std::shared_ptr<secrets::KeyStore const> one_key(std::string_view key) {
    return std::make_shared<secrets::KeyStore const>(std::make_unique<OneKey>(key));
}

std::shared_ptr<secrets::KeyStore const> awaited_key(Gate asked) {
    return std::make_shared<secrets::KeyStore const>(std::make_unique<AwaitedKey>(std::move(asked)));
}

} // namespace aiselkwin_tests
