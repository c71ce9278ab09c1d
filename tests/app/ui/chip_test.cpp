/*
 * Checks the sums behind chip layout: how widths break into rows, and that a drawn chip has
 * exactly the size computed for its label beforehand, so that room can be set aside before
 * drawing.
 */
#include "app/ui/look/chip.h"
#include "app/ui/look/wrapped_rows.h"
#include "screen.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using namespace AiSelkwin::ui;
using gui::Rect;
using ui::test::Screen;

TEST(WrappedRows, StartANewOneOnlyWhereAnItemDoesNotFit) {
    struct {
        std::vector<float> widths;
        std::vector<Rect> items;
        float height;
    } const cases[] = {
        {{}, {}, 0},
        {{500}, {{0, 0, 500, 28}}, 28}, // nowhere else to go
        {{50, 56}, {{0, 0, 50, 28}, {56, 0, 112, 28}}, 28},
        {{50, 56.5f, 200, 10},
         {{0, 0, 50, 28}, {0, 34, 56.5f, 62}, {0, 68, 200, 96}, {0, 102, 10, 130}},
         130},
    };
    for (auto const& c : cases) {
        // A row is 112 wide and both gaps are 6: 50 + 6 + 56 fills it exactly, while 56.5 goes to
        // the next row, at 28 + 6 = 34.
        auto const rows = chat_view::wrap_rows(112, 28, 6, 6, c.widths);
        EXPECT_EQ(rows.items, c.items) << c.widths.size();
        EXPECT_EQ(rows.height, c.height) << c.widths.size();
    }
}

TEST(Chip, TakesTheRoomThatWasMeasuredForIt) {
    std::vector<std::string> const labels{"", "Couper", "字幕を翻訳 🎬"};
    Screen screen([&](gui::Ui& ui) {
        for (auto const& label : labels)
            EXPECT_EQ(widgets::chip(ui, label).rect.size(), widgets::chip_size(ui.context(), label));
    });
    EXPECT_EQ(screen.control("").rect.size(), (gui::Size{24, 28}));
}
