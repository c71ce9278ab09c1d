/*
 * Draws a row of segments in a headless screen and checks how keys and clicks choose among them
 * and how wide they become. A choice is fed back as the selected index, so the next frame draws
 * it, and is noted in a list that shows how often something was chosen.
 */
#include "app/ui/look/segments.h"
#include "screen.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using gui::Key;
using ui::test::Screen;

namespace {

struct Bar {
    std::vector<std::string> items{"Auto", "Light", "Dark"};
    std::size_t selected = 2;
    float room = 600;
    std::vector<std::size_t> chosen{};

    // Has to stay the last member, since its constructor already draws with those above.
    Screen screen{[this](gui::Ui& ui) {
        gui::Ui row = ui.child(gui::Rect::at({20, 20}, {room, 34}), "row", gui::Flow::Right);
        if (auto const index = ui::widgets::segments(row, "Theme", selected, items, {.minimum_width = 90}))
            chosen.push_back(selected = *index);
    }};

    void keys(std::initializer_list<Key> pressed) {
        for (Key const key : pressed)
            screen.key(key);
        screen.frame();
    }
};

} // namespace

TEST(Segments, ArrowsChooseFromTheSegmentThatHasTheKeyboardAndStopAtTheEnds) {
    Bar bar;
    bar.keys({Key::Tab, Key::Right}); // on "Auto", while "Dark" is chosen
    EXPECT_EQ(bar.chosen, std::vector<std::size_t>{1});
    EXPECT_TRUE(bar.screen.control("Light").focused);
    // The first Right goes to the last segment, and the second finds no further one and chooses
    // nothing.
    bar.keys({Key::Right, Key::Right});
    EXPECT_EQ(bar.chosen, (std::vector<std::size_t>{1, 2}));
    // Within one frame, 2 goes to 1 and back to 2, so nothing new is reported.
    bar.screen.frame({gui::KeyPressed{Key::Left}, gui::KeyPressed{Key::Right}});
    EXPECT_EQ(bar.chosen.size(), 2u);
    // Both presses count although they share a frame: 2, 1, 0.
    bar.screen.frame({gui::KeyPressed{Key::Left}, gui::KeyPressed{Key::Left}});
    EXPECT_EQ(bar.selected, 0u);
}

TEST(Segments, AClickChoosesWhatIsNotYetChosen) {
    Bar bar;
    bar.screen.click("Dark");
    EXPECT_TRUE(bar.chosen.empty());
    bar.screen.click("Light");
    bar.screen.frame();
    EXPECT_EQ(bar.chosen, std::vector<std::size_t>{1});
    EXPECT_EQ(bar.screen.control("Light").access.on, true);
    EXPECT_EQ(bar.screen.control("Dark").access.on, false);
}

TEST(Segments, AreAllAsWideAsTheLongestTextOrTheRoom) {
    // A short text leaves the minimum of 90, and a long one widens all three. In a room of 246
    // they shrink to 80, below the minimum.
    struct {
        std::string longest;
        float room, least, most;
    } const cases[] = {
        {"Dark", 600, 90, 90}, {"Fournisseur d'IA", 600, 120, 190}, {"Fournisseur d'IA", 246, 80, 80}};
    for (auto const& c : cases) {
        Bar bar;
        bar.items.back() = c.longest;
        bar.room = c.room;
        bar.screen.frame();
        for (auto const& item : bar.items) {
            float const width = bar.screen.control(item).rect.width();
            EXPECT_GE(width, c.least) << item;
            EXPECT_LE(width, c.most) << item;
        }
    }
}
