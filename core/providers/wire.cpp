/*
 * Picks the format table for a kind of provider and holds the small helpers that the request
 * builders and event readers share. The formats that keep system text apart from the chat use two
 * of them side by side: system_text collects that text, while turns leaves it out and groups the
 * rest by role.
 */
#include "core/providers/wire.h"

#include "core/base/text.h"
#include "core/providers/tool_calls.h"

#include <nlohmann/json.hpp>
#include <openssl/evp.h>

namespace aiselkwin_core::providers {

WireFormat const& format_of(WireKind kind) {
    switch (kind) {
    case WireKind::Anthropic:
        return messages_api;
    case WireKind::Gemini:
        return generate_content;
    case WireKind::Ollama:
        return local_chat;
    case WireKind::OpenAiCompatible:
        break;
    }
    return chat_completions;
}

char const* name_of(ChatRole role) {
    return role == ChatRole::System ? "system" : role == ChatRole::User ? "user" : "assistant";
}

std::string base64(std::string_view bytes) {
    // Every started group of three bytes takes four characters: 4 bytes give (4 + 2) / 3 * 4 + 1 =
    // 9, and 8 remain once the zero is dropped.
    std::string encoded((bytes.size() + 2) / 3 * 4 + 1, '\0'); // the library ends it with a zero byte
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(encoded.data()),
                    reinterpret_cast<unsigned char const*>(bytes.data()), static_cast<int>(bytes.size()));
    encoded.pop_back();
    return encoded;
}

Json arguments_object(std::string_view arguments) {
    return read_arguments(arguments).value_or(Json::object());
}

void append_text(Json& object, char const* key, std::string_view piece) {
    auto& value = object[key];
    // A key that is new holds null here, and get_ref would throw on anything but a string.
    if (!value.is_string()) value = "";
    value.get_ref<std::string&>() += piece;
}

std::string system_text(std::vector<ChatMessage> const& messages) {
    std::string joined;
    for (auto const& message : messages) {
        if (message.role != ChatRole::System || text::trim(message.text).empty()) continue;
        if (!joined.empty()) joined += "\n\n";
        joined += message.text;
    }
    return joined;
}

// The turns point into the given messages, so that list must outlive them unchanged.
std::expected<std::vector<Turn>, ProviderError> turns(std::vector<ChatMessage> const& messages) {
    std::vector<Turn> turns;
    for (auto const& message : messages) {
        // A message with an image but no text still counts.
        bool const is_empty = text::trim(message.text).empty() && message.images.empty();
        if (message.role == ChatRole::System || is_empty) continue;
        // User, system, user, assistant gives two turns, since the skipped system message does not
        // part its neighbours.
        if (turns.empty() || turns.back().role != message.role) turns.push_back({message.role, {}});
        turns.back().messages.push_back(&message);
    }
    if (turns.empty() || turns.front().role != ChatRole::User)
        return std::unexpected(NotSent{"a conversation that does not start with a user message"});
    return turns;
}

} // namespace aiselkwin_core::providers
