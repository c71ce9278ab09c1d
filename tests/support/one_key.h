#pragma once

// Key stores without a keyring.

#include "core/secrets.h"
#include "tests/support/http_server.h"

#include <memory>
#include <string_view>

namespace aiselkwin_tests {

// Every provider has the same key.
std::shared_ptr<aiselkwin_core::secrets::KeyStore const> one_key(std::string_view key);
// The desktop asks for the keyring's password, and nobody types it. `asked` opens once it does.
std::shared_ptr<aiselkwin_core::secrets::KeyStore const> awaited_key(Gate asked);

} // namespace aiselkwin_tests
