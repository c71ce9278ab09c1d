// One turn, from the composer to the finished answer, against a scripted model.

#include "chat_bench.h"

#include "core/base/channel.h"
#include "tests/support/http_server.h"
#include "tests/support/keyring.h"
#include "tests/support/media.h"

#include <fstream>
#include <sys/stat.h>

namespace AiSelkwin::session {
namespace {

using aiselkwin_tests::AnswerEnd;
using test::ChatBench;
using test::tr;
using test::tr_args;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

ComposerImage picture() {
    return composer_image({.media_type = "image/png", .data = "a picture"});
}

TEST(Turns, ShowWhatIsSaidAroundALookAtTheFilmInItsOrder) {
    ChatBench bench;
    bench.player.film = bench.film("clip.mp4");
    // The text comes in pieces and ends in a call, so the model is asked a second time with the
    // outcome. The pieces become one line each time, and the blank lines at the start of the
    // second answer are not shown.
    bench.server.answer({.text = {"I read ", "first."}, .calls = {{"call-1", "read_transcript", "{}"}}});
    bench.server.answer({.text = {"\n\nThere ", "is none."}});
    bench.say(" What do they say? ");
    EXPECT_TRUE(bench.chat.thinking());
    // The composer is empty as soon as the message is sent, not only when the answer is there.
    EXPECT_EQ(bench.chat.composer.text, "");
    bench.until_answered();
    EXPECT_THAT(bench.texts(), ElementsAre("What do they say?", "I read first.", tr("Chat.ReadingTranscript"),
                                           "There is none."));
    EXPECT_FALSE(bench.chat.thinking());
}

TEST(Turns, TakeNothingFromTheComposerWithoutAModel) {
    ChatBench bench;
    auto const* const entry = core::providers::catalog::entry_by_id("openai");
    // One case has no provider at all, the other a provider without a model.
    struct {
        std::optional<ProviderChoice> choice;
        std::string told;
    } const cases[] = {{std::nullopt, std::string(tr("Chat.NoProvider"))},
                       {ProviderChoice{.entry = entry}, tr_args("Chat.NoModel", {entry->name})}};
    for (auto const& c : cases) {
        bench.choices.provider = c.choice;
        bench.chat.composer = {.text = "Cut it", .images = {picture()}};
        EXPECT_FALSE(bench.chat.submit_input());
        // The second try is refused for the same reason and must not add a line. That is why two
        // cases leave two lines and not four.
        EXPECT_FALSE(bench.chat.submit_input());
        EXPECT_EQ(bench.chat.composer.text, "Cut it");
        EXPECT_THAT(bench.chat.composer.images, SizeIs(1));
        EXPECT_EQ(bench.texts().back(), c.told);
    }
    EXPECT_THAT(bench.texts(), SizeIs(2)) << "each reason is told once";
}

TEST(Turns, GiveBackWhatNobodyAnswered) {
    struct {
        aiselkwin_tests::PlainAnswer refusal;
        std::string told;
    } const cases[] = {
        {{.status = 401}, tr_args("Chat.Error", {"the API key was refused (HTTP 401)"})},
        {{.status = 429, .headers = {{"retry-after", "20"}}},
         tr_args("Chat.Error", {"rate limited (HTTP 429), retry in 20 s"})},
    };
    for (auto const& c : cases) {
        // A new bench for each case, so that neither lines nor queued refusals of the last one are
        // left.
        ChatBench bench;
        bench.server.refuse(c.refusal);
        bench.chat.composer = {.text = "Look", .images = {picture()}};
        ASSERT_TRUE(bench.chat.submit_input());
        // The picture leaves with the question and comes back when the request has failed, so
        // nothing has to be attached twice.
        EXPECT_THAT(bench.chat.composer.images, IsEmpty());
        bench.until_answered();
        EXPECT_EQ(bench.texts().back(), c.told);
        EXPECT_EQ(bench.chat.composer.text, "Look");
        EXPECT_THAT(bench.chat.composer.images, SizeIs(1));
    }
}

TEST(Turns, GiveAFailedQuestionBackOnceTheNextOneIsSent) {
    ChatBench bench;
    bench.server.answer({.text = {"It is a"}, .end = AnswerEnd::BrokenOff});
    bench.server.answer({.text = {"Blue."}});
    bench.chat.composer = {.text = "What is it?", .images = {picture()}};
    ASSERT_TRUE(bench.chat.submit_input());
    // The user writes on while the answer is running. When it breaks off, the composer is taken,
    // so the failed question has to wait and must not overwrite the draft.
    bench.chat.composer.text = "Which colour?";
    bench.until_answered();
    EXPECT_EQ(bench.chat.composer.text, "Which colour?");
    ASSERT_TRUE(bench.chat.submit_input());
    // Sending the draft frees the composer, and only now does the failed question come back with
    // its picture.
    EXPECT_EQ(bench.chat.composer.text, "What is it?");
    EXPECT_THAT(bench.chat.composer.images, SizeIs(1));
    bench.until_answered();
    EXPECT_EQ(bench.texts().back(), "Blue.");
}

TEST(Turns, GiveAFailedQuestionBackWithItsConversation) {
    aiselkwin_tests::TemporaryFolder const kept;
    // With a history folder each film has a conversation of its own, which this test needs to tell
    // them apart.
    ChatBench bench({.turns = {}, .history_folder = kept.path()});
    auto const clip = bench.film("clip.mp4"), other = bench.film("other.mp4");
    auto const open = [&](Film const& film) {
        bench.player = {.film = film};
        // The list is empty on the way back to the clip too, because a refused question leaves no
        // line in its conversation.
        bench.until([&] { return !bench.chat.hold() && bench.texts().empty(); });
    };
    bench.server.refuse({.status = 401});
    open(clip);
    bench.say("Who is it?");
    // Switches without waiting, so the refusal may come during the change. The question must not
    // turn up in the composer of the other film.
    open(other);
    EXPECT_EQ(bench.chat.composer.text, "");
    open(clip);
    EXPECT_EQ(bench.chat.composer.text, "Who is it?");

    bench.server.refuse({.status = 401});
    ASSERT_TRUE(bench.chat.submit_input());
    // The composer is taken again, so the refused question waits for its return. Clearing the
    // conversation has to drop it, or the next message sent would bring it back.
    bench.chat.composer.text = "Something else";
    bench.until_answered();
    ASSERT_TRUE(bench.chat.clear_conversation());
    bench.server.answer({.text = {"Yes?"}});
    ASSERT_TRUE(bench.chat.submit_input());
    EXPECT_EQ(bench.chat.composer.text, "") << "it went with its conversation";
    bench.until_answered();
}

TEST(Turns, TellAFailureInTheUsersLanguage) {
    ChatBench bench;
    bench.server.refuse({.status = 401});
    core::i18n::set_language("es");
    bench.say("Corta el final");
    bench.until_answered();
    auto const told = bench.texts().back();
    // The line is read first and the language set back right away, since it holds for the whole
    // process and later tests expect English.
    core::i18n::set_language("en");
    EXPECT_THAT(told, HasSubstr("la clave de API no es válida"));
}

TEST(Turns, SayWhichKeyIsMissing) {
    ChatBench bench({.turns = {.keys = aiselkwin_tests::one_key("")}, .history_folder = {}});
    bench.say("Hello");
    bench.until_answered();
    EXPECT_EQ(bench.texts().back(), tr_args("Chat.NoApiKey", {"OpenAI"}));
}

TEST(Turns, SayWhichModelIsGone) {
    ChatBench bench;
    bench.choices.provider->model = "old-model";
    bench.server.refuse({.status = 404});
    bench.say("Hello");
    bench.until_answered();
    // A 404 is told as a missing model by name and not as a plain HTTP error, and the row offers
    // the way to the settings.
    EXPECT_EQ(bench.texts().back(), tr_args("Chat.ModelNotFound", {"old-model", "OpenAI"}));
    EXPECT_TRUE(bench.chat.rows().back().offers_settings);
}

TEST(Turns, DoNotCallALockedKeyMissing) {
    // Uses the credential store of the system and not a key held in memory, since only a real
    // store can be locked.
    auto const keys = std::make_shared<core::secrets::KeyStore const>(
        std::make_unique<core::secrets::CredentialStoreBackend>());
    ASSERT_TRUE(keys->set_key("openai", core::SecretText("sk")));
    {
        // Locked after the key was stored, and only for this block: deleting the key at the end
        // needs the store open again.
        aiselkwin_tests::LockedKeyring const locked;
        ChatBench bench({.turns = {.keys = keys}, .history_folder = {}});
        bench.say("Hello");
        bench.until_answered();
        EXPECT_EQ(bench.texts().back(), tr_args("Chat.Error", {tr("Settings.KeyUnavailable")}));
    }
    EXPECT_TRUE(keys->delete_key("openai"));
}

// Gives the time from the click to the end.
std::chrono::milliseconds time_to_stop(ChatBench& bench) {
    auto const stopped = std::chrono::steady_clock::now();
    bench.chat.stop();
    // stop() only asks for the end. The turn is still there at this point, and its last line comes
    // with a later frame.
    EXPECT_TRUE(bench.chat.stopping());
    bench.until_answered();
    EXPECT_EQ(bench.texts().back(), tr("Chat.Stopped"));
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - stopped);
}

TEST(Turns, StopAtOnceWhateverTheyWaitFor) {
    constexpr std::chrono::seconds at_once(10); // usually some milliseconds; the machine may be busy
    {
        // Opens when the key is asked for, so the stop surely meets a turn that is waiting for its
        // key.
        aiselkwin_tests::Gate const asked;
        ChatBench bench({.turns = {.keys = aiselkwin_tests::awaited_key(asked)}, .history_folder = {}});
        bench.say("Hello");
        asked.wait();
        EXPECT_LT(time_to_stop(bench), at_once);
        // Nothing was answered, so the question is back in the composer.
        EXPECT_EQ(bench.chat.composer.text, "Hello");
    }

    // The second wait is for the model: this server takes the request and stays silent until the
    // client goes away.
    aiselkwin_tests::HttpServer silent;
    silent.script("/chat/completions",
                  [](aiselkwin_tests::Exchange& exchange) { exchange.wait_until_client_leaves(); });
    ChatBench bench;
    bench.choices.provider = ProviderChoice{.entry = core::providers::catalog::entry_by_id("openai"),
                                            .model = "m",
                                            .local_server = {},
                                            .address = silent.url("")};
    bench.say("Hello");
    // The request has to be there before the stop, or the test would only stop a turn that has not
    // begun to wait.
    silent.wait_for_requests(1);
    EXPECT_LT(time_to_stop(bench), at_once);

    bench.choose("openai");
    // The third wait is for a program. The model asks for another film, and the ffprobe that looks
    // at it sleeps for ten minutes.
    auto film = *bench.film("clip.mkv");
    auto const looks = bench.folder.path() / "looks"; // opens for reading once somebody writes
    ASSERT_EQ(::mkfifo(looks.c_str(), 0600), 0);
    film.ffmpeg = {bench.folder.program("ffmpeg", R"(exec ffmpeg "$@")"),
                   bench.folder.program("ffprobe", "echo > " + looks.native() + "\nexec sleep 600")};
    bench.player.film = std::make_shared<core::player::OpenedVideo const>(std::move(film));
    bench.folder.file("next.mkv");
    bench.server.answer(
        {.calls = {{"call", "app_command", R"({"command":"open_video","value":"next.mkv"})"}}});
    bench.say("The next one");
    // Blocks until the script writes to the pipe, so the stop comes while ffprobe is running.
    std::ifstream(looks).get();
    EXPECT_LT(time_to_stop(bench), at_once);

    // After the stops the same chat has to answer as usual.
    bench.server.answer({.text = {"Here I am."}});
    bench.say("And now?");
    bench.until_answered();
    EXPECT_EQ(bench.texts().back(), "Here I am.");
}

// Two commands have failed, and the program asks the model about one after the other.
TEST(Turns, AskAboutTheNextFailureUnlessTheUserStops) {
    for (bool const stops : {false, true}) {
        // `asked` tells that the question of the program has arrived, and `answers` holds the
        // reply back until the test has decided whether to stop.
        aiselkwin_tests::Gate const asked, answers;
        ChatBench bench;
        bench.choices.provider->max_retries = 3;
        bench.player.film = bench.film("clip.mp4");
        std::string const refused =
            "```json\n{\"action\":\"ffmpeg\",\"output\":\"cut.mp4\",\"arguments\":\"-f tee\"}\n```\n";
        // Two blocks in one answer make two cards, and both are refused because of the muxer.
        bench.server.answer({.text = {refused + refused}});
        bench.server.play([&](core::Json const&) {
            asked.open();
            answers.wait();
            return aiselkwin_tests::PlainAnswer{.status = 400};
        });
        bench.say("Cut it twice");
        // Both cards have to be refused and the first question about them has to be running; an
        // earlier stop would meet the answer to the user instead.
        bench.until([&] {
            auto const& cards = bench.chat.cards().all();
            return std::ranges::count(cards, CardState::Refused, &ActionCard::state) == 2 &&
                   bench.chat.answering();
        });
        asked.wait();
        // Stops before the reply is let go, so the failed reply can't start the next question
        // first.
        if (stops) bench.chat.stop();
        answers.open();
        bench.until_answered();
        // One request is the user's and one is about the first failure. The third, about the
        // second failure, must go out only without a stop.
        EXPECT_EQ(bench.server.requests().size(), stops ? 2 : 3);
    }
}

// What it mends the user never sees; what it can't mend is one line.
TEST(Turns, TellTheModelAtOnceWhatItsCardWouldRefuse) {
    ChatBench bench;
    bench.player.film = bench.film("clip.mp4");
    auto const cut = [](std::string const& options) {
        // The options go into a JSON string as they are, so they must not contain quotes or
        // backslashes.
        return aiselkwin_tests::ModelAnswer{
            .calls = {{"call", "ffmpeg", R"({"output":"cut.mp4","arguments":")" + options + "\"}"}}};
    };
    bench.server.answer(cut("-f tee"));
    bench.server.answer(cut("-t 2"));
    bench.server.answer({.text = {"Here it is."}});
    bench.say("Cut it");
    bench.until_answered();
    // The second request carries the refusal back to the model, which then sends arguments that
    // pass. Only those make a card, and the list shows nothing of the first try.
    EXPECT_THAT(bench.server.requests().at(1).body, HasSubstr("rejected: muxer 'tee'"));
    EXPECT_THAT(bench.chat.cards().all(), SizeIs(1));
    EXPECT_THAT(bench.texts(), ElementsAre("Cut it", "Here it is."));

    bench.server.answer(cut("-f tee"));
    bench.server.answer({.text = {"It can't be done."}});
    bench.say("Cut it in two");
    bench.until_answered();
    // This time the model gives up after the refusal. There is still just the card from before,
    // and the reason becomes a line for the user.
    EXPECT_THAT(bench.chat.cards().all(), SizeIs(1));
    EXPECT_THAT(bench.texts().back(), HasSubstr("muxer 'tee'"));

    // Of the two inputs only drum.mp3 exists, so the refusal has to name song.mp3 and not the
    // other one. The backslash in the search belongs to the request body, where a quote inside a
    // JSON string is escaped.
    bench.folder.file("drum.mp3", "");
    bench.server.answer(cut("-i drum.mp3 -i song.mp3 -filter_complex amix"));
    bench.server.answer({.text = {"With a song."}});
    bench.say("Put a song under it");
    bench.until_answered();
    EXPECT_THAT(bench.server.requests().back().body,
                AllOf(HasSubstr("there is no \\\"song.mp3"), Not(HasSubstr("there is no \\\"drum.mp3"))));
}

TEST(Turns, FollowTheFilmThatTheModelOpens) {
    ChatBench bench;
    auto film = *bench.film("clip.mp4");
    film.storage_key = std::filesystem::canonical(bench.folder.file("clip.mp4"));
    bench.player.film = std::make_shared<core::player::OpenedVideo const>(std::move(film));
    std::filesystem::copy_file(aiselkwin_tests::small_film(), bench.folder.path() / "other.mp4");
    // Each film has subtitles with a text of its own, so the request shows which film the
    // transcript was read from.
    bench.folder.file("clip.srt", "1\n00:00:01,000 --> 00:00:02,000\nOf the clip\n");
    bench.folder.file("other.srt", "1\n00:00:01,000 --> 00:00:02,000\nOf the other\n");
    bench.folder.file("broken.mp4", "no film");
    struct {
        std::string opened;
        std::vector<std::string> told;
    } const cases[] = {
        {"other.mp4", {"Duration: 00:00:02", "Of the other"}},
        {aiselkwin_tests::small_film().native(), {"error: " + std::string(tr("Action.VideoElsewhere"))}},
        {"broken.mp4", {"rejected: " + std::string(tr("Player.Unreadable"))}},
    };
    for (auto const& c : cases) {
        // Both calls come in one answer. The transcript has to be that of the film which the first
        // call opens, although the player has not changed yet.
        bench.server.answer(
            {.calls = {{"call-1", "app_command", R"({"command":"open_video","value":")" + c.opened + "\"}"},
                       {"call-2", "read_transcript", "{}"}}});
        bench.server.answer({.text = {"Done"}});
        bench.say("What do they say in the other one?");
        // Waits for the answer alone. until_answered() also looks at the hold, and nobody opens
        // the film here, so the chat is first told that it did not open.
        bench.until([&] { return !bench.chat.answering(); });
        for (auto const& told : c.told)
            EXPECT_THAT(bench.server.requests().back().body, HasSubstr(told)) << c.opened;
        bench.chat.asked_film_did_not_open(bench.folder.path() / c.opened);
        bench.until_answered();
    }
}

TEST(Turns, GoOnAfterACutAnswer) {
    ChatBench bench;
    bench.server.answer({.text = {"A long answ"}, .end = AnswerEnd::LengthLimit});
    bench.say("Tell me all");
    bench.until_answered();
    EXPECT_THAT(bench.texts(), ElementsAre("Tell me all", "A long answ", tr("Chat.Truncated")));
    // The offer is tied to the id of the last row, so it stands below the notice about the cut
    // answer.
    EXPECT_EQ(bench.chat.offers_continue(), bench.chat.rows().back().id);

    bench.chat.composer.text = "half a thought";
    bench.server.answer({.text = {"er."}});
    // The text is given directly and does not come from the composer, so the draft there stays as
    // it is.
    ASSERT_TRUE(bench.chat.submit_input(tr("Chat.ContinueWord")));
    EXPECT_FALSE(bench.chat.offers_continue());
    bench.until_answered();
    EXPECT_EQ(bench.texts().back(), "er.");
    EXPECT_EQ(bench.chat.composer.text, "half a thought");
}

TEST(Turns, WaitForTheFilmThatOpens) {
    ChatBench bench;
    bench.player.opening = true;
    bench.frame();
    bench.say("How long is it?");
    EXPECT_EQ(bench.chat.hold(), Hold::MessageWaits);
    // One more frame while the film is still opening: it must neither send the message nor repeat
    // the notice.
    bench.frame();
    EXPECT_THAT(bench.texts(), ElementsAre("How long is it?", tr("Chat.VideoOpening")));
    bench.server.answer({.text = {"A minute."}});
    bench.player = {.film = bench.film("clip.mp4")};
    bench.until([&] { return bench.texts().back() == "A minute." && !bench.chat.answering(); });
    // The first request already names the clip, so nothing was sent before the film was there.
    EXPECT_THAT(bench.server.requests()[0].body, testing::HasSubstr("clip.mp4"));

    // It is about no other film.
    bench.player = {.opening = true, .next = bench.folder.path() / "next.mp4"};
    bench.frame();
    bench.say("And this one?");
    // Another film opens than the one the question was written for. The question goes back to the
    // composer, and the count of one request below shows that it was not sent.
    bench.player = {.film = bench.film("other.mp4")};
    bench.until([&] { return !bench.chat.hold(); });
    EXPECT_EQ(bench.chat.composer.text, "And this one?");
    EXPECT_EQ(bench.texts().back(), "A minute.");
    EXPECT_EQ(bench.server.requests().size(), 1u);
}

} // namespace
} // namespace AiSelkwin::session
