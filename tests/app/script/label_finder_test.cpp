/*
 * Draws the same word in several places of one 800 by 600 frame and checks that the search for
 * text centres returns just the two that count as visible.
 */
#include "app/gui/ui.h"
#include "app/script/label_finder.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using gui::Rect;

TEST(LabelFinder, FindsWhatIsReallyInSight) {
    gui::Context context;
    context.frame({.size = {800, 600}}, [](gui::Ui& ui) {
        auto const show = [](gui::Ui const& area, std::string_view text, gui::Point at) {
            area.painter().text(at, area.layout(text, gui::body(15)), gui::black);
        };
        show(ui, "Compare", {100, 100});
        // Holds the word but is not equal to it, so it is no match.
        show(ui, "Compare versions", {100, 200});
        show(ui, "Compare", {300, 590}); // mostly below the window
        // The clip ends at 300 and the text starts at 320, so none of it shows.
        show(ui.clipped({0, 0, 800, 300}), "Compare", {100, 320});
        (void)ui.popup("menu", {400, 100, 600, 300}, {}, [&](gui::Ui& menu) {
            show(menu, "Compare", {420, 120});
        });
        show(ui.child({500, 400, 700, 500}, "child"), "Compare", {500, 400});
    });
    auto const found = script::collect_text_centres(context.last(), "Compare");
    ASSERT_EQ(found.size(), 2u);
    EXPECT_TRUE((Rect{100, 100, 170, 125}).contains(found[0]));
    EXPECT_TRUE((Rect{500, 400, 570, 425}).contains(found[1]));
}
