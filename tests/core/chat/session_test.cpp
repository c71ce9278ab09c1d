/*
 * Drives ChatSession through turns without any provider. build_turn_messages opens a turn and
 * hands out a request, and finish_answer takes that request back with an answer or an error. The
 * session is busy as long as the request lives, and it keeps a question for good only together
 * with its answer. Old messages can be restored only between two turns.
 */
#include "core/chat/session.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::chat::session {
namespace {

using providers::ChatMessage;
using enum providers::ChatRole;

ChatMessage message(providers::ChatRole role, std::string text) {
    return {.role = role, .text = std::move(text)};
}

// What a conversation says, one letter for each speaker: "u:one a:two".
std::string shown(std::vector<ChatMessage> const& messages) {
    // The role is used as an index into the letters, so User has to be 1 and Assistant 2 in the
    // enum.
    std::string all;
    for (ChatMessage const& one : messages)
        all += (all.empty() ? "" : " ") + std::string(1, "sua"[static_cast<int>(one.role)]) + ":" +
               one.text.substr(0, 30);
    return all;
}

// value() throws when the session refuses the turn, so this is only for questions that must be
// accepted.
SessionRequest ask(ChatSession& session, std::string text, std::vector<providers::ChatImage> images = {}) {
    return session.build_turn_messages("model", std::move(text), std::move(images)).value();
}

TEST(ChatSession, KeepsAnAnsweredQuestionAndForgetsAnyOther) {
    ChatSession session;
    ASSERT_TRUE(finish_answer(ask(session, "one"), " first "));
    // An answer of nothing but white space counts as empty, whereas the blanks around "first" are
    // kept.
    EXPECT_EQ(finish_answer(ask(session, "two"), " \n").error(), SessionError(EmptyAnswer{}));
    providers::ProviderError const limited = providers::RateLimited{};
    EXPECT_EQ(finish_answer(ask(session, "three"), std::unexpected(limited)).error(), SessionError(limited));
    { auto const dropped = ask(session, "four"); }
    // The last request was destroyed at the end of its block without being finished, and that
    // alone has to free the session.
    EXPECT_FALSE(session.is_busy());
    EXPECT_EQ(shown(session.snapshot_messages()), "u:one a: first ");
}

TEST(ChatSession, RunsOneRequestAtATime) {
    ChatSession session;
    auto request = ask(session, "one");
    // The refused question must not disturb the running one, which is finished below as if nothing
    // had happened.
    EXPECT_EQ(session.build_turn_messages("model", "two", {}).error(), SessionError(AlreadyStreaming{}));
    EXPECT_FALSE(session.restore_messages({}));
    EXPECT_TRUE(session.is_busy());
    ASSERT_TRUE(finish_answer(std::move(request), "done"));
    EXPECT_EQ(shown(session.snapshot_messages()), "u:one a:done");
}

TEST(ChatSession, SendsPicturesOnlyInTheTurnThatBroughtThem) {
    ChatSession session;
    std::vector<providers::ChatImage> const pictures{{"image/png", "1"}, {"image/png", "2"}};
    auto request = ask(session, "look", pictures);
    EXPECT_EQ(request.request.messages.back().images, pictures);
    ASSERT_TRUE(finish_answer(std::move(request), "nice"));
    auto wordless = ask(session, "", pictures);
    // In later turns a mark stands for each picture, on a new line after the words. A question
    // without words consists of the marks alone, without a line break before them.
    EXPECT_EQ(wordless.request.messages.front().text, "look\n[image jointe] [image jointe]");
    EXPECT_THAT(wordless.request.messages.front().images, testing::IsEmpty());
    ASSERT_TRUE(finish_answer(std::move(wordless), "too"));
    EXPECT_EQ(session.snapshot_messages()[2].text, "[image jointe] [image jointe]");
}

TEST(ChatSession, LeavesTheOldestOutOfALongRequest) {
    // Each message is worth 5000 of the 32000 tokens, however many bytes it has.
    auto const long_message = [](char speaker) {
        std::string text(1, speaker);
        // The count starts at 1 because the speaker's letter is the first character. That makes
        // 20000 characters, four to a token, but 39999 bytes, so a limit that counted bytes would
        // leave out too much.
        for (int i = 1; i < 20'000; i++)
            text += "é";
        return message(speaker == 'a' ? Assistant : User, text);
    };
    // Six stored messages and the question are worth 35000 tokens. Leaving out one would give
    // 30000 and fit, but the request would begin with an answer, so two go and 25000 are sent. In
    // the last case the newest six would begin with the note, which therefore goes too.
    struct {
        std::string stored, sent; // by speaker; p is the system prompt, q the new question
    } const cases[] = {
        {"uaua", "puauaq"}, {"uauaua", "puauaq"}, {"uaauaua", "puauaq"}, // the last holds an action's note
    };
    for (auto const& c : cases) {
        ChatSession session;
        session.set_system_prompt("prompt");
        std::vector<ChatMessage> stored;
        std::ranges::transform(c.stored, std::back_inserter(stored), long_message);
        ASSERT_TRUE(session.restore_messages(stored));
        auto const request = ask(session, long_message('q').text);
        std::string sent;
        for (ChatMessage const& one : request.request.messages)
            sent += one.text[0];
        EXPECT_EQ(sent, c.sent) << c.stored;
        // Only the request is shortened. The session still has all stored messages, and the open
        // question besides.
        EXPECT_EQ(session.snapshot_messages().size(), c.stored.size() + 1);
    }
}

TEST(ChatSession, KeepsTheNewestTwoHundredMessagesFromAQuestionOn) {
    ChatSession session;
    std::vector<ChatMessage> stored{message(Assistant, "greeting"), message(System, "old prompt")};
    for (int i = 0; i < 99; i++) {
        stored.push_back(message(User, "q" + std::to_string(i)));
        stored.push_back(message(Assistant, "a" + std::to_string(i)));
    }
    stored.push_back(message(Assistant, "note"));
    stored.push_back(message(User, "unanswered"));
    ASSERT_TRUE(session.restore_messages(stored));
    // Of the 202 messages the greeting, the system prompt and the unanswered question are dropped.
    // The 99 pairs and the note after them remain.
    EXPECT_EQ(session.snapshot_messages().size(), 199U);
    ASSERT_TRUE(finish_answer(ask(session, "last"), "answer"));
    // The new pair makes 201 messages. The newest 200 begin with "a0", so the cut moves on to the
    // next question, "q1".
    auto const kept = session.snapshot_messages();
    EXPECT_EQ(kept.size(), 199U); // 200 would begin with the first answer
    EXPECT_EQ(kept.front().text, "q1");
}

} // namespace
} // namespace aiselkwin_core::chat::session
