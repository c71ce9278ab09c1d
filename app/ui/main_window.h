#pragma once

// The main page: the program's name and brand, the player's card, the footer, the keyboard's shortcuts and
// their list. The chat and the file browser have their places in the layout.

#include "app/ui/main_layout.h"
#include "app/ui/player/player_view.h"

namespace AiSelkwin::ui {

class MainWindow {
public:
    MainLayout show(gui::Ui const& window, PlayerView& player);

private:
    void take_shortcuts(gui::Ui const& window, PlayerView& player);
    bool take_shortcut(gui::Context& context, gui::KeyPressed const& press, PlayerView& player);
    void show_help(gui::Ui const& window);

    bool help_open_ = false;
};

// What tells the user that dragged files may be dropped.
void show_drop_veil(gui::Ui const& window);

} // namespace AiSelkwin::ui
