#pragma once

// The four formats in which providers are spoken to. Each is one table of what differs: where a request goes,
// what it holds, how a refusal reads, what the events of an answer mean and which of them ends it.

#include "core/base/json.h"
#include "core/providers/calls.h"
#include "core/providers/tool_calls.h"

#include <expected>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::providers {

struct TextPiece {
    std::string text; // never empty
};
struct Thinking {};  // the model reasons; what it thinks is not shown
struct LengthCut {}; // the answer was cut at the model's limit
struct Finished {};
using AnswerDelta = std::variant<TextPiece, Thinking, ToolCallPiece, LengthCut, Finished>;

// Reads the events of one answer.
class EventReader {
public:
    virtual ~EventReader() = default;
    [[nodiscard]] virtual std::expected<std::vector<AnswerDelta>, ProviderError> read(Json const& event) = 0;
    // What the provider wants to see again beside the answer's tool calls: ToolStep::received.
    [[nodiscard]] virtual Json received() const = 0;
};

enum class Framing { ServerSentEvents, JsonLines };
enum class EndsWith {
    Finish, // the event that finishes the answer is its last
    Body    // more may follow it, up to "[DONE]" or the end of the body
};

struct WireFormat {
    Framing framing;
    EndsWith ends_with;
    std::string_view unreadable_event;
    // The text of the address, or NotSent for a model name that cannot be part of one.
    std::expected<std::string, ProviderError> (*address)(std::string_view base, std::string_view model);
    std::expected<Json, ProviderError> (*body)(ActiveProvider const& provider, ProviderRequest const& request,
                                               ToolOffer const* offer);
    ProviderError (*refusal)(std::uint16_t status, std::string_view body,
                             std::optional<std::chrono::nanoseconds> retry_after);
    std::unique_ptr<EventReader> (*reader)();
};

extern WireFormat const chat_completions; // OpenAI's, which most providers speak
extern WireFormat const messages_api;     // Anthropic's
extern WireFormat const generate_content; // Gemini's
extern WireFormat const local_chat;       // the local server's own; it knows no tools
WireFormat const& format_of(WireKind kind);

char const* name_of(ChatRole role); // "assistant"
std::string base64(std::string_view bytes);
// What the model wrote as arguments, where a format wants an object; an empty one if it wrote anything else.
Json arguments_object(std::string_view arguments);
void append_text(Json& object, char const* key, std::string_view piece);
// The texts of the system messages, a blank line between them.
std::string system_text(std::vector<ChatMessage> const& messages);
// The others as formats with strict turns want them: none empty, neighbours of one role as one, the first the
// user's.
struct Turn {
    ChatRole role;
    std::vector<ChatMessage const*> messages;
};
[[nodiscard]] std::expected<std::vector<Turn>, ProviderError> turns(std::vector<ChatMessage> const& messages);

} // namespace aiselkwin_core::providers
