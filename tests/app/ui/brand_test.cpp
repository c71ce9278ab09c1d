/*
 * Checks the line that names the maker, where a click on its first word must ask for one link, and
 * the logo's reduction, which must weigh colours by their opacity.
 */
#include "app/ui/look/brand.h"
#include "screen.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using ui::test::Screen;

TEST(Brand, OpensTheMakersSiteAlsoFromTheWordBeforeTheButton) {
    std::size_t links = 0;
    Screen screen([](gui::Ui& ui) { ui::brand::show_brand(ui); });
    auto const line = screen.control("by Quorbis").rect;
    EXPECT_GT(line.width(), 0);
    gui::Point const word{line.left + 3, line.centre().y};
    auto const frame = screen.frame({gui::PointerPressed{word}, gui::PointerReleased{word}});
    for (auto const& request : frame.requests)
        links += std::holds_alternative<gui::OpenLink>(request);
    EXPECT_EQ(links, 1u);
}

TEST(Brand, ShrinksTheLogoWithoutADarkSeam) {
    ASSERT_TRUE(ui::brand::logo());
    // Two by two pixels: red, nothing, half red, nothing. Black, which nothing is made of, must not show.
    gui::Picture const picture{2, 2, {200, 0, 0, 255, 0, 0, 0, 0, 200, 0, 0, 127, 0, 0, 0, 0}};
    // The opacity is the mean of 255, 0, 127 and 0, cut down to 95. The red stays 200 because
    // clear pixels have no weight; a plain mean would darken it to 100.
    EXPECT_EQ(ui::brand::shrunk(picture, 1).pixels, (std::vector<std::uint8_t>{200, 0, 0, 95}));
    EXPECT_EQ(ui::brand::shrunk(picture, 2).pixels, picture.pixels);
}
