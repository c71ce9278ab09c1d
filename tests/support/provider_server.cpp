/*
 * Plays four model providers on one HttpServer by turning the same ModelAnswer into each one's
 * streaming format. The constructor ties a path to each WireKind; a request there takes its reply
 * from next_reply(), and body_of() picks the function that writes the whole stream as one string.
 * Tests queue replies with answer() and refuse() or install a model with play(), and both sides
 * meet under mutex_. What the client sent can be read back with request().
 */
#include "tests/support/provider_server.h"

#include "core/providers/catalog.h"

#include <nlohmann/json.hpp>

namespace aiselkwin_tests {

using namespace aiselkwin_core;
using providers::ToolCall;
using providers::WireKind;

namespace {

// The blank line ends a server-sent event. dump() without an indent escapes line breaks inside
// strings, so the JSON stays on its one data line.
std::string data(Json const& event) {
    return "data: " + event.dump() + "\n\n";
}

std::string chat_completion(ModelAnswer const& answer) {
    // The default reason is a JSON null, which is what each chunk before the closing one carries
    // as finish_reason.
    auto const chunk = [](Json delta, Json reason = {}) {
        return data(
            {{"id", "chatcmpl-1"},
             {"object", "chat.completion.chunk"},
             {"created", 1764547200},
             {"model", "model-1"},
             {"choices", Json::array({{{"index", 0}, {"delta", delta}, {"finish_reason", reason}}})}});
    };
    auto body = chunk({{"role", "assistant"}, {"content", ""}, {"refusal", nullptr}});
    if (!answer.thought.empty()) body += chunk({{"reasoning_content", answer.thought}, {"content", nullptr}});
    for (auto const& piece : answer.text)
        body += chunk({{"content", piece}});
    // Each call comes in three pieces: id and name with empty arguments, then the two halves of
    // the arguments. For {"a":1}, 7 characters long, half is 3 and the pieces are {"a and ":1}.
    // Neither is valid JSON alone, so a client must join them by index before it parses.
    for (std::size_t i = 0; i < answer.calls.size(); ++i) {
        auto const& [id, name, arguments] = answer.calls[i];
        auto const call = [&](Json piece) {
            piece["index"] = i;
            return chunk({{"tool_calls", Json::array({piece})}});
        };
        body += call({{"id", id}, {"type", "function"}, {"function", {{"name", name}, {"arguments", ""}}}});
        auto const half = arguments.size() / 2;
        body += call({{"function", {{"arguments", arguments.substr(0, half)}}}});
        body += call({{"function", {{"arguments", arguments.substr(half)}}}});
    }
    // The stream stops without a finish_reason or [DONE]. The HTTP answer itself still ends
    // properly when the script returns, so only the missing closing events tell the client.
    if (answer.end == AnswerEnd::BrokenOff) return body;
    // The status 200 has gone out by then, so the failure arrives as an event after the content.
    if (answer.end == AnswerEnd::Overloaded)
        return body + data({{"error", {{"message", "Overloaded"}, {"type", "server_error"}, {"code", 529}}}});
    // A limit or a filter outranks the calls: an answer with calls that ends in LengthLimit says
    // "length", not "tool_calls".
    body += chunk(Json::object(), answer.end == AnswerEnd::LengthLimit ? "length"
                                  : answer.end == AnswerEnd::Filtered  ? "content_filter"
                                  : answer.calls.empty()               ? "stop"
                                                                       : "tool_calls");
    return body + "data: [DONE]\n\n";
}

std::string message(ModelAnswer const& answer) {
    auto const event = [](Json const& content) {
        // The event's name is taken from the JSON's own type, so the two cannot disagree. Content
        // without a string "type" makes this throw.
        return "event: " + content["type"].get<std::string>() + "\n" + data(content);
    };
    int index = 0;
    // Writes one content block as start, deltas and stop. The index goes up only in the stop
    // event, so all events of a block share it: a thought, a text and one call get 0, 1 and 2.
    auto const block = [&](Json const& start, std::vector<Json> const& deltas) {
        auto text = event({{"type", "content_block_start"}, {"index", index}, {"content_block", start}});
        for (auto const& delta : deltas)
            text += event({{"type", "content_block_delta"}, {"index", index}, {"delta", delta}});
        return text + event({{"type", "content_block_stop"}, {"index", index++}});
    };
    auto body = event({{"type", "message_start"},
                       {"message",
                        {{"id", "msg_1"},
                         {"type", "message"},
                         {"role", "assistant"},
                         {"content", Json::array()},
                         {"stop_reason", nullptr}}}});
    body += event({{"type", "ping"}});
    if (!answer.thought.empty())
        body += block({{"type", "thinking"}, {"thinking", ""}, {"signature", ""}},
                      {{{"type", "thinking_delta"}, {"thinking", answer.thought}},
                       {{"type", "signature_delta"}, {"signature", "signed/thought=="}}});
    // All pieces of text become deltas of a single block; without text there is no such block, and
    // the calls move up by one index.
    std::vector<Json> pieces;
    for (auto const& piece : answer.text)
        pieces.push_back({{"type", "text_delta"}, {"text", piece}});
    if (!pieces.empty()) body += block({{"type", "text"}, {"text", ""}}, pieces);
    for (auto const& [id, name, arguments] : answer.calls) {
        auto const half = arguments.size() / 2;
        // The input starts as an empty object, and the arguments follow as strings in
        // partial_json. The first of these is empty, so a client must not parse before the block
        // stops.
        body += block({{"type", "tool_use"}, {"id", id}, {"name", name}, {"input", Json::object()}},
                      {{{"type", "input_json_delta"}, {"partial_json", ""}},
                       {{"type", "input_json_delta"}, {"partial_json", arguments.substr(0, half)}},
                       {{"type", "input_json_delta"}, {"partial_json", arguments.substr(half)}}});
    }
    if (answer.end == AnswerEnd::BrokenOff) return body;
    if (answer.end == AnswerEnd::Overloaded)
        return body + event({{"type", "error"},
                             {"error", {{"type", "overloaded_error"}, {"message", "Overloaded"}}}});
    // The same precedence as in chat_completion(): the calls decide only when neither limit nor
    // filter ended the answer.
    auto const* const reason = answer.end == AnswerEnd::LengthLimit ? "max_tokens"
                               : answer.end == AnswerEnd::Filtered  ? "refusal"
                               : answer.calls.empty()               ? "end_turn"
                                                                    : "tool_use";
    body += event({{"type", "message_delta"},
                   {"delta", {{"stop_reason", reason}, {"stop_sequence", nullptr}}},
                   {"usage", {{"output_tokens", 15}}}});
    return body + event({{"type", "message_stop"}});
}

std::string generated_content(ModelAnswer const& answer) {
    // An empty reason leaves finishReason out altogether, where chat_completion() writes a null.
    // Events end with CR LF pairs here, so a client has to accept both kinds of line ends.
    auto const event = [](Json const& parts, std::string_view reason = "") {
        Json candidate = {{"content", {{"role", "model"}, {"parts", parts}}}, {"index", 0}};
        if (!reason.empty()) candidate["finishReason"] = reason;
        return "data: " + Json{{"candidates", Json::array({candidate})}, {"modelVersion", "model-1"}}.dump() +
               "\r\n\r\n";
    };
    std::string body;
    if (!answer.thought.empty()) body += event(Json::array({{{"text", answer.thought}, {"thought", true}}}));
    for (auto const& piece : answer.text)
        body += event(Json::array({{{"text", piece}}}));
    // All calls travel whole in one event, with the arguments as a JSON value instead of a string.
    // They must therefore be valid JSON, or Json::parse throws.
    auto calls = Json::array();
    for (auto const& [id, name, arguments] : answer.calls)
        calls.push_back({{"functionCall", {{"id", id}, {"name", name}, {"args", Json::parse(arguments)}}},
                         {"thoughtSignature", "signed/" + name + "=="}});
    if (!calls.empty()) body += event(calls);
    if (answer.end == AnswerEnd::BrokenOff) return body;
    if (answer.end == AnswerEnd::Overloaded)
        return body + "data: " +
               Json{{"error", {{"code", 503}, {"message", "Overloaded"}, {"status", "UNAVAILABLE"}}}}.dump() +
               "\r\n\r\n";
    // The reason rides on a last event with an empty text. It stays "STOP" after calls, so a
    // client has to notice those by their parts.
    return body + event(Json::array({{{"text", ""}}}), answer.end == AnswerEnd::LengthLimit ? "MAX_TOKENS"
                                                       : answer.end == AnswerEnd::Filtered  ? "SAFETY"
                                                                                            : "STOP");
}

std::string local_chat(ModelAnswer const& answer) {
    // One JSON object on each line, with no "data:" and no blank line between. Only the closing
    // line has a done_reason.
    auto const line = [](Json content, bool done = false, std::string_view reason = "") {
        content["role"] = "assistant";
        Json written = {{"model", "model-1"}, {"created_at", "2026-12-01T08:00:00Z"}, {"message", content}};
        written["done"] = done;
        if (done) written["done_reason"] = reason;
        return written.dump() + "\n";
    };
    std::string body;
    if (!answer.thought.empty()) body += line({{"content", ""}, {"thinking", answer.thought}});
    for (auto const& piece : answer.text)
        body += line({{"content", piece}});
    if (answer.end == AnswerEnd::BrokenOff) return body;
    if (answer.end == AnswerEnd::Overloaded)
        return body + R"({"error":"the model runner has stopped"})" + "\n";
    return body + line({{"content", ""}}, true, answer.end == AnswerEnd::LengthLimit ? "length" : "stop");
}

} // namespace

// OpenAiCompatible leaves the switch for the return below it, which also gives any value outside
// the enumeration a result.
std::string body_of(WireKind kind, ModelAnswer const& answer) {
    switch (kind) {
    case WireKind::Anthropic:
        return message(answer);
    case WireKind::Gemini:
        return generated_content(answer);
    case WireKind::Ollama:
        return local_chat(answer);
    case WireKind::OpenAiCompatible:
        break;
    }
    return chat_completion(answer);
}

ProviderServer::ProviderServer() {
    serve("/chat/completions", WireKind::OpenAiCompatible);
    serve("/messages", WireKind::Anthropic);
    serve("/models/model-1:streamGenerateContent", WireKind::Gemini);
    serve("/api/chat", WireKind::Ollama);
}

void ProviderServer::serve(std::string const& path, WireKind kind) {
    // The path alone fixes the format; the replies come from one queue for all paths. A queued
    // answer therefore goes to whichever request arrives next, in that path's format.
    server_.script(path, [this, kind](Exchange& exchange) {
        auto const reply = next_reply(exchange.request.body);
        if (auto const* const refusal = std::get_if<PlainAnswer>(&reply)) return exchange.answer(*refusal);
        auto const* const type = kind == WireKind::Ollama ? "application/x-ndjson" : "text/event-stream";
        exchange.begin(200, {{"content-type", type}});
        // The whole stream leaves in one piece, and the return of the script ends the answer.
        exchange.send(body_of(kind, std::get<ModelAnswer>(reply)));
    });
}

// Queued replies go first, then the model, and with neither the client gets a 500 whose text
// explains the failure. The lock is held while the model runs, so requests on several connections
// reach it one at a time, and a model must keep away from answer(), refuse() and play(), which
// take the same lock.
ProviderServer::Reply ProviderServer::next_reply(std::string const& request) {
    std::lock_guard const lock(mutex_);
    if (!replies_.empty()) {
        auto reply = std::move(replies_.front());
        replies_.pop_front();
        return reply;
    }
    // Only the model needs the request as JSON; a queued reply goes out whatever the body holds.
    if (model_) return model_(Json::parse(request));
    return PlainAnswer{.status = 500, .body = "the test expects no further request", .headers = {}};
}

// The id chooses only the catalog entry; address and key are the same for each provider.
providers::ActiveProvider ProviderServer::provider(std::string_view id) const {
    return {.base_url = server_.url(""),
            .api_key = SecretText("key-1"),
            .entry = providers::catalog::entry_by_id(id)};
}

void ProviderServer::answer(ModelAnswer answer) {
    std::lock_guard const lock(mutex_);
    replies_.emplace_back(std::move(answer));
}

void ProviderServer::refuse(PlainAnswer refusal) {
    std::lock_guard const lock(mutex_);
    replies_.emplace_back(std::move(refusal));
}

void ProviderServer::play(Model model) {
    std::lock_guard const lock(mutex_);
    model_ = std::move(model);
}

// Counts from 0 over the requests of all paths in the order the server recorded them. An index
// that has not arrived yet throws std::out_of_range, and a body that is not JSON makes the parse
// throw.
Json ProviderServer::request(std::size_t index) const {
    return Json::parse(server_.requests().at(index).body);
}

} // namespace aiselkwin_tests
