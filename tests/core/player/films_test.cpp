/*
 * Plays small generated films through TestPlayer with a real ffmpeg and compares what was seen and
 * heard with what the file holds. Pictures carry their number in their brightness and the sound
 * carries its time in the samples, so a test can read from the output which moment it belongs to.
 * Orders that the controller returns go through obey(), and until() then waits for a condition.
 * The tests cover playing to the end, seeking to and behind the last picture, and stepping over a
 * gap.
 */
#include "test_player.h"
#include "tests/support/media.h"

#include <gtest/gtest.h>
#include <thread>

namespace aiselkwin_core::player {
namespace {

using aiselkwin_tests::joined;
using aiselkwin_tests::media;
using aiselkwin_tests::opened;
using aiselkwin_tests::TestPlayer;
using aiselkwin_tests::timed_picture;
using aiselkwin_tests::timed_sound;

using Arguments = std::vector<std::string>;

// What a file is made with and what must come of it. length is what the player is told, and it may
// differ from the seconds that are seen and heard.
struct Film {
    char const* name;
    Arguments arguments;
    double length, seen, heard; // seconds
    std::uint32_t width = 64, height = 36;
};

void play(Film const& c) {
    SCOPED_TRACE(c.name);
    auto film = opened(media(c.name, c.arguments), c.length);
    // opened() claims both sound and pictures, so a film that lacks one has to say so before the
    // player takes its copy.
    film.has_sound = c.heard > 0;
    film.has_picture = c.seen > 0;
    TestPlayer player(film, TestPlayer::Card::Plays, c.width, c.height);
    player.sound_to_come = c.heard;
    player.obey(player.controller.play());
    // The late sound counts from its own beginning, half a second into the film. At 1.5 s its
    // samples tell 1.0, and the delay leads back to picture 37.
    double const delay = std::string_view(c.name).starts_with("late") ? 0.5 : 0;
    int furthest_apart = 0;
    player.until([&] {
        // Compared only while there are pictures: behind them the last one stands still as the
        // sound goes on, and the distance would grow. Without pictures it stays 0.
        if (player.controller.position() < *Duration::of_seconds(c.seen))
            furthest_apart = std::max(furthest_apart, player.pictures_apart(delay).value_or(0));
        return player.controller.is<Ended>();
    });
    EXPECT_LE(furthest_apart, 1);
    EXPECT_NEAR(static_cast<double>(player.pictures_seen) / 25, c.seen, 0.1);
    // 48000 frames of two samples make 96000 a second, so 2 s are 192000 samples, give or take
    // 9600.
    EXPECT_NEAR(static_cast<double>(player.samples_heard) / 96000, c.heard, 0.1);
    EXPECT_EQ(player.controller.failure_text(), std::nullopt);
}

// Every kind of file plays from its beginning to its end, seen and heard for as long as it has pictures and
// sound, and in step wherever it has both. Most of the time goes by while ffmpeg starts: they play side by
// side.
TEST(Films, PlayWhateverTheyAre) {
    Arguments const lossless = {"-c:v", "ffv1", "-c:a", "pcm_f32le"}; // 16 bits tell the time only roughly
    Arguments const late = {"-itsoffset", "0.5"};
    // changing-rate.mkv keeps the first 12 of every 25 pictures and then only even numbers, 37 of
    // 50. Still 48 to 52 must be counted, so a picture that stands longer counts for its whole
    // time.
    Film const films[] = {
        {"portrait.mkv", joined({timed_picture("scale=36:64"), timed_sound(2), lossless}), 2, 2, 2, 36, 64},
        {"odd-size.mkv", joined({timed_picture("scale=63:35"), timed_sound(2), lossless}), 2, 2, 2, 62, 34},
        {"changing-rate.mkv",
         joined({timed_picture("select=lt(mod(n\\,25)\\,12)+not(mod(n\\,2))"),
                 timed_sound(2),
                 lossless,
                 {"-vsync", "vfr"}}),
         2, 2, 2},
        {"ten-bit.mkv", joined({timed_picture("format=yuv420p10"), timed_sound(2), lossless}), 2, 2, 2},
        {"grey.mkv", joined({timed_picture("format=gray"), timed_sound(2), lossless}), 2, 2, 2},
        {"no-sound.mkv", joined({timed_picture(), lossless}), 2, 2, 0},
        {"no-picture.wav", timed_sound(2), 2, 0, 2},
        {"late-sound.mkv", joined({timed_picture(), late, timed_sound(2), lossless}), 2.5, 2, 2},
        // Four pieces of 85 ms were lost.
        {"broken-sound.mkv",
         joined({timed_picture(),
                 {"-f", "lavfi", "-i",
                  "aevalsrc=t/64|0.5:s=48000:d=2,aselect=not(between(mod(n\\,24)\\,10\\,13))"},
                 lossless}),
         2, 2, 1.64},
        {"short-picture.mkv", joined({timed_picture("trim=end=1"), timed_sound(2), lossless}), 2, 1, 2},
        {"short-sound.mkv", joined({timed_picture(), timed_sound(1), lossless}), 2, 2, 1},
        {"transport.ts",
         joined({timed_picture(), timed_sound(2), {"-c:v", "libx264", "-qp", "0", "-c:a", "mp2"}}), 2, 2, 2},
        // Ends long before the length that its container tells.
        {"cut-off.mkv", joined({timed_picture(), timed_sound(2), lossless}), 60, 2, 2},
    };
    // Declared after films, so the threads are joined before the films they refer to are gone.
    std::vector<std::jthread> players;
    for (auto const& film : films)
        players.emplace_back(play, std::cref(film));
}

// Whatever the container says about its length; a long sound must not hide it, either.
TEST(Films, ShowTheirLastPictureAtTheEnd) {
    Arguments const lossless = {"-c:v", "ffv1", "-c:a", "pcm_s16le"};
    Arguments const h264 = {"-c:v", "libx264", "-qp", "0"};
    struct {
        char const* name;
        Arguments arguments;
        double length;
    } const films[] = {
        {"end.mkv", joined({timed_picture(), timed_sound(2), lossless}), 2},
        {"end-silent.flv", joined({timed_picture(), h264}), 2},
        {"end-short.mkv", joined({timed_picture(), timed_sound(6), lossless}), 6},
        {"end.ts", joined({timed_picture(), timed_sound(2), h264, {"-c:a", "mp2"}}), 2.02},
    };
    for (auto const& c : films) {
        SCOPED_TRACE(c.name);
        TestPlayer player(opened(media(c.name, c.arguments), c.length));
        // seen_picture() reads the shown picture without asking whether there is one, so the first
        // must have arrived.
        player.until([&] { return player.controller.shown() != nullptr; });
        player.obey(player.controller.seek(player.controller.media().duration));
        EXPECT_TRUE(player.controller.is<Ended>());
        // Picture 0 may stay on screen until the last one is decoded. Two seconds at 25 a second
        // are numbered 0 to 49, also where the sound goes on to 6 s.
        player.until([&] { return player.seen_picture() != 0; });
        EXPECT_EQ(player.seen_picture(), 49);
        player.obey(player.controller.seek(player.controller.start_of_frame(48)));
        player.until([&] { return player.controller.is<Paused>(); });
        EXPECT_EQ(player.seen_picture(), 48);
    }
}

// Behind its last picture the decoder finds none at first.
TEST(Films, AreHeardWhereTheirLastPictureStands) {
    TestPlayer player(opened(media("end-long.mkv", joined({timed_picture(), timed_sound(6)})), 6));
    player.obey(player.controller.play());
    player.play_for(0.2);
    player.obey(player.controller.seek(seconds(4)));
    // Ended stops the wait when the film is over without a sound, and the assertion below then
    // fails.
    player.until([&] { return player.heard || player.controller.is<Ended>(); });
    ASSERT_TRUE(player.heard);
    EXPECT_NEAR(*player.heard, 4, 0.1);
    EXPECT_EQ(player.seen_picture(), 49);
}

// For eight seconds, and a key frame ends it.
TEST(Films, StepOverAPictureThatStandsForLong) {
    // Of 300 pictures, 0 to 29 and 230 to 299 are left. Picture 29 begins at 1.16 s and stands
    // until 230 comes at 9.2 s.
    auto film = opened(media("frozen.mp4", joined({timed_picture("select=lt(n\\,30)+gte(n\\,230)", 12),
                                                   {"-vsync", "vfr", "-c:v", "libx264", "-qp", "1", "-bf",
                                                    "2", "-force_key_frames", "9.2"}})),
                       12);
    film.has_sound = false;
    film.is_uneven = true;
    TestPlayer player(film);
    // 9.24 s is picture 231, one behind the key frame.
    player.obey(player.controller.seek(milliseconds(9240)));
    player.until([&] { return player.controller.is<Paused>(); });
    struct {
        int steps, lands_at; // the picture's number
    } const cases[] = {{-1, 230}, {-2, 28}, {1, 29}, {1, 230}, {-1, 29}};
    // Each case goes on from where the one before landed: from 230, two steps back cross the gap
    // to 28. Brightness repeats after 200 pictures, so 230 reads as 30, which is unmistakable
    // because picture 30 was left out.
    for (auto const& [steps, lands_at] : cases) {
        for (int i = 0; i < std::abs(steps); ++i)
            player.obey(player.controller.step(steps < 0 ? -1 : 1));
        player.until([&] { return player.seen_picture() == lands_at % 200; });
        // The step must also stay where it landed; a picture that came too late would show here.
        for (int i = 0; i < 10; ++i)
            player.advance();
        EXPECT_EQ(player.seen_picture(), lands_at % 200);
    }
}

} // namespace
} // namespace aiselkwin_core::player
