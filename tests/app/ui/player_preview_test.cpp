// A preview plays in place of the film, which comes back where it was left.

#include "player_screen.h"

#include "core/i18n.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

namespace AiSelkwin::ui::test {

using namespace aiselkwin_core;
namespace fs = std::filesystem;

namespace {

// A player with a film opened at one second. That place is what expect_film_is_back compares with
// after each preview.
class PreviewScreen : public PlayerScreen {
public:
    PreviewScreen() {
        fs::copy_file(aiselkwin_tests::small_film(), film);
        open(film, {transport::Seek{seconds(1)}});
    }
    // The folder that it was made in.
    fs::path show_preview() {
        // Counts over all tests, so that two previews on one screen get different folders.
        static int count = 0;
        auto const made_in = folder.path() / ("preview-" + std::to_string(++count));
        fs::create_directory(made_in);
        fs::copy_file(aiselkwin_tests::silent_film(), made_in / "preview.mp4");
        // The player gets the only share in the preview that this test makes. The folder is handed
        // over with it and is expected to be gone once the preview is.
        player.show_preview(std::make_shared<jobs::preview::Preview const>(
            jobs::preview::PreviewFolder(made_in), made_in / "preview.mp4"));
        until([&] { return player.loaded() && player.loaded()->film->path() == made_in / "preview.mp4"; });
        EXPECT_TRUE(player.previewing());
        // While a preview plays, video() still names the film, although what is loaded is the
        // preview.
        EXPECT_EQ(player.video(), film);
        return made_in;
    }
    void expect_film_is_back() {
        until([&] { return !player.previewing() && is_loaded(); });
        EXPECT_EQ(player.video(), film);
        EXPECT_EQ(player.position(), seconds(1));
    }
    aiselkwin_tests::TemporaryFolder folder;
    // Needs folder to be declared above it, since its path is made from that one.
    fs::path film = folder.path() / "film.mp4";
};

} // namespace

TEST(PlayerPreview, GivesWayToTheFilm) {
    PreviewScreen screen;
    auto const first = screen.show_preview();
    screen.expect_film_is_back(); // it has played to its end
    EXPECT_FALSE(fs::exists(first));
    screen.show_preview();
    auto const last = screen.show_preview(); // one takes the other's place
    screen.frame();
    screen.click(i18n::tr("Player.LeavePreview"));
    // The click has already asked to leave, so this asks again. The second call must not disturb
    // the return to the film.
    screen.player.leave_preview();
    screen.expect_film_is_back();
    EXPECT_FALSE(fs::exists(last));
}

TEST(PlayerPreview, LeavesTheChosenTracksAsTheyAre) {
    auto const words = [](std::string const& said) {
        return "1\n00:00:00,000 --> 00:00:02,000\n" + said + "\n";
    };
    PreviewScreen screen;
    // The checks for the film's return compare with this member, so it has to name the new film.
    screen.film = screen.folder.path() / "film.mkv";
    auto const one_sound = aiselkwin_tests::small_film().native();
    // Takes everything from the small film and then its sound once more, which gives a second
    // audio track to choose. The streams are copied and not encoded again.
    fs::copy_file(
        aiselkwin_tests::media("two-tracks.mkv", {"-i", one_sound, "-map", "0", "-map", "0:a", "-c", "copy"}),
        screen.film);
    screen.folder.file("film.srt", words("Good evening"));
    aiselkwin_tests::TemporaryFolder const elsewhere;
    screen.open(screen.film, {transport::Seek{seconds(1)}});
    screen.until([&] { return screen.shows("Good evening"); });
    screen.player.route_command(transport::AudioTrack{1});
    // It has the same file name as the subtitles beside the film, so only the words tell which of
    // the two is in use after the preview.
    screen.player.load_subtitle_file(elsewhere.file("film.srt", words("Bonsoir")));
    screen.until([&] { return screen.shows("Bonsoir"); });

    screen.show_preview();
    screen.expect_film_is_back();
    screen.until([&] { return screen.shows("Bonsoir"); });
    EXPECT_EQ(screen.player.state().audio_stream, 1);

    // Choosing no subtitles is a choice as well. The return must not pick up film.srt again just
    // because it lies beside the film.
    screen.player.route_command(transport::Subtitle{}); // none
    screen.show_preview();
    screen.expect_film_is_back();
    EXPECT_EQ(screen.player.loaded()->tracks.selected_subtitle, std::nullopt);

    auto const renamed = screen.folder.path() / "evening.mkv";
    fs::rename(screen.film, renamed);
    // Lies beside the renamed film under its name, as film.srt did before, so subtitles would come
    // back here if the choice of none were lost in the move.
    screen.folder.file("evening.srt", words("Good evening"));
    screen.player.film_moved(renamed);
    screen.until([&] { return screen.player.video() == renamed && screen.is_loaded(); });
    EXPECT_EQ(screen.player.loaded()->tracks.selected_subtitle, std::nullopt);
    EXPECT_EQ(screen.player.state().audio_stream, 1);
}

TEST(PlayerPreview, EndsWithAnotherFilmOrWithoutOne) {
    PreviewScreen screen;
    screen.show_preview();
    screen.open(aiselkwin_tests::small_film());
    screen.until([&] { return screen.player.video() == aiselkwin_tests::small_film(); });
    EXPECT_FALSE(screen.player.previewing());

    screen.open(screen.film, {transport::Seek{seconds(1)}});
    screen.show_preview();
    // With its file gone, the film cannot come back when the preview ends. The player is then left
    // empty and does not go on naming it.
    fs::remove(screen.film);
    screen.until([&] { return !screen.player.previewing(); });
    EXPECT_EQ(screen.player.video(), std::nullopt);
    EXPECT_TRUE(std::holds_alternative<open_status::Empty>(screen.player.open_status()));
}

} // namespace AiSelkwin::ui::test
