#pragma once

// A language-model provider on the loopback interface. A test says what the model answers; the server writes
// it in the wire format of the provider that is asked, event by event as that provider's documentation shows
// it.
//
//   ProviderServer server;
//   server.answer({.text = {"Hello", " there"}});
//   auto const provider = server.provider("anthropic");
//   ... send something to it ...
//   EXPECT_EQ(server.request(0)["model"], "some-model");

#include "core/base/json.h"
#include "core/providers/calls.h"
#include "tests/support/http_server.h"

#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_tests {

enum class AnswerEnd {
    Complete,
    LengthLimit,
    Filtered,
    Overloaded, // an error in the middle of the stream
    BrokenOff   // the body ends before the answer does
};

struct ModelAnswer {
    std::vector<std::string> text = {}; // in pieces
    std::string thought = {};
    std::vector<aiselkwin_core::providers::ToolCall> calls = {};
    AnswerEnd end = AnswerEnd::Complete;
};

// The whole body of such an answer.
std::string body_of(aiselkwin_core::providers::WireKind kind, ModelAnswer const& answer);

class ProviderServer {
public:
    ProviderServer();
    // That entry of the catalogue, with a key, and its address on this server.
    [[nodiscard]] aiselkwin_core::providers::ActiveProvider provider(std::string_view id) const;

    // What the next requests get, in this order; anything after that is answered with status 500.
    void answer(ModelAnswer answer);
    void refuse(PlainAnswer refusal);
    // A model that reads what it is asked: it answers every request that nothing was said about before.
    using Reply = std::variant<ModelAnswer, PlainAnswer>;
    using Model = std::function<Reply(aiselkwin_core::Json const& request)>;
    void play(Model model);

    [[nodiscard]] std::vector<ReceivedRequest> requests() const { return server_.requests(); }
    [[nodiscard]] aiselkwin_core::Json request(std::size_t index) const; // its body

private:
    void serve(std::string const& path, aiselkwin_core::providers::WireKind kind);
    Reply next_reply(std::string const& request);
    std::mutex mutex_;
    std::deque<Reply> replies_;
    Model model_;
    HttpServer server_; // last: its scripts use the others
};

} // namespace aiselkwin_tests
