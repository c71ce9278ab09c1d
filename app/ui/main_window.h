#pragma once

// The main page: the program's name and brand, the cards of player, file browser and chat with the handles
// that divide them, the footer, the keyboard's shortcuts and their list. The player's keys are the table
// transport_shortcuts() in main_window.cpp.

#include "app/ui/main_layout.h"
#include "app/ui/player/player_view.h"

#include <functional>

namespace AiSelkwin::ui {

constexpr float usual_chat_width = 380;

enum class FoldWish : std::uint8_t { Stay, Fold };

// What fills the cards beside the player. One that is missing takes no room.
struct SideViews {
    session::Ffmpeg::Presence ffmpeg{}; // named in the footer
    std::function<void(gui::Ui&)> chat{};
    gui::Id composer{}; // in the chat
    std::function<FoldWish(gui::Ui&)> browser{};
    std::function<void()> refresh_folder{}; // F5
    std::function<void()> open_settings{};
    std::function<void()> open_log{};
    std::function<void(gui::Ui const& window, gui::Rect place)> works{}; // how far they are, in the footer
};

// Where the player stands in a window of this size as long as nobody has moved anything.
gui::Rect usual_player_area(gui::Size window);

class MainWindow {
public:
    MainLayout show(gui::Ui const& window, PlayerView& player, SideViews const& side);

private:
    void take_shortcuts(gui::Ui const& window, PlayerView& player, SideViews const& side);
    bool take_shortcut(gui::Context& context, gui::KeyPressed const& press, PlayerView& player,
                       SideViews const& side);
    void show_browser(gui::Ui const& window, MainLayout const& layout, bool folded, SideViews const& side);
    void show_help(gui::Ui const& window);

    bool help_open_ = false;
    // As wanted: what the window has room for is decided anew in every frame.
    float chat_width_ = usual_chat_width;
    std::optional<float> browser_height_; // none: the usual
    std::optional<bool> browser_folded_;  // none: folded while the window is low
};

// What tells the user that dragged files may be dropped.
void show_drop_veil(gui::Ui const& window);

} // namespace AiSelkwin::ui
