/*
 * Drives a drop-down list by keyboard and mouse and checks what is picked, which row is marked and
 * where the list opens. Each frame draws the list at a given place and records the index it
 * returns. The selected index is an input that picks do not change, so a reopened list starts from
 * the same choice until a test sets another.
 */
#include "app/ui/look/drop_down.h"
#include "screen.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using gui::Key;
using gui::Rect;
using ui::test::Screen;

namespace {

struct List {
    std::vector<std::string> items{"English", "Français", "日本語"};
    std::size_t selected = 1;
    Rect place{100, 100, 250, 134};
    std::vector<std::size_t> picked{};

    // Comes last since its lambda reads the members above through this, so they must be ready
    // before anything is drawn.
    Screen screen{[this](gui::Ui& ui) {
        gui::Ui area = ui.child(place, "area");
        if (auto const index = ui::widgets::dropdown_list(area, "Language", selected, items, place.width()))
            picked.push_back(*index);
    }};

    // Judged by the first item having a control in the last frame, so it needs a list whose first
    // row is drawn.
    bool open() const { return screen.context.last().named(items.empty() ? "" : items[0]) != nullptr; }
    void keys(std::vector<Key> const& pressed) {
        for (Key const key : pressed)
            screen.key(key);
        screen.frame();
    }
};

} // namespace

TEST(DropDown, IsOpenedSteppedThroughAndConfirmedWithTheKeyboard) {
    List list;
    list.keys({Key::Tab, Key::Enter});
    EXPECT_TRUE(list.open());
    // From row 1 the first Down reaches row 2, the last; the second must neither wrap round nor
    // leave the list.
    list.keys({Key::Down, Key::Down, Key::Enter}); // stops at the last one
    EXPECT_FALSE(list.open());
    EXPECT_EQ(list.picked, std::vector<std::size_t>{2});

    list.keys({Key::Space, Key::Up, Key::Escape});
    EXPECT_FALSE(list.open());
    // Up had moved the mark to row 0, but Escape drops that, so Enter twice picks the selected row
    // 1.
    list.keys({Key::Enter, Key::Enter}); // starts from the choice again, not from where it was left
    EXPECT_EQ(list.picked, (std::vector<std::size_t>{2, 1}));
}

TEST(DropDown, IsPickedFromAndLeftWithTheMouse) {
    List list;
    list.screen.click("Language");
    list.screen.frame();
    list.screen.click("日本語");
    list.screen.frame();
    EXPECT_EQ(list.picked, std::vector<std::size_t>{2});
    EXPECT_FALSE(list.open());

    for (gui::Point const elsewhere :
         {gui::Point{700, 50}, list.place.centre()}) { // its own button closes it too
        list.screen.click("Language");
        list.screen.frame();
        EXPECT_TRUE(list.open());
        list.screen.click(elsewhere);
        list.screen.frame();
        EXPECT_FALSE(list.open()) << elsewhere.x;
    }
    EXPECT_EQ(list.picked.size(), 1u);
}

TEST(DropDown, PicksNothingThatIsNotThere) {
    List list;
    list.selected = 7;
    list.keys({Key::Tab, Key::Enter, Key::Enter}); // the first row is marked
    EXPECT_EQ(list.picked, std::vector<std::size_t>{0});
    list.items.clear();
    // With no rows, opening, moving and confirming must all pass without a pick, so the count
    // stays at 1.
    list.keys({Key::Enter, Key::Down, Key::Enter, Key::Space});
    EXPECT_EQ(list.picked.size(), 1u);
}

TEST(DropDown, OpenedWithTheMouseItTakesKeysAndKeepsTheMarkedRowInView) {
    List list;
    list.items.clear();
    for (int i = 0; i < 500; i++)
        list.items.push_back("model " + std::to_string(i));
    auto const shows = [&](std::string const& item) {
        list.screen.after(1);
        gui::Control const row = list.screen.control(item);
        // Rows are 30 high, so more than 29 inside the clip means that practically the whole row
        // can be seen.
        return row.rect.meets(row.clip) && row.rect.intersected(row.clip).height() > 29;
    };
    list.selected = 250;
    list.screen.click("Language");
    list.screen.frame();
    EXPECT_TRUE(shows("model 250"));
    list.keys(std::vector<Key>(12, Key::Down));
    EXPECT_TRUE(shows("model 262"));
    // End marks row 499 and Up goes back to 498.
    list.keys({Key::End, Key::Up});
    EXPECT_TRUE(shows("model 498"));
    list.keys({Key::Enter});
    EXPECT_EQ(list.picked, std::vector<std::size_t>{498});
    EXPECT_FALSE(shows("model 498"));
}

TEST(DropDown, OpensWhereThereIsRoom) { // the window is 800 by 600
    struct {
        Rect button;
        std::size_t items;
        // The list stands 6 from the button and needs 30 a row plus 12: 312 for 10 rows, while 11
        // would need 342 and are held to 320. Under a button that ends at 534, 312 would pass 600,
        // so it ends at 500 - 6 = 494 instead. The last one is 180 wide for a button of 90 and
        // stops 8 short of the right edge.
        Rect list;
    } const cases[] = {
        {{100, 100, 350, 134}, 10, {100, 140, 350, 452}},
        {{100, 100, 350, 134}, 11, {100, 140, 350, 460}},
        {{100, 500, 350, 534}, 10, {100, 182, 350, 494}}, // above
        {{700, 100, 790, 134}, 2, {612, 140, 792, 212}},  // kept inside, and never narrow
    };
    for (auto const& c : cases) {
        List list;
        list.items = std::vector<std::string>(c.items, "item");
        list.place = c.button;
        // The screen has already drawn the old place, so the button needs a frame to move before
        // it is clicked by name.
        list.screen.frame();
        list.screen.click("Language");
        list.screen.frame();
        auto const& controls = list.screen.context.last().controls;
        // Controls of the page are on layer 0, so the first one above it is the list's background,
        // which spans the whole list.
        auto const ground =
            std::find_if(controls.begin(), controls.end(), [](auto const& x) { return x.layer > 0; });
        ASSERT_NE(ground, controls.end());
        EXPECT_EQ(ground->rect, c.list) << c.button.left << ", " << c.items;
    }
}
