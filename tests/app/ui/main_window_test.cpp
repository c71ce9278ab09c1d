#include "app/ui/main_window.h"

#include "player_screen.h"
#include "tests/support/media.h"

namespace AiSelkwin::ui::test {

TEST(MainWindow, CarriesOutEveryKeyInTheOrderTyped) {
    PlayerScreen screen;
    MainWindow main;
    screen.draw = [&](gui::Ui& ui) {
        theme::install_tokens(ui.context(), false);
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

} // namespace AiSelkwin::ui::test
