/*
 * Wraps IPv4 stream sockets on the loopback address and returns failures as a SystemError. A
 * Listener takes a port from the system and accepts on it, connect_loopback() reaches such a port
 * within a time limit, and both give a Connection that holds the socket. Connecting and reading
 * wait in wait_for() against a deadline of the steady clock, which changes of the wall clock do
 * not move. accept() has no deadline: stop() ends its wait.
 */
#include "app/platform/loopback.h"

#include "core/base/result.h"

#include <algorithm>
#include <cerrno>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

namespace AiSelkwin::platform {

namespace {

using Clock = std::chrono::steady_clock;

sockaddr_in loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

std::expected<Descriptor, SystemError> new_socket(int flags) {
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
    if (!socket) return std::unexpected(SystemError{errno});
    return socket;
}

std::expected<void, SystemError> wait_for(Descriptor const& socket, short event, Clock::time_point deadline) {
    for (;;) {
        // Rounded up: with 0.4 ms left, cutting off would give 0 and report the timeout too early.
        auto const left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
        if (left <= 0) return std::unexpected(SystemError{ETIMEDOUT});
        pollfd wait{socket.get(), event, 0};
        // The cap keeps the number within poll's int. A longer wait takes more rounds: 90 seconds
        // are polled as 60 and then 30.
        int const ready = poll(&wait, 1, static_cast<int>(std::min<std::int64_t>(left, 60'000)));
        // poll also reports errors and hang-ups that were not asked for. They count as ready, and
        // the caller's next call on the socket finds out which it was.
        if (ready > 0) return {};
        if (ready < 0 && errno != EINTR) return std::unexpected(SystemError{errno});
    }
}

} // namespace

std::expected<std::size_t, SystemError> Connection::read_some(std::span<char> into,
                                                              Clock::time_point deadline) {
    for (;;) {
        TRY(wait_for(socket_, POLLIN, deadline));
        // An accepted socket is a blocking one, and readiness can be gone again by now. Without
        // MSG_DONTWAIT the call could outlast the deadline; with it, EAGAIN leads back to waiting.
        ssize_t const count = recv(socket_.get(), into.data(), into.size(), MSG_DONTWAIT);
        if (count >= 0) return static_cast<std::size_t>(count);
        if (errno != EINTR && errno != EAGAIN) return std::unexpected(SystemError{errno});
    }
}

std::expected<void, SystemError> Connection::write_all(std::string_view text) {
    while (!text.empty()) {
        // send may take only a part: if it takes 4 of 10 bytes, the next round offers the other 6.
        // MSG_NOSIGNAL makes a closed connection an EPIPE error, where SIGPIPE would by default
        // end the program.
        ssize_t const count = send(socket_.get(), text.data(), text.size(), MSG_NOSIGNAL);
        if (count < 0 && errno != EINTR) return std::unexpected(SystemError{errno});
        if (count > 0) text.remove_prefix(static_cast<std::size_t>(count));
    }
    return {};
}

std::expected<void, SystemError> Connection::finish_writing() {
    // Closes only the sending half, so the other side reads to the end and its reply can still be
    // read here.
    if (shutdown(socket_.get(), SHUT_WR) != 0) return std::unexpected(SystemError{errno});
    return {};
}

std::expected<Connection, SystemError> connect_loopback(std::uint16_t port,
                                                        std::chrono::milliseconds timeout) {
    Descriptor socket = TRY(new_socket(SOCK_NONBLOCK));
    auto const address = loopback(port);
    if (connect(socket.get(), reinterpret_cast<sockaddr const*>(&address), sizeof address) != 0) {
        if (errno != EINPROGRESS) return std::unexpected(SystemError{errno});
        // Writable only means that the attempt is over. How it went stands in SO_ERROR, for
        // example ECONNREFUSED where nobody listens.
        TRY(wait_for(socket, POLLOUT, Clock::now() + timeout));
        int error = 0;
        socklen_t size = sizeof error;
        getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
        if (error != 0) return std::unexpected(SystemError{error});
    }
    return Connection(std::move(socket));
}

std::expected<Listener, SystemError> Listener::open() {
    Descriptor socket = TRY(new_socket(0));
    auto address = loopback(0);
    socklen_t size = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    // Port 0 lets the system choose, and getsockname writes its choice back into address. The
    // chain stops at the first failure, so errno belongs to that call.
    if (bind(socket.get(), any, size) != 0 || listen(socket.get(), 8) != 0 ||
        getsockname(socket.get(), any, &size) != 0)
        return std::unexpected(SystemError{errno});
    return Listener(std::move(socket), ntohs(address.sin_port));
}

std::expected<Connection, SystemError> Listener::accept() const {
    Descriptor socket(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!socket) return std::unexpected(SystemError{errno});
    return Connection(std::move(socket));
}

void Listener::stop() const {
    // shutdown wakes a thread that blocks in accept4, which closing would not do reliably. The
    // descriptor also stays taken, so its number cannot pass to another file meanwhile.
    shutdown(socket_.get(), SHUT_RDWR);
}

} // namespace AiSelkwin::platform
