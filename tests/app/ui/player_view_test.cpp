/*
 * Runs a whole player view on media files in real time. Requests and commands go in through the
 * view, and their results arrive later, so the tests wait for a state before they check it. They
 * look at the texts on the screen, at the state of the playback controller and its picture, and at
 * the wishes that the view leaves for the application. Some tests take away what the player relies
 * on, such as ffmpeg, the film or the sound device, and check that it recovers.
 */
#include "player_screen.h"

#include "core/i18n.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <cstdlib>

namespace AiSelkwin::ui::test {

using namespace aiselkwin_core;
using aiselkwin_tests::small_film;
using aiselkwin_tests::TemporaryFolder;
using i18n::tr;
namespace wish = session::wish;

namespace {

// Hides programs from a search through PATH as long as it lives. The change holds for the whole
// process, so its block has to end before ffmpeg is needed again.
class WithoutFfmpeg {
public:
    WithoutFfmpeg() { setenv("PATH", "/nowhere", 1); }
    ~WithoutFfmpeg() { setenv("PATH", path_.c_str(), 1); }

private:
    // Members are initialised before the constructor's body runs, so this holds the old PATH and
    // not the replacement.
    std::string path_ = getenv("PATH");
};

Duration position_of(PlayerScreen const& screen) {
    return screen.player.position().value();
}

// One that no machine is slow enough to miss the end of.
std::filesystem::path long_film() {
    // Five minutes of a single colour at 25 pictures a second, with a sine tone. The tiny picture
    // and the fastest preset keep the encoding cheap.
    return aiselkwin_tests::media("long.mp4",
                                  {"-f", "lavfi", "-i", "color=s=64x36:r=25:d=300", "-f", "lavfi", "-i",
                                   "sine=d=300", "-c:v", "libx264", "-preset", "ultrafast"});
}

} // namespace

TEST(PlayerView, PlaysAFilmFromItsFirstPictureToItsEnd) {
    PlayerScreen screen;
    screen.player.request_open({.video = long_film()});
    // The context is driven directly because the screen's own draw function would step the player
    // first, and the opening might then be over before its text was seen.
    screen.context.frame({.now = std::chrono::steady_clock::now(), .size = screen.size}, [&](gui::Ui& ui) {
        theme::install_tokens(ui.context(), false);
        screen.player.show(ui); // without a step, which would take in a quick answer
    });
    EXPECT_TRUE(screen.shows(tr("Player.Opening")));
    screen.until([&] { return screen.is_loaded(); });
    EXPECT_EQ(screen.player.pictures_shown(), 1);
    EXPECT_FALSE(screen.frame().next) << "a paused film needs no frames";

    screen.click(tr("Player.Play"));
    screen.until([&] { return screen.player.pictures_shown() > 10; });
    // One second before the end of a film of 300 seconds, so the end comes by itself soon after.
    screen.player.route_command(transport::Seek{seconds(299)});
    screen.until([&] { return screen.player.loaded()->playback.controller().is<player::Ended>(); });
    screen.click(tr("Player.Play"));
    screen.until([&] { return screen.player.loaded()->playback.controller().is<player::Playing>(); });
    EXPECT_LT(position_of(screen), seconds(1)) << "it starts over";
}

TEST(PlayerView, LoadsOnlyTheLastFileThatWasAskedFor) {
    PlayerScreen screen;
    // No step runs between the two requests, so the film is still being opened when the sound is
    // asked for, and its answer must not win.
    screen.player.request_open({.video = small_film()});
    screen.open(aiselkwin_tests::small_sound());
    EXPECT_EQ(screen.player.video(), aiselkwin_tests::small_sound());
}

TEST(PlayerView, SaysWhyAFileCannotBePlayedAndOffersAnother) {
    // Declared before the screen and so destroyed after it, when the player no longer uses the
    // file.
    TemporaryFolder const folder;
    PlayerScreen screen;
    screen.open(folder.file("film.mp4", "no film at all"));
    EXPECT_TRUE(screen.shows(tr("Player.Unreadable")));
    screen.click(tr("Player.Open"));
    EXPECT_TRUE(screen.wished<wish::PickVideo>());
    screen.open(small_film());
    EXPECT_TRUE(screen.is_loaded());
}

TEST(PlayerView, SaysThatASoundCannotBePlayed) {
    TemporaryFolder const folder;
    auto sound = aiselkwin_tests::read_file(aiselkwin_tests::small_sound());
    // A WAV header commonly keeps its format tag at offset 20, low byte first, so the tag becomes
    // 0x1234. Two bytes replace two, which leaves the sizes in the header right.
    sound.replace(20, 2, "\x34\x12"); // a codec that nobody knows
    auto const ends = player::sound_feed::connect();
    auto [answer, receiver] = channel<std::optional<player::SoundLink>>();
    // The answer is sent before the player starts to wait, so a sound output is ready by the time
    // the file is opened.
    answer.send(ends.link);
    PlayerScreen screen;
    screen.player.await_sound(std::move(receiver));
    screen.open(folder.file("song.wav", sound));
    // The text is waited for because open returns as soon as the status is no longer Opening, and
    // the failure may show later than that.
    screen.until([&] { return screen.shows(tr("Player.Unreadable")); });
}

TEST(PlayerView, SaysThatTheFileIsGoneAndGoesOnOnceItIsBack) {
    // The loss can be noticed in two ways: by a seek that has to read the file again, or by the
    // window becoming active after the file was moved.
    for (bool const user_seeks : {true, false}) {
        SCOPED_TRACE(user_seeks);
        TemporaryFolder const folder;
        auto const film = folder.path() / "film.mp4", elsewhere = folder.path() / "holidays.mp4";
        std::filesystem::copy_file( // so long that its end needs a decoder of its own
            aiselkwin_tests::media("minute.mp4", {"-f", "lavfi", "-i", "testsrc2=s=160x90:r=10:d=60"}), film);
        PlayerScreen screen;
        screen.open(film);
        // The frame in between is needed: it lets the view see the window inactive, so that the
        // next frame counts as a return. That frame is drawn by the wait that follows.
        auto const leave_the_window_to_rename = [&](auto const& from, auto const& to) {
            screen.window.active = false;
            screen.frame();
            std::filesystem::rename(from, to);
            screen.window.active = true;
        };
        if (user_seeks) {
            // The window stays active here, so it is left to the seek to find the file gone.
            std::filesystem::rename(film, elsewhere);
            screen.player.route_command(transport::Seek{seconds(50)});
        } else {
            leave_the_window_to_rename(film, elsewhere);
        }
        screen.until([&] { return screen.shows(i18n::tr_args("Player.Missing", {film.native()})); });
        // Read while the film is missing. After the reload both the view's position and the time
        // stamp of the picture shown have to equal it.
        auto const position = position_of(screen);
        leave_the_window_to_rename(elsewhere, film);
        screen.until([&] { return screen.is_loaded(); });
        EXPECT_EQ(position_of(screen), position);
        EXPECT_EQ(screen.player.loaded()->playback.controller().shown()->pts, position);
    }
}

TEST(PlayerView, OpensAVideoWhereItWasLeftOnceFfmpegIsThere) {
    auto const film = small_film();
    PlayerScreen screen;
    {
        WithoutFfmpeg const nowhere;
        // The seek is handed over with the request and outlives the failed opening: nobody repeats
        // it below, and the film still opens at one second.
        screen.open(film, {transport::Seek{seconds(1)}});
        EXPECT_TRUE(screen.shows(tr("FfmpegSetup.Missing")));
        screen.click(tr("FfmpegSetup.ChooseFolder"));
        EXPECT_TRUE(screen.wished<wish::PickFfmpegFolder>());
    }
    // PATH is whole again after the block, so this search can find ffmpeg. The film that is
    // waiting then opens without a new request.
    screen.ffmpeg.start_locate(ffmpeg::locate::search_folders());
    screen.until([&] { return screen.is_loaded(); });
    EXPECT_EQ(position_of(screen), seconds(1));
}

TEST(PlayerView, ShowsAPortraitVideoUpright) {
    PlayerScreen screen;
    // The streams are copied unchanged and only a rotation tag is written, so the picture is
    // upright only if the tag is applied after decoding.
    screen.open(aiselkwin_tests::media(
        "portrait.mp4", {"-i", small_film().native(), "-c", "copy", "-metadata:s:v:0", "rotate=90"}));
    auto const& picture = screen.player.loaded()->playback.picture();
    EXPECT_GT(picture.height(), picture.width());
}

TEST(PlayerView, DecodesInTheSizeThatIsShownOnceTheWindowRests) {
    PlayerScreen screen;
    screen.open(small_film());
    auto const width = [&] { return screen.player.loaded()->playback.picture().width(); };
    EXPECT_EQ(width(), 800);
    // 20 of 800 is 2.5 percent, below the limit of 5, so the decoder stays and no further frame is
    // asked for.
    screen.size.width = 780; // under a twentieth: not worth another decoder
    screen.frame();
    EXPECT_FALSE(screen.frame().next);
    screen.size.width = 400;
    // Half the width is worth a new decoder, but not at once: the view asks for another frame so
    // that it can see whether the size has come to rest.
    EXPECT_TRUE(screen.frame().next);
    screen.until([&] { return width() == 400; });
}

TEST(PlayerView, ShowsTheWordsOfAChosenSubtitleFile) {
    TemporaryFolder const folder;
    auto const words = folder.file("words.srt", "1\n00:00:00,000 --> 00:00:02,000\nGood evening\n");
    PlayerScreen screen;
    screen.open(small_film());
    // The second round loads the same file again. It has to show its words once more without
    // adding a second track.
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(screen.player.load_subtitle_file(words));
        screen.until([&] { return screen.shows("Good evening"); });
        EXPECT_EQ(screen.player.loaded()->tracks.subtitles.size(), 1);
        // Without an index the command turns subtitles off. The track stays in the list.
        screen.player.route_command(transport::Subtitle{});
        screen.until([&] { return !screen.shows("Good evening"); });
    }

    // True means that the file was taken on, not that it could be read: a missing one is accepted
    // and fails later with a text. False is an immediate refusal, as for the two files below, the
    // second of which is meant for another film.
    EXPECT_TRUE(screen.player.load_subtitle_file(folder.path() / "missing.srt"));
    screen.until([&] { return screen.shows(tr("Player.SubtitleFailed")); });
    EXPECT_FALSE(screen.player.load_subtitle_file(folder.file("notes.txt")));
    EXPECT_FALSE(screen.player.load_subtitle_file(words, "/another/film.mp4"));
}

TEST(PlayerView, KeepsASubtitleFileForTheVideoThatIsBeingOpened) {
    TemporaryFolder const folder;
    auto const words = folder.file("words.srt", "1\n00:00:00,000 --> 00:00:02,000\nGood evening\n");
    PlayerScreen screen;
    screen.player.request_open({.video = small_film()});
    // False here because no film is loaded yet, but the file is kept and shown as soon as the film
    // it was meant for is open.
    EXPECT_FALSE(screen.player.load_subtitle_file(words, small_film()));
    screen.until([&] { return screen.shows("Good evening"); });
    EXPECT_TRUE(std::ranges::none_of(screen.player.chips(), [](auto const& chip) {
        return chip.key == "Suggestions.GenerateSubtitles";
    })) << "it has some now";
}

TEST(PlayerView, OffersNoSubtitlesForAFilmWithoutSound) {
    PlayerScreen screen;
    screen.open(aiselkwin_tests::silent_film());
    // The list must not be empty before its first chip is read.
    ASSERT_FALSE(screen.player.chips().empty());
    EXPECT_NE(screen.player.chips().front().key, "Suggestions.GenerateSubtitles");
}

// An undo takes them away while they are on the picture, or one of them while another is.
TEST(PlayerView, ForgetsSubtitlesThatWentToTheTrash) {
    TemporaryFolder const folder;
    auto const film = folder.path() / "film.mp4";
    std::filesystem::copy_file(small_film(), film);
    auto const beside = folder.file("film.srt", "1\n00:00:00,000 --> 00:00:02,000\nGood evening\n");
    auto const made = folder.file("film.fr.srt", "1\n00:00:00,000 --> 00:00:02,000\nBonsoir\n");
    PlayerScreen screen;
    screen.open(film);
    screen.player.load_subtitle_file(beside);
    // The file loaded last is the one shown, so forgetting the other must leave the picture as it
    // is.
    screen.player.load_subtitle_file(made);
    screen.until([&] { return screen.shows("Bonsoir"); });
    screen.player.forget_files(beside);
    screen.frame();
    EXPECT_TRUE(screen.shows("Bonsoir"));
    auto const offered = [&] { return screen.player.chips().front().key == "Suggestions.GenerateSubtitles"; };
    EXPECT_FALSE(offered());
    // Now the one on the picture goes. Its words vanish, the list of tracks is empty, and the
    // offer to generate subtitles returns.
    screen.player.forget_files(made);
    screen.frame();
    EXPECT_FALSE(screen.shows("Bonsoir"));
    EXPECT_TRUE(screen.player.loaded()->tracks.subtitles.empty());
    EXPECT_TRUE(offered());
}

TEST(PlayerView, TellsWhichSoundIsHeard) {
    auto const film = small_film().native();
    PlayerScreen screen;
    // The second map takes the film's sound once more, so the copy has two audio tracks, counted
    // from 0.
    screen.open(
        aiselkwin_tests::media("two-tracks.mkv", {"-i", film, "-map", "0", "-map", "0:a", "-c", "copy"}));
    EXPECT_EQ(screen.player.state().audio_stream, 0);
    screen.player.route_command(transport::AudioTrack{1});
    screen.frame();
    EXPECT_EQ(screen.player.state().audio_stream, 1);
}

TEST(PlayerView, KeepsTheMarkersInOrder) {
    PlayerScreen screen;
    // The commands run in this order once the film is open. Both marks would fall on one second,
    // so the end is refused and a notice says why.
    screen.open(small_film(), {transport::Seek{seconds(1)}, transport::MarkIn{}, transport::MarkOut{}});
    // A reference, so the checks further down see what later commands change.
    auto const& markers = screen.player.loaded()->markers;
    EXPECT_EQ(markers.start, seconds(1));
    EXPECT_FALSE(markers.end) << "nothing would lie between them";
    EXPECT_EQ(screen.wished<wish::Notify>().value().text, tr("Markers.EndBeforeStart"));
    EXPECT_EQ(screen.player.chips().back().text, tr("Suggestions.CutClip"));

    // From 1000 to 1500 milliseconds, which lies after the start, so the end is accepted this time
    // and the last chip offers a cut between the two.
    screen.player.route_command(transport::SeekForward{milliseconds(500)});
    screen.player.route_command(transport::MarkOut{});
    screen.frame();
    EXPECT_EQ(markers.end, milliseconds(1500));
    EXPECT_EQ(screen.player.chips().back().text, tr("Suggestions.CutBetweenMarkers"));
    screen.player.route_command(transport::ClearMarkers{});
    screen.frame();
    EXPECT_FALSE(screen.player.has_markers());
}

TEST(PlayerView, MovesAsEachCommandSays) {
    PlayerScreen screen;
    screen.open(small_film());
    // Each row starts where the one before it landed, so their order matters. 1480 less 1000 is
    // 480, one picture forward makes 520 and one back 480 again. A step back at zero stays at
    // zero.
    struct {
        TransportCommand command;
        Duration lands_at;
    } const steps[] = {{transport::Seek{milliseconds(1480)}, milliseconds(1480)},
                       {transport::SeekBack{seconds(1)}, milliseconds(480)},
                       {transport::StepForward{}, milliseconds(520)},
                       {transport::StepBack{}, milliseconds(480)},
                       {transport::Rewind{}, Duration()},
                       {transport::StepBack{}, Duration()},
                       {transport::SeekForward{milliseconds(400)}, milliseconds(400)},
                       {transport::Stop{}, Duration()}};
    for (auto const& [command, lands_at] : steps) {
        screen.player.route_command(command);
        screen.until([&] { return screen.player.loaded()->playback.controller().is<player::Paused>(); });
        EXPECT_EQ(position_of(screen), lands_at) << command.index();
    }
    screen.player.route_command(transport::Forward{});
    screen.frame();
    EXPECT_TRUE(screen.player.loaded()->playback.controller().is<player::Ended>());
}

TEST(PlayerView, GoesOnWithTheSoundOfADeviceThatOpensLate) {
    PlayerScreen screen;
    // A new view wishes for sound unasked. Taking the wish here also empties the list, so the same
    // wish at the end of the test must be a new one.
    EXPECT_TRUE(screen.wished<wish::RenewSound>());
    auto [answer, receiver] = channel<std::optional<player::SoundLink>>();
    // Nothing has been sent yet, as with a device that is still opening, and the film has to run
    // without it.
    screen.player.await_sound(std::move(receiver));
    screen.open(long_film(), {transport::Play{}});
    screen.until([&] { return position_of(screen) > milliseconds(200); });

    screen.player.set_volume(50);
    auto ends = player::sound_feed::connect();
    answer.send(ends.link);
    std::vector<float> buffer(1024);
    // The test plays the device and pulls the samples itself. Silence is all zeros, so a sample
    // above zero is the tone.
    screen.until([&] { // the tone is heard
        ends.output.pull_samples(buffer);
        return *std::ranges::max_element(buffer) > 0;
    });
    EXPECT_GE(position_of(screen), milliseconds(200)) << "it goes on from the picture that was seen";
    // A volume of 50 does not give half the gain but 0.125, which is 0.5 multiplied by itself
    // twice.
    EXPECT_FLOAT_EQ(ends.link.clock().gain, 0.125f);

    // With the link marked as lost, the next request for a film wishes for a new one at once,
    // before any step.
    ends.link.clock().lost = true;
    screen.player.request_open({.video = small_film()});
    EXPECT_TRUE(screen.wished<wish::RenewSound>());
}

} // namespace AiSelkwin::ui::test
