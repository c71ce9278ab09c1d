#pragma once

// How the main window is divided: a title row, cards under it, a footer. Cards that are not there take no
// room.

#include "app/gui/geometry.h"

#include <optional>

namespace AiSelkwin::ui {

constexpr float lowest_unfolded = 600; // a lower window has no room for the file browser

struct MainLayout {
    gui::Rect title;
    gui::Rect player;
    gui::Rect browser_handle; // between the player and the file browser under it
    gui::Rect browser;
    gui::Rect chat_handle; // between those two and the chat beside them
    gui::Rect chat;
    gui::Rect footer;
};

struct CardSizes {
    std::optional<float> browser_height; // wanted; none: there is no file browser
    bool browser_folded = false;
    std::optional<float> chat_width; // wanted; none: there is no chat
};

MainLayout main_layout(gui::Rect window, CardSizes const& wanted);

} // namespace AiSelkwin::ui
