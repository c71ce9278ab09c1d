/*
 * Checks the search of the command palette by itself, then the palette on a screen, worked by keys
 * and mouse. The search tests compare labels and points directly. On the screen the palette is
 * offered the keys before it is shown, and each command it hands back is kept as text, so a test
 * can tell both what ran and that nothing did. Which entry is selected, and whether the palette is
 * open, is read from the last frame drawn.
 */
#include "app/ui/palette/palette.h"

#include "app/ui/palette/search.h"
#include "core/i18n.h"
#include "screen.h"

#include <gmock/gmock.h>

namespace AiSelkwin::ui::test {
namespace {

using aiselkwin_core::i18n::tr;
using gui::Key;
using testing::ElementsAre;

std::vector<std::string> found(std::string_view query) {
    std::vector<std::string> labels;
    for (auto const& entry : palette::fuzzy_filter(palette::entries(), query))
        labels.push_back(entry.label);
    return labels;
}

TEST(Palette, FindsWhatFitsBestFirst) {
    auto const all = found("");
    // The count and the two ends are fixed here, so a new command means a change to this number.
    // An empty query finds every entry in its own order.
    ASSERT_EQ(all.size(), 33);
    EXPECT_EQ(all.front(), "Open the settings");
    EXPECT_EQ(all.back(), "Undo the last action");
    EXPECT_THAT(found("dark"), ElementsAre("Theme — Dark"));
    EXPECT_THAT(found("open folder"), ElementsAre("Open a folder…"));
    // Both labels hold the letters, but the first has 16 points and the second 4, as the next test
    // shows.
    EXPECT_THAT(found("sett"), ElementsAre("Open the settings", "Close the settings"));
    auto equal = found("th"); // those with equal points keep their order
    equal.resize(5);
    EXPECT_THAT(equal, ElementsAre("Theme — Auto", "Theme — Light", "Theme — Dark", "Open the settings",
                                   "Close the settings"));
    EXPECT_THAT(found("zzz"), ElementsAre());
}

TEST(Palette, CountsLettersSideBySideAndAtTheStartOfWords) {
    struct {
        std::string_view label, query;
        // No value means that the label does not fit, which is not the same as 0 points. A blank
        // query fits with 0, while "krad" has the letters of "dark" in the wrong order and does
        // not fit.
        std::optional<int> points;
    } const cases[] = {
        {"Open the settings", "sett", 16},
        {"Close the settings", "sett", 4},
        {"Open a folder…", "open folder", 45},
        {"Theme — Dark", "dark", 16},
        {"Theme — Dark", " \t ", 0},
        {"Theme — Dark", "krad", {}},
        {"ΟΔΟΣ", "οδοσ", 19},
        {"İzmir", "i\u0307z", 17}, // one letter that becomes two
    };
    for (auto const& c : cases)
        EXPECT_EQ(palette::score(c.label, c.query), c.points) << c.label << ": " << c.query;
}

// A base class and not members of PaletteScreen, because bases are built in the order listed. The
// palette thus exists before Screen receives the function that draws it.
struct UsedPalette { // there before the first frame
    palette::Palette palette;
    std::vector<std::string> run;
};

class PaletteScreen : public UsedPalette, public Screen {
public:
    PaletteScreen()
        : Screen([this](gui::Ui& ui) {
              palette.take_keys(ui.context());
              if (auto command = palette.show(ui)) run.push_back(text_of(*command));
          }) {}

    // The same keys also close the palette, so this must be called only while it is closed.
    void open() {
        frame({gui::KeyPressed{Key::K, {.ctrl = true}}});
        frame();
    }
    [[nodiscard]] bool is_open() const { return context.last().shows(tr("Palette.Keys")); }
    // The name of the first row marked as on, or an empty string when the search finds nothing.
    [[nodiscard]] std::string selected() const {
        for (auto const& control : context.last().controls)
            if (control.access.role == gui::Role::Row && control.access.on == true)
                return control.access.name;
        return {};
    }
};

TEST(Palette, IsUsedByKeyboardAlone) {
    PaletteScreen screen;
    screen.open();
    EXPECT_EQ(screen.selected(), "Open the settings");
    // Up from the first entry goes round to the last. The two Downs below go round again to the
    // first and on to the second, both within one frame.
    screen.key(Key::Up);
    screen.after(1); // the list has scrolled there
    EXPECT_EQ(screen.selected(), "Undo the last action");
    screen.frame({gui::KeyPressed{Key::Down}, gui::KeyPressed{Key::Down}});
    screen.after(1);
    EXPECT_EQ(screen.selected(), "Close the settings");
    screen.frame({gui::Typed("dar")});
    EXPECT_EQ(screen.selected(), "Theme — Dark") << "in the frame that brought the letters";
    screen.frame({gui::Typed("x")});
    EXPECT_TRUE(screen.context.last().shows(tr("Palette.Empty")));
    // With "darx" nothing is found, so Enter runs nothing and leaves the palette open. Backspace
    // brings back "dar" and its hit, which Enter then runs.
    screen.key(Key::Enter);
    EXPECT_TRUE(screen.is_open());
    screen.key(Key::Backspace);
    screen.key(Key::Enter);
    screen.frame();
    EXPECT_FALSE(screen.is_open());
    EXPECT_THAT(screen.run, ElementsAre("set_theme dark"));
}

TEST(Palette, ShowsWhatEnterWouldRunInALowWindow) {
    PaletteScreen screen;
    screen.size.height = 440; // an enlarged one on a small screen
    screen.open();
    for (int i = 0; i < 12; i++) {
        screen.key(Key::Down);
        screen.after(1);
        gui::Rect const row = screen.control(screen.selected()).rect;
        // The list may hold rows that are scrolled out of view, so the centre of the selected one
        // must lie in the visible part.
        EXPECT_TRUE(screen.control(screen.selected()).clip.contains(row.centre())) << screen.selected();
        EXPECT_LT(row.bottom, screen.size.height) << screen.selected();
    }
    EXPECT_LT(screen.text(tr("Palette.Keys")).bottom, screen.size.height);
}

TEST(Palette, ForgetsEverythingWhenItCloses) {
    PaletteScreen screen;
    std::function<void()> const ways[] = {[&] { screen.key(Key::Escape); },
                                          [&] {
                                              screen.frame({gui::KeyPressed{Key::K, {.ctrl = true}}});
                                          },
                                          [&] {
                                              screen.click(gui::Point{5, 5});
                                          }};
    for (auto const& close : ways) {
        screen.open();
        // Had the query "dark" outlived the last closing, the theme entry would be selected here
        // instead.
        EXPECT_EQ(screen.selected(), "Open the settings");
        screen.frame({gui::Typed("dark")});
        close();
        screen.frame();
        EXPECT_FALSE(screen.is_open());
    }
    EXPECT_THAT(screen.run, ElementsAre());
    screen.open();
    screen.click("Close the settings");
    EXPECT_THAT(screen.run, ElementsAre("close_settings"));
}

} // namespace
} // namespace AiSelkwin::ui::test
