/*
 * Keeps one conversation and makes from it the requests for the provider, one turn at a time.
 * build_turn_messages adds the question, marks the session as running and hands out a
 * SessionRequest; finish_answer consumes it and stores the answer, while a request destroyed
 * unanswered withdraws its question. The messages, the system prompt and the running number share
 * one mutex, and the number keeps a late request from touching a newer turn. A request holds a
 * bare pointer to its session, so the session must outlive it.
 */
#include "core/chat/session.h"

#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>

namespace aiselkwin_core::chat::session {

using providers::ChatMessage;
using providers::ChatRole;

namespace {

// A rough estimate is enough: four characters are about a token, and a picture about a thousand.
std::size_t cost_of_text(std::string_view text) {
    // Adding 3 rounds up: five characters cost (5 + 3) / 4 = 2 tokens, an empty text none.
    return (text::count_characters(text) + 3) / 4;
}
std::size_t cost_of(ChatMessage const& message) {
    return cost_of_text(message.text) + 1000 * message.images.size();
}

// Some providers refuse a conversation that the model begins.
void begin_with_user(std::vector<ChatMessage>& messages) {
    // With no user message at all, find returns the end and the whole list is cleared.
    messages.erase(messages.begin(), std::ranges::find(messages, ChatRole::User, &ChatMessage::role));
}

} // namespace

std::string text_of(SessionError const& error) {
    return match(
        error, [](AlreadyStreaming) -> std::string { return "an answer is already streaming"; },
        [](EmptyAnswer) -> std::string { return "the model gave an empty answer"; },
        [](providers::ProviderError const& provider) { return providers::text_of(provider); });
}

// The history keeps a marker for each picture: "Look" with two pictures becomes "Look", a line
// feed, then two markers with a space between them.
void strip_old_images(ChatMessage& message) {
    for (std::size_t i = 0; i < message.images.size(); i++) {
        if (i > 0)
            message.text += ' ';
        else if (!message.text.empty())
            message.text += '\n';
        message.text += "[image jointe]";
    }
    message.images.clear();
}

SessionRequest::SessionRequest(ChatSession& session, std::uint64_t number, providers::ProviderRequest sent)
    : request(std::move(sent)), session_(&session), number_(number) {}

// The emptied source no longer reports to the session when destroyed. build_turn_messages relies
// on this: its temporary dies while mutex_ is held, and set_answer would lock it again.
SessionRequest::SessionRequest(SessionRequest&& other) noexcept
    : request(std::move(other.request)), session_(std::exchange(other.session_, nullptr)),
      number_(other.number_) {}

SessionRequest::~SessionRequest() {
    if (session_) session_->set_answer(number_, std::nullopt);
}

std::expected<std::string, SessionError>
finish_answer(SessionRequest request, std::expected<std::string, providers::ProviderError> outcome) {
    // On both early returns the request, taken by value, is destroyed with its session pointer
    // still set, which removes the question from the history.
    if (!outcome) return std::unexpected(std::move(outcome.error()));
    if (text::trim(*outcome).empty()) return std::unexpected(EmptyAnswer{});
    // The pointer is cleared first, so the destructor does not report a second time. The answer is
    // copied here because it is also returned.
    std::exchange(request.session_, nullptr)->set_answer(request.number_, *outcome);
    return *std::move(outcome);
}

void ChatSession::set_system_prompt(std::string prompt) {
    std::lock_guard const lock(mutex_);
    system_prompt_ = std::move(prompt);
}

std::expected<SessionRequest, SessionError>
ChatSession::build_turn_messages(std::string model, std::string text,
                                 std::vector<providers::ChatImage> images) {
    std::lock_guard const lock(mutex_);
    if (running_) return std::unexpected(AlreadyStreaming{});
    // Added before first_sent runs, so the new question counts in the budget and gives its search
    // for a user message a place to stop.
    messages_.push_back({ChatRole::User, std::move(text), std::move(images)});

    providers::ProviderRequest request{.model = std::move(model)};
    if (!system_prompt_.empty()) request.messages.push_back({ChatRole::System, system_prompt_});
    request.messages.insert(request.messages.end(),
                            messages_.begin() + static_cast<std::ptrdiff_t>(first_sent()), messages_.end());

    running_ = next_number_;
    return SessionRequest(*this, next_number_++, std::move(request));
}

// The oldest messages are left out, each question with its answer, and the newest never.
std::size_t ChatSession::first_sent() const {
    // Called with mutex_ already held. The system prompt is counted in full and is not shortened.
    std::size_t total = cost_of_text(system_prompt_);
    for (ChatMessage const& message : messages_)
        total += cost_of(message);
    std::size_t first = 0;
    // More than two messages must remain before a pair goes, so first + 1 exists and the newest
    // stays. Of five messages at most four are dropped; the rest is sent even if it exceeds the
    // budget.
    while (total > request_budget && messages_.size() - first > 2) {
        total -= cost_of(messages_[first]) + cost_of(messages_[first + 1]);
        first += 2;
    }
    // Notes of actions break the pairs.
    while (messages_[first].role != ChatRole::User)
        first++;
    return first;
}

void ChatSession::set_answer(std::uint64_t number, std::optional<std::string> answer) {
    std::lock_guard const lock(mutex_);
    // An empty running_ also differs from any number, so a report that comes after its turn has
    // ended changes nothing.
    if (running_ != number) return;
    running_.reset();
    bool const asked = !messages_.empty() && messages_.back().role == ChatRole::User;
    if (!answer) {
        // A failed turn leaves no unanswered question behind in the history.
        if (asked) messages_.pop_back();
        return;
    }
    // The pictures went out with this turn's request; later turns send only the markers.
    if (asked) strip_old_images(messages_.back());
    messages_.push_back({ChatRole::Assistant, *std::move(answer)});
    if (messages_.size() > most_messages)
        messages_.erase(messages_.begin(), messages_.end() - static_cast<std::ptrdiff_t>(most_messages));
    // Cutting from the front can leave an answer without its question at the head; it goes too, so
    // fewer than most_messages may remain.
    begin_with_user(messages_);
}

bool ChatSession::is_busy() const {
    std::lock_guard const lock(mutex_);
    return running_.has_value();
}

// Returns a copy, which the caller can read without the lock while the session goes on.
std::vector<ChatMessage> ChatSession::snapshot_messages() const {
    std::lock_guard const lock(mutex_);
    return messages_;
}

bool ChatSession::restore_messages(std::vector<ChatMessage> messages) {
    std::lock_guard const lock(mutex_);
    // Replacing the history during a turn would attach the coming answer to another conversation.
    if (running_) return false;
    std::erase_if(messages, [](ChatMessage const& message) { return message.role == ChatRole::System; });
    std::ranges::for_each(messages, strip_old_images);
    begin_with_user(messages);
    // The restored history must end with an answer, so that the next question follows one: user,
    // assistant, user is cut to user, assistant.
    while (!messages.empty() && messages.back().role != ChatRole::Assistant)
        messages.pop_back();
    messages_ = std::move(messages);
    return true;
}

} // namespace aiselkwin_core::chat::session
