/*
 * Speaks the chat completions format, with allowances for the providers that share it. A request
 * is the list of messages, with system ones in place, followed by the past tool steps: the
 * assistant's calls, the answers and, where there are images, a user message that shows them. The
 * reader turns chunks into deltas and collects the reasoning under the names the provider used.
 * That object comes back as a step's received value and is merged into the assistant's message.
 * More chunks may follow the finish, so the reader remembers that it has reported it.
 */
#include "core/base/text.h"
#include "core/providers/base_address.h"
#include "core/providers/model_memory.h"
#include "core/providers/tool_calls.h"
#include "core/providers/wire.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {

namespace {

std::expected<std::string, ProviderError> address(std::string_view base, std::string_view) {
    return std::string(trim_trailing_slashes(base)) + "/chat/completions";
}

Json text_part(std::string_view text) {
    return {{"type", "text"}, {"text", text}};
}

// The picture travels inside the request as a data URL, not as a link that the provider would have
// to fetch.
Json image_part(ChatImage const& image) {
    return {{"type", "image_url"},
            {"image_url", {{"url", "data:" + image.media_type + ";base64," + base64(image.data)}}}};
}

Json message_of(ChatMessage const& message) {
    // Plain text stays a string; the list of parts is used just for messages with images, and
    // there an empty text is left out.
    if (message.images.empty()) return {{"role", name_of(message.role)}, {"content", message.text}};
    auto parts = Json::array();
    if (!message.text.empty()) parts.push_back(text_part(message.text));
    for (auto const& image : message.images)
        parts.push_back(image_part(image));
    return {{"role", name_of(message.role)}, {"content", std::move(parts)}};
}

Json assistant_message(ToolStep const& step) {
    auto calls = Json::array();
    for (auto const& call : step.calls) {
        // Local servers read the arguments again and refuse the request when they are no object.
        bool const is_object = !text::trim(call.arguments).empty() && read_arguments(call.arguments);
        calls.push_back(
            {{"id", call.id},
             {"type", "function"},
             {"function", {{"name", call.name}, {"arguments", is_object ? call.arguments : "{}"}}}});
    }
    Json message = {{"role", "assistant"},
                    {"content", step.text.empty() ? Json() : Json(step.text)},
                    {"tool_calls", std::move(calls)}};
    // Adds the reasoning at the top level of the message. A member of the same name would be
    // replaced, and update throws if the value is not an object.
    if (step.received) message.update(*step.received);
    return message;
}

// Appends one step. The answers follow the calls directly, and the images of all answers wait
// until the last one is written, so that no user message comes between them.
void add_step(Json& messages, ToolStep const& step, ProviderEntry const& entry) {
    messages.push_back(assistant_message(step));
    for (std::size_t i = 0; i < std::min(step.calls.size(), step.answers.size()); ++i) {
        auto content = step.answers[i];
        // The list of images may be shorter than that of the answers; a missing entry counts as
        // none.
        auto const images = i < step.images.size() ? step.images[i].size() : 0;
        // The answer holds text alone, so this line tells the model where its pictures are. With
        // three images it reads "3 images follow in the next user message".
        if (images == 1) content += "\n1 image follows in the next user message";
        if (images > 1) content += fmt::format("\n{} images follow in the next user message", images);
        messages.push_back(
            {{"role", "tool"}, {"tool_call_id", step.calls[i].id}, {"content", std::move(content)}});
    }
    // Without a note the step ends here, and no user message is added.
    auto const note = image_note(step);
    if (!note) return;
    // Mistral refuses a user's message right after the answers of tools.
    if (entry.id == "mistral")
        messages.push_back({{"role", "assistant"}, {"content", "Waiting for the images."}});
    auto parts = Json::array({text_part(*note)});
    for (auto const& images : step.images)
        for (auto const& image : images)
            parts.push_back(image_part(image.picture));
    messages.push_back({{"role", "user"}, {"content", std::move(parts)}});
}

std::expected<Json, ProviderError> body(ActiveProvider const& provider, ProviderRequest const& request,
                                        ToolOffer const* offer) {
    auto messages = Json::array();
    for (auto const& message : request.messages) {
        // Notes of actions follow an answer, and the models of local servers want the roles to alternate.
        if (message.role == ChatRole::Assistant && !messages.empty() &&
            messages.back()["role"] == "assistant")
            append_text(messages.back(), "content", "\n\n" + message.text);
        else
            messages.push_back(message_of(message));
    }
    Json body = {{"model", request.model}, {"stream", true}};
    if (offer) {
        // The steps need provider.entry, which must not be null when tools are offered.
        for (auto const& step : offer->steps)
            add_step(messages, step, *provider.entry);
        auto& tools = body["tools"] = Json::array();
        // A tool is already in the form this format wants and is passed on whole.
        for (auto const& tool : offer->tools)
            tools.push_back({{"type", "function"}, {"function", tool}});
        // Applies to requests with tools; without them the provider's default for reasoning
        // stands.
        if (model_memory::tools_need_no_reasoning({provider.base_url, request.model}))
            body["reasoning_effort"] = "none";
    }
    body["messages"] = std::move(messages);
    return body;
}

// The code may be a word or a number. Three known words are handled here and everything else, a
// missing code included, is left to error_for_code.
ProviderError error_of(Json const& error) {
    auto const* const code = json::member(error, "code");
    auto const name = json::as_text(code);
    if (name == "invalid_api_key") return KeyRefused{401};
    if (name == "model_not_found") return ModelNotFound{};
    if (name == "rate_limit_exceeded") return RateLimited{};
    return error_for_code(code);
}

// Reads one answer. Both members last for the whole stream, so a new answer needs a new reader.
class Reader final : public EventReader {
public:
    std::expected<std::vector<AnswerDelta>, ProviderError> read(Json const& event) override {
        auto const* const error = json::member(event, "error");
        if (error && !error->is_null()) return std::unexpected(error_of(*error));
        auto const* const choices = json::member(event, "choices");
        // A chunk without choices, such as the one that reports usage at the end, is no error and
        // yields nothing.
        if (!choices || !choices->is_array() || choices->empty()) return {};
        auto const& choice = choices->front();

        auto const reason = json::as_text(json::member(choice, "finish_reason")).value_or("");
        // Checked before the delta is read, so a filtered chunk gives an error and none of its
        // text.
        if (reason == "content_filter") return std::unexpected(ContentFiltered{"content_filter"});
        if (reason == "refusal") return std::unexpected(ContentFiltered{"refusal"});
        std::vector<AnswerDelta> deltas;
        // Comes before the finish below, because the chunk with the reason may still carry
        // content.
        if (auto const* const delta = json::member(choice, "delta")) read_delta(*delta, deltas);
        // Some chunk after the finish may name a reason again; the flag keeps Finished from being
        // reported twice.
        if (!reason.empty() && !finished_) {
            finished_ = true;
            if (reason == "length" || reason == "model_length" || reason == "model_context_window_exceeded")
                deltas.emplace_back(LengthCut{});
            deltas.emplace_back(Finished{});
        }
        return deltas;
    }

    Json received() const override { return reasoning_; }

private:
    void read_delta(Json const& delta, std::vector<AnswerDelta>& deltas) {
        // The reasoning is stored first, and the result tells whether the chunk counts as
        // thinking.
        bool thinks = keep_reasoning(delta);
        std::string text;
        auto const* const content = json::member(delta, "content");
        if (content && content->is_array()) { // typed pieces, some of them thoughts
            for (auto const& piece : *content) {
                text += json::as_text(json::member(piece, "text")).value_or("");
                thinks = thinks || json::as_text(json::member(piece, "type")) == "thinking";
            }
        } else {
            text = json::as_text(content).value_or("");
        }
        if (thinks) deltas.emplace_back(Thinking{});
        if (!text.empty()) deltas.emplace_back(TextPiece{std::move(text)});

        auto const* const calls = json::member(delta, "tool_calls");
        if (!calls || !calls->is_array()) return;
        for (std::size_t i = 0; i < calls->size(); ++i) {
            auto const& call = (*calls)[i];
            auto const* const function = json::member(call, "function");
            // A call arrives over several chunks, joined by index. Without one, its place in this
            // list is used, so two calls in the same chunk become 0 and 1 instead of falling
            // together. Members that a chunk lacks stay empty.
            deltas.emplace_back(
                ToolCallPiece{.index = json::as_unsigned(json::member(call, "index")).value_or(i),
                              .id = json::as_text(json::member(call, "id")),
                              .name = json::as_text(json::member(function, "name")),
                              .arguments = json::as_text(json::member(function, "arguments"))});
        }
    }

    // True if the piece holds a thought. Providers call it differently and want it back under the same name.
    bool keep_reasoning(Json const& delta) {
        bool thinks = false;
        // Both names are tried, and each is collected under its own key, so the request repeats
        // the name that the provider used.
        for (auto const* const name : {"reasoning_content", "reasoning"}) {
            auto const piece = json::as_text(json::member(delta, name)).value_or("");
            if (piece.empty()) continue;
            thinks = true;
            append_text(reasoning_, name, piece);
        }
        constexpr auto signed_thoughts = "reasoning_details";
        // These entries are appended in order of arrival and not read. On their own they do not
        // count as a thought to report.
        if (auto const* const details = json::member(delta, signed_thoughts); details && details->is_array())
            for (auto const& detail : *details)
                reasoning_[signed_thoughts].push_back(detail);
        return thinks;
    }

    // Starts as an object and not as null, so that merging it into a message works even if no
    // reasoning came.
    Json reasoning_ = Json::object();
    bool finished_ = false;
};

} // namespace

// Reading goes on after Finished here, unlike in the formats whose finishing event is the last.
WireFormat const chat_completions = {
    .framing = Framing::ServerSentEvents,
    .ends_with = EndsWith::Body,
    .unreadable_event = "a stream event that is not a chat completion chunk",
    .address = address,
    .body = body,
    .refusal = error_for_status,
    .reader = []() -> std::unique_ptr<EventReader> { return std::make_unique<Reader>(); }};

} // namespace aiselkwin_core::providers
