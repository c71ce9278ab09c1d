// A conversation in the whole program: what the model says and wants reaches the player, the disk and the desktop.

#include "chat_app.h"

#include "app/ui/player/loaded_video.h"
#include "core/i18n.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <thread>

namespace AiSelkwin::shell {
namespace {

using core::i18n::tr;
using core::i18n::tr_args;

// An ffprobe that answers only when it may. What happens while a film opens is seen on a busy machine, too, where two
// frames can lie further apart than the opening takes.
class HeldProbe {
public:
    // Puts a folder with its own ffprobe and ffmpeg scripts in front of PATH. Each script sets the
    // former PATH again before exec, or it would find itself instead of the real program. The
    // ffprobe script first sleeps in steps of 0.01 seconds while the held file exists. A test
    // creates this object before its ChatApp, so that the app starts with the changed PATH and is
    // gone before the folder is.
    HeldProbe() {
        folder_.program("ffprobe", "while [ -e '" + held_.native() + "' ]; do sleep 0.01; done\nPATH='" +
                                       path_ + "' exec ffprobe \"$@\"");
        folder_.program("ffmpeg", "PATH='" + path_ + "' exec ffmpeg \"$@\"");
        setenv("PATH", (folder_.path().native() + ":" + path_).c_str(), 1);
    }
    // The environment belongs to the whole process, so later tests would otherwise look for
    // programs in a deleted folder.
    ~HeldProbe() { setenv("PATH", path_.c_str(), 1); }
    HeldProbe(HeldProbe const&) = delete;
    HeldProbe& operator=(HeldProbe const&) = delete;
    // That the file exists is what holds ffprobe back; what it contains doesn't matter. A probe
    // that starts before this call passes straight through.
    void hold() const { folder_.file(held_.filename()); }
    void let_go() const { fs::remove(held_); }

private:
    // Copied before the constructor's body changes PATH, as both the scripts and the destructor
    // need the former value. The order of the members counts as well: held_ is built from folder_.
    std::string path_ = std::getenv("PATH");
    aiselkwin_tests::TemporaryFolder folder_;
    fs::path held_ = folder_.path() / "held";
};

TEST(AppChat, LetsTheModelDriveThePlayerAndRemembersWhatWasSaid) {
    ChatApp bench;
    bench.open();
    // Answers are queued before the question, one for each request. The first brings two calls;
    // their results go back in a second request, which gets the text. One ask() therefore uses up
    // both.
    bench.server.answer(
        {.calls = {{"call-1", "vlc_navigate", R"({"command":"seek","position":"00:00:01"})"},
                   {"call-2", "vlc_navigate", R"({"command":"volume","volume_percent":35})"}}});
    bench.server.answer({.text = {"There you are."}});
    bench.ask("Go to the second second");
    bench.until([&] { return bench.app->player().position() == core::seconds(1); });
    EXPECT_TRUE(bench.shows("There you are."));
    EXPECT_EQ(bench.stored().volume, 35);

    // Opening again builds the chat from what was saved; no answer is queued that could bring the
    // text back.
    bench.open();
    EXPECT_TRUE(bench.shows("There you are."));
}

TEST(AppChat, TakesDroppedPicturesAndWhatGoesWithTheFilm) {
    ChatApp bench;
    // Its beginning is that of a PNG and the rest is filler, which is enough for it to count as a
    // picture. The song doesn't become an image: images stays at one, and the request mentions the
    // song by its file name.
    auto const picture = bench.folder.file("look.png", "\x89PNG\r\n\x1a\n the rest of it");
    auto const song = bench.folder.file("song.mp3", "a song");
    auto& chat = bench.open();
    bench.drop({picture, song});
    bench.until([&] { return chat.composer.images.size() == 1; });
    bench.frame({gui::KeyPressed{gui::Key::M}, gui::Typed{"my logo"}});
    EXPECT_EQ(chat.composer.text, "my logo") << "the player has taken none of it";
    bench.server.answer({.text = {"Nice."}});
    bench.ask("");
    EXPECT_THAT(bench.server.requests()[0].body, testing::HasSubstr("song.mp3"));
    EXPECT_TRUE(bench.shows(tr("Chat.ImageAttached")));
}

TEST(AppChat, GoesWithTheFilmThatIsRenamedAndEndsWithTheOneInTheTrash) {
    ChatApp bench;
    bench.size.height = 1000; // with every row of the file browser in view
    bench.open();
    bench.server.answer({.text = {"A short clip."}});
    bench.ask("What is it?");
    bench.frame({gui::KeyPressed{gui::Key::Right, {.shift = true}}, gui::KeyPressed{gui::Key::I}});
    bench.until([&] { return bench.app->player().has_markers(); });

    auto const click_file = [&](std::string_view name) { // once the file browser has read the folder
        bench.until([&] { return bench.context.last().named(name); });
        bench.click(name);
    };
    click_file("clip.mp4");
    for (auto const& event : std::initializer_list<gui::Event>{
             gui::KeyPressed{gui::Key::F2}, gui::Typed{"holiday"}, gui::KeyPressed{gui::Key::Enter}}) {
        // Each event gets a frame of its own and an empty one after it, so that the name field is
        // there before the text comes and holds the text before Enter. Typing "holiday" replaces
        // the stem: clip.mp4 becomes holiday.mp4.
        bench.frame({event});
        bench.frame();
    }
    // Changes just the path that the test expects; the file itself was renamed through the file
    // browser.
    bench.film.replace_filename("holiday.mp4");
    bench.until_open(bench.film);
    // Position, markers, conversation and the end of the hold are awaited together, as they
    // needn't all be back in the same frame.
    bench.until([&] {
        return bench.app->player().position() == core::seconds(1) && bench.app->player().has_markers() &&
               bench.shows("A short clip.") && !bench.app->chat().hold();
    });
    bench.server.answer({.text = {"Which part?"}});
    bench.ask("Cut it");
    EXPECT_THAT(bench.server.requests().back().body, testing::HasSubstr("holiday.mp4"));

    bench.stored();
    // The next start has to ask for the new name, since clip.mp4 is no longer on the disk.
    bench.wanted.video = bench.film;
    bench.open();
    bench.until([&] { return bench.shows("A short clip.") && bench.app->player().has_markers(); });
    click_file("holiday.mp4");
    bench.frame({gui::KeyPressed{gui::Key::Del}});
    bench.frame();
    bench.click(tr("FileBrowser.Trash"));
    bench.until([&] { return bench.shows(tr("Player.Empty")) && !bench.shows("A short clip."); });
}

TEST(AppChat, RunsWhatWasProposedTellsThoseWhoAreElsewhereAndAsksAgainWhenItFails) {
    ChatApp bench;
    std::vector<std::string> told;
    // Collects the desktop messages in told instead of showing them. Together with the inactive
    // window below, this stands for a user who is busy elsewhere.
    bench.services.tell_desktop = [&](std::string const&, std::string const& text) { told.push_back(text); };
    bench.services.long_work = {};
    bench.window.active = false;
    auto& chat = bench.open();
    // Queues the two answers of one turn, the call and the closing text. The arguments go into the
    // JSON as they are, so they must not contain quotes or backslashes.
    auto const proposed = [&](std::string arguments) {
        bench.server.answer(
            {.calls = {{"call-1", "ffmpeg", R"({"output":"cut.mp4","arguments":")" + arguments + "\"}"}}});
        bench.server.answer({.text = {"Press Run."}});
    };
    // The crop is larger than the picture, so ffmpeg accepts the card's command and then fails
    // when it runs.
    proposed("-t 1 -vf crop=5000:5000");
    bench.ask("Cut it");
    // The correction is queued before the card runs, because the program asks the model by itself
    // as soon as the command has failed.
    proposed("-t 1 -c copy");
    chat.cards().run(bench.ready_card());
    auto const corrected = bench.ready_card(2);
    // Requests 0 and 1 belong to the user's question. Number 2 is the one the program sent by
    // itself, and it has to carry the failure.
    EXPECT_THAT(bench.server.requests()[2].body, testing::HasSubstr("command failed"));
    chat.cards().run(corrected);
    bench.until([&] { return fs::exists(bench.folder.path() / "cut.mp4") && told.size() == 2; });
    EXPECT_THAT(told.back(), testing::HasSubstr("cut.mp4"));
    EXPECT_TRUE(bench.asked<gui::RequestAttention>());

    // What the program asked by itself stays a note, also after a restart.
    auto const questions = [](session::ChatView const& shown) {
        return std::ranges::count(shown.rows(), session::RowKind::User, &session::ChatRow::kind);
    };
    // The model was asked twice, by the user and by the program, yet one row counts as the user's.
    EXPECT_EQ(questions(chat), 1);
    EXPECT_EQ(questions(bench.open()), 1);
}

TEST(AppChat, TakesWhateverCorrectsAFailedCommand) {
    ChatApp bench;
    auto& chat = bench.open();
    auto& cards = chat.cards();
    bench.server.answer(
        {.calls = {{"call-1", "ffmpeg", R"({"output":"cut.mp4","arguments":"-vf crop=5000:5000"})"}}});
    bench.server.answer({.text = {"Press Run."}});
    bench.ask("Cut it");
    auto const failing = bench.ready_card();
    // This correction comes from another tool than the failed command and has a player command in
    // front of it. Neither may keep the new card from being taken as the next attempt.
    bench.server.answer(
        {.calls = {{"call-1", "vlc_navigate", R"({"command":"play"})"},
                   {"call-2", "edit_segments",
                    R"({"mode":"keep","segments":[{"start":"0:00","end":"0:01"}],"output":"cut.mp4"})"}}});
    bench.server.answer({.text = {"Better."}});
    cards.run(failing);
    // The count passes from the failed card to its successor: one attempt was made before this
    // second card, although it is a different kind of proposal.
    EXPECT_EQ(cards.find(bench.ready_card(2))->attempts->made, 1);
}

TEST(AppChat, TellsTheModelWhatItsCommandsHaveMade) {
    ChatApp bench;
    auto const& chat = bench.open();
    bench.run_a_cut();
    // Awaited before the question goes out, or the request could be sent without the list.
    bench.until([&] { return chat.cards().created_files_text().starts_with("\nFILES"); });
    bench.server.answer({.text = {"A second long."}});
    bench.ask("How long is it?");
    EXPECT_THAT(bench.server.requests().back().body, testing::HasSubstr("FILES THE ACTION CARDS CREATED"));
}

// A text that the model has read may have brought it to choose another provider.
TEST(AppChat, SendsByItselfOnlyToWhomTheUserChose) {
    ChatApp bench;
    bench.settings.provider_models["anthropic"] = bench.settings.provider_models["gemini"] = "model-1";
    bench.open();
    // One question leads to three requests: the question itself, the results of both calls, and a
    // further one answered with "A test card.". The model switches the provider in the first
    // answer, so the other two requests show whether the program follows it by itself.
    auto const look = [&](std::string_view provider) {
        bench.server.answer(
            {.calls = {{"call-1", "capture_frame", "{}"},
                       {"call-2", "app_command",
                        fmt::format(R"({{"command":"set_provider","value":"{}"}})", provider)}}});
        bench.server.answer({.text = {"I look."}});
        bench.server.answer({.text = {"A test card."}});
        auto const before = bench.server.requests().size();
        bench.ask("What is there?");
        // The number of requests alone would not do: the last one is counted before its answer has
        // been dealt with, so the hold has to end, too.
        bench.until(
            [&] { return bench.server.requests().size() == before + 3 && !bench.app->chat().hold(); });
        EXPECT_EQ(bench.app->settings().active_provider, provider);
    };
    look("anthropic");
    look("gemini");
    std::vector<std::string> asked;
    for (auto const& request : bench.server.requests())
        asked.push_back(request.path());
    // The path of a request tells which provider it was meant for. The first question stays with
    // openai to its end although anthropic is chosen during it; the second goes to anthropic
    // although gemini is chosen. Nothing is sent to gemini, as no question follows.
    std::string const openai = "/chat/completions", anthropic = "/messages";
    EXPECT_THAT(asked, testing::ElementsAre(openai, openai, openai, anthropic, anthropic, anthropic));
}

TEST(AppChat, KeepsItsCardsWhenItsFilmIsOpenedAgain) {
    HeldProbe const probe;
    ChatApp bench;
    auto& chat = bench.open();
    bench.server.answer(
        {.calls = {{"call-1", "ffmpeg", R"({"output":"cut.mp4","arguments":"-t 1 -c copy"})"}}});
    bench.server.answer({.text = {"Press Run."}});
    bench.ask("Cut it");
    auto const id = bench.ready_card();
    // Also false when the card is gone, so it can be asked at any moment while the film is opened
    // again.
    auto const ready = [&] {
        auto const* const card = chat.cards().find(id);
        return card && card->state() == session::CardState::Ready;
    };
    // Held only now, because the first opening of the film needs ffprobe as well.
    probe.hold();
    bench.later_copy.send(Open{bench.film}); // as a second start does
    // The expectation sits inside the condition so that it is checked at each look, not just at
    // the end: text and card may not vanish even briefly. The wait ends while the probe is still
    // held, with the film surely not open yet.
    bench.until([&] {
        EXPECT_TRUE(bench.shows("Press Run.") && ready());
        return chat.player().changing;
    });
    // Run while the film is changing, the card stays Ready. There is no second call to run()
    // below, so the cut that appears after let_go() comes from this one.
    chat.cards().run(id);
    EXPECT_TRUE(ready()) << "it waits for the film";
    probe.let_go();
    bench.until([&] { return fs::exists(bench.folder.path() / "cut.mp4"); });
    EXPECT_TRUE(bench.shows("Press Run."));
}

TEST(AppChat, GivesAQuestionBackWhoseFilmDoesNotOpen) {
    HeldProbe const probe;
    ChatApp bench;
    auto const broken = bench.folder.file("broken.mp4", "no film");
    auto& chat = bench.open();
    probe.hold();
    bench.later_copy.send(Open{broken});
    bench.until([&] { return chat.player().changing; });
    chat.composer.text = "What happens in it?";
    // The question is accepted although the film is still opening, and it waits for it. Once the
    // opening has failed, the text is back in the composer, with no row left in the chat and no
    // request sent.
    ASSERT_TRUE(chat.submit_input());
    probe.let_go();
    bench.until([&] { return !chat.hold(); });
    EXPECT_EQ(chat.composer.text, "What happens in it?");
    EXPECT_THAT(chat.rows(), testing::IsEmpty());
    EXPECT_THAT(bench.server.requests(), testing::IsEmpty());
}

TEST(AppChat, TellsAfterTheNextStartWhatWasMadeAsTheWindowClosed) {
    ChatApp bench;
    bench.open();
    bench.run_a_cut();
    auto const made = bench.folder.path() / "cut.mp4";
    // The wait does without until(), which would draw frames and let the app notice the finished
    // file. The deadline keeps a cut that never comes from blocking the test for good; the
    // assertion after the loop then reports it.
    auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(4);
    while (!fs::exists(made) && std::chrono::steady_clock::now() < deadline) // no frame sees it
        std::this_thread::yield();
    ASSERT_TRUE(fs::exists(made));
    // The file is complete on disk but no frame has taken note of it, so leaving the program is
    // the last chance to record it for the next start.
    bench.app->on_exit();
    bench.open();
    EXPECT_TRUE(bench.shows(tr_args("Card.Created", {made.string()})));
}

TEST(AppChat, KeepsTheKeyboardOfWhoeverClicksIntoIt) {
    ChatApp bench;
    auto const& chat = bench.open();
    bench.server.answer({.text = {"Which part?"}});
    bench.ask("Cut it");
    bench.until([&] { return bench.context.last().named(tr("Chat.Copy")); });
    // The click lands on a button of the chat, not in its text field. The letters typed afterwards
    // still have to reach the composer.
    bench.click(tr("Chat.Copy"));
    for (auto const& [key, letter] : {std::pair(gui::Key::I, "i"), {gui::Key::M, "m"}})
        bench.frame({gui::KeyPressed{key}, gui::Typed{letter}});
    EXPECT_EQ(chat.composer.text, "im");
    EXPECT_FALSE(bench.app->player().has_markers());
    EXPECT_GT(bench.app->settings().volume, 0);
}

// A whole job without a pointer. What is typed begins with the player's own keys.
TEST(AppChat, TakesEveryLetterOfWhoeverWorksByKeyboardAlone) {
    ChatApp bench;
    auto& chat = bench.open();
    auto const focused = [&] {
        auto const* const control = bench.context.focused_control();
        return control ? control->access.name : std::string();
    };
    // Walks backwards with Shift+Tab until the wanted control has the focus, for at most 60 steps.
    // The empty frame after each step lets the new focus show before it is read.
    auto const go_back_to = [&](std::string_view key) {
        for (int i = 0; i < 60 && focused() != tr(key); i++) {
            bench.frame({gui::KeyPressed{gui::Key::Tab, {.shift = true}}});
            bench.frame();
        }
        ASSERT_EQ(focused(), tr(key));
    };
    // Enter presses the focused button, and M and the text follow in the same frame, before the
    // window could react to the button. The composer is emptied first, so that a lost first letter
    // or a leftover shows in the comparison.
    auto const press_and_type = [&](std::string_view text) {
        chat.composer.text.clear();
        bench.frame({gui::KeyPressed{gui::Key::Enter}, gui::KeyPressed{gui::Key::M}, gui::Typed{text}});
        bench.until([&] { return !chat.composer.text.empty(); });
        EXPECT_EQ(chat.composer.text, text);
        EXPECT_GT(bench.app->settings().volume, 0);
    };
    bench.frame({gui::KeyPressed{gui::Key::K, {.ctrl = true}}});
    bench.frame({gui::Typed{"sett"}, gui::KeyPressed{gui::Key::Enter}});
    bench.until([&] { return bench.shows(tr("Settings.Title")); });
    bench.frame({gui::KeyPressed{gui::Key::Escape}});
    bench.until([&] { return focused() == tr("Chat.Watermark"); });
    bench.server.answer(
        {.calls = {{"call-1", "ffmpeg", R"({"output":"cut.mp4","arguments":"-t 1 -c copy"})"}}});
    bench.server.answer({.text = {"Press Run."}});
    bench.frame({gui::Typed{"make it short"}, gui::KeyPressed{gui::Key::Enter}});
    bench.ready_card();
    // The card can be ready before the closing text has arrived. Waiting for the end of the answer
    // keeps the controls from changing during the walk back.
    bench.until([&] { return !chat.answering(); });
    go_back_to("Card.Run");
    press_and_type("mirror it");
    // Shows that Enter really started the card: the undo is offered for the very file the cut was
    // to make.
    bench.until([&] {
        auto const* const undone = chat.cards().undo().offered();
        return undone && undone->created.front().path == bench.folder.path() / "cut.mp4";
    });
    go_back_to("Card.Compare");
    bench.frame({gui::KeyPressed{gui::Key::Enter}});
    bench.until([&] { return bench.shows(tr("Compare.Before")); });
    bench.frame({gui::KeyPressed{gui::Key::Escape}});
    bench.until([&] { return focused() == tr("Chat.Watermark"); });
    chat.composer.text = " "; // hides no undo
    bench.frame();
    go_back_to("Chat.Undo");
    bench.frame({gui::KeyPressed{gui::Key::Enter}});
    // The question opens with the focus on the choice that changes nothing, so a second Enter
    // would keep the file. It takes a Tab to get to the confirmation.
    bench.until([&] { return focused() == tr("Undo.Keep"); });
    bench.frame({gui::KeyPressed{gui::Key::Tab}});
    bench.frame();
    ASSERT_EQ(focused(), tr("Undo.Confirm"));
    bench.frame({gui::KeyPressed{gui::Key::Enter}});
    bench.until([&] { return bench.shows(tr_args("Undo.Done", {"1"})); });
    bench.frame();
    bench.frame();
    EXPECT_EQ(focused(), tr("Chat.Watermark"));
    auto const* const told = bench.context.last().named(tr_args("Undo.Done", {"1"}));
    EXPECT_TRUE(told && told->access.role == gui::Role::Notice) << "also those hear it who don't see it";
}

TEST(AppChat, IsErasedForTheModelOnlyIfTheUserAgrees) {
    ChatApp bench;
    auto const& chat = bench.open();
    // Returns while the question is on screen and the turn waits for the user's decision. The
    // answer "Gone." is fixed in advance, so it comes after a refusal just the same.
    auto const asked = [&] {
        bench.server.answer({.calls = {{"call-1", "app_command", R"({"command":"clear_conversation"})"}}});
        bench.server.answer({.text = {"Gone."}});
        bench.ask("What does the subtitle say?");
        bench.until([&] { return bench.shows(tr("Chat.ClearQuestion")); });
    };
    asked();
    bench.click(tr("Undo.Keep"));
    bench.until([&] { return !bench.shows(tr("Chat.ClearQuestion")); });
    // A refusal is noted like any failed action, with the command and the reason, and the
    // conversation stays as it was.
    EXPECT_EQ(chat.rows().back().text,
              tr_args("Chat.ActionFailed", {"clear_conversation", tr("Chat.ClearRefused")}));
    EXPECT_TRUE(bench.shows("Gone."));
    asked();
    bench.click(tr("Chat.Clear"));
    bench.until([&] { return chat.rows().empty(); });
    EXPECT_TRUE(bench.open().rows().empty()) << "also after a restart";
}

TEST(AppChat, KeepsAProposedCutWhenTheModelIsLostAfterwards) {
    ChatApp bench;
    auto const& chat = bench.open();
    // Text and call come in the same answer. The request that follows with the call's result is
    // refused, so the turn breaks off after the card was proposed; both card and text have to
    // outlast it.
    bench.server.answer(
        {.text = {"I cut."},
         .calls = {{"call-1", "ffmpeg", R"({"output":"cut.mp4","arguments":"-t 1 -c copy"})"}}});
    bench.server.refuse({.status = 429});
    bench.ask("Cut it");
    bench.until([&] { return bench.context.last().named(tr("Card.Run")); });
    EXPECT_EQ(chat.cards().all().size(), 1);
    EXPECT_TRUE(bench.shows("I cut."));
    EXPECT_TRUE(bench.shows(tr_args("Chat.BrokeOff", {"rate limited (HTTP 429)"})));
}

TEST(AppChat, IsAskedRunWatchedAndUndoneWithNothingButTheWindow) {
    ChatApp bench;
    auto& chat = bench.open();
    bench.server.answer(
        {.calls = {{"call-1", "ffmpeg", R"({"output":"cut.mp4","arguments":"-t 1 -c copy"})"}}});
    bench.server.answer({.text = {"Press Run."}});
    bench.press("Chat.Watermark");
    bench.frame({gui::Typed("Cut it"), gui::KeyPressed{gui::Key::Enter}});
    bench.press("Card.Run");
    auto const made = bench.folder.path() / "cut.mp4";
    // The app's objects are just read here; what is done in this test goes through the window.
    bench.until([&] {
        auto const* const undone = chat.cards().undo().offered();
        return undone && undone->created.front().path == made;
    });
    // Opens the new file in the player, so that the undo below has to delete the very video that
    // is open and then return to the original film.
    bench.press("Card.Read");
    bench.until_open(made);
    bench.press("Chat.Undo");
    bench.press("Undo.Confirm");
    bench.until([&] { return bench.shows(tr_args("Undo.Done", {"1"})); });
    EXPECT_FALSE(fs::exists(made));
    EXPECT_EQ(bench.app->player().video(), bench.film);
}

TEST(AppChat, LeadsToTheSettingsWhereNobodyMayListenYet) {
    ChatApp bench;
    auto const keys = std::make_shared<core::secrets::KeyStore const>(
        std::make_unique<core::secrets::CredentialStoreBackend>());
    ASSERT_TRUE(keys->set_key("openai", core::SecretText("sk-chat")));
    // The store has to be in the services before open(), so that the app and the test work on the
    // same keys.
    bench.services.chat.turns.keys = keys;
    auto const& cards = bench.open().cards();
    bench.server.answer({.calls = {{"call-1", "transcribe", R"({"language":"auto"})"}}});
    bench.server.answer({.text = {"Press Run."}});
    bench.ask("Generate the subtitles");
    // The key for the chat lets the model be asked, but no service may transcribe yet. The card is
    // proposed all the same and waits in this phase.
    bench.until(
        [&] { return cards.all().size() == 1 && cards.all()[0].in<session::card_phase::NobodyListens>(); });
    bench.press("Chat.OpenProviderSettings");
    bench.press("Settings.CloudService");
    bench.until([&] { return bench.context.last().named("Groq"); });
    bench.click("Groq");
    auto const consent = tr_args("Settings.CloudConsent", {"Groq"});
    bench.until([&] { return bench.shows(consent); });
    // The consent is found by its whole sentence, which names the chosen service.
    bench.click(consent);
    bench.press("Settings.Save");
    bench.press("Settings.Close");
    // Consent alone isn't enough: the card moves on to its next obstacle, the missing key.
    bench.until([&] { return bench.shows(tr_args("Transcribe.ServiceNeedsKey", {"Groq"})); });

    bench.press("Chat.OpenProviderSettings");
    bench.press("Settings.ApiKey");
    bench.frame({gui::Typed{"gsk-1"}});
    bench.press("Settings.Save");
    bench.press("Settings.Close");
    // The same card becomes ready once the key is saved; the model isn't asked again, and no
    // further answer is queued for it.
    bench.ready_card();
    bench.until([&] { return bench.context.last().named(tr("Card.Run")); });
    // One key was set by the test, the other typed into the settings. Both are deleted so that
    // neither outlives the test.
    for (auto const* const provider : {"openai", "groq"})
        EXPECT_TRUE(keys->delete_key(provider));
}

} // namespace
} // namespace AiSelkwin::shell
