#pragma once

// The conversation as providers receive it: messages with their pictures, and the steps of a turn in which
// the model called tools.

#include <cstdint>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <vector>

namespace aiselkwin_core::providers {

enum class ChatRole : std::uint8_t { System, User, Assistant };

struct ChatImage {
    std::string media_type; // "image/png"
    std::string data;       // the file's bytes; each wire format encodes them itself
    bool operator==(ChatImage const&) const = default;
};

struct ChatMessage {
    ChatRole role = ChatRole::User;
    std::string text;
    std::vector<ChatImage> images;
    bool operator==(ChatMessage const&) const = default;
};

struct ToolCall {
    std::string id;
    std::string name;
    std::string arguments; // the JSON that the model wrote, unread
    bool operator==(ToolCall const&) const = default;
};

struct CaptionedImage {
    std::string caption;
    ChatImage picture;
};

// One answer of the model that called tools, and what the program replied.
struct ToolStep {
    std::string text;
    std::vector<ToolCall> calls;
    std::vector<std::string> answers;                // one for each call
    std::vector<std::vector<CaptionedImage>> images; // one list for each call
    // The answer as its provider sent it, from ProviderAnswer. Providers sign parts of an answer and refuse
    // the next request of the turn without them. It is worth nothing to another provider or a later turn.
    std::shared_ptr<nlohmann::json const> received;
};

} // namespace aiselkwin_core::providers
