#pragma once

// Every HTTP request of the program. send() waits for the head of the answer; the body then arrives piece by
// piece on the caller's own thread, and dropping the Answer ends the transfer. Connections are kept between
// requests, whoever sends them.
//
//   auto const client = TRY(client::shared_client());
//   auto answer = TRY(client.send({.url = url, .headers = {{"x-api-key", key}}}, token));
//   auto const text = TRY(client::read_text(answer, token));

#include "core/base/cancel.h"
#include "core/base/secret_text.h"
#include "core/net/url.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::net::client {

struct InvalidUrl {
    std::string text;
    bool operator==(InvalidUrl const&) const = default;
};
struct BuildFailed {
    std::string text;
    bool operator==(BuildFailed const&) const = default;
};
struct TimedOut {
    bool connected = true; // false: the server was never reached
    bool operator==(TimedOut const&) const = default;
};
struct Network {
    std::string text;
    bool connected = true;
    bool operator==(Network const&) const = default;
};
struct Status {
    std::uint16_t code;
    bool operator==(Status const&) const = default;
};
struct RedirectRefused {
    std::uint16_t code;
    bool operator==(RedirectRefused const&) const = default;
};
struct TooLarge {
    std::uint64_t cap;
    bool operator==(TooLarge const&) const = default;
};
struct LengthMismatch {
    std::uint64_t expected, declared;
    bool operator==(LengthMismatch const&) const = default;
};
using ClientError = std::variant<InvalidUrl, BuildFailed, TimedOut, Network, Status, RedirectRefused,
                                 TooLarge, LengthMismatch>;
std::string text_of(ClientError const& error); // "the request timed out"
// The server could not be reached at all: refused, unknown, or no connection in time.
bool never_connected(ClientError const& error);

struct ClientConfig {
    std::uint64_t max_answer_bytes = 16 * 1024 * 1024;
    std::chrono::milliseconds connect_timeout = std::chrono::seconds(10); // with the TLS handshake
    std::chrono::milliseconds overall_timeout = std::chrono::seconds(60); // until the body has been read
};

// A secret value is wiped after use and never follows a redirection to another server.
struct Header {
    std::string name;
    std::variant<std::string, SecretText> value;
    [[nodiscard]] std::string_view text() const;
};

struct Request {
    Url url;
    std::string method = "GET";
    std::vector<Header> headers;
    std::string body;
    std::optional<std::chrono::milliseconds> overall_timeout; // instead of the client's
    std::optional<std::chrono::milliseconds> idle_timeout;    // the longest silence of the server
};

// An answer whose head has arrived. A refusing status is an answer too: read_answer() makes an error of it.
class Answer {
public:
    Answer(Answer&&) noexcept;
    Answer& operator=(Answer&&) noexcept;
    ~Answer(); // ends the transfer if it still runs

    [[nodiscard]] std::uint16_t status() const;
    [[nodiscard]] bool success() const { return status() >= 200 && status() < 300; }
    [[nodiscard]] std::optional<std::string_view> header(std::string_view name) const;
    [[nodiscard]] std::optional<std::uint64_t> declared_length() const;
    [[nodiscard]] std::uint64_t max_bytes() const; // the client's cap

    // Waits for the next piece of the body; none at its end. TooLarge once the body passes the client's cap.
    [[nodiscard]] std::expected<std::optional<std::string>, ClientError> next_piece(CancelToken const& token);

private:
    friend class HttpClient;
    struct State;
    explicit Answer(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

// Cheap to copy; usable from any thread.
class HttpClient {
public:
    // Follows redirections on the same server, to the client's redirect hosts, and nowhere else: any other
    // one is the answer. Throws Cancelled within milliseconds when the token asks.
    [[nodiscard]] std::expected<Answer, ClientError> send(Request request, CancelToken const& token) const;
    [[nodiscard]] ClientConfig const& config() const { return config_; }

private:
    friend std::expected<HttpClient, ClientError> build_client(ClientConfig, std::vector<std::string>);
    HttpClient(ClientConfig config, std::vector<std::string> redirect_hosts)
        : config_(config), redirect_hosts_(std::move(redirect_hosts)) {}
    ClientConfig config_;
    std::vector<std::string> redirect_hosts_;
};

// The client for ordinary requests.
[[nodiscard]] std::expected<HttpClient, ClientError> shared_client();
// `redirect_hosts`: further hosts, with their subdomains, to which an https redirection may lead.
[[nodiscard]] std::expected<HttpClient, ClientError>
build_client(ClientConfig config, std::vector<std::string> redirect_hosts = {});

enum class Reading { GoOn, Stop };
// Refuses a bad status or length before it reads the body. Stopping early is a success.
[[nodiscard]] std::expected<void, ClientError>
read_answer(Answer& answer, std::optional<std::uint64_t> expected_length,
            std::function<Reading(std::string_view)> const& sink, CancelToken const& token);
[[nodiscard]] std::expected<std::string, ClientError> read_text(Answer& answer, CancelToken const& token);
// What a server says about its refusal: at most so many bytes, and what came before a failure.
std::string read_beginning(Answer& answer, std::size_t limit, CancelToken const& token);

bool is_loopback(Url const& url);

} // namespace aiselkwin_core::net::client
