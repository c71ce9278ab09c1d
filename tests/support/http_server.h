#pragma once

// A scripted HTTP server on the loopback interface. A test says what each path answers, from a plain text to
// a script that sends piece by piece, waits for the test, or breaks off; the server keeps every request.
//
//   HttpServer server;
//   server.answer("/models", {.body = R"({"data":[]})"});
//   server.script("/chat", [&](Exchange& exchange) {
//       exchange.begin(200, {{"content-type", "text/event-stream"}});
//       exchange.send("data: one\n\n");
//       exchange.wait_for(gate);           // until the test calls gate.open()
//       exchange.cut();                    // the client sees a broken connection
//   });
//   ... talk to server.url("/chat") ...
//   EXPECT_EQ(server.requests().front().header("x-api-key"), "secret");

#include "core/base/cancel.h"
#include "core/base/thread.h"
#include "core/platform/child.h"

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace aiselkwin_tests {

using Headers = std::vector<std::pair<std::string, std::string>>;

struct ReceivedRequest {
    std::string method;
    std::string target; // "/models?limit=1000"
    Headers headers;
    std::string body;
    int connection = 0; // the first connection is 1
    [[nodiscard]] std::string path() const;
    [[nodiscard]] std::string header(std::string_view name) const; // in any letter case; "" when absent
};

struct PlainAnswer {
    int status = 200;
    std::string body;
    Headers headers;
};

// Something that a script waits for and the test allows, or the other way round, once and for all.
class Gate {
public:
    void open() const;
    void wait(aiselkwin_core::CancelToken const& token = {}) const;

private:
    struct State {
        std::mutex mutex;
        std::condition_variable_any changed;
        bool open = false;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

class Connection;

// One request and its answer, as a script sees it. A script that returns in the middle of an answer ends it
// properly.
class Exchange {
public:
    ReceivedRequest const request;

    void answer(PlainAnswer const& answer);
    // The head alone. Without a content-length header the body goes out in chunks.
    void begin(int status = 200, Headers const& headers = {});
    void send(std::string_view piece); // at once, as a chunk of its own
    void end();
    void cut();                            // drops the connection as it stands
    void wait_for(Gate const& gate) const; // also ends, with the script, when the server goes away
    void wait_until_client_leaves() const;

private:
    friend class Connection;
    Exchange(Connection& connection, ReceivedRequest received)
        : request(std::move(received)), connection_(connection) {}
    Connection& connection_;
    enum class State { Waiting, SendingChunks, SendingPlain, Over } state_ = State::Waiting;
};

using Script = std::function<void(Exchange&)>; // runs on the connection's own thread

class HttpServer {
public:
    // With TLS it shows a certificate made for this run, for "127.0.0.1", "localhost" and "files.localhost",
    // which the program's client trusts from then on.
    enum class Security { Plain, Tls };
    explicit HttpServer(Security security = Security::Plain);
    ~HttpServer(); // ends every script that still waits

    [[nodiscard]] std::string url(std::string_view target = "/", std::string_view host = "127.0.0.1") const;

    // By path, without the query. Any other path answers 404.
    void answer(std::string const& path, PlainAnswer answer);
    void answer_in_turn(std::string const& path, std::vector<PlainAnswer> answers); // the last one stays
    void script(std::string const& path, Script script);

    [[nodiscard]] std::vector<ReceivedRequest> requests() const;
    void wait_for_requests(std::size_t count) const;
    [[nodiscard]] int connections() const; // with TLS: completed handshakes

private:
    friend class Connection;
    void accept_connections();
    Script script_for(std::string const& path);
    void record(ReceivedRequest const& request);

    bool tls_;
    int port_ = 0;
    aiselkwin_core::platform::Descriptor listener_;
    aiselkwin_core::CancelFlag ending_;
    mutable std::mutex mutex_;
    mutable std::condition_variable received_;
    std::map<std::string, Script> scripts_;
    std::vector<ReceivedRequest> requests_;
    int connections_ = 0;
    std::vector<std::pair<std::shared_ptr<Connection>, aiselkwin_core::Thread>> open_;
    aiselkwin_core::Thread accepting_;
};

} // namespace aiselkwin_tests
