#include "app/ui/look/widgets.h"
#include "screen.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using namespace AiSelkwin::ui::widgets;
using ui::test::Screen;

TEST(Widgets, AButtonStaysDownLongEnoughToBeSeenAndThenRises) {
    int clicks = 0;
    Screen screen([&](gui::Ui& ui) { clicks += relief_button(ui, "Send", ButtonKind::Primary).clicked; });
    float const at_rest = screen.text("Send").top;
    auto const sunk = [&] { return screen.text("Send").top - at_rest; };

    screen.click("Send"); // press and release within one frame
    EXPECT_EQ(clicks, 1);
    EXPECT_FLOAT_EQ(sunk(), 1);
    screen.after(0.13);
    EXPECT_FLOAT_EQ(sunk(), 1);
    screen.after(0.07);
    EXPECT_NEAR(sunk(), 0.5, 0.01);
    auto const last = screen.after(0.07);
    EXPECT_FLOAT_EQ(sunk(), 0);
    EXPECT_FALSE(screen.after(0.01).next) << "a button at rest asks for frames";
    EXPECT_EQ(clicks, 1);
}

TEST(Widgets, AButtonIsAsWideAsItWasMeasured) {
    float width = 0;
    Screen screen([&](gui::Ui& ui) {
        for (auto const& [label, minimum] :
             {std::pair("i", 0.f), {"ok", 90.f}, {"Télécharger 日本語", 90.f}}) {
            width = button_width(ui.context(), label, minimum);
            EXPECT_EQ(relief_button(ui, label, ButtonKind::Secondary, minimum).rect.width(), width);
        }
    });
    EXPECT_EQ(screen.control("i").rect.width(), 44);
    EXPECT_EQ(screen.control("ok").rect.width(), 90);
    EXPECT_GT(width, screen.text("Télécharger 日本語").width() + 23);
}

TEST(Widgets, ADisabledButtonTakesNothing) {
    int clicks = 0;
    Screen screen([&](gui::Ui& ui) {
        gui::Ui off = ui.disabled();
        clicks += relief_button(off, "Send", ButtonKind::Primary).clicked;
    });
    float const at_rest = screen.text("Send").top;
    gui::Point const middle = screen.control("Send").rect.centre();
    EXPECT_EQ(screen.press(middle).cursor, gui::Cursor::Arrow);
    screen.release(middle);
    EXPECT_EQ(clicks, 0);
    EXPECT_EQ(screen.text("Send").top, at_rest);
}

TEST(Widgets, ASwitchAsksItsOwnerToTurnItOver) {
    bool on = false, obeys = false;
    Screen screen([&](gui::Ui& ui) {
        if (switch_with_text(ui, "Subtitles", on, gui::body(14), {}).changed && obeys) on = !on;
    });
    screen.click("Subtitles");
    screen.frame();
    EXPECT_EQ(screen.control("Subtitles").access.on, false);
    obeys = true;
    screen.key(gui::Key::Tab);
    screen.key(gui::Key::Space);
    screen.frame();
    EXPECT_EQ(screen.control("Subtitles").access.on, true);
}

TEST(Widgets, AHintGivesWayToText) {
    std::string text;
    Screen screen([&](gui::Ui& ui) { text_field(ui, text, "Name"); });
    EXPECT_TRUE(screen.context.last().shows("Name"));
    screen.click("Name");
    screen.frame({gui::Typed("é📷日本")});
    EXPECT_EQ(text, "é📷日本");
    screen.frame();
    EXPECT_FALSE(screen.context.last().shows("Name"));
}
