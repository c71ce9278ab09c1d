// A card, used with mouse and keyboard while its work really runs.

#include "app/ui/cards/card_view.h"

#include "app/ui/look/theme.h"
#include "core/i18n.h"
#include "core/player/opened_video.h"
#include "tests/support/live_screen.h"
#include "tests/support/media.h"
#include "tests/support/one_key.h"
#include "tests/support/temporary_folder.h"

#include <filesystem>
#include <gmock/gmock.h>

namespace AiSelkwin::ui::cards {
namespace {

namespace core = aiselkwin_core;
namespace fs = std::filesystem;
namespace phase = session::card_phase;
namespace wish = session::wish;
using core::i18n::tr;
using core::i18n::tr_args;
using session::CardState;

// Draws one action card and feeds it input as a window would. In each frame the chat first learns
// of the player and takes its wishes, then the remaining wishes move to wished, and only then the
// card is drawn. A wish made by a click is therefore found in wished only after one more frame.
// The draw function holds this object's address, so a Bench must stay where it was made.
class Bench : public test::LiveScreen {
public:
    Bench() {
        size = {344, 700};
        fs::copy_file(aiselkwin_tests::small_film(), folder.path() / "film.mp4");
        auto const [sender, ignored] = core::channel<core::player::opening::IsThere>();
        // std::get throws if the film could not be opened, so a test never goes on without one.
        player.film = std::get<session::Film>(
            core::player::opening::open({.video = folder.path() / "film.mp4"}, sender));
        draw = [this](gui::Ui& ui) {
            theme::install_tokens(ui.context(), false);
            chat.follow(player);
            chat.take_in(wishes);
            for (auto& wish : wishes.take())
                wished.push_back(std::move(wish));
            if (id) show_card(ui, card(), chat, wishes);
        };
    }
    // A card for this action, once it waits for the user.
    void propose(std::string const& action) {
        // The action goes through the parser of real replies, as a fenced JSON block, so these
        // cards come about like a model's.
        auto reply = core::chat::parser::parse_reply("```json\n" + action + "\n```", player.film->path());
        ASSERT_EQ(reply.actions.size(), 1) << action;
        // Without this the wait below would look at the card of an earlier proposal and could end
        // at once.
        id.reset();
        chat.cards().propose({.action = std::move(reply.actions[0]), .under = {}, .film = player.film},
                             [this](auto const& made) { id = *made; });
        // The id arrives through the callback, and the card is then checked. Waiting for both
        // works whether the callback comes at once or later; the frame after it draws the card in
        // its new state.
        until([&] { return id && card().state() != CardState::Checking; });
        frame();
    }
    // The strings go into the JSON as they are, so they must hold no quotes or backslashes that
    // would need escaping. What is passed as more has to begin with a comma.
    void cut(std::string const& arguments, std::string const& output, std::string const& more = "") {
        propose(R"({"action":"ffmpeg","arguments":")" + arguments + R"(","output":")" + output + "\"" + more +
                "}");
    }
    // Needs a proposal that was accepted, since the id and the found card are both dereferenced
    // unchecked.
    session::ActionCard const& card() const { return *chat.cards().find(*id); }
    // Also false when no such control is drawn, so expecting false does not prove that the button
    // is there.
    bool enabled(std::string_view name) const {
        auto const* const control = context.last().named(name);
        return control && control->enabled;
    }
    // Goes through the wishes in order and keeps the latest of this type.
    template <class W> std::optional<W> last() const {
        std::optional<W> found;
        for (auto const& wish : wished)
            if (auto const* const one = std::get_if<W>(&wish)) found = *one;
        return found;
    }

    // Members are destroyed in reverse order, so the folder outlives the chat and the works that
    // may still use its files.
    aiselkwin_tests::TemporaryFolder folder;
    session::PlayerState player;
    session::Wishes wishes;
    std::vector<session::Wish> wished;
    session::ChatView chat{context.wake(), {.turns = {.keys = aiselkwin_tests::one_key("key-1")}}};
    std::optional<session::CardId> id;
};

TEST(CardView, LeadsFromAProposalToItsResult) {
    Bench bench;
    // Copying a stream cannot make new key frames, so a cut at a chosen second may begin with a
    // damaged picture. The card has to warn of that.
    std::string const arguments = "-copyts -ss 1 -t 1 -c copy";
    bench.cut(arguments, "cut.mp4", R"(,"description":"The last second")");
    EXPECT_TRUE(bench.shows("The last second"));
    EXPECT_TRUE(bench.shows("ffmpeg -i film.mp4 " + arguments + " cut.mp4"));
    EXPECT_TRUE(bench.shows(tr("Card.PictureAtRisk")));
    bench.frame({gui::KeyPressed{gui::Key::Tab}}); // Run comes first
    bench.frame({gui::KeyPressed{gui::Key::Enter}});
    bench.until([&] { return bench.card().state() != CardState::Ready; });
    bench.frame();
    // Run had the focus and has vanished. The focus must not pass to the button that takes its
    // place, or a second key press would cancel the work.
    bench.frame();
    EXPECT_FALSE(bench.context.focused()) << "Run is gone, and a further Space cancels nothing";
    // The result may be shown before it can be compared, so the wait is for both.
    bench.until([&] {
        return bench.shows(tr_args("Card.Created", {"cut.mp4"})) && bench.enabled(tr("Card.Compare"));
    });
    bench.click(tr("Card.Compare"));
    // The wish made by the click reaches wished only when the next frame is drawn.
    bench.frame();
    ASSERT_TRUE(bench.last<wish::Compare>());
    EXPECT_EQ(bench.last<wish::Compare>()->result, bench.folder.path() / "cut.mp4");
    // The cut begins one second into the film, so the comparison has to shift the two by as much.
    EXPECT_EQ(bench.last<wish::Compare>()->offset, core::seconds(1));

    // What the probe of the result finds must not make the card jump: once it has ended, a further
    // frame leaves the height as it was.
    bench.until([&] { return !bench.card().in<phase::Done>()->probe.under_way(); });
    float const height = bench.context.last().named(bench.card().title)->rect.height();
    bench.frame();
    EXPECT_EQ(bench.context.last().named(bench.card().title)->rect.height(), height);
}

TEST(CardView, OffersNoPreviewOfAStillPicture) {
    Bench bench;
    // One frame written as PNG is a picture, so the command can run but there is nothing to play
    // beforehand.
    bench.cut("-ss 1 -frames:v 1", "still.png");
    EXPECT_TRUE(bench.enabled(tr("Card.Run")));
    EXPECT_FALSE(bench.enabled(tr("Card.Preview")));
}

TEST(CardView, AsksBeforeItReplacesAFileAndHandsTheCommandOn) {
    Bench bench;
    // The output's name is already taken, which turns Run into Replace.
    bench.folder.file("old.mp4", "here already");
    bench.cut("-c copy -metadata title=a*b", "old.mp4");
    EXPECT_TRUE(bench.shows(tr_args("Card.Exists", {"old.mp4"})));
    EXPECT_TRUE(bench.enabled(tr("Card.Replace")));
    std::vector<std::string> buttons;
    for (auto const& control : bench.context.last().controls)
        if (control.access.role == gui::Role::Button) buttons.push_back(control.access.name);
    // The whole list is compared, in the order in which the buttons were drawn, so a Run left
    // beside Replace would fail here.
    EXPECT_THAT(buttons, testing::ElementsAre(tr("Card.Replace"), tr("Card.Preview"), tr("Card.Edit"),
                                              tr("Card.Copy"), tr("Card.SaveElsewhere"), tr("Card.Cancel")));
    bench.click(tr("Card.Copy"));
    ASSERT_TRUE(bench.asked<gui::SetClipboard>());
    // A shell would expand the asterisk, so the copied command needs quotes around this argument.
    EXPECT_THAT(std::get<gui::SetClipboard>(bench.requests.back()).text, testing::HasSubstr("'title=a*b'"));
    bench.click(tr("Card.Edit"));
    // Only the arguments go to the composer, without the program, the input and the output.
    EXPECT_EQ(bench.chat.composer.text, "-c copy -metadata title=a*b");
    bench.click(tr("Card.Cancel"));
    bench.frame();
    EXPECT_TRUE(bench.shows(tr("Card.Dismissed")));
    EXPECT_FALSE(bench.enabled(tr("Card.Replace")));
}

TEST(CardView, TakesADoubleClickOnRunAsOneClick) {
    Bench bench;
    // Slow on purpose: enlarging to 3840 × 2160 with this preset keeps the work running while the
    // clicks below are made.
    bench.cut("-c:v libx264 -preset veryslow -b:v 1M -vf scale=3840:2160", "large.mp4");
    // The place is remembered because another button will stand there once Run is gone.
    gui::Point const run = bench.context.last().named(tr("Card.Run"))->rect.centre();
    auto const click = [&] { bench.frame({gui::PointerPressed{run}, gui::PointerReleased{run}}); };
    // With an hour as the limit, the second click counts as part of a double click however slow
    // the machine is.
    bench.window.double_click_time = std::chrono::hours(1);
    click();
    bench.until([&] { return bench.card().state() == CardState::Running; });
    bench.frame();
    // Makes sure that the second click really falls on another button; otherwise the test would
    // prove nothing.
    ASSERT_EQ(bench.context.last().under(run)->access.name, tr("Card.Copy"));
    click();
    EXPECT_FALSE(bench.asked<gui::SetClipboard>());
    // With no time allowed for a double click, the same click at the same place now stands for
    // itself and copies.
    bench.window.double_click_time = {};
    click();
    EXPECT_TRUE(bench.asked<gui::SetClipboard>());
    // Ends the long work, and shows that a stopped one is told apart in words.
    bench.click(tr("Card.Cancel"));
    bench.until([&] { return bench.card().state() == CardState::Dismissed; });
    EXPECT_TRUE(bench.shows(tr("Card.Stopped")));
}

TEST(CardView, KeepsACommandUnderAName) {
    Bench bench;
    bench.cut("-c copy", "copy.mkv");
    bench.click(tr("Card.SavePreset"));
    bench.frame();
    // An empty name cannot be saved.
    EXPECT_FALSE(bench.enabled(tr("Card.PresetSave")));
    // The name and Enter come in one frame, so Enter must act on the text typed just before it.
    // The spaces around the name are dropped.
    bench.frame({gui::Typed(" To Matroska "), gui::KeyPressed{gui::Key::Enter}});
    bench.until([&] { return bench.last<wish::KeepPreset>().has_value(); });
    EXPECT_EQ(bench.last<wish::KeepPreset>()->name, "To Matroska");
    // The kept command names the files without their folder.
    EXPECT_EQ(bench.last<wish::KeepPreset>()->command, "ffmpeg -i film.mp4 -c copy copy.mkv");
    EXPECT_FALSE(bench.context.last().named(tr("Card.PresetSave")));
}

TEST(CardView, ShowsWhyAWorkCannotRunOrFailed) {
    Bench bench;
    // The cut-out is larger than the film, which shows only when ffmpeg runs. The card can thus be
    // started and then fails.
    bench.cut("-vf crop=5000:5000", "crop.mp4");
    bench.click(tr("Card.Run"));
    bench.until([&] { return bench.card().state() == CardState::Failed; });
    bench.frame();
    bench.click(tr("Card.Details"));
    bench.frame();
    // The lines come from the failed phase itself, so the test does not depend on how ffmpeg words
    // its error.
    auto const& lines = bench.card().in<phase::Failed>()->error_lines;
    EXPECT_TRUE(bench.shows(fmt::to_string(fmt::join(lines, "\n"))));
}

TEST(CardView, WorksOnABatchAsFarAsTheUserAgrees) {
    Bench bench;
    fs::copy_file(aiselkwin_tests::small_film(), bench.folder.path() / "second.mp4");
    // Two films make two outputs, film.mkv and second.mkv, and the first name is already taken.
    bench.folder.file("film.mkv", "here already");
    bench.cut("-c copy", "{name}.mkv", R"(,"batch":["film.mp4","second.mp4"])");
    ASSERT_TRUE(bench.card().in<phase::Batch>()) << text_of(bench.card());
    EXPECT_TRUE(bench.shows("second.mp4 → second.mkv"));
    EXPECT_TRUE(bench.shows(tr_args("Batch.SummaryReplace", {"2", "1", "1"})));
    auto const agreement = tr_args("Batch.ReplaceConfirm", {"1"});
    // The agreement is a switch: the first click gives it and the second takes it back, so the
    // batch runs without leave to replace.
    bench.click(agreement);
    bench.frame();
    bench.click(agreement); // and withdrawn
    bench.frame();
    bench.click(tr("Card.Run"));
    // The file exists before its work has ended, so the wait is also for the cards to be idle.
    bench.until([&] { return fs::exists(bench.folder.path() / "second.mkv") && !bench.chat.cards().busy(); });
    bench.frame();
    EXPECT_TRUE(bench.shows(
        tr_args("Batch.Line", {"second.mp4 → second.mkv", tr_args("Batch.Done", {"second.mkv"})})));
    EXPECT_TRUE(bench.shows(tr_args("Batch.SummaryDone", {"2", "1"})));
    // The 12 bytes are those of "here already", so the old file was not touched.
    EXPECT_EQ(fs::file_size(bench.folder.path() / "film.mkv"), 12) << "not agreed to";
}

TEST(CardView, NamesWhatABatchWouldReplaceHoweverLongItIs) {
    Bench bench;
    std::string names;
    // From a to y there are 25 subtitle files, and only the last one's output exists already. It
    // stands where a shortened list would leave it out.
    for (char letter = 'a'; letter <= 'y'; ++letter) {
        std::string const name{letter};
        bench.folder.file(name + ".srt", "1\n00:00:00,000 --> 00:00:01,000\nGood evening\n");
        names += (names.empty() ? "\"" : ",\"") + name + ".srt\"";
    }
    bench.folder.file("y.vtt", "here already");
    bench.cut("-c:s webvtt", "{name}.vtt", R"(,"batch":[)" + names + "]");
    ASSERT_TRUE(bench.card().in<phase::Batch>()) << text_of(bench.card());
    auto const replaced = tr_args("Batch.Line", {"y.srt → y.vtt", tr_args("Batch.WouldReplace", {"y.vtt"})});
    EXPECT_TRUE(bench.shows(replaced));
    // Four of the 25 are summed up, none of them the one to be replaced.
    EXPECT_TRUE(bench.shows(tr_args("Batch.More", {"4"})));
}

// Nothing on the card comes closer to its edge than its margin, in any language.
void expect_room(Bench& bench, std::string_view state) {
    // The margin is 12 points; in a chat of 164 nothing may pass 152. Texts get half a point more
    // for rounding.
    float const edge = bench.size.width - 12;
    // The language stays set after the function returns. English stands last, so the steps that
    // follow go on in it.
    for (auto const language : {"fr", "es", "en"}) {
        core::i18n::set_language(language);
        bench.frame();
        bench.frame();
        for (auto const& text : bench.context.last().texts)
            EXPECT_LE(text.rect.right, edge + 0.5f) << state << ", " << language << ": " << text.text;
        // Areas may reach further, as they are surfaces and not something to read or press.
        for (auto const& control : bench.context.last().controls)
            EXPECT_TRUE(control.rect.right <= edge || control.access.role == gui::Role::Area)
                << state << ", " << language << ": " << control.access.name;
    }
}

TEST(CardView, FitsTheNarrowestChatInEveryLanguage) {
    Bench bench;
    bench.size.width = 164;
    bench.cut("-ss 1 -t 1 -c copy", "cut.mp4");
    expect_room(bench, "ready");
    bench.click(tr("Card.SavePreset"));
    expect_room(bench, "with the preset's name");
    // The field for the preset's name is still open when the work starts, so both have to get
    // along in the narrow card.
    bench.click(tr("Card.Run"));
    expect_room(bench, "running");
    bench.until([&] { return bench.card().state() == CardState::Done; });
    expect_room(bench, "done");
    // The same output again: it exists now that the first work is done, so this card asks before
    // replacing it. The wait for Done above is needed for that.
    bench.cut("-ss 1 -t 1 -c copy", "cut.mp4");
    expect_room(bench, "question");
    bench.cut("-vf crop=5000:5000", "crop.mp4");
    bench.click(tr("Card.Run"));
    bench.until([&] { return bench.card().state() == CardState::Failed; });
    bench.frame();
    bench.click(tr("Card.Details"));
    expect_room(bench, "failed");
    fs::copy_file(aiselkwin_tests::small_film(), bench.folder.path() / "second.mp4");
    bench.folder.file("film.mkv", "here already");
    bench.cut("-c copy", "{name}.mkv", R"(,"batch":["film.mp4","second.mp4"])");
    expect_room(bench, "batch");
}

} // namespace
} // namespace AiSelkwin::ui::cards
