/*
 * Serves scripted HTTP/1.1 answers on a loopback port, plain or over TLS. One thread accepts
 * clients and gives each a connection with its own thread, which reads a request, records it,
 * finds the script for its path and lets that script answer through an Exchange. Scripts, recorded
 * requests and the connection count are shared with the test under one mutex. The destructor ends
 * everything by a stop request and by shutting the sockets down, which releases the threads that
 * still wait.
 */
#include "tests/support/http_server.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "tests/support/http_server_tls.h"

#include <arpa/inet.h>
#include <csignal>
#include <fmt/format.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <stdexcept>
#include <sys/socket.h>

namespace aiselkwin_tests {

using namespace aiselkwin_core;

namespace {

// Thrown when a write or a handshake fails, to get out of a script from any depth; serve() takes
// it as an ordinary end.
struct ClientLeft {};

// Gives the first match. A missing header and an empty one look the same to the caller.
std::string value_in(Headers const& headers, std::string_view name) {
    for (auto const& [key, value] : headers)
        if (text::equal_ignoring_ascii_case(key, name)) return value;
    return "";
}

// Writing to a client that has gone raises SIGPIPE, which would end the whole test process. With
// the signal blocked the write merely fails, and write() turns that into ClientLeft.
void ignore_broken_pipes() { // on this thread: OpenSSL cannot be told to
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

} // namespace

// Reads requests from one client and answers them, one after another.
class Connection {
public:
    Connection(HttpServer& server, platform::Descriptor socket, int number)
        : server_(server), socket_(std::move(socket)), number_(number) {}

    void serve() {
        ignore_broken_pipes();
        try {
            if (server_.tls_) shake_hands();
            while (auto request = read_request())
                if (!answer(std::move(*request))) break;
        } catch (ClientLeft const&) {
            // A client may leave whenever it likes.
        }
        tls_.reset();
        leave();
    }

    // Shuts the socket down without closing it. The server's destructor calls this from another
    // thread, and the descriptor has to stay valid while this connection's thread may still use
    // it.
    void leave() const { shutdown(socket_.get(), SHUT_RDWR); }

    void write(std::string_view bytes) const {
        while (!bytes.empty()) {
            auto const count = tls_ ? SSL_write(tls_.get(), bytes.data(), static_cast<int>(bytes.size()))
                                    : ::send(socket_.get(), bytes.data(), bytes.size(), 0);
            if (count <= 0) throw ClientLeft{};
            bytes.remove_prefix(static_cast<std::size_t>(count));
        }
    }

    void wait_until_client_leaves() const {
        // Data from the client does not end the wait, only its closing or an error does, or
        // leave() called from the server's destructor. A poll that fails, as when a signal
        // interrupts it, is repeated.
        pollfd waiting{.fd = socket_.get(), .events = POLLRDHUP, .revents = 0};
        while (poll(&waiting, 1, -1) < 0) {
        }
    }

    [[nodiscard]] CancelToken ending() const { return server_.ending_.get_token(); }

private:
    void shake_hands() {
        tls_.reset(SSL_new(server_tls()));
        SSL_set_fd(tls_.get(), socket_.get());
        if (SSL_accept(tls_.get()) != 1) throw ClientLeft{};
        std::lock_guard const lock(server_.mutex_);
        ++server_.connections_;
    }

    bool read_more() {
        char buffer[16 * 1024];
        auto const count = tls_ ? SSL_read(tls_.get(), buffer, sizeof buffer)
                                : recv(socket_.get(), buffer, sizeof buffer, 0);
        if (count > 0) unread_.append(buffer, static_cast<std::size_t>(count));
        return count > 0;
    }

    // Bytes beyond the request stay in the buffer for the next call, since a client may send two
    // requests together. With the blank line found at 40 and a Content-Length of 5, the body
    // starts at 44 and 49 bytes are needed. A client that leaves before that gives no request at
    // all.
    std::optional<ReceivedRequest> read_request() {
        while (!unread_.contains("\r\n\r\n"))
            if (!read_more()) return std::nullopt;
        auto const head_end = unread_.find("\r\n\r\n");
        ReceivedRequest request{.connection = number_};
        auto const lines = text::lines(std::string_view(unread_).substr(0, head_end));
        auto const words = text::split(lines.front(), ' ');
        request.method = words.at(0);
        request.target = words.at(1);
        for (std::size_t i = 1; i < lines.size(); ++i)
            if (auto const header = text::split_once(lines[i], ":"))
                request.headers.emplace_back(header->first, text::trim(header->second));
        auto const length = numbers::parse<std::size_t>(request.header("content-length")).value_or(0);
        while (unread_.size() < head_end + 4 + length)
            if (!read_more()) return std::nullopt;
        request.body = unread_.substr(head_end + 4, length);
        unread_.erase(0, head_end + 4 + length);
        return request;
    }

    bool answer(ReceivedRequest request) {
        // Recorded before the script runs, so a test can wait for a request whose answer is still
        // being held back.
        server_.record(request);
        auto const script = server_.script_for(request.path());
        Exchange exchange(*this, std::move(request));
        try {
            script(exchange);
        } catch (Cancelled const&) {
            return false;
        }
        // A script that sent nothing still gives a default answer, and a chunked body left open is
        // finished, so the client is not kept waiting. The connection then serves its next request
        // unless the script cut it.
        if (exchange.state_ == Exchange::State::Waiting) exchange.answer({});
        exchange.end();
        return !cut_;
    }

    friend class Exchange;
    HttpServer& server_;
    platform::Descriptor socket_;
    int number_;
    std::unique_ptr<SSL, decltype(&SSL_free)> tls_{nullptr, SSL_free};
    std::string unread_;
    bool cut_ = false;
};

std::string ReceivedRequest::path() const {
    return target.substr(0, target.find('?'));
}

std::string ReceivedRequest::header(std::string_view name) const {
    return value_in(headers, name);
}

// A gate stays open once opened, so it makes no difference whether the waiting or the opening
// comes first.
void Gate::open() const {
    std::lock_guard const lock(state_->mutex);
    state_->open = true;
    state_->changed.notify_all();
}

void Gate::wait(CancelToken const& token) const {
    std::unique_lock lock(state_->mutex);
    // The wait also ends when the token is stopped. It gives false only if the gate is still
    // closed then.
    if (!state_->changed.wait(lock, token, [&] { return state_->open; })) throw Cancelled{};
}

void Exchange::answer(PlainAnswer const& answer) {
    auto headers = answer.headers;
    // A length given by the test is kept even if it does not fit the body, so a wrong one can be
    // declared on purpose. The header also makes begin() choose a plain body over a chunked one.
    if (value_in(headers, "content-length").empty())
        headers.emplace_back("Content-Length", std::to_string(answer.body.size()));
    begin(answer.status, headers);
    // The answer to HEAD declares the length that the body would have, but must not carry the
    // body.
    if (request.method != "HEAD") connection_.write(answer.body);
    state_ = State::Over;
}

void Exchange::begin(int status, Headers const& headers) {
    // Without a Content-Length the client could not tell where the body ends, so it goes out in
    // chunks. The state set below tells send() and end() which form to use.
    bool const chunked = value_in(headers, "content-length").empty();
    auto head = fmt::format("HTTP/1.1 {} Scripted\r\n", status);
    for (auto const& [name, value] : headers)
        head += fmt::format("{}: {}\r\n", name, value);
    head += chunked ? "Transfer-Encoding: chunked\r\n\r\n" : "\r\n";
    connection_.write(head);
    state_ = chunked ? State::SendingChunks : State::SendingPlain;
}

void Exchange::send(std::string_view piece) {
    if (state_ == State::Waiting) begin();
    if (state_ == State::SendingPlain) return connection_.write(piece);
    // A chunk starts with its size in hexadecimal: 26 bytes begin with "1a". An empty piece is
    // left out, because a chunk of size zero would end the body.
    if (!piece.empty()) connection_.write(fmt::format("{:x}\r\n{}\r\n", piece.size(), piece));
}

void Exchange::end() {
    // The state is over before anything is written, so a second call does nothing.
    if (std::exchange(state_, State::Over) == State::SendingChunks) connection_.write("0\r\n\r\n");
}

void Exchange::cut() {
    // Marked as over so that end() adds no final chunk, which would make a broken body look
    // complete.
    state_ = State::Over;
    connection_.cut_ = true;
    connection_.leave();
}

void Exchange::wait_for(Gate const& gate) const {
    gate.wait(connection_.ending());
}

void Exchange::wait_until_client_leaves() const {
    connection_.wait_until_client_leaves();
}

HttpServer::HttpServer(Security security) : tls_(security == Security::Tls) {
    if (tls_) server_tls();
    listener_ = platform::Descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // Port 0 lets the system pick a free one, so several servers can run side by side.
    // getsockname() then writes the chosen port into the same address.
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    if (bind(listener_.get(), any, size) != 0 || listen(listener_.get(), 64) != 0 ||
        getsockname(listener_.get(), any, &size) != 0)
        throw std::runtime_error("the test server cannot listen");
    port_ = ntohs(address.sin_port);
    // Started last, since the thread uses the listening socket at once.
    accepting_ = start_thread("test-server", [this] { accept_connections(); }).value();
}

HttpServer::~HttpServer() {
    // The order matters. The stop request frees scripts that wait at a gate, and the shutdown
    // makes accept4() fail, which ends the accepting thread. Only after that thread is joined does
    // nothing add to the list of connections, so it can be read without a lock. All clients are
    // cut off before the first join, which could otherwise wait for a thread blocked on its
    // socket.
    ending_.request_stop();
    shutdown(listener_.get(), SHUT_RDWR);
    accepting_.join();
    for (auto const& [connection, thread] : open_)
        connection->leave();
    for (auto const& [connection, thread] : open_)
        thread.join();
}

void HttpServer::accept_connections() {
    for (int number = 1;; ++number) {
        platform::Descriptor client(accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!client) return;
        int const at_once = 1; // a piece that a script sends must not wait for the next
        setsockopt(client.get(), IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
        // A TLS client is counted after its handshake instead, so one that breaks it off does not
        // count.
        if (!tls_) {
            std::lock_guard const lock(mutex_);
            ++connections_;
        }
        // Owned by both the thread and the list, so the destructor can still reach a connection
        // whose thread has finished.
        auto const connection = std::make_shared<Connection>(*this, std::move(client), number);
        open_.emplace_back(connection,
                           start_thread("test-client", [connection] { connection->serve(); }).value());
    }
}

std::string HttpServer::url(std::string_view target, std::string_view host) const {
    return fmt::format("{}://{}:{}{}", tls_ ? "https" : "http", host, port_, target);
}

void HttpServer::answer(std::string const& path, PlainAnswer answer) {
    script(path, [answer = std::move(answer)](Exchange& exchange) { exchange.answer(answer); });
}

void HttpServer::answer_in_turn(std::string const& path, std::vector<PlainAnswer> answers) {
    // The counter is shared because every request runs a fresh copy of the script, and a counter
    // of its own would start at 0 each time. The last answer repeats: two answers are given as 0,
    // 1, 1, 1. The list needs at least one.
    auto const next = std::make_shared<std::atomic<std::size_t>>(0);
    script(path, [answers = std::move(answers), next](Exchange& exchange) {
        exchange.answer(answers.at(std::min((*next)++, answers.size() - 1)));
    });
}

void HttpServer::script(std::string const& path, Script script) {
    std::lock_guard const lock(mutex_);
    scripts_[path] = std::move(script);
}

std::vector<ReceivedRequest> HttpServer::requests() const {
    std::lock_guard const lock(mutex_);
    return requests_;
}

void HttpServer::wait_for_requests(std::size_t count) const {
    std::unique_lock lock(mutex_);
    // Counts all requests since the server started, whatever their path. There is no time limit,
    // so a request that never comes keeps the test waiting.
    received_.wait(lock, [&] { return requests_.size() >= count; });
}

int HttpServer::connections() const {
    std::lock_guard const lock(mutex_);
    return connections_;
}

// Hands out a copy, so the script runs without the lock and other clients can be answered while it
// waits. A path without a script gets 404.
Script HttpServer::script_for(std::string const& path) {
    std::lock_guard const lock(mutex_);
    auto const found = scripts_.find(path);
    if (found != scripts_.end()) return found->second;
    return [](Exchange& exchange) { exchange.answer({.status = 404}); };
}

void HttpServer::record(ReceivedRequest const& request) {
    std::lock_guard const lock(mutex_);
    requests_.push_back(request);
    received_.notify_all();
}

} // namespace aiselkwin_tests
