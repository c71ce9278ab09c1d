// A result beside its source. The test film tells its pictures apart: each is a little brighter than the one before.

#include "player_screen.h"

#include "app/gui/texture_data.h"
#include "core/i18n.h"
#include "tests/support/media.h"

#include <optional>

namespace AiSelkwin::ui::test {

using namespace aiselkwin_core;
using i18n::tr;

namespace {

// Quantiser 0 makes x264 lossless, so a picture's brightness can be read back as an exact number,
// even after cut() has encoded it again.
std::vector<std::string> const lossless{"-c:v", "libx264", "-qp", "0", "-preset", "ultrafast"};

// Six seconds at 25 a second give pictures 0 to 149. Picture N has the luma 16 + N, at most 165,
// which fits in eight bits.
std::filesystem::path film() {
    std::string const pictures =
        "color=black:size=64x36:rate=25:duration=6,format=yuv420p,geq=lum='16+N':cb=128:cr=128";
    return aiselkwin_tests::media("brighter.mp4",
                                  aiselkwin_tests::joined({{"-f", "lavfi", "-i", pictures}, lossless}));
}

// Holds pictures 25 to 124 of the film, so its time 0 is the film's second 1, the offset the tests
// pass with it.
std::filesystem::path cut() { // from its first second on
    return aiselkwin_tests::media("brighter-cut.mp4",
                                  aiselkwin_tests::joined({{"-ss", "1", "-i", film(), "-t", "4"}, lossless}));
}

class CompareScreen : public PlayerScreen {
public:
    CompareScreen() { open(film(), {transport::Seek{seconds(2)}}); }
    void compare(std::filesystem::path const& result, std::optional<Duration> offset) {
        player.compare({.result = result, .source = player.working_film(), .offset = offset});
    }
    // Which of the film's pictures a half shows.
    std::optional<int> number(std::string_view half) {
        // Textures are held weakly, so an entry may have expired. The pixel in the middle is found
        // by row_length, the distance between rows in memory, and taking off 16 gives back N.
        for (auto const& texture : context.state().textures) {
            auto const data = texture.lock();
            if (!data || data->name != half || !data->content) continue;
            auto const& picture = std::get<gui::VideoPicture>(*data->content).y;
            return picture.pixels[picture.height / 2 * picture.row_length + picture.width / 2] - 16;
        }
        return std::nullopt;
    }
    std::optional<int> before() { return number("compare-0"); }
    std::optional<int> after() { return number("compare-1"); }

    // Until the halves show it; at no time do they differ.
    void until_both_show(int from, int to) {
        SCOPED_TRACE(from);
        // The halves are compared on each pass, not just the last. While neither has a picture
        // both are empty and so equal, and an empty optional is not >= from, so the wait goes on.
        until([&] {
            EXPECT_EQ(before(), after());
            return after() >= from && after() <= to;
        });
    }
};

} // namespace

TEST(Comparison, ShowsTheSameMomentOnBothSides) {
    CompareScreen screen;
    screen.compare(cut(), seconds(1));
    screen.until_both_show(25, 25);
    EXPECT_TRUE(screen.shows(tr("Compare.Before")) && screen.shows(tr("Compare.After")));
    screen.click(tr("Player.Play"));
    screen.until_both_show(40, 124);
    // Seeks count in the result's own time: 3 s in the cut is 4 s in the film, picture 100. It is
    // still playing, so a range is awaited.
    screen.player.route_command(transport::Seek{milliseconds(3000)});
    screen.until_both_show(100, 124);
    screen.player.route_command(transport::Rewind{});
    screen.until_both_show(25, 40);
    screen.player.route_command(transport::Pause{});
    // Second 2 of the cut is picture (1 + 2) * 25 = 75. The first round seeks there, the other two
    // step back from it; exact numbers need the pause before.
    for (int const wanted : {75, 74, 73}) {
        screen.player.route_command(wanted == 75 ? TransportCommand(transport::Seek{seconds(2)})
                                                 : TransportCommand(transport::StepBack{}));
        screen.until_both_show(wanted, wanted);
    }
    screen.player.route_command(transport::End{});
    screen.until_both_show(124, 124);
    EXPECT_EQ(screen.player.position(), seconds(2)) << "the film waits under it";
    screen.frame({gui::KeyPressed{gui::Key::Escape}});
    screen.frame();
    EXPECT_FALSE(screen.shows(tr("Compare.Before")));
}

TEST(Comparison, EndsWithAResultThatGoesToTheTrash) {
    CompareScreen screen;
    screen.compare(cut(), seconds(1));
    screen.until_both_show(25, 25);
    // Forgetting the result alone, with the film still there, must end the comparison.
    screen.player.forget_files(cut());
    screen.frame();
    EXPECT_FALSE(screen.shows(tr("Compare.After")));
}

TEST(Comparison, StepsFromPictureToPictureOfAScreenRecording) {
    // Pictures 25 to 74 are dropped and vfr keeps the times of the rest, so picture 24 stands from
    // 0.96 s until 75 comes at 3 s. The seek to 2 s lands in that gap, and one step has to cross
    // what is left of it.
    auto const recording = aiselkwin_tests::media(
        "stands.mp4",
        aiselkwin_tests::joined(
            {{"-i", film(), "-vf", "select=lt(n\\,25)+gte(n\\,75)", "-vsync", "vfr"}, lossless}));
    CompareScreen screen;
    screen.open(recording);
    screen.compare(recording, Duration());
    screen.until_both_show(0, 0);
    screen.player.route_command(transport::Seek{seconds(2)});
    screen.until_both_show(24, 24);
    screen.player.route_command(transport::StepForward{});
    screen.until_both_show(75, 75);
    for (int const wanted : {24, 23}) {
        screen.player.route_command(transport::StepBack{});
        screen.until_both_show(wanted, wanted);
    }
}

TEST(Comparison, GivesItsLineToWhoeverOpensItByKeyboard) {
    CompareScreen screen;
    screen.frame({gui::KeyPressed{gui::Key::Tab}}); // on a button
    screen.compare(cut(), seconds(1));
    screen.until_both_show(25, 25);
    screen.frame();
    ASSERT_TRUE(screen.context.focused_control());
    EXPECT_EQ(screen.context.focused_control()->access.name, tr("Card.Compare"));
    screen.frame({gui::KeyPressed{gui::Key::Space}});
    screen.until_both_show(40, 124);
}

TEST(Comparison, ShowsWhatItCan) {
    CompareScreen screen;
    auto const sound = aiselkwin_tests::small_sound();
    screen.compare(sound, {});
    // A sound has no picture to show, so until_both_show cannot serve here; the other half must
    // still appear and play on alone.
    screen.until([&] { return screen.shows(tr("Compare.HalfFailed")) && screen.before() == 0; });
    EXPECT_TRUE(screen.shows(tr("Compare.UnknownOffset")));
    screen.click(tr("Player.Play"));
    screen.until([&] { return screen.before() > 20; });

    screen.compare("/nowhere.mp4", {});
    screen.until([&] { return screen.wished<session::wish::Notify>().has_value(); });
    screen.open(aiselkwin_tests::small_film());
    EXPECT_FALSE(screen.shows(tr("Compare.Before"))) << "another film takes its place";
}

} // namespace AiSelkwin::ui::test
