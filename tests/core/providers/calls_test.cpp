/*
 * Asks a scripted local server through send_streaming, complete and call_provider_with_tools, and
 * checks both ends: the requests that arrived and the answer or error that came back. A test first
 * queues answers or refusals, which the server gives out in that order, then asks, then looks at
 * the requests by their index. ask_with_tools and outcome shorten the common case to one line.
 * Some tests ask the same provider several times, because what one reply teaches has to show in
 * the next request.
 */
#include "core/providers/calls.h"

#include "core/base/json.h"
#include "tests/support/provider_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {
namespace {

using aiselkwin_tests::Exchange;
using aiselkwin_tests::Gate;
using aiselkwin_tests::HttpServer;
using aiselkwin_tests::PlainAnswer;
using aiselkwin_tests::ProviderServer;
using testing::IsEmpty;

net::client::HttpClient client() {
    return net::client::shared_client().value();
}

void ignore(std::string_view) {}

// Holds a single user message, so the tests that look at tool steps can erase the first entry of
// the sent list and compare the rest.
ProviderRequest question(std::string model = "model-1") {
    return {.model = std::move(model), .messages = {{.role = ChatRole::User, .text = "Hello", .images = {}}}};
}

// One tool with a parameter and one without. The difference matters for Gemini, whose declaration
// of list is expected without any parameters, while the other formats send the empty schema.
// Json::object() is needed there because empty braces would become null.
std::vector<Json> const tools = {
    {{"name", "look_at"},
     {"description", "Shows pictures"},
     {"parameters", {{"type", "object"}, {"properties", {{"at", {{"type", "string"}}}}}}}},
    {{"name", "list"},
     {"description", "Lists"},
     {"parameters", {{"type", "object"}, {"properties", Json::object()}}}}};

// Offers both tools, with the steps already taken in this turn. The streamed text goes to a local
// string and is dropped, so a caller sees just the final answer or the error.
std::expected<ProviderAnswer, ProviderError> ask_with_tools(ActiveProvider const& provider,
                                                            ProviderRequest const& request,
                                                            std::vector<ToolStep> const& steps = {}) {
    std::string text;
    return call_provider_with_tools(client(), provider, request, {.tools = tools, .steps = steps}, {}, text,
                                    "", ignore);
}

// Puts an answer and an error into the same form, so one comparison covers both and a mismatch
// prints the reason.
std::string outcome(std::expected<ProviderAnswer, ProviderError> const& answer) {
    return answer ? answer->text : text_of(answer.error());
}

TEST(ProviderCalls, SendTheConversationAsEachProviderWantsIt) {
    // Has an image, a blank assistant message, a system message in the middle and two assistant
    // messages in a row. Anthropic and Gemini get the system texts apart and the blank message
    // dropped, which makes "One" and "Two" neighbours that share one user message. OpenAI keeps
    // the order and joins "Three" and "Four"; Ollama gets all seven messages as they are.
    ProviderRequest const request{.model = "model-1",
                                  .messages = {{ChatRole::System, "Be short.", {}},
                                               {ChatRole::User, "One", {{"image/png", "png"}}},
                                               {ChatRole::Assistant, "  ", {}},
                                               {ChatRole::User, "Two", {}},
                                               {ChatRole::System, "Be kind.", {}},
                                               {ChatRole::Assistant, "Three", {}},
                                               {ChatRole::Assistant, "Four", {}}}};
    // The body is compared as parsed JSON, so the layout of these literals does not matter. The
    // images hold the bytes "png", which are "cG5n" in Base64.
    struct {
        std::string_view provider, target, key_header, key, accept, body;
    } const cases[] = {
        {"openai", "/chat/completions", "authorization", "Bearer key-1", "text/event-stream", R"({
            "model": "model-1", "stream": true, "messages": [
                {"role": "system", "content": "Be short."},
                {"role": "user", "content": [{"type": "text", "text": "One"},
                    {"type": "image_url", "image_url": {"url": "data:image/png;base64,cG5n"}}]},
                {"role": "assistant", "content": "  "},
                {"role": "user", "content": "Two"},
                {"role": "system", "content": "Be kind."},
                {"role": "assistant", "content": "Three\n\nFour"}]})"},
        {"anthropic", "/messages", "x-api-key", "key-1", "text/event-stream", R"({
            "model": "model-1", "stream": true, "max_tokens": 16384, "system": "Be short.\n\nBe kind.", "messages": [
                {"role": "user", "content": [
                    {"type": "image", "source": {"type": "base64", "media_type": "image/png", "data": "cG5n"}},
                    {"type": "text", "text": "One\n\nTwo"}]},
                {"role": "assistant", "content": "Three\n\nFour"}]})"},
        {"gemini", "/models/model-1:streamGenerateContent?alt=sse", "x-goog-api-key", "key-1",
         "text/event-stream", R"({
            "systemInstruction": {"parts": [{"text": "Be short.\n\nBe kind."}]}, "contents": [
                {"role": "user", "parts": [{"text": "One"},
                    {"inline_data": {"mime_type": "image/png", "data": "cG5n"}}, {"text": "Two"}]},
                {"role": "model", "parts": [{"text": "Three"}, {"text": "Four"}]}]})"},
        {"ollama", "/api/chat", "authorization", "", "application/x-ndjson", R"({
            "model": "model-1", "stream": true, "options": {"num_ctx": 8192}, "messages": [
                {"role": "system", "content": "Be short."},
                {"role": "user", "content": "One", "images": ["cG5n"]},
                {"role": "assistant", "content": "  "},
                {"role": "user", "content": "Two"},
                {"role": "system", "content": "Be kind."},
                {"role": "assistant", "content": "Three"},
                {"role": "assistant", "content": "Four"}]})"},
    };
    for (auto const& c : cases) {
        // A new server for each row makes request 0 the request of that row.
        ProviderServer server;
        server.answer({.text = {"A", "B"}, .thought = "hm"});
        std::string shown;
        auto const reply = send_streaming(client(), server.provider(c.provider), request, {},
                                          [&](std::string_view piece) { shown.append(piece).append("|"); });
        ASSERT_TRUE(reply) << text_of(reply.error());
        // The reply holds "AB" and the callback wrote "A|B|", together "ABA|B|". This shows that
        // the pieces arrive one by one and that the thought "hm" gets into neither.
        EXPECT_EQ(reply->text + shown, "ABA|B|");
        EXPECT_EQ(server.request(0), Json::parse(c.body)) << server.request(0).dump(2);
        auto const sent = server.requests().at(0);
        EXPECT_EQ(sent.method + sent.target, "POST" + std::string(c.target));
        // For Ollama the expected value is empty: no key goes to it.
        EXPECT_EQ(sent.header(c.key_header), c.key);
        EXPECT_EQ(sent.header("accept"), c.accept);
        EXPECT_EQ(sent.header("content-type"), "application/json");
        // The other providers must not get this header, so an empty value is expected for them.
        EXPECT_EQ(sent.header("anthropic-version"), c.provider == "anthropic" ? "2023-06-01" : "");
    }
}

// The second request of a turn: what the provider sent goes back as it was, with the tools' answers behind
// it.
TEST(ProviderCalls, SendAStepBackAsItWasReceived) {
    // The step is what has to follow the question in the list of that name. The formats differ in
    // where an image may go: Anthropic takes it inside the tool result, Gemini behind the results
    // in the same user message, and the OpenAI format in a user message of its own, announced in
    // the tool's text. Mistral gets an assistant message in between, so that no user message
    // directly follows a tool message.
    struct {
        std::string_view provider, list, step;
    } const cases[] = {
        {"deepseek", "messages", R"([
            {"role": "assistant", "content": "Looking.", "reasoning_content": "hm", "tool_calls": [
                {"id": "a", "type": "function", "function": {"name": "look_at", "arguments": "{\"at\":\"5\"}"}},
                {"id": "b", "type": "function", "function": {"name": "list", "arguments": "{}"}}]},
            {"role": "tool", "tool_call_id": "a", "content": "seen\n1 image follows in the next user message"},
            {"role": "tool", "tool_call_id": "b", "content": "none"},
            {"role": "user", "content": [{"type": "text", "text": "Images returned by look_at, in order: at 5 s"},
                {"type": "image_url", "image_url": {"url": "data:image/jpeg;base64,anBn"}}]}])"},
        {"mistral", "messages", R"([
            {"role": "assistant", "content": "Looking.", "reasoning_content": "hm", "tool_calls": [
                {"id": "a", "type": "function", "function": {"name": "look_at", "arguments": "{\"at\":\"5\"}"}},
                {"id": "b", "type": "function", "function": {"name": "list", "arguments": "{}"}}]},
            {"role": "tool", "tool_call_id": "a", "content": "seen\n1 image follows in the next user message"},
            {"role": "tool", "tool_call_id": "b", "content": "none"},
            {"role": "assistant", "content": "Waiting for the images."},
            {"role": "user", "content": [{"type": "text", "text": "Images returned by look_at, in order: at 5 s"},
                {"type": "image_url", "image_url": {"url": "data:image/jpeg;base64,anBn"}}]}])"},
        {"anthropic", "messages", R"([
            {"role": "assistant", "content": [
                {"type": "thinking", "thinking": "hm", "signature": "signed/thought=="},
                {"type": "text", "text": "Looking."},
                {"type": "tool_use", "id": "a", "name": "look_at", "input": {"at": "5"}},
                {"type": "tool_use", "id": "b", "name": "list", "input": {}}]},
            {"role": "user", "content": [
                {"type": "tool_result", "tool_use_id": "a", "content": [{"type": "text", "text": "seen"},
                    {"type": "image", "source": {"type": "base64", "media_type": "image/jpeg", "data": "anBn"}}]},
                {"type": "tool_result", "tool_use_id": "b", "content": "none"}]}])"},
        {"gemini", "contents", R"([
            {"role": "model", "parts": [
                {"text": "hm", "thought": true}, {"text": "Looking."},
                {"functionCall": {"id": "a", "name": "look_at", "args": {"at": "5"}}, "thoughtSignature": "signed/look_at=="},
                {"functionCall": {"id": "b", "name": "list", "args": {}}, "thoughtSignature": "signed/list=="},
                {"text": ""}]},
            {"role": "user", "parts": [
                {"functionResponse": {"id": "a", "name": "look_at", "response": {"result": "seen"}}},
                {"functionResponse": {"id": "b", "name": "list", "response": {"result": "none"}}},
                {"text": "Images returned by look_at, in order: at 5 s"},
                {"inline_data": {"mime_type": "image/jpeg", "data": "anBn"}}]}])"},
    };
    for (auto const& c : cases) {
        ProviderServer server;
        auto const provider = server.provider(c.provider);
        // The first answer asks for two tools, the second ends the turn. The server hands them out
        // in this order.
        server.answer({.text = {"Looking."},
                       .thought = "hm",
                       .calls = {{"a", "look_at", R"({"at":"5"})"}, {"b", "list", "{}"}}});
        server.answer({.text = {"Done"}});
        auto const first = ask_with_tools(provider, question());
        ASSERT_TRUE(first) << text_of(first.error());
        // Answers and images belong to the calls by position: look_at gets "seen" and one picture,
        // list gets "none" and no picture. The signatures in the expected JSON are in no other
        // field of the step, so without received they could not go back.
        ToolStep const step{.text = first->text,
                            .calls = first->tool_calls,
                            .answers = {"seen", "none"},
                            .images = {{{"at 5 s", {"image/jpeg", "jpg"}}}, {}},
                            .received = first->received};
        EXPECT_EQ(outcome(ask_with_tools(provider, question(), {step})), "Done");
        // Request 1 is the one that carries the step; request 0 was the bare question.
        auto sent = server.request(1).at(c.list);
        sent.erase(0); // the question
        EXPECT_EQ(sent, Json::parse(c.step)) << sent.dump(2);
    }
}

TEST(ProviderCalls, DescribeToolsAndWriteAStepOfTheirOwn) {
    // With received empty, the step has to be written from its own fields. Arguments that are no
    // JSON, or blank, go out as an empty object, because the formats want one there. The blank
    // text stays in the OpenAI format and is left out for Anthropic and Gemini. Only the call that
    // has an answer gets a result.
    ToolStep const step{.text = " ",
                        .calls = {{"a", "list", "no JSON"}, {"b", "list", " "}},
                        .answers = {"none"},
                        .images = {},
                        .received = {}};
    // Shared by the OpenAI and Gemini rows, which close the surrounding braces themselves.
    // Anthropic calls the same schema input_schema and so has it written out.
    auto const look_at = R"("parameters": {"type": "object", "properties": {"at": {"type": "string"}}})";
    // The tools and the step are strings and not views, because some rows are joined at run time
    // and a view of such a temporary would dangle.
    struct {
        std::string_view provider, list;
        std::string tools, step;
    } const cases[] = {
        {"openai", "messages",
         std::string(
             R"([{"type": "function", "function": {"name": "look_at", "description": "Shows pictures", )") +
             look_at + R"(}}, {"type": "function", "function": {"name": "list", "description": "Lists",
                 "parameters": {"type": "object", "properties": {}}}}])",
         R"([{"role": "assistant", "content": " ", "tool_calls": [
                {"id": "a", "type": "function", "function": {"name": "list", "arguments": "{}"}},
                {"id": "b", "type": "function", "function": {"name": "list", "arguments": "{}"}}]},
             {"role": "tool", "tool_call_id": "a", "content": "none"}])"},
        {"anthropic", "messages",
         R"([{"name": "look_at", "description": "Shows pictures",
              "input_schema": {"type": "object", "properties": {"at": {"type": "string"}}}},
             {"name": "list", "description": "Lists", "input_schema": {"type": "object", "properties": {}}}])",
         R"([{"role": "assistant", "content": [{"type": "tool_use", "id": "a", "name": "list", "input": {}},
                {"type": "tool_use", "id": "b", "name": "list", "input": {}}]},
             {"role": "user", "content": [{"type": "tool_result", "tool_use_id": "a", "content": "none"}]}])"},
        {"gemini", "contents",
         std::string(R"([{"functionDeclarations": [{"name": "look_at", "description": "Shows pictures", )") +
             look_at + R"(}, {"name": "list", "description": "Lists"}]}])",
         R"([{"role": "model", "parts": [{"functionCall": {"name": "list", "args": {}}},
                {"functionCall": {"name": "list", "args": {}}}]},
             {"role": "user", "parts": [{"functionResponse": {"name": "list", "response": {"result": "none"}}}]}])"},
    };
    for (auto const& c : cases) {
        ProviderServer server;
        server.answer({.text = {"Done"}});
        EXPECT_EQ(outcome(ask_with_tools(server.provider(c.provider), question(), {step})), "Done");
        auto sent = server.request(0);
        EXPECT_EQ(sent.at("tools"), Json::parse(c.tools)) << sent.at("tools").dump(2);
        // Removes the question, so that just the messages written from the step remain.
        sent.at(c.list).erase(0);
        EXPECT_EQ(sent.at(c.list), Json::parse(c.step)) << sent.at(c.list).dump(2);
    }
}

TEST(ProviderCalls, SetTheTextOfOneRequestApartFromTheLast) {
    ProviderServer server;
    server.answer({.text = {"Do", "ne"}});
    // round collects the text of this request; shown records what the callback gets, with a bar
    // behind each piece.
    std::string round, shown;
    std::vector<ToolStep> const steps;
    // "Plan ready." stands for text that the user has already seen from an earlier request. It is
    // not sent to the callback again, but it makes a blank line come before the first new piece.
    auto const answer = call_provider_with_tools(
        client(), server.provider("openai"), question(), {.tools = tools, .steps = steps}, {}, round,
        "Plan ready.", [&](std::string_view piece) { shown.append(piece).append("|"); });
    EXPECT_EQ(shown, "\n\n|Do|ne|");
    // The blank line is for display only: neither the answer nor round contains it, so each of
    // them is exactly "Done".
    EXPECT_EQ(outcome(answer) + round, "DoneDone");
}

TEST(ProviderCalls, ExplainRefusals) {
    std::string const no_tools = "request not sent: a model that does not support tools";
    auto const too_long = text_of(ContextExceeded{});
    std::string const no_credit = "no credit is left at the provider";
    // The status and the body decide together. A 401 stays a refused key whatever its text says,
    // and a 500 that mentions tools stays a failure of the provider. "path not found" must not
    // pass for a missing model, nor a malformed tools field for a model without tools. Case does
    // not matter, as "Not Found" and "TOOLS" show. Waiting times are cut to whole seconds and to
    // an hour at most: "13.5s" gives 13 and 7200 gives 3600.
    struct {
        std::string_view provider;
        PlainAnswer refusal;
        std::string expected;
    } const cases[] = {
        {"openai", {401, "model not found"}, "the API key was refused (HTTP 401)"},
        {"openai", {400, R"({"error":{"message":"The model `x` was Not Found"}})"}, "model not found"},
        {"openai", {400, R"({"error":"path not found"})"}, "unexpected HTTP status 400"},
        {"deepseek", {400, R"({"error":{"message":"Model Not Exist"}})"}, "model not found"},
        {"mistral",
         {400, R"({"object":"error","message":"Invalid model: x","code":"1500"})"},
         "model not found"},
        {"openai", {400, R"({"error":{"message":"Too long","code":"context_length_exceeded"}})"}, too_long},
        {"lmstudio", {400, R"({"error":"loaded with context length of only 4096 tokens"})"}, too_long},
        {"anthropic", {400, R"({"error":{"message":"prompt is too long: 9 tokens > 8 maximum"}})"}, too_long},
        {"gemini",
         {400, R"({"error":{"message":"The input token count (9) exceeds the maximum number"}})"},
         too_long},
        {"openai", {429, "", {{"Retry-After", "120"}}}, "rate limited (HTTP 429), retry in 120 s"},
        {"openai", {402, ""}, no_credit},
        {"openai",
         {429, R"({"error":{"message":"You exceeded it","code":"insufficient_quota"}})"},
         no_credit},
        {"anthropic", {400, R"({"error":{"message":"Your credit balance is too low"}})"}, no_credit},
        {"openai", {400, "This model does not support TOOLS"}, no_tools},
        {"openai", {400, "the tools field is malformed"}, "unexpected HTTP status 400"},
        {"openai", {500, "tools not supported"}, "the provider failed (HTTP 500)"},
        {"openai",
         {400,
          R"({"error":"\"auto\" tool choice requires --enable-auto-tool-choice and --tool-call-parser"})"},
         no_tools},
        {"openrouter", {404, "No endpoints found that support tool use"}, no_tools},
        {"anthropic", {400, R"({"error":{"message":"model not found"}})"}, "unexpected HTTP status 400"},
        {"anthropic", {529, ""}, "the provider failed (HTTP 529)"},
        {"gemini",
         {400, R"({"error":{"code":400,"details":[{"reason":"API_KEY_INVALID"}]}})"},
         "the API key was refused (HTTP 400)"},
        {"gemini",
         {429,
          R"({"error":{"details":[{"@type":"type.googleapis.com/google.rpc.RetryInfo","retryDelay":"13.5s"}]}})"},
         "rate limited (HTTP 429), retry in 13 s"},
        {"gemini", {429, "", {{"Retry-After", "7200"}}}, "rate limited (HTTP 429), retry in 3600 s"},
    };
    for (auto const& c : cases) {
        ProviderServer server;
        server.refuse(c.refusal);
        EXPECT_EQ(outcome(ask_with_tools(server.provider(c.provider), question())), c.expected)
            << c.refusal.body;
        // None of these refusals may lead to a second attempt, which would also find no scripted
        // answer.
        EXPECT_EQ(server.requests().size(), 1U);
    }
}

TEST(ProviderCalls, TurnReasoningOffForModelsThatTakeToolsOnlyWithoutIt) {
    ProviderServer server;
    auto const provider = server.provider("openai");
    // The text speaks of tools that are not supported, but it must not be taken for a model
    // without tools: it names reasoning_effort, and that can be changed.
    PlainAnswer const refusal{400, "Function tools with reasoning_effort are not supported for this model"};
    server.refuse(refusal);
    server.answer({.text = {"Yes"}});
    server.answer({.text = {"Again"}});
    // One call, two requests: the first goes out without reasoning_effort and is refused, the
    // second repeats it with "none". The next call for the same model starts with "none" at once,
    // so it needs no refusal to learn from.
    EXPECT_EQ(outcome(ask_with_tools(provider, question())), "Yes");
    EXPECT_EQ(outcome(ask_with_tools(provider, question())), "Again");
    EXPECT_FALSE(server.request(0).contains("reasoning_effort"));
    EXPECT_EQ(server.request(1)["reasoning_effort"], "none");
    EXPECT_EQ(server.request(2)["reasoning_effort"], "none");

    // Both attempts are refused here, the second one with reasoning already off. The call then
    // gives up with the plain status, which makes three requests before and two now, five in all.
    // A loop that kept trying would show in that count.
    server.refuse(refusal); // another model, which does not take that either
    server.refuse(refusal);
    EXPECT_EQ(outcome(ask_with_tools(provider, question("model-2"))), "unexpected HTTP status 400");
    EXPECT_EQ(server.requests().size(), 5U);
}

TEST(ProviderCalls, AskOldModelsForShorterAnswers) {
    ProviderServer server;
    auto const provider = server.provider("anthropic");
    // The limit is read from the message: 16384 was asked for, 4096 is allowed, so the request is
    // repeated with 4096.
    server.refuse({400, R"({"error":{"message":"max_tokens: 16384 > 4096, which is the maximum allowed"}})"});
    server.answer({.text = {"Yes"}});
    server.answer({.text = {"Again"}});
    // The model is not model-1, because another test expects that one to be asked for 16384
    // tokens.
    EXPECT_EQ(outcome(ask_with_tools(provider, question("old"))), "Yes");
    EXPECT_EQ(outcome(ask_with_tools(provider, question("old"))), "Again");
    EXPECT_EQ(server.request(0)["max_tokens"], 16384);
    EXPECT_EQ(server.request(1)["max_tokens"], 4096);
    // The third request begins with the smaller number, so the limit outlives the call that found
    // it.
    EXPECT_EQ(server.request(2)["max_tokens"], 4096);
}

TEST(ProviderCalls, AskTheLocalServerForRoomThatOnlyGrows) {
    ProviderServer server;
    auto const provider = server.provider("ollama");
    std::vector<unsigned> sizes;
    // The lengths go up, down and up again. 10 characters ask for 8192, 30,000 for 16384, and the
    // short text after that stays at 16384 instead of falling back. A million characters get 32768
    // and no more, although they would need a larger context.
    for (std::size_t const length : {10, 30'000, 10, 1'000'000}) {
        server.answer({.text = {"Yes"}});
        auto request = question();
        request.messages.front().text = std::string(length, 'x');
        EXPECT_TRUE(send_streaming(client(), provider, request, {}, ignore));
        // The number of sizes so far is also the index of the request just sent, since each round
        // makes exactly one.
        sizes.push_back(server.request(sizes.size())["options"]["num_ctx"]);
    }
    EXPECT_THAT(sizes, testing::ElementsAre(8192, 16384, 16384, 32768));
}

TEST(ProviderCalls, SendNothingThatCannotBeAnswered) {
    ProviderServer server;
    // Starts from a provider and a question that would work and lets change spoil one thing, so
    // the error can come from nothing else.
    auto const ask = [&](std::string_view id, auto const& change) {
        auto provider = server.provider(id);
        auto request = question();
        change(provider, request);
        return outcome(ask_with_tools(provider, request));
    };
    // The returned function keeps a view of the key, which is fine for the literals used here but
    // not for a temporary string.
    auto const with_key = [](std::string_view key) {
        return [key](ActiveProvider& provider, auto&) { provider.api_key = SecretText(key); };
    };
    auto const with_model = [](std::string_view model) {
        return [model](auto&, ProviderRequest& request) { request.model = model; };
    };
    // A key of white space counts as no key at all. A line break inside a key is another matter:
    // it cannot be part of a header value.
    EXPECT_EQ(ask("openai", with_key(" \n")), "no API key is configured");
    EXPECT_EQ(ask("anthropic", with_key("a\nb")),
              "the API key holds characters that cannot be sent: copy it again");
    // Gemini has the model name in the path of the URL, so a space or a step up with ".." would
    // change or break the address.
    EXPECT_EQ(ask("gemini", with_model("models/a b")), "request not sent: a model name a URL cannot carry");
    EXPECT_EQ(ask("gemini", with_model("../x")), "request not sent: a model name a URL cannot carry");
    // ask always offers tools, and this wire format has none, so the call ends before a request is
    // made.
    EXPECT_EQ(ask("ollama", with_model("x")), "unreadable answer: a wire format without tools");
    EXPECT_EQ(ask("openai", [](ActiveProvider& provider, auto&) { provider.base_url = "ftp://127.0.0.1"; }),
              "invalid URL: unsupported scheme ftp");
    // The first message is turned into one of the assistant, which these two formats do not take
    // at the start of a conversation.
    for (auto const* const id : {"anthropic", "gemini"})
        EXPECT_EQ(ask(id, [](auto&, ProviderRequest& r) { r.messages.front().role = ChatRole::Assistant; }),
                  "request not sent: a conversation that does not start with a user message");
    // Goes through send_streaming, because ask would already stop at the tools and never reach the
    // check of the name.
    auto const reply = send_streaming(client(), server.provider("ollama"), question("../x"), {}, ignore);
    EXPECT_EQ(text_of(reply.error()), "request not sent: a model name that could change the server's path");
    // All the calls above share one server, so this line proves for each of them that nothing was
    // sent.
    EXPECT_THAT(server.requests(), IsEmpty());
}

TEST(ProviderCalls, NameAServerOfTheUsersOwnThatDoesNotAnswer) {
    std::string address;
    {
        // Lives just long enough to get an address. After the block the server is gone and nothing
        // answers there.
        HttpServer const closed;
        address = closed.url("");
    }
    auto const ask = [&](std::string_view id) {
        // The three providers get the same dead address, so the different messages come from the
        // catalog entry and not from the URL.
        ActiveProvider const provider{address + "/v1", SecretText("key"), catalog::entry_by_id(id)};
        return text_of(send_streaming(client(), provider, question(), {}, ignore).error());
    };
    // The hint names the server without the "/v1" of the base URL.
    auto const hint = " does not respond at " + address + ": start it or check its address in the settings";
    EXPECT_EQ(ask("ollama"), "Ollama" + hint);
    EXPECT_EQ(ask("lmstudio"), "LM Studio" + hint);
    EXPECT_THAT(ask("openai"), testing::StartsWith("network error: "));
}

TEST(ProviderCalls, StopWhenAskedAndKeepWhatWasShown) {
    HttpServer server;
    // Sends one piece of text and then neither an end marker nor the end of the body. The client
    // has to leave by itself, or the exchange would go on waiting.
    server.script("/chat/completions", [](Exchange& exchange) {
        exchange.begin(200, {});
        exchange.send(R"(data: {"choices":[{"delta":{"content":"Hi"}}]})"
                      "\n\n");
        exchange.wait_until_client_leaves();
    });
    ActiveProvider const provider{server.url(""), SecretText("key"), catalog::entry_by_id("openai")};
    CancelFlag cancel;
    std::string shown;
    // Asks to stop from inside the callback, that is, while the answer is still being read.
    auto const stopping = [&](std::string_view piece) {
        shown += piece;
        cancel.request_stop();
    };
    auto const send = [&] {
        return send_streaming(client(), provider, question(), cancel.get_token(), stopping);
    };
    EXPECT_EQ(send().error(), ProviderError(WasCancelled{}));
    // The token is already stopped when this call begins, so it must fail without asking the
    // server. That is why one request is counted below and "Hi" appears once.
    EXPECT_EQ(send().error(), ProviderError(WasCancelled{}));
    EXPECT_EQ(shown, "Hi");
    EXPECT_EQ(server.requests().size(), 1U);
}

TEST(ProviderCalls, ShowThatAModelWhichOnlyThinksIsAtWork) {
    for (auto const* const id : {"openai", "anthropic", "gemini", "ollama"}) {
        ProviderServer server;
        server.answer({.thought = "hm"});
        // Two separate instants tell a model that writes from one that thinks. With thoughts
        // alone, the one for text must stay where it was and the one for thinking must move on.
        SharedInstant text, thinking;
        auto const start = text.get();
        auto const thinking_start = thinking.get();
        std::atomic<bool> has_thought = false;
        auto const reply =
            complete(client(), server.provider(id), question(), {}, text, thinking, has_thought);
        ASSERT_TRUE(reply) << text_of(reply.error());
        // An answer without text is a success here and not an error; has_thought tells the caller
        // that the model did something.
        EXPECT_EQ(reply->text, "");
        EXPECT_TRUE(has_thought);
        EXPECT_EQ(text.get(), start);
        EXPECT_GT(thinking.get(), thinking_start);
    }
}

} // namespace
} // namespace aiselkwin_core::providers
