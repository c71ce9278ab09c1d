/*
 * Draws the transport bar in a headless screen and checks what it reports when keys and pointer
 * events reach it. The bar changes nothing itself: it returns events, which the helper class
 * applies to the snapshot at once, so that the next frame shows the outcome, and also notes in
 * lists for the tests to compare. Row heights, menu widths and time texts come from plain
 * functions and are checked without drawing.
 */
#include "screen.h"

#include "app/ui/player/transport.h"
#include "app/ui/player/transport/parts.h"
#include "core/i18n.h"

#include <gtest/gtest.h>

namespace AiSelkwin::ui::test {

using namespace transport;
using aiselkwin_core::milliseconds;
using aiselkwin_core::seconds;
using aiselkwin_core::i18n::tr;

namespace {

// The bar of a player that does at once what it is told.
class BarScreen {
public:
    TransportSnapshot snapshot{.duration = seconds(100)};
    TransportTracks tracks{.subtitle_labels = {"1 · fr"}};
    TransportState state;
    std::vector<Duration> seeks;
    std::vector<TransportCommand> commands; // all others
    std::vector<int> volumes;
    // The screen draws a first frame in its constructor, so what this callback uses has to be
    // declared above it.
    Screen screen{[this](gui::Ui& ui) {
        for (auto const& event : show(ui, state, snapshot, tracks))
            if (auto const* const volume = std::get_if<SetVolume>(&event))
                volumes.push_back(snapshot.volume = volume->percent);
            else
                obey(std::get<TransportCommand>(event));
    }};

    // The slider's place is read from the last frame, so a point has to be worked out again after
    // a change of size.
    [[nodiscard]] gui::Point at(double second) const { // on the position slider
        auto const rect = screen.control(tr("Player.Position")).rect;
        return {Track(rect).x_of(milliseconds(static_cast<std::uint64_t>(second * 1000)), snapshot.duration),
                rect.centre().y};
    }
    void click(std::string_view key) {
        screen.click(tr(key));
        screen.frame(); // which shows what has come of it
    }
    void focus(std::string_view key) {
        screen.context.focus(screen.control(tr(key)).id);
        screen.frame();
    }
    // The menu goes by its translation key, the entry by its shown text, because track labels are
    // not translated. The entry is looked up in the frame that the first click drew.
    void pick(std::string_view menu, std::string_view entry) {
        screen.click(tr(menu));
        screen.click(entry);
    }

private:
    // A seek moves the snapshot too, so the next relative step starts from where the last seek
    // landed.
    void obey(TransportCommand const& command) {
        if (auto const* const seek = std::get_if<Seek>(&command))
            seeks.push_back(snapshot.position = seek->to);
        else
            commands.push_back(command);
    }
};

} // namespace

TEST(Transport, TabGoesFromLeftToRight) {
    BarScreen bar;
    std::vector<std::string> names;
    // The bar has no audio labels here, so the audio menu is not among the eight stops.
    for (int i = 0; i < 8; i++) {
        bar.screen.key(gui::Key::Tab);
        names.push_back(bar.screen.context.focused_control()->access.name);
    }
    std::vector<std::string> expected;
    for (auto key : {"Player.Play", "Player.Stop", "Player.Rewind", "Player.Forward", "Player.Position",
                     "Player.Subtitles", "Player.Mute", "Player.Volume"})
        expected.emplace_back(tr(key));
    EXPECT_EQ(names, expected);
}

TEST(PlayerTransport, TakesAsManyRowsAsItsWidthAsksFor) {
    struct {
        float width;
        std::size_t audio_tracks;
        // A further row adds 40: 34, 74 and 114. At a width of 780, one audio track leaves a
        // single row, and two need a second.
        float height;
    } const cases[] = {{400, 1, 114}, {438, 1, 74}, {500, 2, 114}, {780, 1, 34}, {780, 2, 74}, {920, 2, 34}};
    for (auto const& c : cases)
        EXPECT_EQ(transport_geometry(c.width, 47, c.audio_tracks).height, c.height) << c.width;
    // Two audio tracks take two rows even at 780, but a limit of 40 holds the bar to one row at
    // 600.
    EXPECT_EQ(transport_geometry(600, 47, 2, 40).height, 34) << "there is no room for more";
}

TEST(PlayerTransport, KeepsItsControlsApartInTheNarrowestPlayer) {
    BarScreen bar;
    for (float const width : {284.f, 300.f, 340.f}) {
        bar.screen.size.width = width;
        bar.screen.frame();
        auto const& forward = bar.screen.control(tr("Player.Forward")).rect;
        auto const& mute = bar.screen.control(tr("Player.Mute")).rect;
        EXPECT_GE(mute.left - forward.right, 14) << width;
    }
}

TEST(PlayerTransport, GivesTheMenusTheRoomOfTheirTextsWhereTheBarHasIt) {
    // At 900 the menu gets 130 of the 170 it could use, and at 1900 all of it. With 150 as the
    // last argument it already gets 150 at 900.
    auto const menu_width = [](float width) { return transport_geometry(width, 47, 1, 100, 170).menu_width; };
    EXPECT_EQ(menu_width(900), 130);
    EXPECT_EQ(menu_width(1900), 170);
    EXPECT_EQ(transport_geometry(900, 47, 1, 100, 170, 150).menu_width, 150) << "for what it mostly says";
}

TEST(PlayerTransport, WritesBothTimesInTheSameShape) {
    struct {
        // Fractions are cut off, so 75.9 gives 01:15. An hour in the total adds hours to both
        // texts, a position of 200 in 100 seconds is held at the end, and a duration of zero shows
        // dashes and holds nothing back.
        double position, duration;
        std::string elapsed, total;
    } const cases[] = {{75.9, 100, "01:15", "01:40"},
                       {75, 3700, "00:01:15", "01:01:40"},
                       {200, 100, "01:40", "01:40"},
                       {3725, 0, "01:02:05", "--:--"}};
    for (auto const& c : cases) {
        auto const times = time_text(*Duration::of_seconds(c.position), *Duration::of_seconds(c.duration));
        EXPECT_EQ(times.elapsed, c.elapsed);
        EXPECT_EQ(times.total, c.total);
    }
}

TEST(PlayerTransport, SeeksWhereTheDragRestsAndWhereItEnds) {
    BarScreen bar;
    bar.screen.press(bar.at(10));
    // A move follows every 0.05 seconds, too soon to count as a rest. The pause of 0.1 seconds
    // after the loop is long enough, and brings the one seek.
    for (int second = 11; second <= 30; ++second) {
        bar.screen.after(0.05);
        bar.screen.frame({gui::PointerMoved{bar.at(second)}});
    }
    EXPECT_TRUE(bar.seeks.empty()) << "it never rested";
    EXPECT_TRUE(bar.screen.text("00:30").width() > 0) << "the bar shows where it is";
    bar.screen.after(0.1);
    ASSERT_EQ(bar.seeks.size(), 1);
    EXPECT_NEAR(bar.seeks[0].seconds(), 30, 0.01);
    bar.screen.release(bar.at(30));
    EXPECT_EQ(bar.seeks.size(), 1) << "it is there already";

    bar.screen.click(bar.at(50)); // press and release between two frames
    ASSERT_EQ(bar.seeks.size(), 2);
    EXPECT_NEAR(bar.seeks[1].seconds(), 50, 0.01);
    // The click left the position at 50, so one press of Right goes 10 seconds on.
    bar.focus("Player.Position");
    bar.screen.key(gui::Key::Right);
    EXPECT_NEAR(bar.seeks.back().seconds(), 60, 0.01);
}

TEST(PlayerTransport, CatchesAPressBesideAMark) {
    BarScreen bar;
    bar.state.timeline_marks = {{.start = seconds(20)}, {.start = seconds(60), .end = seconds(90)}};
    auto const beside = [&](double second, float points, float below = 0) {
        return bar.at(second) + gui::Point{points, below};
    };
    // Three points beside a start still land on it. Ten points below the centre, a press inside
    // the range from 60 to 90 goes to its start, while one at the centre stays at 80.
    struct {
        gui::Point press;
        double lands_at;
    } const cases[] = {{beside(20, -3), 20}, {beside(60, 3), 60}, {beside(80, 0, 10), 60}, {bar.at(80), 80}};
    for (auto const& c : cases) {
        bar.screen.click(c.press);
        EXPECT_NEAR(bar.seeks.back().seconds(), c.lands_at, 0.01);
    }
    bar.screen.press(beside(20, 3));
    bar.screen.release(bar.at(40));
    EXPECT_NEAR(bar.seeks.back().seconds(), 40, 0.01) << "a drag follows the pointer";
}

TEST(PlayerTransport, GivesBackTheVolumeFromBeforeTheSilence) {
    BarScreen bar;
    bar.snapshot.volume = 35;
    bar.screen.frame();
    bar.click("Player.Mute");
    bar.click("Player.Unmute");
    bar.snapshot.volume = 0;
    bar.screen.frame();
    bar.click("Player.Unmute");
    // Mute sends 0 and Unmute brings back 35. The second silence did not come from the button, so
    // Unmute then gives 80 and not the old 35.
    EXPECT_EQ(bar.volumes, (std::vector{0, 35, 80}));
}

TEST(PlayerTransport, KeepsAVolumeOnceTheSliderIsLetGo) {
    BarScreen bar;
    auto const slider = bar.screen.control(tr("Player.Volume")).rect;
    bar.screen.press(slider.centre());
    bar.screen.frame({gui::PointerMoved{{slider.right, slider.centre().y}}});
    // The centre of the slider is 50 and its right edge 100. Both are heard at once, but nothing
    // is to be stored while the pointer is down.
    EXPECT_EQ(bar.volumes, (std::vector{50, 100}));
    EXPECT_FALSE(bar.state.volume_to_store);
    bar.screen.release({slider.right + 50, slider.centre().y});
    // Taking the value out leaves the state empty, so the 95 below can come only from the key
    // press, which has no release to wait for.
    EXPECT_EQ(std::exchange(bar.state.volume_to_store, {}), 100);
    bar.focus("Player.Volume");
    bar.screen.key(gui::Key::Left);
    EXPECT_EQ(bar.state.volume_to_store, 95);
}

TEST(PlayerTransport, OffersTracksOnlyWhereThereIsAChoice) {
    BarScreen bar;
    // A name that was not drawn gives a control with an empty rect.
    EXPECT_TRUE(bar.screen.control(tr("Player.AudioTrack")).rect.empty());
    bar.pick("Player.Subtitles", tr("Player.SubtitlesNone"));
    EXPECT_TRUE(bar.commands.empty()) << "none is shown";
    bar.pick("Player.Subtitles", "1 · fr");
    ASSERT_EQ(bar.commands.size(), 1);
    EXPECT_EQ(std::get<Subtitle>(bar.commands[0]).index, 0);
    bar.pick("Player.Subtitles", tr("Player.SubtitleLoad"));
    EXPECT_TRUE(std::holds_alternative<LoadSubtitle>(bar.commands.back()));

    bar.tracks.audio_labels = {"1 · en", "2 · fr"};
    // The menu has to be drawn with its two labels before it can be clicked.
    bar.screen.frame();
    bar.pick("Player.AudioTrack", "2 · fr");
    EXPECT_EQ(std::get<AudioTrack>(bar.commands.back()).index, 1);
}

} // namespace AiSelkwin::ui::test
