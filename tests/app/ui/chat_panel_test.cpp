// The chat's card, used with keyboard and mouse while a scripted model answers.

#include "app/ui/chat/chat_panel.h"

#include "app/ui/chat/fences.h"
#include "app/ui/look/theme.h"
#include "core/i18n.h"
#include "core/player/opened_video.h"
#include "core/providers/catalog.h"
#include "tests/support/live_screen.h"
#include "tests/support/media.h"
#include "tests/support/one_key.h"
#include "tests/support/provider_server.h"
#include "tests/support/temporary_folder.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <memory>

namespace AiSelkwin::ui::chat {
namespace {

namespace core = aiselkwin_core;
using aiselkwin_core::i18n::tr;
using aiselkwin_core::i18n::tr_args;
using aiselkwin_tests::AnswerEnd;
using gui::Key;
using gui::KeyPressed;
using gui::Typed;
using testing::ElementsAre;

// Runs the whole chat panel against a scripted model. Answers are queued on the server, input goes
// in as frames, and the chat asks the server as it would a real provider. In each frame the chat
// follows the player and takes the wishes before the panel is drawn, so a film or choice set by a
// test counts from the next frame on. The draw function and the chat hold this object's address,
// so it must not be moved.
class Bench : public test::LiveScreen {
public:
    Bench() {
        size = {344, 600};
        choices.provider = session::ProviderChoice{.entry = server.provider("openai").entry,
                                                   .model = "model-1",
                                                   .local_server = {},
                                                   .address = server.provider("openai").base_url};
        draw = [this](gui::Ui& ui) {
            theme::install_tokens(ui.context(), false);
            chat.follow(player);
            chat.take_in(wishes);
            panel.show(ui, chat, wishes, ready_texts);
        };
        // The first frame creates the composer, and the click gives it the focus. Without it the
        // text typed by the tests would go nowhere.
        frame();
        click(tr("Chat.Watermark"));
    }

    void key(Key key, gui::Modifiers modifiers = {}) { frame({KeyPressed{key, modifiers}}); }
    void type(std::string_view text) { frame({Typed(text)}); }
    // Queue the answer on the server before calling this. It returns once the chat no longer
    // answers, but cards in the answer may then still be checked, which tests wait for separately.
    void say(std::string_view text) {
        type(text);
        key(Key::Enter);
        until([this] { return !chat.answering(); });
    }
    // Copies the film into the given folder, so that outputs land there too. The folder must exist
    // and hold no film.mp4 yet, as copy_file throws otherwise.
    void open_film(std::filesystem::path const& folder) {
        std::filesystem::copy_file(aiselkwin_tests::small_film(), folder / "film.mp4");
        auto const [sender, ignored] = core::channel<core::player::opening::IsThere>();
        player.film =
            std::get<session::Film>(core::player::opening::open({.video = folder / "film.mp4"}, sender));
    }
    // Tests two corners against the visible part, so a control that is cut off or not drawn at all
    // counts as out of view.
    [[nodiscard]] bool in_view(std::string_view name) const { // the whole control
        auto const* const control = context.last().named(name);
        return control && control->clip.contains(control->rect.corner()) &&
               control->clip.contains({control->rect.right, control->rect.bottom});
    }
    // Every row of the conversation counts, the chat's own notices as well as questions and
    // answers.
    [[nodiscard]] std::vector<std::string> texts() const {
        std::vector<std::string> texts;
        for (auto const& row : chat.rows())
            texts.push_back(row.text);
        return texts;
    }
    // Gives the text copied last, or an empty string when nothing was copied.
    [[nodiscard]] std::string copied() const {
        std::string last;
        for (auto const& request : requests)
            if (auto const* const copy = std::get_if<gui::SetClipboard>(&request)) last = copy->text;
        return last;
    }

    // Declared first and so destroyed last: the chat, which may still be talking to the server,
    // goes before it.
    aiselkwin_tests::ProviderServer server;
    session::PlayerState player;
    session::Wishes wishes;
    session::Choices choices;
    // The choices are asked for through a function, so a test can change or remove the provider
    // after the chat was made.
    session::ChatView chat{
        context.wake(),
        {.turns = {.keys = aiselkwin_tests::one_key("key-1")}, .choices = [this] { return choices; }}};
    std::vector<ReadyText> ready_texts;
    ChatPanel panel;
};

TEST(ChatPanel, SendsWithEnterWhatWasTypedBeforeIt) {
    Bench bench;
    // The answer arrives in two pieces that have to become one row.
    bench.server.answer({.text = {"A street", " at night."}});
    bench.type("What do");
    // With Shift, Enter begins a new line instead of sending.
    bench.key(Key::Enter, {.shift = true});
    // Events count in their order: what comes before Enter belongs to the message, and what comes
    // after stays in the composer.
    bench.frame({Typed("you see?"), KeyPressed{Key::Enter}, Typed("and")}); // all before the next frame
    // Waits for rows as well, since a chat that has not begun is not answering either.
    bench.until([&] { return !bench.texts().empty() && !bench.chat.answering(); });
    EXPECT_EQ(bench.chat.composer.text, "and");
    EXPECT_THAT(bench.texts(), ElementsAre("What do\nyou see?", "A street at night."));
    EXPECT_TRUE(bench.shows("A street at night."));
}

TEST(ChatPanel, KeepsWhatCannotBeSentAndBringsBackWhatWasReplaced) {
    Bench bench;
    // Without a provider Enter cannot send, and the text must not be lost.
    bench.choices.provider.reset();
    bench.type("Cut the end");
    bench.key(Key::Enter);
    bench.frame();
    EXPECT_EQ(bench.chat.composer.text, "Cut the end");
    EXPECT_TRUE(bench.shows(tr("Chat.NoProvider")));
    bench.chat.composer.text = "-ss 10 -c copy"; // as a card does it
    // The panel has to draw once with the foreign text to notice that the field was changed from
    // outside. Only then can Ctrl+Z bring back what the user had typed.
    bench.frame();
    bench.key(Key::Z, {.ctrl = true});
    EXPECT_EQ(bench.chat.composer.text, "Cut the end");
}

TEST(ChatPanel, CopiesAnAnswerAsItWasWrittenAndOpensItsBlocks) {
    Bench bench;
    std::string const answer = "Here:\n```json\n{\"action\": \"ffmpeg\"}\n```\nDone.\n";
    bench.server.answer({.text = {answer}});
    bench.say("Cut it");
    // The action block is folded at first, so neither eye nor screen reader meets its JSON.
    EXPECT_FALSE(bench.shows(R"({"action": "ffmpeg"})"));
    EXPECT_TRUE(bench.context.last().named("Here:\nDone.")) << "heard as it is seen";
    EXPECT_FALSE(bench.context.last().named(R"({"action": "ffmpeg"})"));
    // The folded block is a control named after its action, and a click opens it for both.
    bench.click(aiselkwin_core::i18n::tr_args("Chat.ActionBlock", {"ffmpeg"}));
    bench.frame();
    EXPECT_TRUE(bench.shows(R"({"action": "ffmpeg"})"));
    EXPECT_TRUE(bench.context.last().named(R"({"action": "ffmpeg"})"));
    // Copying gives the raw answer with its fences and last line end, not the text as shown.
    bench.click(tr("Chat.Copy"));
    EXPECT_EQ(bench.copied(), answer);
    // The button confirms under a new name, which is drawn one frame later.
    bench.frame();
    EXPECT_TRUE(bench.context.last().named(tr("Chat.Copied")));
}

// In a panel that has room for the card, and in one that has not.
TEST(ChatPanel, ShowsRunAndThenTheResultAndStandsStillBetweenThem) {
    // 300 more filters lengthen the command by 1800 characters, far more than a panel 600 high can
    // show at once.
    for (int const filters : {0, 300}) {
        SCOPED_TRACE(filters);
        Bench bench;
        aiselkwin_tests::TemporaryFolder const folder;
        bench.open_film(folder.path());
        std::string chain = "hflip";
        for (int i = 0; i < filters; i++)
            chain += ",hflip";
        std::string const answer = "Here:\n```json\n"
                                   R"({"action": "ffmpeg", "arguments": "-t 1 -vf )" +
                                   chain + R"(", "output": "out.mp4", "description": "The first second"})" +
                                   "\n```";
        bench.server.answer({.text = {answer}});
        bench.say("Cut it");
        // Run must come into view by itself, even if the top of a long card has to leave for it.
        bench.until([&] { return bench.in_view(tr("Card.Run")); });
        EXPECT_EQ(bench.in_view("The first second"), filters == 0)
            << "its beginning, where there is room for it";

        // Remembers where the question stands, to notice a conversation that scrolls while the
        // work runs.
        float const stood = bench.context.last().named("Cut it")->rect.top;
        // From the composer, Shift+Tab leads straight to Run, so the keyboard alone can start what
        // was just proposed.
        bench.key(Key::Tab, {.shift = true});
        bench.key(Key::Enter);
        // The check runs at each poll and not just at the end, so a jump that is undone again is
        // caught too. Once the work is done the view may move to show the result.
        bench.until([&] {
            auto const* const question = bench.context.last().named("Cut it");
            bool const done = bench.chat.cards().all()[0].state() == session::CardState::Done;
            EXPECT_TRUE(done || question->rect.top == stood) << question->rect.top << " " << stood;
            return done;
        });
        bench.until([&] { return bench.in_view(tr("Card.Open")) && bench.in_view(tr("Card.SavePreset")); });
        // The result adds no row to the conversation; it stays with the question and the answer.
        EXPECT_THAT(bench.texts(), ElementsAre("Cut it", answer)) << "the card says what was made";
    }
}

// In a panel that has room for both, and in one that has not.
TEST(ChatPanel, LeadsFromEachResultToTheNextRun) {
    std::string const names[] = {"one.mp4", "two.mp4", "three.mp4"};
    // One answer with three cuts and a player command, so several cards follow one another.
    std::string answer = "Here:";
    for (auto const& name : names)
        answer +=
            "\n```json\n{\"action\": \"ffmpeg\", \"arguments\": \"-t 1\", \"output\": \"" + name + "\"}\n```";
    answer +=
        "\n```json\n{\"action\": \"vlc_navigate\", \"command\": \"stop\"}\n```"; // its outcome stands below
    for (bool const has_room : {true, false}) {
        SCOPED_TRACE(has_room);
        Bench bench;
        // The higher panel can show a result together with the next Run, the lower one cannot.
        bench.size.height = has_room ? 800 : 500;
        aiselkwin_tests::TemporaryFolder const folder;
        bench.open_film(folder.path());
        bench.server.answer({.text = {answer}});
        bench.say("Cut it");
        for (std::size_t at = 0; at < 3; ++at) {
            // The cards arrive one after another, so one that is not there yet counts as not in
            // the state instead of being read out of range.
            auto const is = [&](session::CardState state) {
                auto const cards = bench.chat.cards().all();
                return at < cards.size() && cards[at].state() == state;
            };
            bench.until([&] { return is(session::CardState::Ready) && bench.in_view(tr("Card.Run")); });
            // The button is found by its name alone, so this reaches the next card only if the
            // finished ones no longer offer Run.
            bench.click(tr("Card.Run"));
            bench.until([&] { return is(session::CardState::Done); });
            // Where there is no room the next Run has precedence over the result. After the last
            // card nothing competes, so its result must show in both panels.
            if (has_room || at == 2)
                bench.until([&] { return bench.in_view(tr_args("Card.Created", {names[at]})); });
        }
    }
}

TEST(ChatPanel, LeadsTheKeyboardToNoProposalThatTheUserHasGoneOnFrom) {
    Bench bench;
    aiselkwin_tests::TemporaryFolder const folder;
    bench.open_film(folder.path());
    // A card that does not exist yet reads as Checking, so the waits below go on until it arrives.
    auto const state = [&](std::size_t card) {
        auto const cards = bench.chat.cards().all();
        return card < cards.size() ? cards[card].state() : session::CardState::Checking;
    };
    // The seconds also name the output, so the two proposals write 1.mp4 and 2.mp4 and neither
    // asks about replacing a file.
    auto const propose = [&](std::string const& seconds) {
        bench.server.answer({.text = {R"(```json
{"action": "ffmpeg", "arguments": "-t )" +
                                      seconds + R"(", "output": ")" + seconds + ".mp4\"}\n```"}});
        bench.say("Cut it");
    };
    // Goes from the composer to the control before it and presses Enter, as a user would who
    // expects Run there.
    auto const press_what_is_before_the_composer = [&] {
        bench.click(tr("Chat.Watermark"));
        bench.key(Key::Tab, {.shift = true});
        bench.key(Key::Enter);
        bench.frame();
    };
    propose("1");
    bench.until([&] { return state(0) == session::CardState::Ready; });
    bench.server.answer({.text = {"One second."}});
    // By asking something else the user has moved on. The old card still waits, but the key press
    // must not start it.
    bench.say("How long will it be?");
    press_what_is_before_the_composer();
    EXPECT_EQ(state(0), session::CardState::Ready);

    // The focus was moved by the presses above, so the composer needs it back before more is
    // typed.
    bench.click(tr("Chat.Watermark"));
    propose("2");
    bench.until([&] { return state(1) == session::CardState::Ready; });
    press_what_is_before_the_composer();
    bench.until([&] { return state(1) == session::CardState::Done; });
    // With the second card done, the same keys must not fall back to the first, which is still
    // ready.
    press_what_is_before_the_composer();
    EXPECT_EQ(state(0), session::CardState::Ready);
}

// As on a small laptop whose texts are enlarged.
TEST(ChatPanel, KeepsTheConversationInALowWindow) {
    Bench bench;
    bench.size = {344, 336};
    aiselkwin_tests::TemporaryFolder const folder;
    bench.open_film(folder.path());
    auto const& cards = bench.chat.cards();
    // Proposes an action and returns its card's id once the last card bears the title and is
    // ready. The titles must differ, or the wait could end on an earlier card.
    auto const propose = [&](std::string const& arguments, std::string const& title) {
        bench.server.answer({.text = {R"(```json
{"action": "ffmpeg", "output": "out.mp4", "arguments": ")" +
                                      arguments + R"(", "description": ")" + title + "\"}\n```"}});
        bench.say(title);
        bench.until([&] {
            return !cards.all().empty() && cards.all().back().title == title &&
                   cards.all().back().state() == session::CardState::Ready;
        });
        return cards.all().back().id;
    };
    // A slow work, so that its line among the jobs stays for the whole test.
    auto const large = propose("-vf scale=3840:2160 -preset veryslow", "Large");
    bench.chat.cards().run(large);
    propose("-t 1", "Short");
    // The content is no real picture; the attachment only has to take up its room in the panel.
    bench.chat.composer.images.push_back(session::composer_image({"image/webp", "…"}));
    auto const in_view = [&](std::string_view name) { return bench.in_view(name); };
    auto const top = [&](std::string_view name) { return bench.context.last().named(name)->rect.top; };
    auto const job = tr_args("Jobs.CancelOne", {"Large"});
    // While the composer is one line high there is room for all three: Run, the attachment and the
    // running job.
    bench.until(
        [&] { return in_view(tr("Card.Run")) && in_view(tr("Chat.RemoveAttachment")) && in_view(job); });
    // Six lines make the composer grow. The job's line gives way, while Run stays in view.
    bench.type("1\n2\n3\n4\n5\n6");
    bench.until([&] { return in_view(tr("Card.Run")) && !in_view(job); });
    // From the title down to the attachment more than 110 points must remain, or the conversation
    // would be squeezed out.
    EXPECT_GT(top(tr("Chat.RemoveAttachment")) - top(tr("Chat.Title")), 110)
        << "the conversation is above it";
    EXPECT_GT(top(tr("Chat.Watermark")), top(tr("Chat.RemoveAttachment")));
    // Cancels the slow work and waits until the queue is empty, so nothing still runs when the
    // bench is taken down.
    bench.chat.cards().cancel(large);
    bench.until([&] { return cards.queue().jobs().empty(); });
}

TEST(ChatPanel, KeepsNoRoomThatAWorkingCardNeededOnlyForAWhile) {
    Bench bench;
    bench.size = {344, 900};
    aiselkwin_tests::TemporaryFolder const folder;
    bench.open_film(folder.path());
    auto const& cards = bench.chat.cards();
    bench.server.answer({.text = {R"(```json
{"action": "ffmpeg", "output": "large.mp4", "arguments": "-vf scale=3840:2160 -preset veryslow"}
```)"}});
    bench.say("Large");
    bench.until([&] { return !cards.all().empty() && cards.all()[0].state() == session::CardState::Ready; });
    bench.chat.cards().run(cards.all()[0].id);
    // A second question below the running card makes the card's room measurable, as the distance
    // between the two questions.
    bench.say("When?");
    auto const top = [&](std::string_view name) { return bench.context.last().named(name)->rect.top; };
    auto const room = [&] { return top("When?") - top("Large"); };
    float const before = room();
    // In a panel of 120 points the texts wrap and the card grows. Back at 344 the room must shrink
    // to exactly what it was, though the work never stopped.
    bench.size.width = 120;
    bench.until([&] { return room() > before; });
    bench.size.width = 344;
    bench.until([&] { return room() == before; });
    bench.chat.cards().cancel(cards.all()[0].id);
    bench.until([&] { return cards.queue().jobs().empty(); });
}

// In the window as it first opens.
TEST(ChatPanel, LeavesACardTheRoomOfTheReadyTexts) {
    // The ready texts come back in two ways: when the work is done, and when the conversation is
    // cleared.
    for (bool const runs : {true, false}) {
        Bench bench;
        bench.size = {344, 438};
        bench.ready_texts = {{"Generate the subtitles", ""}, {"Extract the audio", ""}, {"Cut a clip", ""}};
        aiselkwin_tests::TemporaryFolder const folder;
        bench.open_film(folder.path());
        bench.server.answer({.text = {R"(I make it small and slow:
```json
{"action": "ffmpeg", "arguments": "-vf scale=320:-2,setpts=2*PTS -af atempo=0.5 -crf 28", "output": "slow.mp4"}
```)"}});
        bench.say("Slower, please");
        // The card needs the height down to its last buttons, so the ready texts have to be gone
        // while it waits.
        bench.until([&] { return bench.in_view(tr("Card.Run")) && bench.in_view(tr("Card.SavePreset")); });
        EXPECT_FALSE(bench.context.last().named("Cut a clip"));
        if (runs) {
            bench.key(Key::Tab, {.shift = true});
            bench.key(Key::Enter);
            bench.until([&] { return bench.in_view("Cut a clip") && bench.in_view(tr("Card.Open")); });
        } else {
            ASSERT_TRUE(bench.chat.clear_conversation());
            // Draws a frame and tells whether the next one is already due, as it is while
            // something still moves. No time for a next frame means that all stands still.
            auto const draws_again = [&] {
                auto const next = bench.frame().next;
                return next && *next <= std::chrono::steady_clock::now();
            };
            // Draws until the movement is over, so the ready texts are looked for where they come
            // to rest. It would not end if the panel asked for frames without pause.
            while (draws_again()) {
            }
            EXPECT_TRUE(bench.in_view("Cut a clip"));
        }
    }
}

// A work takes a while to end, and its buttons stay as long.
TEST(ChatPanel, WritesWhatIsTypedRightAfterAWorkWasCancelled) {
    // The work can be stopped from its card and from its line among the jobs; both buttons go
    // through the same steps.
    for (std::string const& button : {std::string(tr("Card.Cancel")), tr_args("Jobs.CancelOne", {"Large"})}) {
        SCOPED_TRACE(button);
        Bench bench;
        aiselkwin_tests::TemporaryFolder const folder;
        bench.open_film(folder.path());
        bench.server.answer(
            {.text = {"```json\n"
                      R"({"action": "ffmpeg", "arguments": "-vf scale=3840:2160 -preset veryslow", )"
                      R"("output": "large.mp4", "description": "Large"})"
                      "\n```"}});
        bench.say("Make it large");
        bench.until([&] { return bench.context.last().named(tr("Card.Run")); });
        bench.click(tr("Card.Run"));
        auto const state = [&] { return bench.chat.cards().all()[0].state(); };
        // The work has to be running, or there would be nothing to cancel and its button might not
        // be drawn.
        bench.until(
            [&] { return state() == session::CardState::Running && bench.context.last().named(button); });
        bench.context.focus(bench.context.last().named(button)->id);
        bench.frame();
        // Enter cancels, and the text comes in the same frame while the button still has the
        // focus. The letters must reach the composer and not be lost on a button that is about to
        // vanish.
        bench.frame({KeyPressed{Key::Enter}, Typed("mirror it")});
        bench.until([&] { return !bench.chat.composer.text.empty(); });
        EXPECT_EQ(bench.chat.composer.text, "mirror it");
        bench.until([&] { return state() == session::CardState::Dismissed; });
    }
}

TEST(ChatPanel, GoesOnWithACutAnswerAndLeavesTheComposerAlone) {
    Bench bench;
    // The first answer ends at the model's limit of length, which is what brings up the Continue
    // button. The second is queued for the message that the button sends.
    bench.server.answer({.text = {"It begins"}, .end = AnswerEnd::LengthLimit});
    bench.server.answer({.text = {"and ends."}});
    bench.say("Tell me all");
    // A draft that must survive: Continue sends its own word and not what stands in the composer.
    bench.type("later");
    bench.click(tr("Chat.Continue"));
    bench.until([&] { return !bench.chat.answering(); });
    EXPECT_EQ(bench.chat.composer.text, "later");
    // The cut is told in a row of its own, and the word sent by the button stands in the
    // conversation like a typed message.
    EXPECT_THAT(bench.texts(), ElementsAre("Tell me all", "It begins", tr("Chat.Truncated"),
                                           tr("Chat.ContinueWord"), "and ends."));
    EXPECT_FALSE(bench.context.last().named(tr("Chat.Continue")));
}

TEST(ChatPanel, LetsALateClickOnStopCaptureNothing) {
    Bench bench;
    bench.server.answer({.text = {"Done."}});
    bench.say("Cut it");
    auto const& shown = bench.context.last();
    auto const capture = tr("Chat.CaptureFrame");
    ASSERT_TRUE(shown.named(capture));
    // The place is copied now, because the frame drawn below replaces what was shown.
    gui::Point const at = shown.named(capture)->rect.centre(); // where Stop was
    // The button is drawn but does not take the pointer yet, so a click meant for Stop that comes
    // too late captures no picture.
    EXPECT_NE(shown.under(at)->access.name, capture);
    // Draws with a clock set one second ahead instead of waiting. By then the button answers at
    // the same place.
    bench.context.frame({.now = bench.context.now() + std::chrono::seconds(1), .size = bench.size},
                        bench.draw);
    EXPECT_EQ(bench.context.last().under(at)->access.name, capture);
}

TEST(ChatPanel, FindsWordsAndBringsThemIntoView) {
    Bench bench;
    // Sixty line ends between top and bottom make each answer higher than the panel, so the
    // earlier ones scroll out of view.
    std::string const long_answer = std::string(60, '\n').insert(0, "top") + "bottom";
    for (int i = 0; i < 3; i++) {
        bench.server.answer({.text = {std::to_string(i) + " needle\n" + long_answer}});
        bench.say("go on");
    }
    // A row is named by its whole answer, so its beginning is enough to find it. It counts as in
    // view if some part of it is.
    auto const in_view = [&](std::string_view beginning) {
        auto const& controls = bench.context.last().controls;
        auto const found = std::ranges::find_if(
            controls, [&](auto const& control) { return control.access.name.starts_with(beginning); });
        return found != controls.end() && found->rect.meets(found->clip);
    };
    EXPECT_FALSE(in_view("0 needle"));
    bench.key(Key::F, {.ctrl = true});
    bench.frame();
    // Upper case finds lower case, and the search starts with the oldest of the three hits.
    bench.type("NEEDLE");
    bench.until([&] { return in_view("0 needle"); });
    EXPECT_TRUE(bench.shows("1/3"));
    // Shift+Enter steps backwards, and from the first hit that leads round to the last.
    bench.key(Key::Enter, {.shift = true});
    bench.until([&] { return in_view("2 needle"); });
    EXPECT_TRUE(bench.shows("3/3"));
    bench.key(Key::Escape);
    bench.frame();
    EXPECT_FALSE(bench.chat.search.is_open());
    bench.server.answer({.text = {"seen at once"}});
    // Works only if Escape gave the focus back to the composer. The new answer must then come into
    // view although the search had scrolled elsewhere.
    bench.say("back in the composer");
    bench.until([&] { return in_view("seen at once"); });
}

TEST(ChatPanel, ShowsTheLineThatASearchHasFound) {
    Bench bench;
    std::string rows;
    for (int i = 0; i < 200; i++)
        rows += "row " + std::to_string(i) + "\n";
    // One answer of some 600 lines, with one word in a code block and the other in plain text.
    // Showing the right answer is not enough here; the view has to reach the line.
    bench.server.answer({.text = {rows + "```\nthe NEEDLE\n```\n" + rows + "a thimble\n" + rows}});
    bench.say("go on");
    bench.key(Key::F, {.ctrl = true});
    bench.frame();
    // Looks at the single texts that were drawn, since the control of so long an answer is in view
    // wherever one scrolls.
    auto const in_view = [&](std::string_view words) {
        return std::ranges::any_of(bench.context.last().texts, [&](auto const& text) {
            return text.text.contains(words) && text.rect.meets(text.clip);
        });
    };
    bench.type("needle");
    bench.until([&] { return in_view("the NEEDLE"); });
    // Ctrl+A selects the old search words, so what is typed in the same frame replaces them.
    bench.frame({KeyPressed{Key::A, {.ctrl = true}}, Typed("Thimble")});
    bench.until([&] { return in_view("a thimble"); });
}

TEST(ChatPanel, MarksWhatWasFoundUnderItsLetters) {
    Bench bench;
    bench.server.answer({.text = {"Yes."}});
    bench.say("the needle");
    bench.key(Key::F, {.ctrl = true});
    bench.frame();
    bench.type("needle");
    auto const& palette = theme::palette_for(bench.context);
    // Held as a reference and read again after each frame, so it has to go on showing the vertices
    // drawn last.
    auto const& painted = bench.context.state().canvas.layers.at(0).vertices;
    // The mark has no name to look for, so it is known by its colour, black at 0.3.
    auto const is_mark = [&](auto const& vertex) { return vertex.colour == gui::black * 0.3f; };
    bench.until([&] { return std::ranges::any_of(painted, is_mark); });
    auto const mark = std::ranges::find_if(painted, is_mark);
    auto const letter = std::ranges::find(painted, palette.on_brand, &gui::Vertex::colour);
    ASSERT_NE(letter, painted.end());
    // Vertices are painted in their order, so the mark must come first to lie beneath the letters
    // instead of dimming them.
    EXPECT_LT(mark - painted.begin(), letter - painted.begin());
}

TEST(ChatPanel, ReadsAnAnswerOutWhenItIsComplete) {
    Bench bench;
    // A Notice is what a screen reader speaks by itself, so an answer with this role is read out.
    auto const read_out = [&](std::string_view text) {
        auto const* const control = bench.context.last().named(text);
        return control && control->access.role == gui::Role::Notice;
    };
    bench.server.answer({.text = {"A street", " at night."}});
    bench.say("What do you see?");
    bench.frame();
    EXPECT_TRUE(read_out("A street at night."));
    // A frame without the panel stands for a visit to another page. On the return, an old answer
    // must not be read out again.
    bench.context.frame({.now = bench.context.now(), .size = bench.size}, [](gui::Ui&) {}); // another page
    bench.frame();
    EXPECT_FALSE(read_out("A street at night."));
}

TEST(ChatPanel, PutsAChipsTextIntoTheComposer) {
    Bench bench;
    bench.ready_texts = {{"Small copy", "Make a small copy"}, {"Cut a clip", "Cut a clip"}};
    bench.frame();
    // The chip shows the short name but puts its longer text into the composer.
    bench.click("Small copy");
    bench.frame();
    // The chips leave as soon as the composer has text.
    EXPECT_FALSE(bench.context.last().named("Cut a clip"));
    // Typing goes on at the end of the inserted text, so the chip also handed over the focus.
    bench.type(" of it");
    EXPECT_EQ(bench.chat.composer.text, "Make a small copy of it");
}

TEST(ChatPanel, ShowsThePicturesThatGoWithTheMessage) {
    Bench bench;
    bench.chat.composer.images.push_back(session::composer_image({"image/webp", "…"}));
    bench.chat.composer.images.push_back(session::composer_image({"image/jpeg", "…"}));
    bench.frame();
    EXPECT_TRUE(bench.shows("WEBP"));
    // Both pictures have a button of this name; the click takes the first, so the WEBP goes and
    // the JPEG stays.
    bench.click(tr("Chat.RemoveAttachment")); // the first one
    bench.frame();
    EXPECT_FALSE(bench.shows("WEBP"));
    EXPECT_TRUE(bench.shows("JPEG"));

    // However many they are, each can be taken away.
    for (int i = 0; i < 20; i++)
        bench.chat.composer.images.push_back(session::composer_image({"image/webp", "…"}));
    bench.frame();
    // Only a button whose centre is visible can be clicked; those scrolled out of the row are
    // passed over.
    auto const in_view = [](gui::Control const& control) {
        return control.access.name == tr("Chat.RemoveAttachment") &&
               control.clip.contains(control.rect.centre());
    };
    while (!bench.chat.composer.images.empty()) {
        auto const left = bench.chat.composer.images.size();
        auto const& controls = bench.context.last().controls;
        auto const button = std::ranges::find_if(controls, in_view);
        // Fails as soon as no button can be reached although pictures remain, which also keeps the
        // loop from running on for ever.
        ASSERT_NE(button, controls.end());
        // Copied before the frame, which replaces the controls that the button points into.
        auto const at = button->rect.centre();
        bench.frame({gui::PointerMoved{at}, gui::PointerPressed{at}, gui::PointerReleased{at}});
        bench.frame();
        // Each click must remove exactly one picture and leave the next button within reach.
        ASSERT_EQ(bench.chat.composer.images.size(), left - 1);
    }
}

TEST(Fences, PartBlocksFromTheTextAroundThem) {
    // Backticks within a line and tildes open no block. A fence may be indented, the word after it
    // is dropped, and only a line of backticks without a word closes it, even one with more of
    // them. Line ends before the closing fence are cut, but a blank first line is kept. An
    // unclosed block runs to the end, and a lone fence gives one empty block.
    struct {
        std::string_view text;
        std::vector<std::string> parts; // blocks in brackets
    } const cases[] = {
        {"plain ``` text\n~~~\n", {"plain ``` text\n~~~\n"}},
        {"a\n```json\n\n{}\r\n\r\n```\nb", {"a\n", "[\n{}]", "b"}},
        {"  ```\ninside\n```word\n````  \nafter", {"[inside\n```word]", "after"}},
        {"a\n```\nnever closed\n", {"a\n", "[never closed]"}},
        {"```", {"[]"}},
        {"", {}},
    };
    for (auto const& c : cases) {
        std::vector<std::string> parts;
        // Brackets mark the blocks, so one comparison checks the kind, the text and the order of
        // the parts.
        for (auto const& [is_block, text] : split_fences(c.text))
            parts.push_back(is_block ? "[" + std::string(text) + "]" : std::string(text));
        EXPECT_EQ(parts, c.parts) << c.text;
    }
}

} // namespace
} // namespace AiSelkwin::ui::chat
