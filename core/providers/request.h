#pragma once

// What all requests to providers share: where they go, how the key travels, and what a refusal said.

#include "core/base/secret_text.h"
#include "core/net/client.h"
#include "core/providers/catalog.h"
#include "core/providers/error.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::providers {

[[nodiscard]] std::expected<net::Url, ProviderError> parse_address(std::string_view text);

// A blank key is none. Fails when the provider needs one, or when a header cannot carry it.
[[nodiscard]] std::expected<std::vector<net::client::Header>, ProviderError>
auth_headers(ProviderEntry const& entry, std::optional<SecretText> const& key);

struct Refusal {
    std::uint16_t status;
    std::string body; // its beginning
    std::optional<std::chrono::nanoseconds> retry_after;
};
Refusal read_refusal(net::client::Answer& answer, CancelToken const& token);

} // namespace aiselkwin_core::providers
