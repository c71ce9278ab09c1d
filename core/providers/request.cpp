/*
 * The steps around a request to a provider: its address is parsed, its key becomes headers, and a
 * refused answer is cut down to what an error message needs. Failures come back as ProviderError,
 * so callers can pass them on as they are.
 */
#include "core/providers/request.h"

#include "core/base/text.h"

#include <algorithm>

namespace aiselkwin_core::providers {

std::expected<net::Url, ProviderError> parse_address(std::string_view text) {
    auto url = net::Url::parse(text);
    if (!url) return std::unexpected(Network{net::client::InvalidUrl{url.error().text}});
    return *std::move(url);
}

std::expected<std::vector<net::client::Header>, ProviderError>
auth_headers(ProviderEntry const& entry, std::optional<SecretText> const& stored) {
    auto const key = stored ? text::trim(stored->view()) : "";
    // A provider without authentication gets no header even if a key is stored. Where the key is
    // optional, a blank one counts as absent and is no error.
    if (entry.auth == AuthKind::None || (entry.auth == AuthKind::BearerIfSet && key.empty()))
        return std::vector<net::client::Header>{};
    if (key.empty()) return std::unexpected(NoApiKey{});
    // A line feed within the key would end the header and begin another, so anything but printable
    // ASCII and tab is refused.
    if (!std::ranges::all_of(key, [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; }))
        return std::unexpected(UnusableKey{});

    if (entry.auth == AuthKind::AnthropicKey)
        return std::vector<net::client::Header>{{"anthropic-version", "2023-06-01"},
                                                {"x-api-key", SecretText(key)}};
    if (entry.auth == AuthKind::GoogleKey)
        return std::vector<net::client::Header>{{"x-goog-api-key", SecretText(key)}};
    SecretText bearer("Bearer ");
    bearer.append(key);
    return std::vector<net::client::Header>{{"authorization", std::move(bearer)}};
}

Refusal read_refusal(net::client::Answer& answer, CancelToken const& token) {
    constexpr std::size_t enough = 65536;
    auto const header = answer.header("retry-after");
    auto const delay = header ? parse_retry_after(*header, std::chrono::system_clock::now()) : std::nullopt;
    return {.status = answer.status(),
            .body = net::client::read_beginning(answer, enough, token),
            .retry_after = delay};
}

} // namespace aiselkwin_core::providers
