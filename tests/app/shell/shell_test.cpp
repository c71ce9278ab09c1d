/*
 * Checks plain decisions of the app's shell and layout: what becomes of dropped files, how their
 * names are shortened, where a window may stand, how the main window is divided and what the
 * performance switch means. Each test passes literal values to a function and compares what comes
 * back, so no real window, screen or file is needed, and the tests share no state. Rectangles are
 * written left, top, right, bottom.
 */
#include "app/shell/dropped_files.h"
#include "app/shell/performance.h"
#include "app/shell/window_place.h"
#include "app/ui/drop.h"
#include "app/ui/main_layout.h"

#include <gtest/gtest.h>

namespace AiSelkwin {
namespace {

using std::filesystem::path;

TEST(DroppedFiles, EachFindsItsUse) {
    // The second argument is the film that is already open, here none. The first video opens and
    // the second is only counted. A subtitle goes with the video when both lie in one folder, so
    // /a/one.srt does and /b/x.srt does not.
    auto const empty_window =
        shell::sort_dropped({"/a/one.mp4", "/a/two.mkv", "/a/one.srt", "/b/x.srt", "/a/c.gif"}, {});
    EXPECT_EQ(empty_window.to_open, path("/a/one.mp4"));
    EXPECT_EQ(empty_window.ignored_videos, 1u);
    EXPECT_EQ(empty_window.companions, std::vector<path>{"/a/one.srt"});
    EXPECT_EQ(empty_window.elsewhere, std::vector<path>{"/b/x.srt"});
    EXPECT_EQ(shell::drop_summary(empty_window),
              "1 video opened, 1 ignored · Unsupported type: c.gif · To place next to the video: x.srt");

    auto const sounds = shell::sort_dropped({"/a/one.mp3", "/a/two.mp3", "/a/x.srt"}, {});
    EXPECT_EQ(sounds.to_open, path("/a/one.mp3"));
    EXPECT_EQ(shell::drop_summary(sounds), "Open a video first to use two.mp3, x.srt");

    // With a film open, a dropped sound does not replace it. The same drop does open when the
    // third argument is false.
    EXPECT_EQ(shell::sort_dropped({"/a/x.mp3"}, path("/a/film.mp4")).to_open, std::nullopt);
    EXPECT_EQ(shell::sort_dropped({"/a/x.mp3"}, path("/a/only-sound.mp4"), false).to_open, path("/a/x.mp3"));

    auto const subtitle = shell::sort_dropped({"/a/x.srt"}, path("/a/film.mp4"));
    EXPECT_EQ(subtitle.companions, std::vector<path>{"/a/x.srt"});
    EXPECT_EQ(shell::drop_summary(subtitle), std::nullopt);
}

TEST(Drop, NamesFitIntoThirtyTwoCharacters) {
    using ui::drop::dropped_names_text;
    std::vector<std::string> const names = {"a.mp4", "b.mp4", "c.mp4"};
    EXPECT_EQ(dropped_names_text("en", names), "a.mp4, b.mp4, c.mp4");
    // The four names joined would take 46 characters, over the limit of 32, so the first stays and
    // the others become a number.
    std::vector<std::string> const many = {"holiday.mp4", "garden.mp4", "a long one.mp4", "d.mp4"};
    EXPECT_EQ(dropped_names_text("en", many), "holiday.mp4 and 3 more");
    // A single name that is too long loses its middle: 16 characters, the ellipsis and 15 more
    // make 32. The limit counts characters, since the ellipsis alone takes three bytes in UTF-8.
    std::string const endless(50, 'x');
    EXPECT_EQ(dropped_names_text("en", std::vector{endless}),
              std::string(16, 'x') + "…" + std::string(15, 'x'));
}

TEST(WindowPlace, BringsALostWindowBack) {
    std::vector<gui::Rect> const screens = {{0, 0, 1920, 1080}, {1920, 0, 3200, 1024}};
    // 220 × 30 points of this window lie on the first screen, enough to leave it where it is.
    EXPECT_EQ(shell::way_back({1700, 1050, 2700, 1700}, screens), std::nullopt);
    EXPECT_TRUE(shell::way_back({3100, 982, 4193, 1596}, screens)); // 100 × 42 points show
    EXPECT_TRUE(shell::way_back({100, -300, 1100, 400}, screens));  // but not its title
    // The window of 1000 × 600 is centred on the screen nearest to it: 1920 + (1280 - 1000) / 2 =
    // 2060 and (1024 - 600) / 2 = 212.
    EXPECT_EQ(shell::way_back({5000, 100, 6000, 700}, screens), (gui::Point{2060, 212}));
    EXPECT_EQ(shell::way_back({-3000, 0, -800, 700}, screens), (gui::Point{0, 190})); // wider than the screen
    EXPECT_EQ(shell::way_back({5000, 100, 6000, 700}, {}), std::nullopt);
}

TEST(WindowPlace, ShrinksToTheScreen) {
    // 32 points of width and 80 of height are kept free: 1366 - 32 = 1334 and 768 - 80 = 688. A
    // size that already fits gives nullopt.
    EXPECT_EQ(shell::size_that_fits({1920, 1080}, {1366, 768}), (gui::Size{1334, 688}));
    EXPECT_EQ(shell::size_that_fits({1093, 614}, {911, 512}), (gui::Size{879, 432})); // a laptop's, at 150 %
    EXPECT_EQ(shell::size_that_fits({1093, 614}, {1920, 1080}), std::nullopt);
}

TEST(MainLayout, KeepsThePlayerUsableAndNothingInsideOut) {
    auto const whole = ui::main_layout({0, 0, 1093, 614}, {});
    EXPECT_EQ(whole.player, (gui::Rect{20, 84, 1073, 558}));
    EXPECT_TRUE(whole.chat.empty());
    using enum ui::CardSizes::Browser;
    ui::CardSizes const cards{.film = true, .browser = Open, .chat_width = 380};
    // The chat asks for 380 points but gets 200 here, so that the player keeps some width.
    auto const narrow = ui::main_layout({0, 0, 566, 400}, cards);
    EXPECT_EQ(narrow.chat.width(), 200);
    EXPECT_EQ(narrow.browser.height(), 120);
    // The player's distances of 84 above and 56 below already exceed this height of 60, so plain
    // subtraction would give negative heights.
    auto const tiny = ui::main_layout({0, 0, 100, 60}, cards);
    for (auto const& rect : {tiny.title, tiny.player, tiny.browser, tiny.chat, tiny.footer})
        EXPECT_GE(rect.height(), 0);
    auto const half_a_screen = ui::main_layout({0, 0, 960, 1040}, cards);
    EXPECT_GT(half_a_screen.browser.height(), half_a_screen.player.height()) << "a wide film needs no more";
}

TEST(Performance, ReadsItsSwitch) {
    using namespace shell;
    // A missing, zero, negative or unfinished number, a unit after it and a trailing space each
    // turn measuring off instead of being half understood.
    for (char const* const off : {"", "idle:0", "idle:-5", "idle:", "idle:+", "idle:5s", "first-frame "})
        EXPECT_TRUE(std::holds_alternative<MeasureNothing>(parse_performance_mode(off))) << off;
    auto const idle = parse_performance_mode("idle:+7");
    ASSERT_TRUE(std::holds_alternative<MeasureIdle>(idle));
    EXPECT_EQ(std::get<MeasureIdle>(idle).time, std::chrono::seconds(7));
}

} // namespace
} // namespace AiSelkwin
