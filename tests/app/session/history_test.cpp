// The conversation of each film: it goes, comes back, and is written.

#include "chat_bench.h"

#include "core/chat/history_store/files.h"
#include "tests/support/media.h"

namespace AiSelkwin::session {
namespace {

using core::chat::history_store::HistoryFiles;
using core::chat::history_store::StoredRole;
using test::ChatBench;
using test::tr;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

ChatServices keeping(std::filesystem::path const& folder) {
    ChatServices services;
    services.history_folder = folder;
    return services;
}

struct HistoryBench : ChatBench {
    explicit HistoryBench(std::filesystem::path const& kept) : ChatBench(keeping(kept)) {}

    void open(Film film) {
        // Replaces the whole state, so an earlier `opening` or `next` does not linger.
        player = {.film = std::move(film)};
        // The hold ends when the change of film is done; only then do the expectations about the
        // list make sense.
        until([&] { return !chat.hold(); });
    }
    void talk(std::string question, std::string answer) {
        // Queued before the question, so that the server has it when the request comes.
        server.answer({.text = {std::move(answer)}});
        say(std::move(question));
        until_answered();
    }
    // Ends the chat and gives it up to 30 seconds. The tests call this before they read the folder
    // or start a second bench on it.
    void close() { chat.finish_by(std::chrono::steady_clock::now() + std::chrono::seconds(30)); }
};

std::vector<std::string> stored_texts(std::filesystem::path const& kept, Film const& film) {
    std::vector<std::string> texts;
    // Reads with a HistoryFiles of its own, so the test sees what is on disk and not what the chat
    // still has in memory.
    for (auto const& message : HistoryFiles(kept).load(film->storage_key))
        texts.push_back(message.text);
    return texts;
}

StoredMessage message(std::int64_t at, std::string text) {
    return {.role = StoredRole::User, .text = std::move(text), .at = at};
}

TEST(History, MergesWhatIsKnownFromBothSides) {
    auto const first = message(1, "first"), second = message(2, "second"), third = message(3, "third");
    // "second" is known on both sides and appears once. Without anything in common the said part
    // goes behind the stored one, even though its time is earlier. In the last row the times run
    // 3, 1, 2 and the order stays as it was, so merging must not sort by time.
    struct {
        StoredMessages stored, said, merged;
    } const cases[] = {
        {{first, second}, {second, third}, {first, second, third}},
        {{second, third},
         {first},
         {second, third, first}}, // another conversation: it goes on after the old one
        {{}, {third}, {third}},
        {{first}, {}, {first}},
        {{third, first}, {third, first, second}, {third, first, second}}, // the clock was set back
    };
    for (auto const& c : cases)
        EXPECT_EQ(merged(c.stored, c.said), c.merged);

    // 250 stored messages and a new one make 251, which is more than the 200 that are kept. The
    // new one has to be among those, and last.
    StoredMessages many;
    for (int i = 0; i < 250; ++i)
        many.push_back(message(i, std::to_string(i)));
    auto const newest = merged(many, {message(400, "now")});
    EXPECT_EQ(newest.size(), 200);
    EXPECT_EQ(newest.back().text, "now");
}

TEST(History, ComesBackWithItsFilm) {
    aiselkwin_tests::TemporaryFolder kept;
    HistoryBench bench(kept.path());
    auto const clip = bench.film("clip.mp4"), other = bench.film("other.mp4");
    bench.open(clip);
    // The picture comes back from the history only as a line of text below the question, as the
    // expectations further down show.
    bench.chat.composer.images.push_back(composer_image({.media_type = "image/png", .data = "a picture"}));
    bench.talk("Who is it?", "A fox.");
    // A draft belongs to the composer and not to the conversation, so it has to survive the change
    // of film.
    bench.chat.composer.text = "half a thought";
    bench.open(other);
    EXPECT_THAT(bench.texts(), IsEmpty());
    EXPECT_EQ(bench.chat.composer.text, "half a thought");
    bench.talk("And this?", "A hare.");
    bench.open(clip);
    EXPECT_THAT(bench.texts(), ElementsAre("Who is it?\nImage attached", "A fox."));
    bench.talk("Are you sure?", "Yes.");
    // What came back is not just shown: the model gets the older answer again with the new
    // question.
    EXPECT_THAT(bench.server.requests().back().body, testing::HasSubstr("A fox."));
    bench.close();

    // The second bench has a temporary folder of its own, but `clip` keeps its storage key, and
    // the key is what finds the conversation.
    HistoryBench tomorrow(kept.path());
    tomorrow.open(clip);
    EXPECT_THAT(tomorrow.texts(),
                ElementsAre("Who is it?\nImage attached", "A fox.", "Are you sure?", "Yes."));
    // With no film the list empties, though the conversation stays on disk.
    tomorrow.player = {};
    tomorrow.until([&] { return tomorrow.texts().empty(); });
}

TEST(History, KeepsWhatWasSaidBeforeAnyFilmWasOpen) {
    aiselkwin_tests::TemporaryFolder kept;
    HistoryBench bench(kept.path());
    auto const known = bench.film("known.mp4"), fresh = bench.film("fresh.mp4");
    // No film is open yet, so this conversation belongs to none. The first film without a history
    // takes it over, both on screen and on disk.
    bench.talk("Hello", "Hi.");
    bench.open(fresh);
    EXPECT_THAT(bench.texts(), ElementsAre("Hello", "Hi."));
    bench.close();
    EXPECT_THAT(stored_texts(kept.path(), fresh), ElementsAre("Hello", "Hi."));

    HistoryBench again(kept.path());
    // This time the film already has a history, and that is shown in place of what was said before
    // it opened.
    again.talk("Anyone?", "Me.");
    again.open(fresh);
    EXPECT_THAT(again.texts(), ElementsAre("Hello", "Hi."));
}

TEST(History, StaysWhileAnAnswerIsOnItsWay) {
    aiselkwin_tests::TemporaryFolder kept;
    HistoryBench bench(kept.path());
    auto const clip = bench.film("clip.mp4");
    bench.open(clip);
    bench.server.answer({.text = {"A fox."}});
    bench.say("Who is it?");
    // The film changes without waiting for the answer, which therefore may still be on its way. It
    // has to end up with the film it was asked about.
    bench.player = {.film = bench.film("other.mp4")};
    // An empty list alone is not enough: the hold has to be over as well before the chat is
    // closed.
    bench.until([&] { return !bench.chat.hold() && bench.texts().empty(); });
    bench.close();
    EXPECT_THAT(stored_texts(kept.path(), clip), ElementsAre("Who is it?", "A fox."));
}

TEST(History, KeepsAQuestionThatTheEndOfTheProgramLeavesOpen) {
    aiselkwin_tests::TemporaryFolder kept;
    // Declared before the bench and so destroyed after it: its handler returns only when the
    // client has left.
    aiselkwin_tests::HttpServer silent;
    silent.script("/chat/completions",
                  [](aiselkwin_tests::Exchange& exchange) { exchange.wait_until_client_leaves(); });
    HistoryBench bench(kept.path());
    auto const clip = bench.film("clip.mp4");
    bench.open(clip);
    bench.talk("Who is it?", "A fox.");
    // Changed only now, because the first question still needs the scripted server. From here on a
    // request gets no answer, and the question is open when the chat closes.
    bench.choices.provider = ProviderChoice{.entry = core::providers::catalog::entry_by_id("openai"),
                                            .model = "m",
                                            .local_server = {},
                                            .address = silent.url("")};
    bench.say("Cut it out, please");
    bench.close();
    EXPECT_THAT(stored_texts(kept.path(), clip), ElementsAre("Who is it?", "A fox.", "Cut it out, please"));
}

TEST(History, KeepsAQuestionWhoseFilmTheEndOfTheProgramLeavesUnopened) {
    aiselkwin_tests::TemporaryFolder kept;
    HistoryBench bench(kept.path());
    auto const clip = bench.film("clip.mp4"), other = bench.film("other.mp4");
    bench.open(clip);
    bench.talk("Who is it?", "A fox.");
    // A film is on its way and its path is known, but there is no film yet. The question is meant
    // for that path.
    bench.player = {.opening = true, .next = other->path()};
    bench.say("And in this one?");
    auto const third = bench.film("third.mp4"); // which the user opens instead
    bench.player.next = third->path();
    // One frame, so that the chat notices the new path before it closes.
    bench.frame();
    bench.close();
    EXPECT_THAT(stored_texts(kept.path(), clip), ElementsAre("Who is it?", "A fox."));
    // The question goes to the film it was asked about, neither to the one before nor to the one
    // chosen afterwards.
    EXPECT_THAT(stored_texts(kept.path(), other), ElementsAre("And in this one?"));
    EXPECT_THAT(stored_texts(kept.path(), third), IsEmpty());
}

TEST(History, GoesOnWithTheFilmThatTheModelOpens) {
    aiselkwin_tests::TemporaryFolder kept;
    HistoryBench bench(kept.path());
    auto const clip = bench.film("clip.mp4"), next = bench.film("next.mp4");
    // film() only describes a film. The command of the model needs a real one on disk, or it would
    // be rejected.
    std::filesystem::copy_file(aiselkwin_tests::small_film(), bench.folder.path() / "next.mp4");
    bench.open(next);
    bench.talk("Old question", "Old answer");
    bench.open(clip);
    // The first answer calls the tool, and the second is what the model says once it has the
    // outcome of the call.
    bench.server.answer(
        {.text = {"I open it."},
         .calls = {{"call-1", "app_command", R"({"command":"open_video","value":"next.mp4"})"}}});
    bench.server.answer({.text = {"Here it is."}});
    bench.say("Open the next one");
    bench.until_answered();
    // The wish is all that the chat does itself. The lines below play the part of the window and
    // open the film.
    ASSERT_EQ(bench.wishes_of<wish::RunCommand>().size(), 1);
    // The old film is still there while the new one opens, and the chat has to see this state in a
    // frame of its own.
    bench.player.opening = true;
    bench.frame();
    bench.open(next);
    EXPECT_THAT(bench.texts(), Contains("Open the next one"));
    bench.close();
    // The question moves along with the film: it stands behind the older conversation of next.mp4
    // and does not replace it.
    EXPECT_THAT(
        stored_texts(kept.path(), next),
        ElementsAre("Old question", "Old answer", "Open the next one", testing::StartsWith("I open it.")));
}

TEST(History, ClosesWithTheFilmThatTheModelOpenedAgain) {
    aiselkwin_tests::TemporaryFolder kept;
    HistoryBench bench(kept.path());
    auto const clip = bench.film("clip.mp4");
    std::filesystem::copy_file(aiselkwin_tests::small_film(), bench.folder.path() / "clip.mp4");
    bench.open(clip);
    bench.server.answer(
        {.calls = {{"call-1", "app_command", R"({"command":"open_video","value":"clip.mp4"})"}}});
    bench.server.answer({.text = {"Here it is."}});
    bench.say("Open it again");
    bench.until_answered();
    ASSERT_EQ(bench.wishes_of<wish::RunCommand>().size(), 1);
    // Opening the same film again leaves the player without a film for a while. The conversation
    // must not be taken for finished in that gap.
    bench.player = {.film = {}, .opening = true};
    bench.frame();
    bench.open(clip);
    EXPECT_THAT(bench.texts(), Contains("Open it again"));
    // Now the film really closes. What kept the conversation through the reopening must not keep
    // it here.
    bench.player = {};
    bench.until([&] { return bench.texts().empty(); });
}

TEST(History, TakesNotesForEveryFilmAndForgetsWhatTheUserClears) {
    aiselkwin_tests::TemporaryFolder kept;
    HistoryBench bench(kept.path());
    auto const clip = bench.film("clip.mp4"), other = bench.film("other.mp4");
    bench.open(other);
    bench.talk("And this?", "A hare.");
    bench.open(clip);
    bench.talk("Who is it?", "A fox.");
    // other.mp4 is not open, so its note goes to its stored conversation and does not appear in
    // the list.
    bench.chat.post_note_for_video(other->path(), "cut.mp4 is ready");
    bench.chat.post_note_for_video(clip->path(), "fox.mp4 is ready");
    EXPECT_THAT(bench.texts(), ElementsAre("Who is it?", "A fox.", "fox.mp4 is ready"));
    // Clears the conversation of the open film only; the one of other.mp4 still has its note at
    // the end.
    EXPECT_TRUE(bench.chat.clear_conversation());
    EXPECT_THAT(bench.texts(), IsEmpty());
    bench.close();
    EXPECT_THAT(stored_texts(kept.path(), clip), IsEmpty());
    EXPECT_THAT(stored_texts(kept.path(), other), ElementsAre("And this?", "A hare.", "cut.mp4 is ready"));
}

TEST(History, IsNotShownOverAMessageThatWaitsForItsFilm) {
    aiselkwin_tests::TemporaryFolder kept;
    HistoryBench bench(kept.path());
    auto const clip = bench.film("clip.mp4");
    bench.open(clip);
    bench.talk("Who is it?", "A fox.");
    bench.player = {.film = {}, .opening = true};
    bench.frame();
    bench.say("How old?");
    // It can be queued after the question, because the message waits for the film and no request
    // has gone out yet.
    bench.server.answer({.text = {"Two."}});
    bench.player = {.film = clip};
    // Five lines are expected: two old ones, the question, the notice that the film is opening,
    // and the answer. Loading the history of the clip must neither drop the waiting message nor
    // show the old lines twice.
    bench.until([&] { return !bench.chat.hold() && bench.texts().size() > 4; });
    EXPECT_THAT(bench.texts(),
                ElementsAre("Who is it?", "A fox.", "How old?", tr("Chat.VideoOpening"), "Two."));
}

} // namespace
} // namespace AiSelkwin::session
