/*
 * Speaks the local server's own chat format, with one JSON object per line. A request sends the
 * messages in their order, system ones included, and asks for a context large enough for them. The
 * reader keeps no state, since each line is complete in itself, and tools that are offered are
 * ignored.
 */
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/providers/base_address.h"
#include "core/providers/model_memory.h"
#include "core/providers/models.h"
#include "core/providers/wire.h"

#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {

namespace {

std::expected<std::string, ProviderError> address(std::string_view base, std::string_view model) {
    // The name travels in the body, yet a request with a name that fails this check stops here,
    // before it is built.
    TRY(models::check_model_name_for_path(model));
    return std::string(trim_trailing_slashes(base)) + "/api/chat";
}

// The server cuts a prompt that does not fit its context without a word. Three bytes a token is a careful
// guess for prose, code and scripts that need several bytes a character.
std::size_t needed_tokens(std::vector<ChatMessage> const& messages) {
    // Room for the answer is counted in: one message of 300 bytes with one image needs 2048 + 100
    // + 1 + 1000 = 3149 tokens.
    constexpr std::size_t answer = 2048, image = 1000;
    std::size_t tokens = answer;
    for (auto const& message : messages)
        tokens += message.text.size() / 3 + 1 + message.images.size() * image;
    return tokens;
}

std::expected<Json, ProviderError> body(ActiveProvider const& provider, ProviderRequest const& request,
                                        ToolOffer const*) {
    auto messages = Json::array();
    for (auto const& message : request.messages) {
        Json written = {{"role", name_of(message.role)}, {"content", message.text}};
        // The key appears with the first image, as push_back turns the new null into a list.
        for (auto const& image : message.images)
            written["images"].push_back(base64(image.data));
        messages.push_back(std::move(written));
    }
    // Trimmed once, so the context is looked up under the same name that is sent.
    std::string const model(text::trim(request.model));
    auto const context =
        model_memory::context_size({provider.base_url, model}, needed_tokens(request.messages));
    return Json{{"model", model},
                {"stream", true},
                {"messages", std::move(messages)},
                {"options", {{"num_ctx", context}}}};
}

class Reader final : public EventReader {
public:
    std::expected<std::vector<AnswerDelta>, ProviderError> read(Json const& event) override {
        auto const* const error = json::member(event, "error");
        if (error && !error->is_null()) return std::unexpected(classify_error_answer(*error));
        auto const* const message = json::member(event, "message");
        std::vector<AnswerDelta> deltas;
        // Reports that the model thinks and drops the thought itself.
        if (!json::as_text(json::member(message, "thinking")).value_or("").empty())
            deltas.emplace_back(Thinking{});
        if (auto text = json::as_text(json::member(message, "content")).value_or(""); !text.empty())
            deltas.emplace_back(TextPiece{std::move(text)});
        // The last line may still hold text, so its text goes out before LengthCut and Finished.
        if (json::as_boolean(json::member(event, "done")) == true) {
            if (json::as_text(json::member(event, "done_reason")) == "length")
                deltas.emplace_back(LengthCut{});
            deltas.emplace_back(Finished{});
        }
        return deltas;
    }

    // Null: this format has nothing to send back.
    Json received() const override { return {}; }
};

} // namespace

WireFormat const local_chat = {
    .framing = Framing::JsonLines,
    .ends_with = EndsWith::Finish,
    .unreadable_event = "an unreadable NDJSON stream",
    .address = address,
    .body = body,
    .refusal = error_for_status,
    .reader = []() -> std::unique_ptr<EventReader> { return std::make_unique<Reader>(); }};

} // namespace aiselkwin_core::providers
