#pragma once

// The API keys on their way between the pages and the keyring, which may wait for its owner's password. Keys
// are read and stored on threads of their own; of several keys stored for one provider the newest stays. What
// could not be stored comes back, so that nobody has to type it again.

#include "app/ui/look/toast.h"
#include "core/providers/catalog.h"
#include "core/runtime.h"
#include "core/secrets.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::ui::settings {

namespace core = aiselkwin_core;

// Some servers of the user's own take a key without needing one.
bool takes_key(core::providers::ProviderEntry const& provider);
bool needs_key(core::providers::ProviderEntry const& provider);

struct KeyChange {
    std::string provider;
    std::optional<core::SecretText> key; // none: the stored one goes
};
KeyChange typed_key(std::string_view provider, core::SecretText const& typed);

struct FailedKeyChange {
    KeyChange change;
    toast::FailedKeyWrite write;
    std::string reason; // for people
};

class ApiKeys {
public:
    using Stored = std::expected<std::optional<core::SecretText>, core::secrets::KeyStoreError>;

    ApiKeys(std::shared_ptr<core::secrets::KeyStore const> store, core::Wake wake)
        : store_(std::move(store)), reading_(wake), storing_(std::move(wake)) {}

    [[nodiscard]] std::shared_ptr<core::secrets::KeyStore const> const& keyring() const { return store_; }
    // Only the answer to the newest question comes.
    void read(std::string const& provider, std::function<void(Stored)> then);
    void store(KeyChange change);
    [[nodiscard]] bool storing() const;
    // Without those that a newer key made pointless.
    [[nodiscard]] std::vector<FailedKeyChange> take_failures();

    void take_in();                                                 // once a frame
    void finish_by(std::chrono::steady_clock::time_point deadline); // for the end of the run

private:
    struct Gate { // of one provider; held while the keyring is asked
        std::mutex asking;
        std::shared_ptr<std::atomic<std::uint64_t>> newest = std::make_shared<std::atomic<std::uint64_t>>(0);
    };
    std::shared_ptr<Gate> gate(std::string const& provider);

    std::shared_ptr<core::secrets::KeyStore const> store_; // null: there is none
    std::map<std::string, std::shared_ptr<Gate>> gates_;
    std::vector<FailedKeyChange> failures_;
    core::runtime::Tasks reading_, storing_;
};

} // namespace AiSelkwin::ui::settings
