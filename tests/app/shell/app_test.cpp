// The application object without a window: each step of its frame shows in what it does.

#include "app/shell/app.h"
#include "app/ui/player/loaded_video.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "tests/support/live_screen.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <cstdlib>

namespace AiSelkwin::shell {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::small_film;
using aiselkwin_tests::small_sound;
using aiselkwin_tests::TemporaryFolder;
using core::i18n::tr;
using platform::dialogs::Choice;

class Bench : public test::LiveScreen {
public:
    TemporaryFolder folder;
    fs::path settings_file = folder.path() / "config.json";
    core::settings::Settings settings = core::settings::default_settings();
    command_line::RunWindow wanted;
    std::vector<platform::dialogs::Question> questions;
    std::optional<fs::path> chosen; // what the user answers to every dialog
    core::Sender<InstanceCommand> later_copy;

    ~Bench() {
        if (app) app->on_exit();
    }

    App& start(bool unusable = false) {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        auto [sender, receiver] = core::channel<InstanceCommand>(context.wake());
        later_copy = std::move(sender);
        SettingsBundle bundle{.settings = settings,
                              .file = unusable ? std::nullopt : std::optional(settings_file),
                              .unusable_at_start = unusable};
        AppServices services{.ask_for_file =
                                 [this](platform::dialogs::Question const& question, core::Wake wake) {
                                     questions.push_back(question);
                                     auto [answer, answers] = core::channel<Choice>(std::move(wake));
                                     answer.send(chosen);
                                     return std::move(answers);
                                 },
                             .markers_folder = folder.path() / "markers"};
        app.emplace(std::move(bundle), wanted, context, std::move(receiver), std::chrono::steady_clock::now(),
                    std::move(services));
        draw = [this](gui::Ui& ui) { app->frame(ui); };
        frame();
        return *app;
    }
    void until_open(fs::path const& video) {
        until([&] {
            return app->player().video() == video &&
                   std::holds_alternative<ui::open_status::Loaded>(app->player().open_status());
        });
    }
    // Closes the program, and reads what it left.
    core::settings::Settings stored() {
        app->on_exit();
        app.reset();
        return core::settings::load(settings_file).first;
    }
    void drop(std::vector<fs::path> files) { frame({gui::FilesDropped{.files = std::move(files)}}); }

    std::optional<App> app;
};

TEST(App, OpensTheFilmOfTheCommandLineAndRemembersIt) {
    Bench bench;
    bench.wanted.video = small_film();
    bench.settings.last_video = core::settings::LastVideo{small_sound(), 0};
    bench.start();
    bench.until_open(small_film());
    bench.frame({gui::KeyPressed{gui::Key::Right, {.shift = true}}});
    bench.frame();
    auto const stored = bench.stored();
    EXPECT_EQ(stored.last_video, (core::settings::LastVideo{small_film(), 1000}));
    EXPECT_EQ(stored.last_browsed_path, small_film().parent_path());
}

TEST(App, ReopensTheLastFilmWhereItWasLeftUnlessItIsGone) {
    Bench bench;
    bench.settings.last_video = core::settings::LastVideo{small_film(), 1000};
    bench.start();
    bench.until_open(small_film());
    EXPECT_EQ(bench.app->player().position(), core::seconds(1));

    Bench empty;
    empty.settings.last_video = core::settings::LastVideo{empty.folder.path() / "gone.mp4", 1000};
    empty.start();
    empty.until([&] { return empty.shows(tr("Player.Empty")); });
    EXPECT_FALSE(empty.shows(core::i18n::tr_args("Player.Missing", {"gone.mp4"}))) << "nobody asked for it";
}

TEST(App, KeepsTheFilmWhenAnotherIsMissing) {
    Bench bench;
    bench.wanted.video = small_film();
    bench.start();
    bench.until_open(small_film());
    auto const missing = bench.folder.path() / "missing.mp4";
    bench.later_copy.send(Open{missing});
    bench.until([&] {
        return bench.shows(core::i18n::tr_args("Player.Missing", {core::path_parts::display(missing)}));
    });
    EXPECT_EQ(bench.app->player().video(), small_film());
    EXPECT_TRUE(bench.asked<gui::ShowWindow>());
    bench.later_copy.send(Quit{});
    bench.until([&] { return bench.asked<gui::CloseWindow>(); });
}

TEST(App, AsksForAFilmAndOpensIt) {
    Bench bench;
    bench.chosen = small_film();
    bench.start();
    bench.until([&] { return bench.shows(tr("Player.Empty")); });
    bench.click(tr("Player.Open"));
    bench.until_open(small_film());
    ASSERT_EQ(bench.questions.size(), 1);
    EXPECT_EQ(bench.questions.front().title, tr("Player.PickTitle"));
}

TEST(App, PutsDroppedFilesToTheirUse) {
    Bench bench;
    auto const words = bench.folder.file("words.srt", "1\n00:00:00,000 --> 00:00:02,000\nGood evening\n");
    bench.start();
    bench.drop({small_sound()});
    bench.until_open(small_sound());
    bench.drop({small_film()});
    bench.until_open(small_film());
    bench.drop({words});
    bench.until([&] { return bench.shows("Good evening"); });
    EXPECT_TRUE(bench.shows(core::i18n::tr_args("Drop.Elsewhere", {"words.srt"})));
    bench.frame({gui::FilesHovering{.files = {words}}});
    EXPECT_TRUE(bench.shows(tr("Drop.Veil")));
}

TEST(App, KeepsTheVolumeTheThemeAndThePlaceOfTheWindow) {
    Bench bench;
    bench.settings.theme = "dark";
    bench.window = {.inner = gui::Rect{100, 100, 1380, 900}, .outer = gui::Rect{90, 70, 1390, 910}};
    bench.wanted.video = small_film();
    bench.start();
    EXPECT_TRUE(bench.context.dark());
    bench.until_open(small_film());
    bench.click(tr("Player.Mute"));
    bench.frame();
    auto const stored = bench.stored();
    EXPECT_EQ(stored.volume, 0);
    EXPECT_TRUE(stored.window_size);
}

TEST(App, ShowsTheFolderBesideTheFilmAndWhatAppearsInIt) {
    Bench bench;
    auto const films = bench.folder.path() / "films";
    fs::create_directories(films);
    fs::copy_file(small_film(), films / "film.mp4");
    bench.wanted.video = films / "film.mp4";
    using Names = std::vector<std::string>;
    bench.start();
    bench.until([&] { return bench.app->files().names() == Names{"film.mp4"}; });
    bench.frame();
    EXPECT_TRUE(bench.shows("film.mp4"));
    fs::copy_file(small_film(), films / "cut.mp4");
    bench.frame({gui::KeyPressed{gui::Key::F5}});
    bench.until([&] { return bench.app->files().names() == Names{"cut.mp4", "film.mp4"}; });
}

TEST(App, SaysOnceThatNothingIsSaved) {
    Bench bench;
    bench.start(true);
    EXPECT_TRUE(bench.shows(tr("Settings.UnusableAtStart")));
}

} // namespace
} // namespace AiSelkwin::shell
