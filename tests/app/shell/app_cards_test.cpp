// What a card needs of the whole window: the player, a folder that the user chooses, the settings.

#include "core/chat/parser.h"
#include "core/i18n.h"
#include "tests/support/app_bench.h"
#include "tests/support/media.h"

namespace AiSelkwin::shell {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::TemporaryFolder;
using core::i18n::tr;
using session::CardState;

// Puts one Ready card into a running app without asking a model: the constructor copies the film,
// starts the app, parses a hand-written reply and proposes its ffmpeg action. The film has to be
// open before working_film() is read for the card. film is built from the bench's folder, so the
// output grey.mp4 lands in that same folder. The tests then go through press(), which waits for a
// button before it clicks.
struct CardApp : test::AppBench {
    CardApp() {
        fs::copy_file(aiselkwin_tests::small_film(), film);
        wanted.video = film;
        start();
        until_open(film);
        auto const reply = core::chat::parser::parse_reply(
            "```json\n"
            R"({"action":"ffmpeg","arguments":"-ss 1 -t 1 -vf hue=s=0 -c:a copy","output":"grey.mp4"})"
            "\n```",
            film);
        auto const working = app->player().working_film();
        // The id arrives through the callback, so the constructor waits until card differs from an
        // empty CardId; state() and the other helpers look the card up with it and need it to
        // exist.
        app->chat().cards().propose({reply.actions.at(0), {}, working},
                                    [this](auto const& made) { card = *made; });
        until([&] { return card != core::jobs::CardId(); });
        until_ready();
    }
    CardState state() { return app->chat().cards().find(card)->state(); }
    fs::path output_folder() {
        auto const* const command = app->chat().cards().find(card)->as<session::card_kind::FfmpegCommand>();
        return command->proposed->output.parent_path();
    }
    void until_ready() {
        until([&] { return state() == CardState::Ready; });
        frame();
    }
    // Takes the translation key, not the shown text. As it waits until the button is there and
    // enabled, a press also waits for whatever work has to finish before that button can be used.
    void press(std::string_view key) {
        until([&] {
            auto const* const button = context.last().named(tr(key));
            return button && button->enabled;
        });
        click(tr(key));
    }
    fs::path film = folder.path() / "clip.mp4";
    core::jobs::CardId card{};
};

TEST(AppCards, ShowWhatTheyWouldMakeAndWhatTheyMade) {
    CardApp bench;
    bench.press("Card.Preview");
    EXPECT_FALSE(bench.context.typing()) << "Space pauses the preview";
    bench.until([&] { return bench.app->player().previewing(); });
    // During the preview the player still names the user's film as its video, not the file it
    // previews.
    EXPECT_EQ(bench.app->player().video(), bench.film);
    bench.press("Player.LeavePreview");
    bench.until([&] { return !bench.app->player().previewing(); });
    bench.press("Card.Run");
    bench.press("Card.Compare");
    bench.until([&] { return bench.shows(tr("Compare.Before")); });
    bench.press("Compare.Back");
    bench.until([&] { return !bench.shows(tr("Compare.Before")); });
}

TEST(AppCards, ReplaceNothingForADoubleClickOnWhatLayOverThem) {
    CardApp bench;
    // A file at the card's output path makes Card.Run ask before it replaces anything.
    bench.folder.file("grey.mp4", "here already");
    bench.press("Card.Run");
    bench.until([&] { return bench.shows(tr("Card.Replace")); });
    auto const place_of = [&](std::string_view button) {
        for (int i = 0; i < 3; ++i)
            bench.frame();
        auto const* const control = bench.context.last().named(tr(button));
        return control ? control->rect : gui::Rect();
    };
    gui::Point close;
    bench.size = {1366, 500};
    // Tries heights from 510 upwards in steps of 10. Each round notes where Settings.Close lies,
    // shuts the settings with Escape and checks whether Card.Replace covers that point; 1500 ends
    // the search as a failure.
    do { // until the one lies behind the other
        bench.size.height += 10;
        bench.app->open_settings(core::chat::SettingsTab::General);
        close = place_of("Settings.Close").centre();
        bench.frame({gui::KeyPressed{gui::Key::Escape}});
        ASSERT_LT(bench.size.height, 1500);
    } while (!place_of("Card.Replace").contains(close));

    bench.app->open_settings(core::chat::SettingsTab::General);
    bench.frame();
    // The first click closes the settings, and the second falls on the spot where Card.Replace now
    // lies. The card has to stay in Confirm, while the separate click afterwards does count.
    bench.double_click(close);
    EXPECT_FALSE(bench.shows(tr("Settings.Title")));
    EXPECT_EQ(bench.state(), CardState::Confirm);
    bench.click(tr("Card.Replace"));
    EXPECT_NE(bench.state(), CardState::Confirm);
}

TEST(AppCards, SaveInAnotherFolderAndKeepTheirCommand) {
    CardApp bench;
    TemporaryFolder const elsewhere;
    bench.chosen = elsewhere.path();
    bench.press("Card.SaveElsewhere");
    bench.until([&] { return bench.output_folder() == elsewhere.path(); });
    bench.until_ready();
    bench.press("Card.SavePreset");
    bench.frame();
    bench.frame({gui::Typed("Grey"), gui::KeyPressed{gui::Key::Enter}});
    bench.until([&] { return !bench.app->settings().presets.empty(); });
    bench.press("Card.Run");
    bench.until([&] { return bench.state() == CardState::Done; });
    EXPECT_TRUE(fs::exists(elsewhere.path() / "grey.mp4"));
    // Looks at what was stored, as the wait above saw the preset in the running settings alone.
    EXPECT_EQ(bench.stored().presets.at(0).name, "Grey");
}

} // namespace
} // namespace AiSelkwin::shell
