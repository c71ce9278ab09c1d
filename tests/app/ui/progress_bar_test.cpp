/*
 * Draws a progress bar in a headless screen and checks the percentage it reports and whether it
 * asks for more frames.
 */
#include "app/ui/look/progress_bar.h"
#include "screen.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using ui::test::Screen;

TEST(ProgressBar, SaysHowFarTheWorkIs) {
    struct {
        std::optional<float> fraction;
        // Fractions are held between 0 and 1 before they become percent, and without a fraction no
        // range is given.
        std::optional<double> said;
    } const cases[] = {{0.5f, 50}, {1.7f, 100}, {-0.2f, 0}, {{}, {}}};
    for (auto const& c : cases) {
        Screen const screen([&](gui::Ui& ui) {
            ui::progress_bar::show(ui, gui::Rect::at({10, 10}, {200, 8}), "Download", c.fraction);
        });
        auto const range = screen.control("Download").access.range;
        EXPECT_EQ(range ? std::optional(range->value) : std::nullopt, c.said);
    }
}

TEST(ProgressBar, MovesOnlyWhileItIsSeen) {
    float top = 10;
    Screen screen([&](gui::Ui& ui) {
        ui::progress_bar::show(ui, gui::Rect::at({10, top}, {200, 8}), "Download", {});
    });
    EXPECT_TRUE(screen.after(1).next);
    top = 700; // below the window
    // This frame moves the bar out of sight, and the next must ask for none.
    screen.after(1);
    EXPECT_FALSE(screen.after(1).next);
}
