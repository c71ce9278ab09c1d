// The application object without a window: each step of its frame shows in what it does.

#include "app/ui/player/loaded_video.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "core/media/video_key.h"
#include "tests/support/app_bench.h"
#include "tests/support/media.h"

#include <algorithm>

namespace AiSelkwin::shell {
namespace {

using aiselkwin_tests::silent_film;
using aiselkwin_tests::small_film;
using aiselkwin_tests::small_sound;
using core::i18n::tr;
namespace fs = std::filesystem;
using Bench = test::AppBench;

// Runs the application through a bench that stands in for the desktop: it delivers keys, drops and
// messages, answers file questions and collects what is drawn, asked for and stored. A test first
// fills in the wanted film, the settings or the chosen path, since start() works from them, and
// then gives frames of events. Opening films, listing folders and saving take an unknown number of
// frames, so tests wait for a visible result with until() before they press the next key. Checks
// that follow a frame or on_exit() without such a wait are themselves the test that the work was
// done by then.
fs::path folder_with_film(Bench const& bench) { // "film.mp4", and nothing else
    auto films = bench.folder.path() / "films";
    fs::create_directories(films);
    fs::copy_file(small_film(), films / "film.mp4");
    return films;
}

TEST(App, OpensTheFilmOfTheCommandLineAndRemembersIt) {
    Bench bench;
    bench.wanted.video = small_film();
    // A remembered file competes with the command line here: if it won, small_sound would be open
    // and until_open would wait in vain.
    bench.settings.last_video = core::settings::LastVideo{small_sound(), 0};
    bench.start();
    bench.until_open(small_film());
    // Shift with Right is the fine step of one second, which takes the position from 0 to the 1000
    // milliseconds expected in the settings.
    bench.frame({gui::KeyPressed{gui::Key::Right, {.shift = true}}});
    bench.frame();
    auto const stored = bench.stored();
    EXPECT_EQ(stored.last_video, (core::settings::LastVideo{small_film(), 1000}));
    EXPECT_EQ(stored.last_browsed_path, small_film().parent_path());
}

TEST(App, ReopensTheLastFilmWhereItWasLeftUnlessItIsGone) {
    Bench bench;
    // The number counts milliseconds: 1000 here comes back as seconds(1) from the player.
    bench.settings.last_video = core::settings::LastVideo{small_film(), 1000};
    bench.start();
    bench.until_open(small_film());
    EXPECT_EQ(bench.app->player().position(), core::seconds(1));

    Bench empty;
    // The path lies in the bench's own folder and no file is made there, so the remembered film is
    // certainly absent.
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
    // The message reaches a program that already runs with a film. The failed opening has to be
    // told to the user, yet must leave the old film in the player.
    bench.later_copy.send(Open{missing});
    bench.until([&] {
        return bench.shows(core::i18n::tr_args("Player.Missing", {core::path_parts::display(missing)}));
    });
    EXPECT_EQ(bench.app->player().video(), small_film());
    // The window is brought forward although the opening failed, since that is where the user
    // reads why.
    EXPECT_TRUE(bench.asked<gui::ShowWindow>());
    bench.later_copy.send(Quit{});
    bench.until([&] { return bench.asked<gui::CloseWindow>(); });
}

TEST(App, RemembersWhereAFilmWasLeftForOneThatCannotBeRead) {
    Bench bench;
    bench.wanted.video = small_film();
    bench.start();
    bench.until_open(small_film());
    // Leaves the start, so that the 1000 expected below can't be mistaken for the 0 of a newly
    // opened film.
    bench.frame({gui::KeyPressed{gui::Key::Right, {.shift = true}}});
    bench.frame();
    // This file exists, unlike a missing one, and fails only when its content is read. By then the
    // program has begun to open it, and the remembered film must still be the old one with its
    // place.
    bench.later_copy.send(Open{bench.folder.file("broken.mp4", "no film")});
    bench.until([&] { return bench.shows(tr("Player.Unreadable")); });
    EXPECT_EQ(bench.stored().last_video, (core::settings::LastVideo{small_film(), 1000}));
}

TEST(App, HoldsNoPictureOfFilmsThatWereOpenBefore) {
    Bench bench;
    bench.start();
    // Three copies give three paths with the same content. Waiting for each to open makes every
    // one of them the current film in turn, instead of letting a later message overtake an earlier
    // one.
    for (auto const* const name : {"a.mp4", "b.mp4", "c.mp4"}) {
        auto const film = bench.folder.path() / name;
        fs::copy_file(small_film(), film);
        bench.later_copy.send(Open{film});
        bench.until_open(film);
    }
    // A texture kept for each earlier film would make the count 3. The wait allows for an old one
    // that is released some frames after its film.
    bench.until([&] { return std::ranges::count(bench.context.texture_names(), "player-frame") == 1; });
}

TEST(App, ActsInTheFrameInWhichAKeyWasPressed) {
    Bench bench;
    bench.wanted.video = small_film();
    bench.start();
    bench.until_open(small_film());
    auto const& player = bench.app->player();
    // The first picture has to be counted before a key is pressed, or the 2 expected next could
    // not be put down to the step.
    bench.until([&] { return player.pictures_shown() == 1; });
    bench.frame({gui::KeyPressed{gui::Key::Period}}); // each press is a step, however late its picture comes
    bench.until([&] { return player.pictures_shown() == 2; });
    // One step is one picture of the film, 40 milliseconds long, which is 25 pictures per second.
    EXPECT_EQ(player.position(), core::milliseconds(40));
    bench.frame({gui::KeyPressed{gui::Key::Comma}}); // both are there now
    EXPECT_EQ(player.position(), core::Duration());
    // Pictures 1 and 2 were waited for, but this one is checked straight after the frame with the
    // key: the step back must show its picture in that same frame.
    EXPECT_EQ(player.pictures_shown(), 3);
}

TEST(App, GoesOnWithTheFilmBehindTheSettings) {
    Bench bench;
    bench.wanted.video = small_film();
    bench.start();
    bench.until_open(small_film());
    bench.frame({gui::KeyPressed{gui::Key::Space}});
    bench.app->open_settings(core::chat::SettingsTab::General);
    // Space has started the film and the settings now lie over it. Its end can be reached only if
    // playback goes on behind them.
    bench.until(
        [&] { return bench.app->player().loaded()->playback.controller().is<core::player::Ended>(); });
    bench.later_copy.send(Open{silent_film()});
    bench.until_open(silent_film());
    EXPECT_FALSE(bench.shows(tr("Player.Play"))) << "the settings cover it";
}

TEST(App, AsksForAFilmAndOpensIt) {
    Bench bench;
    // The answer that the bench gives when the program asks for a file.
    bench.chosen = small_film();
    bench.start();
    bench.until([&] { return bench.shows(tr("Player.Empty")); });
    bench.click(tr("Player.Open"));
    bench.until_open(small_film());
    // Must stop the test if there was no question, because front() on an empty list is undefined.
    ASSERT_EQ(bench.questions.size(), 1);
    EXPECT_EQ(bench.questions.front().title, tr("Player.PickTitle"));
}

TEST(App, PutsDroppedFilesToTheirUse) {
    Bench bench;
    // The one subtitle lasts from 0 to 2 seconds, so a film that stands at its start shows the
    // words without being played.
    auto const words = bench.folder.file("words.srt", "1\n00:00:00,000 --> 00:00:02,000\nGood evening\n");
    bench.start();
    bench.drop({small_sound()});
    bench.until_open(small_sound());
    bench.frame({gui::KeyPressed{gui::Key::F1}});
    bench.frame();
    ASSERT_TRUE(bench.context.dialog_open()) << "which takes no files itself";
    // The drop comes while the help dialog is open and still has to reach the player behind it.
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
    // The outer rectangle encloses the inner one by 10 at the sides and below and by 30 at the
    // top, as a title bar would.
    bench.window = {.inner = gui::Rect{100, 100, 1380, 900}, .outer = gui::Rect{90, 70, 1390, 910}};
    bench.wanted.video = small_film();
    bench.start();
    EXPECT_TRUE(bench.context.dark());
    bench.until_open(small_film());
    bench.click(tr("Player.Mute"));
    bench.frame();
    auto const stored = bench.stored();
    // Muting is stored as volume 0.
    EXPECT_EQ(stored.volume, 0);
    EXPECT_TRUE(stored.window_size);
}

TEST(App, LeavesOnceTheMarkersAreWritten) {
    Bench bench;
    bench.wanted.video = small_film();
    bench.start();
    bench.until_open(small_film());
    std::vector<gui::Event> keys(100, gui::KeyPressed{gui::Key::I}); // the disk has something to do
    keys.emplace_back(gui::KeyPressed{gui::Key::Right, {.shift = true}});
    keys.emplace_back(gui::KeyPressed{gui::Key::O});
    // One frame gets 102 keys: a hundred set the start marker, then the position moves to 1 second
    // and the last key sets the end there.
    bench.frame(std::move(keys));
    bench.frame();
    bench.app->on_exit();
    auto const key = core::chat::history_store::video_key(small_film());
    // Read at once after on_exit(), with no wait. The end marker comes from the last key, so
    // finding it shows that the final state was written and not just one of the earlier ones.
    EXPECT_EQ(core::player::markers::read_markers_file(bench.folder.path() / "markers", key).end,
              core::seconds(1));
}

TEST(App, ShowsTheFolderBesideTheFilmAndWhatAppearsInIt) {
    Bench bench;
    auto const films = folder_with_film(bench);
    bench.wanted.video = films / "film.mp4";
    using Names = std::vector<std::string>;
    bench.start();
    bench.until([&] { return bench.app->files().names() == Names{"film.mp4"}; });
    bench.frame();
    EXPECT_TRUE(bench.shows("film.mp4"));
    auto const row = bench.context.last().named("film.mp4")->rect.centre();
    bench.frame({gui::FilesHovering{.at = row, .files = {small_film()}}});
    EXPECT_FALSE(bench.shows(tr("Drop.Veil"))) << "they would be copied into the folder";
    // The copy is made behind the program's back, and F5 has it read the folder again. The names
    // are compared in order, with cut.mp4 before film.mp4.
    fs::copy_file(small_film(), films / "cut.mp4");
    bench.frame({gui::KeyPressed{gui::Key::F5}});
    bench.until([&] { return bench.app->files().names() == Names{"cut.mp4", "film.mp4"}; });
}

TEST(App, PlaysAFilmOfAFolderThatTheUserChose) {
    Bench bench;
    auto const films = folder_with_film(bench);
    bench.chosen = films;
    bench.start();
    bench.frame();
    bench.click(tr("FileBrowser.OpenFolder"));
    bench.until([&] { return bench.shows("film.mp4"); });
    EXPECT_EQ(bench.questions.front().title, tr("FileBrowser.PickTitle"));
    bench.double_click(bench.context.last().named("film.mp4")->rect.centre());
    bench.until_open(films / "film.mp4");
    bench.frame({gui::KeyPressed{gui::Key::Space}}); // though the list has the keyboard
    bench.until([&] { return bench.app->player().position() > core::Duration{}; });
}

TEST(App, FollowsFilmsInAFolderThatIsRenamed) {
    using core::chat::history_store::video_key;
    Bench bench;
    auto const films = folder_with_film(bench);
    auto const markers = bench.folder.path() / "markers";
    core::player::markers::Markers const set{.start = core::seconds(1)};
    // This film is never opened, so its markers and conversation can't be carried along as part of
    // the player's state. They have to be found through the folder that is renamed.
    auto const key = video_key(bench.folder.file("films/not open.mp4"));
    ASSERT_TRUE(core::player::markers::write_markers_file(markers, key, set));
    core::chat::history_store::HistoryFiles conversations(bench.folder.path() / "conversations");
    ASSERT_TRUE(conversations.write_history(key, {{core::chat::history_store::StoredRole::User, "Hi", 1}}));
    bench.wanted.video = films / "film.mp4";
    bench.start();
    bench.until_open(films / "film.mp4");
    bench.until([&] { return bench.app->files().folder() == films; });
    bench.click(tr("FileBrowser.ParentDir"));
    bench.until([&] { return bench.context.last().named("films"); });
    bench.click("films");
    // Each event gets its own frame and an empty one after it, so that the name field opened by F2
    // is there before the text arrives.
    for (gui::Event const& event : std::initializer_list<gui::Event>{
             gui::KeyPressed{gui::Key::F2}, gui::Typed{"tour"}, gui::KeyPressed{gui::Key::Enter}}) {
        bench.frame({event});
        bench.frame();
    }
    auto const tour = bench.folder.path() / "tour";
    bench.until_open(tour / "film.mp4");
    // Lies beside the renamed folder, not in it. If the list had followed the open film into tour,
    // this name would not turn up.
    bench.folder.file("later.mp4");
    bench.frame({gui::KeyPressed{gui::Key::F5}});
    bench.until(
        [&] { return bench.context.last().named("later.mp4"); }); // the user stays in the folder around

    bench.stored();
    // Looked up by the key of the new path, where both the markers and the conversation must now
    // be found.
    EXPECT_EQ(core::player::markers::read_markers_file(markers, video_key(tour / "not open.mp4")), set);
    EXPECT_EQ(conversations.load(video_key(tour / "not open.mp4")).size(), 1);
}

TEST(App, LeavesNoHalfCopiedFiles) {
    Bench bench;
    auto const films = folder_with_film(bench);
    auto const endless = bench.folder.file("endless.mp4");
    // 64 GiB, far more than can be copied before the test leaves. The ull is needed because 64
    // shifted by 30 does not fit a 32-bit int.
    fs::resize_file(endless, 64ull << 30); // takes no room at its source
    bench.wanted.video = films / "film.mp4";
    bench.start();
    bench.until([&] { return bench.context.last().named("film.mp4"); });
    auto const row = bench.context.last().named("film.mp4")->rect.centre();
    bench.frame({gui::FilesDropped{.at = row, .files = {endless}}});
    auto const entries = [&] { return std::distance(fs::directory_iterator(films), {}); };
    // The second entry beside film.mp4 is the unfinished copy, so the program is left in the
    // middle of its work.
    bench.until([&] { return entries() == 2; });
    bench.app->on_exit();
    // Counted without a wait: on_exit() must have ended the copy and removed its remains before it
    // returned.
    EXPECT_EQ(entries(), 1);
}

TEST(App, SaysThatChangesAreNotSaved) {
    Bench bench;
    // A plain file is put where the settings would need a folder, so config.json can't be created
    // below it.
    bench.settings_file = bench.folder.file("no folder") / "config.json";
    bench.wanted.video = small_film(); // which is remembered
    bench.start();
    bench.until([&] { return bench.shows(tr("Settings.SavedSessionOnly")); });
}

TEST(App, SaysOnceThatNothingIsSaved) {
    Bench bench;
    // No film is wanted, so this notice has to come without any change that would need saving.
    bench.start(true);
    bench.until([&] { return bench.shows(tr("Settings.UnusableAtStart")); });
}

} // namespace
} // namespace AiSelkwin::shell
