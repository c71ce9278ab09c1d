/*
 * Drives a list of a thousand numbers with keys, clicks and the wheel, and checks its place, its
 * selection, what it opens and its row menus. The list keeps no selection of its own here: it
 * reports changes in its outcome, the view applies them to its set, and the next frame's rows are
 * drawn from that set. Tests alter the options or the values between frames and read the outcome
 * of the last one. Scrolling takes time, so they let it settle before they compare positions.
 */
#include "app/gui/list.h"

#include "app/gui/edit.h"
#include "tests/support/bench.h"

#include <numeric>
#include <set>

namespace AiSelkwin::gui {
namespace {

constexpr Modifiers ctrl{.ctrl = true};
constexpr Modifiers shift{.shift = true};

// Numbers in rows of 20 points; ten of them are in view.
struct Numbers {
    ListOptions options{.name = "Numbers", .rows = 1000, .pitch = 20, .several = true};
    // With parentheses, for a thousand elements; braces would make a single element of value 1000.
    std::vector<int> values = std::vector<int>(1000);
    // Holds values, not row numbers, so a selected number stays selected wherever it moves to.
    std::set<int> selected;
    std::vector<std::size_t> opened;
    ListOutcome outcome;
    std::string menu; // chosen in a row's menu

    Numbers() { std::iota(values.begin(), values.end(), 0); }

    void show(Ui& ui) {
        outcome = list(
            ui, {0, 0, 200, 200}, "numbers", options,
            [&](std::size_t i) {
                // The value is the row's id as well, so a row keeps its identity when the order
                // changes.
                return ListRow{values[i], std::to_string(values[i]), selected.contains(values[i])};
            },
            [&](Ui& row, Response const& response, std::size_t i) {
                row.context_menu(response, 100, [&](Ui& items) {
                    bool chosen = false;
                    for (auto name : {"Copy", "Delete"}) {
                        if (!items.sense(items.place({100, 20}), name, Senses::Button, {Role::MenuItem, name})
                                 .clicked)
                            continue;
                        menu = name + std::to_string(values[i]);
                        chosen = true;
                    }
                    // True once an item was chosen; the menu then closes and the keyboard returns
                    // to the list.
                    return chosen;
                });
            });
        // Applied after list() has returned, so a new selection shows from the next frame on.
        for (RowsSelected const& change : outcome.selected)
            apply(change);
        if (outcome.opened) opened.push_back(*outcome.opened);
    }
    // The range includes "last". Alone starts from an empty set, Turned flips each row, and
    // otherwise rows are added. With 2 to 5 selected, Turned for row 3 erases it, erase() returns
    // 1, and so it is not inserted again.
    void apply(RowsSelected const& change) {
        if (change.how == RowsSelected::Alone) selected.clear();
        for (std::size_t i = change.first; i <= change.last; i++)
            if (change.how != RowsSelected::Turned || !selected.erase(values[i])) selected.insert(values[i]);
    }
};

// Numbers must stay the first base: bases are built in this order, and the constructor of Bench
// already calls show(), which needs the values.
struct NumberList : Numbers, Bench {
    NumberList() : Bench([this](Ui& ui) { show(ui); }) {}
    void settle() {
        for (int i = 0; i < 30; i++)
            frame({}, Seconds(0.1));
    }
};

TEST(List, TheKeyboardsPlaceIsARowsNumberWhateverIsInView) {
    NumberList numbers;
    numbers.press(Key::Tab);
    EXPECT_TRUE(numbers.control("Numbers").focused);
    for (int i = 0; i < 14; i++)
        numbers.press(Key::Down);
    EXPECT_EQ(numbers.outcome.place, 14u);
    numbers.settle();
    // Row 14 spans 280 to 300, so the list has scrolled by 100, just far enough to show it whole.
    EXPECT_EQ(numbers.control("14").rect.bottom, 200) << "scrolled to";
    for (int i = 0; i < 14; i++)
        numbers.press(Key::Up);
    EXPECT_EQ(numbers.selected, std::set{0});

    struct {
        Key key;
        // Each case goes on from the one before. A page moves by 9, one less than the ten rows in
        // view, and both ends hold: 999 - 9 = 990, and Up at 0 stays at 0.
        std::size_t place;
    } const cases[] = {{Key::End, 999}, {Key::Down, 999},   {Key::PageUp, 990}, {Key::Up, 989},
                       {Key::Home, 0},  {Key::PageDown, 9}, {Key::PageUp, 0},   {Key::Up, 0}};
    for (auto const& c : cases) {
        numbers.press(c.key);
        EXPECT_EQ(numbers.outcome.place, c.place);
    }
    // All three come in one batch, so Enter must open the row the two arrows have just reached,
    // not the one that was current when the frame began.
    numbers.act({KeyPressed{Key::Down}, KeyPressed{Key::Down}, KeyPressed{Key::Enter}});
    EXPECT_EQ(numbers.opened, std::vector<std::size_t>{2});

    numbers.act({Scrolled{{50, 50}, {0, -4000}}});
    numbers.settle();
    EXPECT_GT(numbers.outcome.first, 100u);
    EXPECT_TRUE(numbers.control("Numbers").focused) << "the wheel leaves the keyboard where it was";
    // Goes on from row 2, not from the rows the wheel brought into view, and the list scrolls back
    // to show row 3.
    numbers.press(Key::Down);
    numbers.settle();
    EXPECT_EQ(numbers.outcome.place, 3u);
    EXPECT_LE(numbers.outcome.first, 3u);
    numbers.press(Key::Tab);
    EXPECT_TRUE(numbers.control("Numbers").focused) << "one stop for all rows";
}

TEST(List, SelectsSeveralRowsAsTheDesktopDoes) {
    NumberList numbers;
    // Builds its events by hand, because the modifiers have to be on both the press and the
    // release.
    auto const click = [&](std::string_view row, Modifiers modifiers) {
        Point const at = numbers.control(row).rect.centre();
        std::vector<Event> events;
        events.push_back(PointerPressed{at, Button::Primary, modifiers});
        events.push_back(PointerReleased{at, Button::Primary, modifiers});
        numbers.act(std::move(events));
    };
    click("2", {});
    click("5", shift);
    EXPECT_EQ(numbers.selected, (std::set{2, 3, 4, 5}));
    click("3", ctrl);
    EXPECT_EQ(numbers.selected, (std::set{2, 4, 5}));
    click("7", ctrl);
    // Shift takes the range from 7, the last row clicked, and Ctrl keeps what was selected outside
    // of it.
    click("8", {.ctrl = true, .shift = true});
    EXPECT_EQ(numbers.selected, (std::set{2, 4, 5, 7, 8}));
    EXPECT_TRUE(numbers.control("Numbers").focused) << "the arrows go on from the click";
    numbers.press(Key::Up);
    // A plain arrow selects alone. With Shift the range grows from 7 to 5; with Ctrl the place
    // moves to 6 and the selection stays, until Space turns that row off.
    EXPECT_EQ(numbers.selected, (std::set{7}));
    numbers.press(Key::Up, shift);
    numbers.press(Key::Up, shift);
    EXPECT_EQ(numbers.selected, (std::set{5, 6, 7}));
    numbers.press(Key::Down, ctrl);
    numbers.press(Key::Space, ctrl);
    EXPECT_EQ(numbers.selected, (std::set{5, 7}));
    numbers.press(Key::A, ctrl);
    EXPECT_EQ(numbers.selected.size(), 1000u);
    numbers.act(Bench::click_at(numbers.control("1").rect.centre()));
    Point const at = numbers.control("1").rect.centre();
    numbers.frame(Bench::click_at(at), Seconds(0.1));
    EXPECT_EQ(numbers.opened, std::vector<std::size_t>{1});
}

TEST(List, AClickMeansTheRowThatTheUserSaw) {
    NumberList numbers;
    std::vector<Event> events;
    events.push_back(Scrolled{{50, 50}, {0, -10000}});
    events.push_back(PointerPressed{{50, 50}});
    events.push_back(PointerReleased{{50, 50}});
    numbers.act(std::move(events));
    // The wheel comes first in the batch, yet the click counts for what stood at 50 before it: 50
    // / 20 = 2.5, so row 2.
    EXPECT_EQ(numbers.selected, std::set{2});

    // Other rows came in between.
    std::reverse(numbers.values.begin(), numbers.values.end());
    numbers.selected.clear();
    numbers.act(Bench::click_at({50, 50}));
    // The row that was seen under the pointer no longer stands there, so the click selects neither
    // it nor the one that took its place.
    EXPECT_TRUE(numbers.selected.empty());
}

TEST(List, TheViewPutsTheKeyboardOnARowAndScrollsToOne) {
    NumberList numbers;
    numbers.options.keys = ListKeys::Never;
    numbers.options.place = 500;
    numbers.settle();
    EXPECT_EQ(numbers.outcome.end, 502u);
    numbers.act({Scrolled{{50, 50}, {0, 4000}}});
    numbers.settle();
    EXPECT_LT(numbers.outcome.end, 400u) << "saying the same again does not scroll back";
    numbers.options.reveal = 900;
    numbers.frame();
    // One frame with "reveal" is enough: the list goes on scrolling there after the wish is
    // withdrawn.
    numbers.options.reveal.reset();
    numbers.settle();
    EXPECT_EQ(numbers.control("900").rect.bottom, 200);
}

TEST(List, TheMenuKeyOpensTheRowsMenuAndTheArrowsLeadIntoIt) {
    NumberList numbers;
    numbers.press(Key::Tab);
    numbers.press(Key::Down);
    numbers.press(Key::Menu);
    EXPECT_TRUE(numbers.control("Copy").focused);
    numbers.press(Key::Down);
    numbers.press(Key::Enter);
    EXPECT_EQ(numbers.menu, "Delete1");
    EXPECT_TRUE(numbers.control("Numbers").focused);

    // Shift and F10 do the same as the menu key, and Escape gives the keyboard back without a
    // choice.
    numbers.press(Key::F10, shift);
    numbers.press(Key::Escape);
    EXPECT_FALSE(numbers.context.last().named("Copy"));
    EXPECT_TRUE(numbers.control("Numbers").focused);

    numbers.click("4", Button::Secondary);
    numbers.press(Key::Up);
    EXPECT_TRUE(numbers.control("Delete").focused) << "from the first moment, also after a click";
    numbers.press(Key::Up);
    numbers.press(Key::Space);
    EXPECT_EQ(numbers.menu, "Copy4");

    // Leads to row 9, the lowest in view, where the menu has the least room.
    numbers.press(Key::Home);
    numbers.press(Key::PageDown);
    numbers.settle();
    auto const last = numbers.outcome.end;
    numbers.press(Key::Menu);
    numbers.settle();
    EXPECT_EQ(numbers.outcome.end, last) << "the menu does not scroll what it lies over";
}

} // namespace
} // namespace AiSelkwin::gui
