/*
 * Draws the main window around a player and checks how it shares out keys and room. Each test sets
 * a draw function that installs the theme, steps the player and only then shows the window; the
 * file browser and the chat are passed in as callbacks. Events go in through frame, and their
 * effect is read after drawing from the markers, the layout or a flag set by a callback. The draw
 * functions refer to locals of their test, so those must outlive the last frame.
 */
#include "app/ui/main_window.h"

#include "app/gui/list.h"
#include "core/i18n.h"
#include "player_screen.h"
#include "tests/support/media.h"

namespace AiSelkwin::ui::test {

TEST(MainWindow, CarriesOutEveryKeyInTheOrderTyped) {
    PlayerScreen screen;
    MainWindow main;
    screen.draw = [&](gui::Ui& ui) {
        theme::install_tokens(ui.context(), false);
        screen.step();
        main.show(ui, screen.player, {});
    };
    screen.open(aiselkwin_tests::small_film());
    using gui::Key;
    std::vector<gui::Event> typed; // all of it before the next frame, as on a busy machine
    for (Key const key : {Key::Period, Key::Period, Key::I, Key::Period, Key::Period, Key::Period, Key::O})
        typed.push_back(gui::KeyPressed{key});
    screen.frame(std::move(typed));
    screen.frame();
    auto const& playback = screen.player.loaded()->playback.controller();
    EXPECT_EQ(screen.player.loaded()->markers.start, playback.start_of_frame(2));
    EXPECT_EQ(screen.player.loaded()->markers.end, playback.start_of_frame(5));
}

TEST(MainWindow, AFilmOpenedFromTheListPlaysAndSeeksWithoutLeavingIt) {
    PlayerScreen screen;
    MainWindow main;
    gui::ListOutcome files;
    auto const browser = [&](gui::Ui& ui) {
        // A plain list of three rows takes the place of the browser, and its outcome is kept for
        // the checks below.
        files = gui::list(
            ui, ui.rect(), "files", {.name = "Files", .rows = 3},
            [](std::size_t i) {
                return gui::ListRow{i, "film " + std::to_string(i)};
            },
            [](gui::Ui&, gui::Response const&, std::size_t) {});
        return FoldWish::Stay;
    };
    screen.draw = [&](gui::Ui& ui) {
        theme::install_tokens(ui.context(), false);
        screen.step();
        main.show(ui, screen.player, {.browser = browser});
    };
    screen.size = {1280, 800};
    screen.open(aiselkwin_tests::small_film());
    screen.click("film 0");
    using gui::Key;
    // Both keys arrive while the list has the focus. End belongs to the list and moves it to place
    // 2, the last of three rows. Space goes past it to the player.
    screen.frame({gui::KeyPressed{Key::End}, gui::KeyPressed{Key::Space}});
    EXPECT_TRUE(files.response.focused);
    EXPECT_EQ(files.place, 2u) << "the list's own key";
    EXPECT_TRUE(screen.player.loaded()->playback.controller().wants_to_play());
}

TEST(MainWindow, AFilmInALowWindowHasTheRoomOfTheFileBrowserUntilTheUserWantsThat) {
    PlayerScreen screen;
    MainWindow main;
    bool browser_shown = false;
    screen.draw = [&](gui::Ui& ui) {
        theme::install_tokens(ui.context(), false);
        // Cleared in each frame, so the flag tells of the last frame and not of an earlier one.
        browser_shown = false;
        screen.step();
        main.show(ui, screen.player, {.browser = [&](gui::Ui&) {
                      browser_shown = true;
                      return FoldWish::Stay;
                  }});
    };
    screen.size = {1093, 614}; // a new user's
    screen.frame();
    EXPECT_TRUE(browser_shown) << "without a film it leads to one";
    screen.open(aiselkwin_tests::small_film());
    screen.frame();
    EXPECT_FALSE(browser_shown);
    screen.click(aiselkwin_core::i18n::tr("FileBrowser.Unfold"));
    screen.frame();
    EXPECT_TRUE(browser_shown);
}

TEST(MainWindow, TheLinesBetweenTheCardsMoveByMouseAndKeyboard) {
    PlayerScreen screen;
    MainWindow main;
    MainLayout layout;
    screen.draw = [&](gui::Ui& ui) {
        theme::install_tokens(ui.context(), false);
        screen.step();
        layout = main.show(ui, screen.player,
                           {.chat = [](gui::Ui&) {}, .browser = [](gui::Ui&) { return FoldWish::Stay; }});
    };
    screen.size = {1280, 800};
    screen.frame();
    auto const before = layout;
    // Press, move and release come in frames of their own, so that the handle is held before the
    // pointer moves. It uses the layout of the latest frame.
    auto const drag = [&](gui::Point from, gui::Point way) {
        screen.frame({gui::PointerMoved{from}, gui::PointerPressed{from}});
        screen.frame({gui::PointerMoved{from + way}});
        screen.frame({gui::PointerReleased{from + way}});
    };
    // The chat lies to the right of its handle, so 50 to the left makes it about 50 wider.
    drag(layout.chat_handle.centre(), {-50, 0});
    drag(layout.browser_handle.centre(), {0, 5000}); // beyond what the window has room for
    EXPECT_NEAR(layout.chat.width(), before.chat.width() + 50, 3);
    EXPECT_LT(layout.browser.height(), before.browser.height());

    auto const dragged = layout;
    auto const push = [&](std::string_view card, gui::Key key) {
        screen.context.focus(screen.context.last().named(card)->id);
        screen.frame();
        screen.frame({gui::KeyPressed{key}});
        screen.frame();
    };
    // The arrows move the line itself, as the mouse does: Right makes the chat narrower, and Up
    // makes the browser higher.
    push(aiselkwin_core::i18n::tr("Nav.ChatWidth"), gui::Key::Right);
    push(aiselkwin_core::i18n::tr("Nav.BrowserHeight"), gui::Key::Up);
    EXPECT_LT(layout.chat.width(), dragged.chat.width());
    EXPECT_GT(layout.browser.height(), dragged.browser.height());
}

} // namespace AiSelkwin::ui::test
