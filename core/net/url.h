#pragma once

// Web addresses, read the way browsers read them (the WHATWG URL Standard), so that an address which was
// checked is the very address that is opened. libcurl's own reader keeps letter case and "%2e%2e" as they stand,
// and finds b.com in "http://a.com\@b.com", where a browser finds a.com.

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace aiselkwin_core::net {

struct UrlError {
    std::string text;                    // "relative URL without a base"
    std::optional<std::string> scheme{}; // where it is another one than http and https
    bool operator==(UrlError const&) const = default;
};

// Made by parse(): every part is normalised, percent-encoded ASCII.
struct Url {
    std::string scheme; // "http" or "https"
    std::string user;
    std::string password;
    std::string host;                  // lower case; an IPv6 address keeps its brackets
    std::optional<std::uint16_t> port; // none when it is the scheme's own
    std::string path;                  // begins with "/"
    std::optional<std::string> query;
    std::optional<std::string> fragment;

    [[nodiscard]] static std::expected<Url, UrlError> parse(std::string_view text);
    // What a link or a redirection found at this address leads to.
    [[nodiscard]] std::expected<Url, UrlError> join(std::string_view reference) const;

    [[nodiscard]] std::string text() const;
    // "http://127.0.0.1:11434"; without the port if it is the default.
    [[nodiscard]] std::string origin() const;
    [[nodiscard]] bool host_is_address() const; // an IP address, not a name

    // Adds "name=value" pairs as a form would.
    void add_query(std::span<std::pair<std::string_view, std::string_view> const> pairs);

    bool operator==(Url const&) const = default;
};

} // namespace aiselkwin_core::net
