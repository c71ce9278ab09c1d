#pragma once

// Stream sockets between copies of the program on this machine. Nothing here is reachable from another one.

#include "core/platform/child.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <span>
#include <string_view>

namespace AiSelkwin::platform {

using aiselkwin_core::platform::Descriptor;
using aiselkwin_core::platform::SystemError;

class Connection {
public:
    explicit Connection(Descriptor socket) : socket_(std::move(socket)) {}
    // 0 bytes: the other side has said all it had to say. ETIMEDOUT at the deadline.
    [[nodiscard]] std::expected<std::size_t, SystemError>
    read_some(std::span<char> into, std::chrono::steady_clock::time_point deadline);
    [[nodiscard]] std::expected<void, SystemError> write_all(std::string_view text);
    [[nodiscard]] std::expected<void, SystemError> finish_writing();

private:
    Descriptor socket_;
};

[[nodiscard]] std::expected<Connection, SystemError> connect_loopback(std::uint16_t port,
                                                                      std::chrono::milliseconds timeout);

class Listener {
public:
    [[nodiscard]] static std::expected<Listener, SystemError> open(); // on a port that the system picks
    [[nodiscard]] std::uint16_t port() const { return port_; }
    [[nodiscard]] std::expected<Connection, SystemError> accept() const; // waits; fails once stopped
    void stop() const;                                                   // from any thread

private:
    Listener(Descriptor socket, std::uint16_t port) : socket_(std::move(socket)), port_(port) {}
    Descriptor socket_;
    std::uint16_t port_;
};

} // namespace AiSelkwin::platform
