#pragma once

// Where a provider is reached. The user may give the address of a server of their own; it is checked here,
// before it is saved and before anything is sent to it.

#include "core/providers/catalog.h"

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::providers {

struct EmptyAddress {
    bool operator==(EmptyAddress const&) const = default;
};
struct MissingScheme {
    bool operator==(MissingScheme const&) const = default;
};
struct BadScheme {
    std::string scheme;
    bool operator==(BadScheme const&) const = default;
};
struct NoHost {
    bool operator==(NoHost const&) const = default;
};
struct HasCredentials {
    bool operator==(HasCredentials const&) const = default;
};
struct NotAUrl {
    bool operator==(NotAUrl const&) const = default;
};
using AddressError = std::variant<EmptyAddress, MissingScheme, BadScheme, NoHost, HasCredentials, NotAUrl>;
std::string text_of(AddressError const& error); // "the server address has no host"

std::string_view trim_trailing_slashes(std::string_view text);

// The address in its normal form, ready for a path to be appended: no "/" at its end, no query, no fragment.
[[nodiscard]] std::expected<std::string, AddressError> parse_base_url(std::string_view text);

namespace catalog {

// `local_server` is the settings' address of the local model server.
[[nodiscard]] std::expected<std::string, AddressError>
base_url_for(ProviderEntry const& entry, std::string_view local_server,
             std::optional<std::string_view> custom = std::nullopt);

} // namespace catalog
} // namespace aiselkwin_core::providers
