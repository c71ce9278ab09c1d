/*
 * Turns a request into an answer by running one Transfer per hop: send() picks the proxy, starts
 * the exchange, waits for its head, and then either rewrites the request for the next hop or wraps
 * the running Transfer in an Answer. The caller pulls the body through next_piece(), which counts
 * the bytes against the cap, or through the read functions built on it. One deadline, taken in
 * send(), covers all hops and the body. Redirections are followed here and not by libcurl, so each
 * target is checked before anything is sent to it.
 */
#include "core/net/client.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/net/transfer.h"
#include "core/platform/proxy.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>

namespace aiselkwin_core::net::client {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// send() fills this by position, so the order of the fields matters. `received` never exceeds
// `max_bytes`, which lets next_piece() subtract one from the other without wrapping around.
struct Answer::State {
    Transfer transfer;
    AnswerHead head;
    std::uint64_t max_bytes;
    std::optional<milliseconds> idle_timeout;
    std::uint64_t received = 0;
};

namespace {

constexpr int most_redirections = 10;

// The first match wins. The view points into `head` and lasts no longer than it does.
std::optional<std::string_view> header_in(AnswerHead const& head, std::string_view name) {
    for (auto const& [key, value] : head.headers)
        if (text::equal_ignoring_ascii_case(key, name)) return value;
    return std::nullopt;
}

// libcurl's own rules for these variables hold when the user has set one; the desktop's settings come second.
bool environment_names_a_proxy(std::string const& scheme) {
    for (auto const& name : {scheme + "_proxy", std::string("HTTPS_PROXY"), std::string("all_proxy"),
                             std::string("ALL_PROXY")}) {
        // The capital name counts for https alone; for http the names looked at are http_proxy,
        // all_proxy and ALL_PROXY.
        if (name == "HTTPS_PROXY" && scheme != "https") continue;
        auto const* const value = std::getenv(name.c_str());
        if (value && *value) return true;
    }
    return false;
}

// An empty text switches proxies off, while none leaves the choice to libcurl. Loopback is settled
// first, so not even a variable can send it through a proxy.
std::optional<std::string> proxy_for(Url const& url, CancelToken const& token) {
    if (is_loopback(url)) return "";
    if (environment_names_a_proxy(url.scheme)) return std::nullopt;
    return platform::system_proxy(url.text(), token);
}

std::optional<std::string> trusted_certificates() {
    auto const* const file = std::getenv("SSL_CERT_FILE"); // as OpenSSL's own programs read it
    return file && *file ? std::optional<std::string>(file) : std::nullopt;
}

bool redirects(std::uint16_t status) {
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

bool same_server(Url const& a, Url const& b) {
    return a.scheme == b.scheme && a.host == b.host && a.port == b.port;
}

// `first` is what the caller asked for, `from` what has just answered. The host of `first` is
// allowed on any port unless the step leaves https; another host must be listed and reached by
// https. With "example.org" listed, "cdn.example.org" passes and "myexample.org" does not, because
// of the added dot.
bool may_follow(Url const& first, Url const& from, Url const& to, std::vector<std::string> const& hosts) {
    bool const loses_encryption = from.scheme == "https" && to.scheme != "https";
    if (to.host == first.host && !loses_encryption) return true;
    if (to.scheme != "https") return false;
    return std::ranges::any_of(hosts, [&](std::string const& listed) {
        auto const host = text::ascii_lower(listed);
        return to.host == host || to.host.ends_with("." + host);
    });
}

// A plain header under another name stays when the server changes; holding its value as SecretText
// is what makes it a credential here.
bool is_credential(Header const& header) {
    return std::holds_alternative<SecretText>(header.value) ||
           text::equal_ignoring_ascii_case(header.name, "authorization") ||
           text::equal_ignoring_ascii_case(header.name, "cookie");
}

void redirect(Request& request, Url target, std::uint16_t status) {
    // This comes before the URL is replaced, as the comparison needs the old one.
    if (!same_server(request.url, target)) std::erase_if(request.headers, is_credential);
    bool const repeats =
        status == 307 || status == 308 || request.method == "GET" || request.method == "HEAD";
    // A POST answered by 303 becomes a GET and loses its body, and with it the headers that
    // described the body. A HEAD stays a HEAD.
    if (!repeats) {
        request.method = "GET";
        request.body.clear();
        std::erase_if(request.headers, [](Header const& header) {
            return text::ascii_lower(header.name).starts_with("content-");
        });
    }
    request.url = std::move(target);
}

// A line break in a value would add a header of its own.
bool can_be_sent(Header const& header) {
    // Where char is signed, the cast keeps bytes of 0x80 and up, as in UTF-8 text, from counting
    // as negative and so as control characters.
    auto const is_control = [](char c) {
        return (static_cast<unsigned char>(c) < 0x20 && c != '\t') || c == 0x7F;
    };
    return !header.name.empty() && header.name.find_first_of(" :;\t") == header.name.npos &&
           std::ranges::none_of(header.name, is_control) && std::ranges::none_of(header.text(), is_control);
}

} // namespace

std::string_view Header::text() const {
    return match(
        value, [](std::string const& open) { return std::string_view(open); },
        [](SecretText const& secret) { return secret.view(); });
}

std::string text_of(ClientError const& error) {
    return match(
        error, [](InvalidUrl const& e) { return "invalid URL: " + e.text; },
        [](BuildFailed const& e) { return "the HTTP client could not be built: " + e.text; },
        [](TimedOut const&) { return std::string("the request timed out"); },
        [](Network const& e) { return "network error: " + e.text; },
        [](Status const& e) { return fmt::format("HTTP status {}", e.code); },
        [](RedirectRefused const& e) {
            return fmt::format("redirection not followed (HTTP status {})", e.code);
        },
        [](TooLarge const& e) { return fmt::format("the answer is larger than {} bytes", e.cap); },
        [](LengthMismatch const& e) {
            return fmt::format("the answer declares {} bytes, not the expected {}", e.declared, e.expected);
        });
}

// Only these two errors know whether a connection stood; the rest give false.
bool never_connected(ClientError const& error) {
    if (auto const* const late = std::get_if<TimedOut>(&error)) return !late->connected;
    if (auto const* const broken = std::get_if<Network>(&error)) return !broken->connected;
    return false;
}

Answer::Answer(std::unique_ptr<State> state) : state_(std::move(state)) {}
// Defined here because State is complete only here, and unique_ptr needs that to delete it.
Answer::Answer(Answer&&) noexcept = default;
Answer& Answer::operator=(Answer&&) noexcept = default;
Answer::~Answer() = default;

std::uint16_t Answer::status() const {
    return state_->head.status;
}

std::optional<std::string_view> Answer::header(std::string_view name) const {
    return header_in(state_->head, name);
}

// A transfer encoding overrides a content length in HTTP, and a length that is no number counts as
// none.
std::optional<std::uint64_t> Answer::declared_length() const {
    if (header("transfer-encoding")) return std::nullopt;
    auto const length = header("content-length");
    return length ? numbers::parse<std::uint64_t>(*length) : std::nullopt;
}

std::uint64_t Answer::max_bytes() const {
    return state_->max_bytes;
}

std::expected<std::optional<std::string>, ClientError> Answer::next_piece(CancelToken const& token) {
    auto event = TRY(state_->transfer.next(state_->idle_timeout, token));
    if (!event) return std::nullopt;
    auto& piece = std::get<std::string>(*event);
    // Subtracting avoids a sum that could overflow. With a cap of 100 and 90 received, a piece of
    // 10 passes and one of 11 is refused whole.
    if (piece.size() > state_->max_bytes - state_->received)
        return std::unexpected(TooLarge{state_->max_bytes});
    state_->received += piece.size();
    return std::move(piece);
}

std::expected<Answer, ClientError> HttpClient::send(Request request, CancelToken const& token) const {
    throw_if_cancelled(token);
    if (!std::ranges::all_of(request.headers, can_be_sent))
        return std::unexpected(Network{"a header holds characters that cannot be sent"});
    // `request.url` changes with each hop, but may_follow() needs to know where it began.
    auto const first = request.url;
    auto const deadline = steady_clock::now() + request.overall_timeout.value_or(config_.overall_timeout);
    for (int redirections = 0;; ++redirections) {
        auto proxy = proxy_for(request.url, token);
        // Rounded up, because libcurl takes 0 ms for no limit at all: with 0.4 ms left it gets 1
        // ms.
        auto const left = std::chrono::ceil<milliseconds>(deadline - steady_clock::now());
        if (left <= milliseconds(0)) return std::unexpected(TimedOut{redirections > 0});
        auto transfer = Transfer::start({.request = request,
                                         .connect_timeout = config_.connect_timeout,
                                         .overall_timeout = left,
                                         .proxy = std::move(proxy),
                                         .certificates = trusted_certificates()});
        if (!transfer) return std::unexpected(BuildFailed{transfer.error()});
        auto event = TRY(transfer->next(request.idle_timeout, token));
        if (!event) return std::unexpected(Network{"the server sent no answer"});
        auto& head = std::get<AnswerHead>(*event);

        // A followed hop drops its Transfer with the body unread. A redirection that may not be
        // followed, or the eleventh in a row, falls through and is returned as the answer;
        // read_answer() then makes RedirectRefused of it.
        if (auto const location = header_in(head, "location"); location && redirects(head.status)) {
            auto target = request.url.join(*location);
            if (target && redirections < most_redirections &&
                may_follow(first, request.url, *target, redirect_hosts_)) {
                redirect(request, *std::move(target), head.status);
                continue;
            }
        }
        return Answer(std::make_unique<Answer::State>(*std::move(transfer), std::move(head),
                                                      config_.max_answer_bytes, request.idle_timeout));
    }
}

std::expected<HttpClient, ClientError> build_client(ClientConfig config,
                                                    std::vector<std::string> redirect_hosts) {
    if (auto const started = start_network_thread(); !started)
        return std::unexpected(BuildFailed{started.error()});
    return HttpClient(config, std::move(redirect_hosts));
}

// Each call makes a client of its own; what they share is the network thread and its connections.
std::expected<HttpClient, ClientError> shared_client() {
    return build_client({});
}

std::expected<void, ClientError> read_answer(Answer& answer, std::optional<std::uint64_t> expected_length,
                                             std::function<Reading(std::string_view)> const& sink,
                                             CancelToken const& token) {
    auto const status = answer.status();
    if (status >= 300 && status < 400) return std::unexpected(RedirectRefused{status});
    if (!answer.success()) return std::unexpected(Status{status});
    // Without a declared length both checks are skipped and the cap is kept by next_piece() alone.
    // `expected_length` is compared with the declared length, not with the bytes that arrive.
    if (auto const declared = answer.declared_length()) {
        if (*declared > answer.max_bytes()) return std::unexpected(TooLarge{answer.max_bytes()});
        if (expected_length && declared != expected_length)
            return std::unexpected(LengthMismatch{.expected = *expected_length, .declared = *declared});
    }
    for (;;) {
        auto const piece = TRY(answer.next_piece(token));
        if (!piece || sink(*piece) == Reading::Stop) return {};
    }
}

std::expected<std::string, ClientError> read_text(Answer& answer, CancelToken const& token) {
    std::string text;
    TRY(read_answer(
        answer, std::nullopt,
        [&](std::string_view piece) {
            text += piece;
            return Reading::GoOn;
        },
        token));
    return text;
}

std::string read_beginning(Answer& answer, std::size_t limit, CancelToken const& token) {
    std::string text;
    while (text.size() < limit) {
        // A failure and the end of the body both leave the loop with what has been gathered. With
        // a limit of 10, pieces of 6 and 8 bytes give the first whole and 4 bytes of the second.
        auto const piece = answer.next_piece(token);
        if (!piece || !*piece) break;
        text += (*piece)->substr(0, limit - text.size());
    }
    return text;
}

bool is_loopback(Url const& url) {
    return url.host == "localhost" || url.host == "[::1]" ||
           (url.host_is_address() && url.host.starts_with("127."));
}

} // namespace aiselkwin_core::net::client
