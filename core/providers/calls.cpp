/*
 * Sends one conversation to a provider over HTTP and turns the streamed reply into a
 * ProviderAnswer or a typed error. The three public requests are thin wrappers around ask(); they
 * differ in the sinks they pass and in whether tools are offered. ask() builds address, key
 * headers and body in the provider's wire format, then either feeds the reply through an
 * AnswerStream or reads the refusal. Two kinds of refusal change the body and lead to another
 * round with the same address and headers. What such a round teaches about a model goes to
 * model_memory, under the base address and model name.
 */
#include "core/providers/calls.h"

#include "core/base/result.h"
#include "core/providers/answer_stream.h"
#include "core/providers/base_address.h"
#include "core/providers/model_memory.h"
#include "core/providers/request.h"

#include <algorithm>
#include <iterator>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {

using net::client::HttpClient;

namespace {

net::client::Request request_with(net::Url const& address, WireFormat const& format,
                                  std::vector<net::client::Header> const& key_headers, Json const& body) {
    net::client::Request request{.url = address, .method = "POST"};
    // The Accept header follows the framing that the AnswerStream will have to split: JSON lines
    // for one, server-sent events otherwise.
    request.headers = {
        {"content-type", "application/json"},
        {"accept", format.framing == Framing::JsonLines ? "application/x-ndjson" : "text/event-stream"}};
    std::ranges::copy(key_headers, std::back_inserter(request.headers));
    request.body = json::to_text(body);
    request.overall_timeout = std::chrono::minutes(10); // a long answer included
    return request;
}

std::expected<ProviderAnswer, ProviderError> read_answer(net::client::Answer& response, AnswerStream stream,
                                                         CancelToken const& token) {
    // A piece has three outcomes: an error, an empty optional at the end of the body, or bytes for
    // the stream. The stream may also report Complete before the body ends; what is left is then
    // not waited for.
    for (;;) {
        auto const piece = response.next_piece(token);
        if (!piece) return std::unexpected(error_from_client(piece.error()));
        if (!*piece) {
            // end_of_body() can fail, so a body that stops too early for the stream becomes an
            // error before finish() is reached.
            TRY(stream.end_of_body());
            return stream.finish();
        }
        if (TRY(stream.feed(**piece)) == AnswerStream::Progress::Complete) return stream.finish();
    }
}

// Status filter for the tool checks in ask(); the refusal's text decides the rest. 400 and 422
// pass the length filter below as well, so the order of the checks there matters.
bool may_be_about_tools(std::uint16_t status) {
    return status == 400 || status == 404 || status == 422;
}
bool may_be_about_length(std::uint16_t status) {
    return status == 400 || status == 413 || status == 422;
}

std::expected<ProviderAnswer, ProviderError> ask(HttpClient const& client, ActiveProvider const& provider,
                                                 ProviderRequest const& request, ToolOffer const* offer,
                                                 CancelToken const& token, AnswerSink const& sink) try {
    // A throw from here, or a Cancelled from anything called below, ends in the handler of the
    // function's try block and is returned as WasCancelled.
    throw_if_cancelled(token);
    auto const& format = format_of(provider.entry->wire);
    auto const address_text = TRY(format.address(provider.base_url, request.model));
    auto const address = TRY(parse_address(address_text));
    auto const key_headers = TRY(auth_headers(*provider.entry, provider.api_key));
    auto body = TRY(format.body(provider, request, offer));

    model_memory::Model const model{provider.base_url, request.model};
    // Starts true if the wire format has already written the field. The retry that sets it to
    // "none" is then off, which limits that retry to one per call.
    for (bool without_reasoning = body.contains("reasoning_effort");;) {
        auto response = client.send(request_with(address, format, key_headers, body), token);
        if (!response) return std::unexpected(error_from_send(response.error(), *provider.entry, address));
        if (response->success()) {
            if (without_reasoning) model_memory::remember_tools_need_no_reasoning(model);
            return read_answer(*response, AnswerStream(format, offer != nullptr, sink), token);
        }
        auto const refusal = read_refusal(*response, token);
        // "max_tokens: 16384 > 4096, which is the maximum allowed number of output tokens"
        if (refusal.status == 400 && body.contains("max_tokens") && refusal.body.contains("max_tokens") &&
            model_memory::remember_short_answers(model)) {
            // Reached only if remember_short_answers() returned true. It stands last in the
            // condition, so the memory is touched only after a 400 in which both our body and the
            // refusal name max_tokens.
            body["max_tokens"] = model_memory::longest_answer(model);
            continue;
        }
        // Comes before the tool checks because a 400 or 422 fits both: a conversation that is too
        // long should not be reported as a model without tools.
        if (may_be_about_length(refusal.status) && is_context_refusal(refusal.body))
            return std::unexpected(ContextExceeded{});
        if (offer && may_be_about_tools(refusal.status)) {
            // "Function tools with reasoning_effort are not supported": the model takes tools, but not both.
            bool const about_reasoning = provider.entry->wire == WireKind::OpenAiCompatible &&
                                         speaks_of_tools(refusal.body) &&
                                         refusal.body.contains("reasoning_effort");
            // If the refusal still speaks of reasoning_effort after "none" was sent, there is no
            // further round; it falls through to the general refusal at the end of the loop.
            if (about_reasoning && !without_reasoning) {
                without_reasoning = true;
                body["reasoning_effort"] = "none";
                continue;
            }
            // A refusal about the pair of tools and reasoning is kept out here, since
            // model_without_tools would tell the caller that the model takes no tools at all.
            if (!about_reasoning && is_tools_unsupported(refusal.body))
                return std::unexpected(model_without_tools);
        }
        return std::unexpected(format.refusal(refusal.status, refusal.body, refusal.retry_after));
    }
} catch (Cancelled const&) {
    return std::unexpected(WasCancelled{});
}

// Narrows an answer for the callers that offered no tools: tool_calls and received are dropped, an
// error passes through unchanged.
std::expected<StreamReply, ProviderError> without_tools(std::expected<ProviderAnswer, ProviderError> answer) {
    if (!answer) return std::unexpected(std::move(answer).error());
    return StreamReply{.text = std::move(answer->text), .cut_at_length = answer->cut_at_length};
}

} // namespace

std::expected<ActiveProvider, ProviderError>
active_provider(ProviderEntry const& entry, std::string_view local_server, std::optional<SecretText> key) {
    auto address = catalog::base_url_for(entry, local_server);
    if (!address) return std::unexpected(Network{net::client::InvalidUrl{text_of(address.error())}});
    // Keeps a pointer to the entry, not a copy, so the entry must outlive the ActiveProvider. Rows
    // of the catalogue do.
    return ActiveProvider{.base_url = *std::move(address), .api_key = std::move(key), .entry = &entry};
}

std::expected<StreamReply, ProviderError> send_streaming(HttpClient const& client,
                                                         ActiveProvider const& provider,
                                                         ProviderRequest const& request,
                                                         CancelToken const& token, TextSink const& on_text) {
    return without_tools(
        ask(client, provider, request, nullptr, token, {.on_text = on_text, .on_thinking = [] {}}));
}

std::expected<ProviderAnswer, ProviderError>
call_provider_with_tools(HttpClient const& client, ActiveProvider const& provider,
                         ProviderRequest const& request, ToolOffer const& offer, CancelToken const& token,
                         std::string& round_text, std::string_view turn_text, TextSink const& on_text) {
    // Refused before anything is sent, so neither round_text nor on_text is touched.
    if (provider.entry->wire == WireKind::Ollama)
        return std::unexpected(Unreadable{"a wire format without tools"});
    // The test for an empty round_text has to precede the append, as it marks the round's first
    // text. With turn_text "Let me look." and a first piece "Found", on_text gets a blank line and
    // then "Found", while round_text holds just "Found".
    auto const show = [&](std::string_view piece) {
        if (round_text.empty() && !turn_text.empty() && !turn_text.ends_with('\n')) on_text("\n\n");
        round_text += piece;
        on_text(piece);
    };
    return ask(client, provider, request, &offer, token, {.on_text = show, .on_thinking = [] {}});
}

std::expected<StreamReply, ProviderError> complete(HttpClient const& client, ActiveProvider const& provider,
                                                   ProviderRequest const& request, CancelToken const& token,
                                                   SharedInstant& last_text, SharedInstant& last_thinking,
                                                   std::atomic<bool>& has_thought) {
    // The moment is stored before the flag, so a thread that sees has_thought as true also sees a
    // moment at least as recent as that first thought.
    auto const note_thinking = [&] {
        last_thinking.set_now();
        has_thought = true;
    };
    // The pieces themselves are ignored here; they only move last_text forward. The caller gets
    // the whole text from the returned reply.
    return without_tools(
        ask(client, provider, request, nullptr, token,
            {.on_text = [&](std::string_view) { last_text.set_now(); }, .on_thinking = note_thinking}));
}

} // namespace aiselkwin_core::providers
