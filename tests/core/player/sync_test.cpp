/*
 * Checks that sound and picture stay together in TestPlayer while a film plays on, after seeks,
 * after a stalled device and after a change of sound track. The picture's brightness and the value
 * of the samples each tell their own time, and expect_in_step() compares the two as play goes on.
 * After a seek the tests first wait for heard, which obey() has emptied, so that only sound from
 * the new place is judged.
 */
#include "test_player.h"
#include "tests/support/media.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::player {
namespace {

using aiselkwin_tests::opened;
using aiselkwin_tests::TestPlayer;
using aiselkwin_tests::timed_film;
using std::chrono::milliseconds;

// Plays on and holds every moment in which something is heard against the picture on screen.
void expect_in_step(TestPlayer& player, double length) {
    auto const end = player.controller.position() + Duration::of_seconds(length).value();
    int compared = 0;
    int furthest_apart = 0;
    player.until([&] {
        if (auto const apart = player.pictures_apart(); apart && player.controller.is<Playing>()) {
            ++compared;
            furthest_apart = std::max(furthest_apart, *apart);
        }
        return player.controller.position() >= end || player.controller.is<Ended>();
    });
    EXPECT_LE(furthest_apart, 1) << "before " << player.controller.position().seconds();
    // Guards against passing with nothing compared: half a second needs more than 25 moments with
    // both sound and picture.
    EXPECT_GT(compared, length * 50);
}

TEST(Sync, HoldsOverAMinuteOfPlay) {
    TestPlayer player(opened(timed_film(), 64));
    player.obey(player.controller.play());
    expect_in_step(player, 60);
    // A minute has 1500 pictures, and more than 1495 of them must have been shown.
    EXPECT_GT(player.pictures_seen, 60u * 25 - 5);
}

TEST(Sync, HoldsAfterSeeks) {
    TestPlayer player(opened(timed_film(), 64));
    player.obey(player.controller.play());
    // Key frames are at most 10 s apart, so 9.99 and 10.01 lie on either side of such a boundary.
    // 20.24 is one picture behind 20.2, and 61.999 leaves room for the half second that follows.
    for (double const target : {30.0, 3.02, 61.999, 10.01, 9.99, 0.0, 45.5, 20.2, 20.24, 55.123}) {
        player.obey(player.controller.seek(*Duration::of_seconds(target)));
        player.until([&] { return player.heard.has_value(); });
        EXPECT_NEAR(*player.heard, target, 0.05);
        expect_in_step(player, 0.5);
    }
}

TEST(Sync, HoldsAfterASoundDeviceThatStalls) {
    TestPlayer player(opened(timed_film(), 64));
    player.obey(player.controller.play());
    expect_in_step(player, 1);
    // The test's clock runs on for two seconds without a sample being taken. The position must not
    // move at all, since it follows the sound and not the time.
    auto const before = player.controller.position();
    for (int i = 0; i < 200; ++i)
        player.advance(milliseconds(10), TestPlayer::Card::Stalls);
    EXPECT_EQ(player.controller.position(), before);
    expect_in_step(player, 1);

    // More seeks than the device has places for feeds: the last one counts.
    for (std::uint64_t const target : {10, 20, 30, 40, 50, 35}) {
        player.obey(player.controller.seek(seconds(target)));
        for (int i = 0; i < 25; ++i)
            player.advance(milliseconds(10), TestPlayer::Card::Stalls);
    }
    player.until([&] { return player.heard.has_value(); });
    EXPECT_NEAR(*player.heard, 35, 0.05);
    expect_in_step(player, 1);
}

TEST(Sync, GoesOnWithAnotherSoundTrack) {
    using namespace aiselkwin_tests;
    auto const film =
        media("two-tracks.mkv", joined({timed_picture("null", 8),
                                        timed_sound(8),
                                        {"-f", "lavfi", "-i", "aevalsrc=(t+20)/64|0.5:s=48000:d=8"},
                                        {"-map", "0", "-map", "1", "-map", "2"},
                                        {"-c:v", "ffv1", "-c:a", "pcm_s16le"}}));
    TestPlayer player(opened(film, 8));
    player.obey(player.controller.play());
    player.play_for(1);
    // Tracks count from zero, so this is the second. Around 1 s into the film it tells 21, where
    // the first would tell 1.
    player.obey(player.controller.choose_audio(1));
    player.until([&] { return player.heard.has_value(); });
    EXPECT_NEAR(*player.heard, 21, 0.1) << "the second one tells a time 20 seconds later";
}

} // namespace
} // namespace aiselkwin_core::player
