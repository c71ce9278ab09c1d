#pragma once

// The conversation with the model: what was said, and the one request that may be running. The window and the
// thread of the running turn share it. It decides how much of a long conversation is sent, and keeps pictures
// only for the turn in which they were attached.

#include "core/providers/calls.h"
#include "core/providers/error.h"
#include "core/providers/message.h"

#include <cstddef>
#include <cstdint>
#include <expected>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat::session {

struct AlreadyStreaming {
    bool operator==(AlreadyStreaming const&) const = default;
};
struct EmptyAnswer {
    bool operator==(EmptyAnswer const&) const = default;
};
using SessionError = std::variant<AlreadyStreaming, EmptyAnswer, providers::ProviderError>;
std::string text_of(SessionError const& error); // "an answer is already streaming"

constexpr std::size_t most_messages = 200;
constexpr std::size_t request_budget = 32'000; // in estimated tokens

class ChatSession;

// The running request of a session. Destroyed without an answer, it takes its question back out of the
// conversation. The session must outlive it.
class SessionRequest {
public:
    SessionRequest(SessionRequest&& other) noexcept;
    SessionRequest& operator=(SessionRequest&&) = delete;
    ~SessionRequest();

    providers::ProviderRequest request;

private:
    friend class ChatSession;
    friend std::expected<std::string, SessionError>
    finish_answer(SessionRequest request, std::expected<std::string, providers::ProviderError> outcome);
    SessionRequest(ChatSession& session, std::uint64_t number, providers::ProviderRequest sent);

    ChatSession* session_; // null once the outcome is recorded
    std::uint64_t number_;
};

// Ends the request: a blank answer is none.
[[nodiscard]] std::expected<std::string, SessionError>
finish_answer(SessionRequest request, std::expected<std::string, providers::ProviderError> outcome);

class ChatSession {
public:
    void set_system_prompt(std::string prompt);

    // Adds the question and starts its request, with as much of the conversation as the budget allows.
    [[nodiscard]] std::expected<SessionRequest, SessionError>
    build_turn_messages(std::string model, std::string text, std::vector<providers::ChatImage> images);

    [[nodiscard]] bool is_busy() const;
    [[nodiscard]] std::vector<providers::ChatMessage> snapshot_messages() const;
    // Replaces the conversation by a stored one; false, and nothing happens, while a request runs.
    bool restore_messages(std::vector<providers::ChatMessage> messages);

private:
    friend class SessionRequest;
    friend std::expected<std::string, SessionError>
    finish_answer(SessionRequest request, std::expected<std::string, providers::ProviderError> outcome);
    void set_answer(std::uint64_t number, std::optional<std::string> answer);
    [[nodiscard]] std::size_t first_sent() const;

    mutable std::mutex mutex_;
    std::string system_prompt_;
    std::vector<providers::ChatMessage> messages_;
    std::optional<std::uint64_t> running_; // the request's number
    std::uint64_t next_number_ = 0;
};

// Pictures become words that say that they were there.
void strip_old_images(providers::ChatMessage& message);

} // namespace aiselkwin_core::chat::session
