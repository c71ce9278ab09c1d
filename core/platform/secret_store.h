#pragma once

// The desktop's keyring. It is asked politely: unless the caller allows it, a locked keyring is reported and
// never makes the desktop ask for its password, and a service that does not answer is given up after a few
// seconds.

#include "core/base/cancel.h"
#include "core/base/secret_text.h"

#include <expected>
#include <optional>
#include <string>

namespace aiselkwin_core::platform {

// What an entry is found by. Both are UTF-8 without zero bytes.
struct SecretName {
    std::string service;
    std::string account;
};

struct SecretStoreError {
    enum class Kind { Unavailable, Locked, SeveralEntries } kind; // Locked: also when there is no keyring yet
    std::string detail;
};

// Whether the desktop may ask for the keyring's password, or for a new one when there is no keyring yet. What a
// person asked for by a click may make it ask; what the program does by itself never does.
enum class Prompt { Never, Allowed };

// A caller that is cancelled waits for no password: the dialog goes away.
[[nodiscard]] std::expected<std::optional<SecretText>, SecretStoreError>
find_secret(SecretName const& name, Prompt prompt, CancelToken const& token = {});
[[nodiscard]] std::expected<void, SecretStoreError> store_secret(SecretName const& name,
                                                                 SecretText const& secret, Prompt prompt);
// Succeeds also when there is none.
[[nodiscard]] std::expected<void, SecretStoreError> remove_secret(SecretName const& name, Prompt prompt);

} // namespace aiselkwin_core::platform
