#pragma once

// How the main window is divided: a title row, cards under it, a footer. Cards that are not there take no
// room.

#include "app/gui/geometry.h"

#include <cstdint>
#include <optional>

namespace AiSelkwin::ui {

// In a lower window the file browser folds by itself: it has no room, or leaves a film none that is worth watching.
constexpr float lowest_unfolded = 600;
constexpr float lowest_unfolded_with_film = 720;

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
    bool film = false; // one is open, or about to be
    enum class Browser : std::uint8_t { None, Folded, Open } browser = Browser::None;
    std::optional<float> browser_height; // wanted; none: the usual
    std::optional<float> chat_width;     // wanted; none: there is no chat
};

MainLayout main_layout(gui::Rect window, CardSizes const& wanted);

} // namespace AiSelkwin::ui
