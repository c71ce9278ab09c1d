/*
 * Takes an address apart into normalised pieces, refusing what does not fit, and puts the pieces
 * together again. Url::parse() and Url::join() both run parse_at(), which cleans the text, takes
 * the scheme, cuts off the fragment and then the query, and either reads a server through
 * read_authority() and read_host() or borrows the base's. The path is folded last, after any
 * joining with the base's folder. Encoding happens while the pieces are stored, so text() and
 * origin() only string them together.
 */
#include "core/net/url.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <fmt/format.h>
#include <memory>
#include <unicode/uidna.h>
#include <vector>

namespace aiselkwin_core::net {

namespace {

// The characters that each part of an address percent-encodes, beside controls and everything beyond ASCII.
constexpr std::string_view in_fragment = " \"<>`";
// None of the encoding sets holds "%", so an escape already there stays: "%20" does not become
// "%2520". join() counts on this when it encodes the folder of a base a second time.
constexpr std::string_view in_query = " \"#<>'";
constexpr std::string_view in_path = " \"#<>?`{}";
constexpr std::string_view in_user_info = " \"#<>?`{}/:;=@[\\]^|";
// Tested after decoding, so "%" here catches the escapes that percent_decoded() left as they were.
constexpr std::string_view never_in_a_host = " \"#%/:<>?@[\\]^`{|}";

std::unexpected<UrlError> refused(std::string_view why) {
    return std::unexpected(UrlError{std::string(why)});
}

bool is_control(char c) {
    return static_cast<unsigned char>(c) < 0x20 || c == 0x7F;
}

void append_encoded(std::string& to, std::string_view text, std::string_view encoded) {
    for (char const c : text)
        if (is_control(c) || static_cast<unsigned char>(c) >= 0x80 || encoded.contains(c))
            fmt::format_to(std::back_inserter(to), "%{:02X}", static_cast<unsigned char>(c));
        else
            to += c;
}

std::string encoded_as(std::string_view text, std::string_view encoded) {
    std::string result;
    append_encoded(result, text, encoded);
    return result;
}

std::string percent_decoded(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        auto const byte = text[i] == '%' && i + 2 < text.size()
                              ? numbers::parse<unsigned char>(text.substr(i + 1, 2), 16)
                              : std::nullopt;
        result += byte ? static_cast<char>(*byte) : text[i];
        if (byte) i += 2;
    }
    return result;
}

// None for what no address here may have.
std::optional<std::uint16_t> port_of(std::string_view scheme) {
    // These two are also the whole list of accepted schemes, as parse_at() refuses one without a
    // port here. The comparison is exact: take_scheme() has already lowered the letters.
    if (scheme == "http") return 80;
    if (scheme == "https") return 443;
    return std::nullopt;
}

// One number of an IPv4 address: decimal, octal with a leading 0, or hexadecimal with 0x.
std::optional<std::uint64_t> ipv4_number(std::string_view text) {
    if (text.starts_with("0x") || text.starts_with("0X"))
        return text.size() == 2 ? 0 : numbers::parse<std::uint64_t>(text.substr(2), 16);
    // The size check keeps "0" itself decimal. "010" is 8, and "08" is no number.
    if (text.size() > 1 && text.starts_with('0')) return numbers::parse<std::uint64_t>(text.substr(1), 8);
    return numbers::parse<std::uint64_t>(text);
}

// A host whose last label is a number is an IPv4 address or nothing: "127.1" is 127.0.0.1.
std::expected<std::optional<std::string>, UrlError> ipv4_address(std::string_view host) {
    auto labels = text::split(host, '.');
    if (labels.size() > 1 && labels.back().empty()) labels.pop_back();
    auto const all_digits = [](std::string_view label) {
        return !label.empty() && label.find_first_not_of("0123456789") == label.npos;
    };
    // Digits that make no number, such as the octal "08", must still end in a refusal below and
    // not pass as a name; hence the test for digits beside the one for numbers.
    if (!all_digits(labels.back()) && !ipv4_number(labels.back())) return std::nullopt;
    if (labels.size() > 4) return refused("invalid IPv4 address");
    std::uint64_t address = 0;
    for (std::size_t i = 0; i < labels.size(); ++i) {
        auto const number = ipv4_number(labels[i]);
        bool const last = i + 1 == labels.size();
        // The last number fills all the bytes that the ones before it leave: in "192.168.257" it
        // has 16 bits, and 257 gives 1.1, so the address is 192.168.1.1. A lone number has all 32
        // bits.
        auto const bits = last ? 8 * (4 - i) : 8;
        if (!number || *number >> bits != 0) return refused("invalid IPv4 address");
        address |= last ? *number : *number << (8 * (3 - i));
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

std::expected<std::string, UrlError> ipv6_address(std::string const& text) {
    in6_addr address{};
    std::array<char, INET6_ADDRSTRLEN> normalised{};
    // inet_pton() stops at the first NUL, so text behind one would be dropped unnoticed without
    // the second test.
    if (inet_pton(AF_INET6, text.c_str(), &address) != 1 || text.contains('\0'))
        return refused("invalid IPv6 address");
    inet_ntop(AF_INET6, &address, normalised.data(), normalised.size());
    return fmt::format("[{}]", normalised.data());
}

// The name as the name servers know it: lower case, other scripts in their ASCII form.
std::expected<std::string, UrlError> ascii_name(std::string const& name) {
    // ICU does nothing when it is handed an error that is already a failure, so one check after
    // both calls covers a failed opening too.
    UErrorCode error = U_ZERO_ERROR;
    std::unique_ptr<UIDNA, decltype(&uidna_close)> const rules(
        uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII, &error),
        uidna_close);
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    std::string ascii(1024, '\0');
    auto const length =
        uidna_nameToASCII_UTF8(rules.get(), name.data(), static_cast<std::int32_t>(name.size()), ascii.data(),
                               static_cast<std::int32_t>(ascii.size()), &info, &error);
    // Browsers accept names with lone hyphens and long or empty labels.
    constexpr auto harmless = UIDNA_ERROR_HYPHEN_3_4 | UIDNA_ERROR_LEADING_HYPHEN |
                              UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_EMPTY_LABEL |
                              UIDNA_ERROR_LABEL_TOO_LONG | UIDNA_ERROR_DOMAIN_NAME_TOO_LONG;
    if (U_FAILURE(error) || (info.errors & ~static_cast<std::uint32_t>(harmless)) != 0)
        return refused("invalid international domain name");
    ascii.resize(static_cast<std::size_t>(length));
    return ascii;
}

std::expected<std::string, UrlError> read_host(std::string_view text) {
    if (text.starts_with('[')) {
        if (!text.ends_with(']')) return refused("invalid IPv6 address");
        return ipv6_address(std::string(text.substr(1, text.size() - 2)));
    }
    if (text.empty()) return refused("empty host");
    auto name = TRY(ascii_name(percent_decoded(text)));
    // Asked again because the mapping drops some characters, such as the soft hyphen, and may
    // leave nothing.
    if (name.empty()) return refused("empty host");
    // This must follow decoding and mapping: "a%2Fb" shows its slash only now. For the same reason
    // the search for an IPv4 address comes last, and "%3127.0.0.1" is found to be 127.0.0.1.
    if (std::ranges::any_of(name, [](char c) { return is_control(c) || never_in_a_host.contains(c); }))
        return refused("invalid domain character");
    auto address = TRY(ipv4_address(name));
    return address ? *std::move(address) : std::move(name);
}

// "user:password@host:port"
std::expected<void, UrlError> read_authority(Url& url, std::string_view text) {
    // The last "@" counts: in "a@b@c" the user is "a%40b" and the host c.
    if (auto const at = text.rfind('@'); at != text.npos) {
        auto const user_info = text.substr(0, at);
        auto const colon = std::min(user_info.find(':'), user_info.size());
        url.user = encoded_as(user_info.substr(0, colon), in_user_info);
        if (colon < user_info.size()) url.password = encoded_as(user_info.substr(colon + 1), in_user_info);
        text.remove_prefix(at + 1);
    }
    auto const bracket = text.rfind(']');
    // Searching from the bracket skips the colons inside an IPv6 address, as in "[::1]:8080".
    auto const colon = text.find(':', bracket == text.npos ? 0 : bracket);
    if (colon != text.npos) {
        auto const digits = text.substr(colon + 1);
        auto const port = numbers::parse<std::uint16_t>(digits);
        if (!digits.empty() && !port) return refused("invalid port number");
        if (port != port_of(url.scheme)) url.port = port;
        text = text.substr(0, colon);
        if (text.empty()) return refused("empty host");
    }
    url.host = TRY(read_host(text));
    return {};
}

bool is_one_dot(std::string_view segment) {
    return segment == "." || text::equal_ignoring_ascii_case(segment, "%2e");
}

bool is_two_dots(std::string_view segment) {
    auto const lower = text::ascii_lower(segment);
    return lower == ".." || lower == ".%2e" || lower == "%2e." || lower == "%2e%2e";
}

// Folds "." and ".." away; a path that ends in one of them ends in "/".
std::string folded_path(std::string path) {
    std::ranges::replace(path, '\\', '/');
    if (path.starts_with('/')) path.erase(0, 1);
    std::vector<std::string_view> kept;
    auto const segments = text::split(path, '/');
    for (std::size_t i = 0; i < segments.size(); ++i) {
        bool const last = i + 1 == segments.size();
        bool const up = is_two_dots(segments[i]);
        // A ".." too many is dropped at the root: "/../x" is "/x". As the last segment it leaves
        // an empty one, so "/a/b/.." becomes "/a/".
        if (up && !kept.empty()) kept.pop_back();
        if (!up && !is_one_dot(segments[i]))
            kept.push_back(segments[i]);
        else if (last)
            kept.emplace_back();
    }
    std::string folded;
    for (auto const segment : kept) {
        folded += '/';
        append_encoded(folded, segment, in_path);
    }
    return folded;
}

// What browsers drop without a word: spaces and controls around the address, line breaks and tabs in it.
std::string cleaned(std::string_view text) {
    while (!text.empty() && static_cast<unsigned char>(text.front()) <= ' ')
        text.remove_prefix(1);
    while (!text.empty() && static_cast<unsigned char>(text.back()) <= ' ')
        text.remove_suffix(1);
    std::string result(text);
    // Done before the scheme is read, so that one broken by a line break is still recognised and
    // judged as a whole.
    std::erase_if(result, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
    return result;
}

// Moves `text` past the colon only on success. "a/b:c" has no scheme and stays a relative
// reference, but "localhost:8080" has the scheme "localhost", which parse_at() refuses.
std::optional<std::string> take_scheme(std::string_view& text) {
    auto const colon = text.find(':');
    if (colon == text.npos || colon == 0 || !text::is_ascii_letter(text[0])) return std::nullopt;
    for (char const c : text.substr(0, colon))
        if (!text::is_ascii_letter(c) && !text::is_ascii_digit(c) && !std::string_view("+-.").contains(c))
            return std::nullopt;
    auto scheme = text::ascii_lower(text.substr(0, colon));
    text.remove_prefix(colon + 1);
    return scheme;
}

// Browsers take both slashes for one another, and any number of them for two.
constexpr std::string_view slashes = "/\\";

std::expected<Url, UrlError> parse_at(Url const* base, std::string_view input) {
    auto const clean = cleaned(input);
    std::string_view rest = clean;
    auto const scheme = take_scheme(rest);
    if (!scheme && !base) return refused("relative URL without a base");
    Url url;
    url.scheme = scheme ? *scheme : base->scheme;
    if (!port_of(url.scheme))
        return std::unexpected(UrlError{"unsupported scheme " + url.scheme, url.scheme});

    // The fragment goes first, since a "?" behind "#" is part of it.
    if (auto const hash = rest.find('#'); hash != rest.npos) {
        url.fragment = encoded_as(rest.substr(hash + 1), in_fragment);
        rest = rest.substr(0, hash);
    }
    if (auto const mark = rest.find('?'); mark != rest.npos) {
        url.query = encoded_as(rest.substr(mark + 1), in_query);
        rest = rest.substr(0, mark);
    }

    auto const leading = std::min(rest.find_first_not_of(slashes), rest.size());
    // With a scheme, only the base's own and no slash stay on its server: "https:page" on an https
    // page. Without one, up to one slash does; "//b.com/x" names another server under the base's
    // scheme.
    bool const on_same_server = base && (scheme ? *scheme == base->scheme && leading == 0 : leading < 2);
    if (!on_same_server) {
        rest.remove_prefix(leading);
        auto const end = std::min(rest.find_first_of(slashes), rest.size());
        TRY(read_authority(url, rest.substr(0, end)));
        url.path = folded_path(std::string(rest.substr(end)));
        return url;
    }
    url.user = base->user;
    url.password = base->password;
    url.host = base->host;
    url.port = base->port;
    // An empty path keeps the base's page: "?q" replaces its query, "#x" keeps it. The base's
    // fragment is not carried over.
    if (rest.empty()) {
        url.path = base->path;
        if (!url.query) url.query = base->query;
        return url;
    }
    // From "/a/b/d", "../c" is put behind "/a/b/" and folds to "/a/c". A leading slash starts at
    // the root instead.
    auto const folder = leading == 0 ? base->path.substr(0, base->path.rfind('/') + 1) : "";
    url.path = folded_path(folder + std::string(rest));
    return url;
}

} // namespace

std::expected<Url, UrlError> Url::parse(std::string_view text) {
    return parse_at(nullptr, text);
}

std::expected<Url, UrlError> Url::join(std::string_view reference) const {
    return parse_at(this, reference);
}

std::string Url::origin() const {
    auto result = scheme + "://" + host;
    if (port) result += fmt::format(":{}", *port);
    return result;
}

std::string Url::text() const {
    auto result = scheme + "://";
    if (!user.empty() || !password.empty()) result += user + (password.empty() ? "" : ":" + password) + "@";
    result += host;
    if (port) result += fmt::format(":{}", *port);
    result += path;
    // An empty query still writes its "?", since it differs from none.
    if (query) result += "?" + *query;
    if (fragment) result += "#" + *fragment;
    return result;
}

bool Url::host_is_address() const {
    in_addr address{};
    // Enough for a Url from parse(): names cannot contain "[", and short or hexadecimal IPv4 forms
    // have already become four decimal numbers, the only form inet_pton() takes.
    return host.starts_with('[') || inet_pton(AF_INET, host.c_str(), &address) == 1;
}

// Takes raw names and values: a "%" in them becomes "%25", so text that is already encoded would
// be encoded twice. To "a=1" the pair b, "x y" adds "&b=x+y".
void Url::add_query(std::span<std::pair<std::string_view, std::string_view> const> pairs) {
    auto const append = [this](std::string_view text) {
        for (char const c : text)
            if (text::is_ascii_letter(c) || text::is_ascii_digit(c) || std::string_view("*-._").contains(c))
                *query += c;
            else if (c == ' ')
                *query += '+';
            else
                *query += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    };
    for (auto const& [name, value] : pairs) {
        if (!query) query = "";
        if (!query->empty()) *query += '&';
        append(name);
        *query += '=';
        append(value);
    }
}

} // namespace aiselkwin_core::net
