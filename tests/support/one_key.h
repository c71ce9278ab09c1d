#pragma once

// A key store without a keyring: every provider has the same key.

#include "core/secrets.h"

#include <memory>
#include <string_view>

namespace aiselkwin_tests {

std::shared_ptr<aiselkwin_core::secrets::KeyStore const> one_key(std::string_view key);

} // namespace aiselkwin_tests
