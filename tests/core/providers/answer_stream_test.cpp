/*
 * Feeds response bodies in four wire formats to an AnswerStream and compares what a caller would
 * see with an expected text. read_in_pieces drives the stream: it feeds the pieces in order until
 * one completes the answer or fails, reports the end of the body if none did, and flattens
 * callbacks, tool calls and text into one string. Bodies come from body_of where the formats share
 * an answer, and from literals where a provider has its own habits.
 */
#include "core/providers/answer_stream.h"

#include "tests/support/provider_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {
namespace {

using aiselkwin_tests::AnswerEnd;
using aiselkwin_tests::body_of;
using aiselkwin_tests::ModelAnswer;

constexpr WireKind all_kinds[] = {WireKind::OpenAiCompatible, WireKind::Anthropic, WireKind::Gemini,
                                  WireKind::Ollama};

// Everything that a caller sees of an answer, or the text of its failure.
std::string read_in_pieces(WireKind kind, std::vector<std::string_view> const& pieces) {
    // Gets one pair of brackets for each callback, so a text handed out in other portions gives
    // another string: "[a][b]" is not "[ab]".
    std::string seen;
    AnswerSink const sink{.on_text = [&](std::string_view text) { seen += "[" + std::string(text) + "]"; },
                          .on_thinking = [&] { seen += "[thinks]"; }};
    AnswerStream stream(format_of(kind), true, sink);
    // Runs once, after the answer is known to be complete. A call with the id a, the name list and
    // the arguments {} adds " a list{}"; received follows as JSON, then " cut: " or ": " and the
    // text. A plain "Hi" reads "[Hi]: Hi".
    auto const summary = [&] {
        auto const answer = stream.finish();
        for (auto const& call : answer.tool_calls)
            seen += " " + call.id + " " + call.name + call.arguments;
        if (answer.received) seen += " " + json::to_text(*answer.received);
        return seen + (answer.cut_at_length ? " cut: " : ": ") + answer.text;
    };
    for (auto const piece : pieces) {
        auto const progress = stream.feed(piece);
        // A failure replaces what was seen, so the tables expect the bare message even where text
        // was shown before it.
        if (!progress) return text_of(progress.error());
        if (*progress == AnswerStream::Progress::Complete) return summary();
    }
    // No piece completed the answer, so the end of the body decides whether it is whole or was
    // broken off.
    auto const end = stream.end_of_body();
    return end ? summary() : text_of(end.error());
}

TEST(AnswerStream, ReadsTheSameAnswerHoweverItIsCutAndNeverHalfOfOne) {
    // The à, the dash and the é take several bytes in UTF-8, so some of the cuts below fall inside
    // a character.
    ModelAnswer const answer{
        .text = {"Voilà —\n"}, .thought = "hm", .calls = {{"call_a", "cut", R"({"at":"é"})"}}};
    for (auto const kind : all_kinds) {
        auto const body = body_of(kind, answer);
        auto const whole = read_in_pieces(kind, {body});
        EXPECT_THAT(whole, testing::StartsWith("[thinks][Voilà —\n]"));
        EXPECT_THAT(whole, testing::EndsWith(": Voilà —\n"));
        std::string_view const calls = R"( call_a cut{"at":"é"})";
        // Checks both directions: the calls have to be absent for Ollama and present in the other
        // three formats.
        EXPECT_EQ(whole.contains(calls), kind != WireKind::Ollama) << whole;
        // The first round begins with an empty piece, which must change nothing; the last has the
        // whole body in its first piece.
        for (std::size_t cut = 0; cut <= body.size(); ++cut) {
            auto const start = std::string_view(body).substr(0, cut);
            ASSERT_EQ(read_in_pieces(kind, {start, std::string_view(body).substr(cut)}), whole) << cut;
            if (cut % 8 != 0) continue; // every event is longer, and the sanitizers make this slow
            // The start alone must give the full answer or an error. A shorter answer that passes
            // for a whole one fails here.
            auto const part = read_in_pieces(kind, {start});
            ASSERT_TRUE(part == whole || part.starts_with("unreadable answer: ")) << part;
        }
        // Pieces of one byte make the stream keep its state across many calls of feed, not just
        // across one cut. The views point into body, which outlives them.
        std::vector<std::string_view> bytes;
        for (std::size_t i = 0; i < body.size(); ++i)
            bytes.push_back(std::string_view(body).substr(i, 1));
        EXPECT_EQ(read_in_pieces(kind, bytes), whole);
    }
}

TEST(AnswerStream, TellsHowAnAnswerEnded) {
    // One row for each way to end, one column for each wire format. The reader gets a body and no
    // HTTP status, so the statuses in the Overloaded row come from the error inside the stream.
    struct {
        AnswerEnd end;
        std::string_view chat, messages, gemini, local;
    } const cases[] = {
        {AnswerEnd::Complete, "[Hi]: Hi", "[Hi]: Hi", "[Hi]: Hi", "[Hi]: Hi"},
        {AnswerEnd::LengthLimit, "[Hi] cut: Hi", "[Hi] cut: Hi", "[Hi] cut: Hi", "[Hi] cut: Hi"},
        {AnswerEnd::Filtered,
         "the provider's content filters blocked the answer (content_filter); rephrase the request",
         "the provider's content filters blocked the answer (refusal); rephrase the request",
         "the provider's content filters blocked the answer (SAFETY); rephrase the request", "[Hi]: Hi"},
        {AnswerEnd::Overloaded, "the provider failed (HTTP 529)", "the provider failed (HTTP 529)",
         "the provider failed (HTTP 503)", "the provider failed (HTTP 500)"},
        {AnswerEnd::BrokenOff, "unreadable answer: the stream ended before the answer did",
         "unreadable answer: the stream ended before the answer did",
         "unreadable answer: the stream ended before the answer did",
         "unreadable answer: the stream ended before the answer did"},
    };
    for (auto const& c : cases) {
        ModelAnswer const answer{.text = {"Hi"}, .end = c.end};
        auto const read = [&](WireKind kind) { return read_in_pieces(kind, {body_of(kind, answer)}); };
        EXPECT_EQ(read(WireKind::OpenAiCompatible), c.chat);
        EXPECT_EQ(read(WireKind::Anthropic), c.messages);
        EXPECT_EQ(read(WireKind::Gemini), c.gemini);
        EXPECT_EQ(read(WireKind::Ollama), c.local);
    }
}

TEST(AnswerStream, ReadsWhatProvidersDoDifferently) {
    auto const too_long = text_of(ContextExceeded{});
    // Raw strings would keep \n as two characters, so line ends are added as ordinary literals. A
    // blank line ends an event; the Gemini row with a single line end is cut for that reason. An
    // error of null is no failure, and a last NDJSON line needs no line end.
    struct {
        WireKind kind;
        std::string_view body, expected;
    } const cases[] = {
        // no "[DONE]" after the last chunk
        {WireKind::OpenAiCompatible,
         R"(data: {"choices":[{"delta":{"content":"a"},"finish_reason":"stop"}]})"
         "\n\n",
         "[a]: a"},
        // the first reason counts
        {WireKind::OpenAiCompatible,
         R"(data: {"choices":[{"delta":{},"finish_reason":"length"}]})"
         "\n\n"
         R"(data: {"choices":[{"delta":{"content":"a"},"finish_reason":"stop"}]})"
         "\n\n",
         "[a] cut: a"},
        // content in typed pieces
        {WireKind::OpenAiCompatible,
         R"(data: {"error":null,"choices":[{"delta":{"content":[{"type":"thinking","thinking":[{"type":"text","text":"h"}]},{"type":"text","text":"a"}]}}]})"
         "\n\ndata: [DONE]\n\n",
         "[thinks][a]: a"},
        // calls without an index or an id, and reasoning that has to go back with them
        {WireKind::OpenAiCompatible,
         R"(data: {"choices":[{"delta":{"reasoning_details":[{"data":"x"}],"tool_calls":[{"function":{"name":"a"}},{"function":{"name":"b"}}]}}]})"
         "\n\ndata: [DONE]\n\n",
         R"( call_0 a call_1 b {"reasoning_details":[{"data":"x"}]}: )"},
        {WireKind::OpenAiCompatible, "data: {\"error\":{\"code\":\"rate_limit_exceeded\"}}\n\n",
         "rate limited (HTTP 429)"},
        {WireKind::OpenAiCompatible, "data: <html>\n\n",
         "unreadable answer: a stream event that is not a chat completion chunk"},
        {WireKind::OpenAiCompatible,
         R"(data: {"error":{"code":400,"message":"the request exceeds the available context size"}})"
         "\n\n",
         too_long},
        {WireKind::Anthropic,
         R"(data: {"type":"message_delta","delta":{"stop_reason":"model_context_window_exceeded"}})"
         "\n\ndata: {\"type\":\"message_stop\"}\n\n",
         " cut: "},
        {WireKind::Gemini,
         R"(data: {"promptFeedback":{"blockReason":"NEW_REASON"}})"
         "\n\n",
         "the provider's content filters blocked the answer (OTHER); rephrase the request"},
        {WireKind::Gemini,
         R"(data: {"candidates":[{"finishReason":"STOP","content":{"parts":[{"text":"a"}]}}]})"
         "\n",
         "unreadable answer: an event stream cut in the middle of an event"},
        {WireKind::Ollama,
         R"({"message":{"content":"a"},"done":"true"})"
         "\n"
         R"({"done":true})",
         "[a]: a"},
        {WireKind::Gemini, "data: {\"candidates\":[{\"finishReason\":\"MALFORMED_FUNCTION_CALL\"}]}\n\n",
         "unreadable answer: a tool call that the model did not write properly"},
        {WireKind::Ollama, R"({"error":"model 'x' not found"})", "model not found"},
        {WireKind::Ollama, R"({"error":"prompt too long; exceeded max context length"})", too_long},
        {WireKind::Ollama, "{\n", "unreadable answer: an unreadable NDJSON stream"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(read_in_pieces(c.kind, {c.body}), c.expected) << c.body;
}

TEST(AnswerStream, RefusesMoreCallsThanAnyoneMeans) {
    // Gives each call an event of its own with nothing but an index. Index i becomes the id
    // call_i, so 64 calls end with call_63. One call more fails the whole answer instead of being
    // dropped.
    auto const answer_with = [](int count) {
        std::string body;
        for (int i = 0; i < count; ++i)
            body +=
                R"(data: {"choices":[{"delta":{"tool_calls":[{"index":)" + std::to_string(i) + "}]}}]}\n\n";
        return body + "data: [DONE]\n\n";
    };
    EXPECT_THAT(read_in_pieces(WireKind::OpenAiCompatible, {answer_with(64)}), testing::HasSubstr("call_63"));
    EXPECT_EQ(read_in_pieces(WireKind::OpenAiCompatible, {answer_with(65)}),
              "unreadable answer: an answer with too many tool calls");
}

} // namespace
} // namespace aiselkwin_core::providers
