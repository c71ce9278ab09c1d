/*
 * Speaks the Messages API in both directions. For a request, the chat becomes alternating turns,
 * the system text moves to a member of its own, and each past tool step adds an assistant message
 * with the calls and a user message with their results. For an answer, the reader reports deltas
 * as events arrive and at the same time gathers the content blocks by index. Those blocks come
 * back as the step's received value and are sent again in the next request. A reader serves one
 * answer, as its blocks are not cleared.
 */
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/providers/base_address.h"
#include "core/providers/model_memory.h"
#include "core/providers/wire.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {

namespace {

std::expected<std::string, ProviderError> address(std::string_view base, std::string_view) {
    return std::string(trim_trailing_slashes(base)) + "/messages";
}

Json text_block(std::string_view text) {
    return {{"type", "text"}, {"text", text}};
}

Json image_block(ChatImage const& image) {
    return {{"type", "image"},
            {"source", {{"type", "base64"}, {"media_type", image.media_type}, {"data", base64(image.data)}}}};
}

// Joins the texts of a turn with blank lines and puts them in one block after the images. Without
// images the content is a plain string instead of a list of blocks.
Json message_of(Turn const& turn) {
    std::string text;
    auto blocks = Json::array();
    for (auto const* const message : turn.messages) {
        if (!text::trim(message->text).empty()) text += (text.empty() ? "" : "\n\n") + message->text;
        for (auto const& image : message->images)
            blocks.push_back(image_block(image));
    }
    auto const* const role = name_of(turn.role);
    if (blocks.empty()) return {{"role", role}, {"content", text}};
    if (!text.empty()) blocks.push_back(text_block(text));
    return {{"role", role}, {"content", std::move(blocks)}};
}

Json blocks_of(ToolStep const& step) {
    // Blocks kept from the answer win over ones built from the step, because they also hold
    // thoughts and signatures, which the step's text and calls do not carry.
    if (step.received) return *step.received;
    auto blocks = Json::array();
    if (!text::trim(step.text).empty()) blocks.push_back(text_block(step.text));
    for (auto const& call : step.calls)
        blocks.push_back({{"type", "tool_use"},
                          {"id", call.id},
                          {"name", call.name},
                          {"input", arguments_object(call.arguments)}});
    return blocks;
}

Json results_of(ToolStep const& step) {
    auto results = Json::array();
    // The shorter list sets the limit, so a call that has no answer yet gets no result and nothing
    // is read past the end.
    for (std::size_t i = 0; i < std::min(step.calls.size(), step.answers.size()); ++i) {
        Json content = step.answers[i];
        // The list of images may be shorter than the list of answers. An answer without images
        // stays a plain string; one with images becomes a list with its text first.
        if (i < step.images.size() && !step.images[i].empty()) {
            content = Json::array({text_block(step.answers[i])});
            for (auto const& image : step.images[i])
                content.push_back(image_block(image.picture));
        }
        results.push_back(
            {{"type", "tool_result"}, {"tool_use_id", step.calls[i].id}, {"content", std::move(content)}});
    }
    return results;
}

// Copies the member, or gives null, so that the key is still written when the tool lacks it.
Json member_or_null(Json const& object, std::string_view key) {
    auto const* const value = json::member(object, key);
    return value ? *value : Json();
}

std::expected<Json, ProviderError> body(ActiveProvider const& provider, ProviderRequest const& request,
                                        ToolOffer const* offer) {
    auto messages = Json::array();
    // Fails before anything else is built if the chat does not begin with the user; TRY hands the
    // error to the caller.
    auto const conversation = TRY(turns(request.messages));
    for (auto const& turn : conversation)
        messages.push_back(message_of(turn));
    unsigned const longest = model_memory::longest_answer({provider.base_url, request.model});
    Json body = {{"model", request.model}, {"max_tokens", longest}, {"stream", true}};
    if (auto const system = system_text(request.messages); !system.empty()) body["system"] = system;
    if (offer) {
        for (auto const& step : offer->steps) {
            // The order matters: a result names the id of a call, so the message with the calls
            // has to come first.
            messages.push_back({{"role", "assistant"}, {"content", blocks_of(step)}});
            messages.push_back({{"role", "user"}, {"content", results_of(step)}});
        }
        auto& tools = body["tools"] = Json::array();
        // The offered tools keep their schema under "parameters", which this format calls
        // "input_schema".
        for (auto const& tool : offer->tools)
            tools.push_back({{"name", member_or_null(tool, "name")},
                             {"description", member_or_null(tool, "description")},
                             {"input_schema", member_or_null(tool, "parameters")}});
    }
    body["messages"] = std::move(messages);
    return body;
}

ProviderError refusal(std::uint16_t status, std::string_view body,
                      std::optional<std::chrono::nanoseconds> retry_after) {
    // A 400 can have many causes, so the body decides whether it is about credit. Other refusals
    // are judged by their status alone.
    if (status == 400 && says_no_credit(body)) return NoCredit{};
    return error_for_status(status, "", retry_after);
}

// An error inside the stream has a type but no HTTP status of its own, so the matching one is
// filled in: "overloaded_error" becomes a failure with 529. A type not listed here counts as a
// failure with 500.
ProviderError error_of(Json const* error) {
    auto const type = json::as_text(json::member(error, "type"));
    if (type == "authentication_error") return KeyRefused{401};
    if (type == "permission_error") return KeyRefused{403};
    if (type == "not_found_error") return ModelNotFound{};
    if (type == "rate_limit_error") return RateLimited{};
    if (type == "invalid_request_error") return UnexpectedStatus{400};
    if (type == "overloaded_error") return ProviderFailed{529};
    return ProviderFailed{500};
}

// Turns events into deltas and keeps the blocks they build, so that the answer can be sent back
// with the results of its tool calls.
class Reader final : public EventReader {
public:
    std::expected<std::vector<AnswerDelta>, ProviderError> read(Json const& event) override {
        auto const type = json::as_text(json::member(event, "type"));
        auto const index = json::as_unsigned(json::member(event, "index")).value_or(0);
        std::vector<AnswerDelta> deltas;
        if (type == "error") return std::unexpected(error_of(json::member(event, "error")));
        if (type == "message_stop") {
            deltas.emplace_back(Finished{});
        } else if (type == "message_delta") {
            // The reason for stopping comes in an event before "message_stop", so a LengthCut is
            // reported ahead of Finished. A refusal is an error and yields no deltas.
            auto const reason = json::as_text(json::member(json::member(event, "delta"), "stop_reason"));
            if (reason == "refusal") return std::unexpected(ContentFiltered{"refusal"});
            if (reason == "max_tokens" || reason == "model_context_window_exceeded")
                deltas.emplace_back(LengthCut{});
        } else if (type == "content_block_start") {
            if (auto const* const block = json::member(event, "content_block"); block && block->is_object())
                start_block(index, *block, deltas);
        } else if (type == "content_block_delta") {
            if (auto const* const delta = json::member(event, "delta")) add_to_block(index, *delta, deltas);
        }
        // Events of other types, such as "ping", end up here with an empty list, which is no
        // error.
        return deltas;
    }

    // Works on copies, so the pieces gathered so far stay as they are and reading can go on
    // afterwards.
    Json received() const override {
        auto blocks = Json::array();
        for (auto const& [index, block] : blocks_) {
            auto content = block.content;
            auto const type = json::as_text(json::member(content, "type"));
            // A delta for an index that was never started leaves a block without a type, which
            // could not be sent back.
            if (!type) continue;
            if (type == "text" &&
                text::trim(json::as_text(json::member(content, "text")).value_or("")).empty())
                continue; // the service itself sends such blocks but refuses them
            // The input is parsed here because its pieces are not valid JSON one by one: {"city":
            // and "Rome"} make an object only when joined. Input that does not form an object
            // becomes an empty one.
            if (type == "tool_use") content["input"] = arguments_object(block.input);
            blocks.push_back(std::move(content));
        }
        return blocks;
    }

private:
    // A block as its start event gave it, with the text, thoughts and signature of later deltas
    // appended.
    struct Block {
        Json content;
        std::string input; // of a tool call: JSON that arrives in pieces
    };

    // Replaces whatever was stored under the index. For a tool call it reports the id and name at
    // once; the arguments follow in pieces that carry the same index and no name.
    void start_block(std::uint64_t index, Json const& content, std::vector<AnswerDelta>& deltas) {
        blocks_[index] = {.content = content, .input = {}};
        if (json::as_text(json::member(content, "type")) != "tool_use") return;
        deltas.emplace_back(ToolCallPiece{.index = index,
                                          .id = json::as_text(json::member(content, "id")),
                                          .name = json::as_text(json::member(content, "name")),
                                          .arguments = std::nullopt});
    }

    void add_to_block(std::uint64_t index, Json const& delta, std::vector<AnswerDelta>& deltas) {
        auto const type = json::as_text(json::member(delta, "type"));
        auto const piece = [&](std::string_view name) {
            return json::as_text(json::member(delta, name)).value_or("");
        };
        // Creates the block if no start event came for this index, so a stray delta cannot fail
        // here.
        auto& block = blocks_[index];
        if (type == "text_delta") {
            auto text = piece("text");
            append_text(block.content, "text", text);
            if (!text.empty()) deltas.emplace_back(TextPiece{std::move(text)});
        } else if (type == "thinking_delta") {
            auto const thought = piece("thinking");
            append_text(block.content, "thinking", thought);
            if (!thought.empty()) deltas.emplace_back(Thinking{});
        } else if (type == "signature_delta") {
            // Yields no delta: the signature is kept just for sending the thought back.
            append_text(block.content, "signature", piece("signature"));
        } else if (type == "input_json_delta") {
            auto json = piece("partial_json");
            // Each piece goes two ways: into the block for received, and out as a delta for
            // whoever assembles the call.
            block.input += json;
            deltas.emplace_back(
                ToolCallPiece{.index = index, .id = {}, .name = {}, .arguments = std::move(json)});
        }
    }

    // Ordered by index, which gives received the blocks in the order of the answer.
    std::map<std::uint64_t, Block> blocks_;
};

} // namespace

WireFormat const messages_api = {
    .framing = Framing::ServerSentEvents,
    .ends_with = EndsWith::Finish,
    .unreadable_event = "a stream event that is not a Messages API event",
    .address = address,
    .body = body,
    .refusal = refusal,
    .reader = []() -> std::unique_ptr<EventReader> { return std::make_unique<Reader>(); }};

} // namespace aiselkwin_core::providers
