#pragma once

// One HTTP exchange with one server. All exchanges of the program are moved by one thread, "slk-net", which
// keeps connections for the next request; it only moves bytes and never waits for a caller: a caller that
// reads slowly pauses its own exchange.

#include "core/base/channel.h"
#include "core/base/result.h"
#include "core/net/client.h"

#include <atomic>
#include <memory>

namespace aiselkwin_core::net {

struct AnswerHead {
    std::uint16_t status = 0;
    std::vector<std::pair<std::string, std::string>> headers;
};

struct TransferOptions {
    client::Request request;
    std::chrono::milliseconds connect_timeout{};
    std::chrono::milliseconds overall_timeout{};
    std::optional<std::string> proxy;        // none: the environment decides; empty: never a proxy
    std::optional<std::string> certificates; // a file of trusted certificates instead of the system's
};

class Transfer {
public:
    // Fails only when the network thread cannot start, with the system's words.
    [[nodiscard]] static std::expected<Transfer, std::string> start(TransferOptions options);
    Transfer(Transfer&&) = default;
    Transfer& operator=(Transfer&& other) noexcept;
    ~Transfer(); // abandons what has not arrived yet, without waiting

    // The head comes first, then the body in pieces; none at the end. TimedOut when the server is silent for
    // longer than `idle_timeout`.
    using Event = std::variant<AnswerHead, std::string>;
    [[nodiscard]] std::expected<std::optional<Event>, client::ClientError>
    next(std::optional<std::chrono::milliseconds> idle_timeout, CancelToken const& token);

    struct Shared; // with the network thread

private:
    Transfer(std::shared_ptr<Shared> shared, Receiver<Event> events)
        : shared_(std::move(shared)), events_(std::move(events)) {}
    void abandon();
    std::shared_ptr<Shared> shared_;
    Receiver<Event> events_;
};

// Starts the network thread unless it runs already.
[[nodiscard]] std::expected<void, std::string> start_network_thread();

} // namespace aiselkwin_core::net
