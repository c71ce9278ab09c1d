#pragma once

// Moves the API keys that the older desktop edition kept in its settings file into the keyring. A key that is
// there already is never replaced, and the older file is left as it is.

#include "core/secrets.h"
#include "core/settings.h"

#include <cstddef>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::legacy_keys {

struct AlreadyImported {};
struct NoOlderFile {};
struct Imported { // the providers' ids
    std::vector<std::string_view> stored;
    std::vector<std::string_view> already_present;
    std::vector<std::string_view> unreadable;
};
struct StoreFailed { // to be tried again at the next start
    std::string_view reason;
};
using KeyImportOutcome = std::variant<AlreadyImported, NoOlderFile, Imported, StoreFailed>;

// Sets `legacy_keys_imported` when it is done for good; the caller saves the settings.
KeyImportOutcome run_import(settings::Settings& settings, std::span<std::filesystem::path const> folders,
                            secrets::KeyStore const& store);

// Opens what the older edition's system protected for its user.
using Unprotect = std::function<std::optional<SecretText>(std::span<std::byte const>)>;
std::optional<SecretText> dpapi_unprotect(std::span<std::byte const> blob);

KeyImportOutcome import_keys(std::string_view old_file, secrets::KeyStore const& store,
                             Unprotect const& unprotect);

} // namespace aiselkwin_core::legacy_keys
