/*
 * Checks and normalises server addresses, and picks which address a provider is reached at.
 * base_url_for sends the local or custom address through parse_base_url, which either returns text
 * that a path can be appended to or names what is wrong; text_of words that error for people.
 */
#include "core/providers/base_address.h"

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/net/url.h"

#include <algorithm>

namespace aiselkwin_core::providers {

namespace {

// "server:8080" reads as the scheme "server" and the path "8080".
bool is_host_and_port(std::string_view text) {
    auto const parts = text::split_once(text, ":");
    if (!parts || text.contains("://")) return false;
    // For "server:8080/v1" the part behind the first colon is "8080/v1" and the port "8080".
    // Without a slash find gives npos, and substr takes everything.
    auto const port = parts->second.substr(0, parts->second.find('/'));
    return !port.empty() && std::ranges::all_of(port, text::is_ascii_digit);
}

} // namespace

std::string text_of(AddressError const& error) {
    return match(
        error, [](EmptyAddress) { return std::string("the server address is empty"); },
        [](MissingScheme) { return std::string("the server address must start with http:// or https://"); },
        [](BadScheme const& e) {
            return "the scheme \"" + e.scheme + ":\" is not allowed: only http:// and https:// are";
        },
        [](NoHost) { return std::string("the server address has no host"); },
        [](HasCredentials) {
            return std::string("the server address must not carry a user name or a password");
        },
        [](NotAUrl) { return std::string("the server address is not a valid URL"); });
}

std::string_view trim_trailing_slashes(std::string_view text) {
    return text.substr(0, text.find_last_not_of('/') + 1);
}

std::expected<std::string, AddressError> parse_base_url(std::string_view text) {
    text = text::trim(text);
    if (text.empty()) return std::unexpected(EmptyAddress{});
    auto url = net::Url::parse(text);
    if (!url) {
        if (is_host_and_port(text)) return std::unexpected(MissingScheme{});
        if (auto& scheme = url.error().scheme) return std::unexpected(BadScheme{*std::move(scheme)});
        auto const parts = text::split_once(text, "://");
        if (!parts) return std::unexpected(MissingScheme{});
        if (parts->second.empty() || parts->second.starts_with('/')) return std::unexpected(NoHost{});
        return std::unexpected(NotAUrl{});
    }
    if (!url->user.empty() || !url->password.empty()) return std::unexpected(HasCredentials{});
    // A path is appended to the result; behind a query or a fragment it would be lost.
    url->query.reset();
    url->fragment.reset();
    return std::string(trim_trailing_slashes(url->text()));
}

std::expected<std::string, AddressError> catalog::base_url_for(ProviderEntry const& entry,
                                                               std::string_view local_server,
                                                               std::optional<std::string_view> custom) {
    if (entry.address == AddressKind::LocalServer) return parse_base_url(local_server);
    // A custom address that is missing or blank falls through to the entry's own, which is
    // returned as it stands, without parsing.
    if (entry.address == AddressKind::Custom && custom && !text::trim(*custom).empty())
        return parse_base_url(*custom);
    return std::string(entry.base_address);
}

} // namespace aiselkwin_core::providers
