#include "app/ui/main_layout.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui {

namespace {

constexpr float margin = 20;
constexpr float title_height = 52;
constexpr float footer_height = 24;
constexpr float gap = 12;
constexpr float handle = 6;

constexpr float least_chat = 200;
constexpr float least_beside_chat = 320;
constexpr float least_browser = 120;
constexpr float least_above_browser = 200;
constexpr float folded_browser = 44;

// The upper limit may lie below the lower one in a small window; the lower one then holds.
float limited(float wanted, float least, float most) {
    return std::clamp(wanted, least, std::max(least, most));
}

} // namespace

float usual_browser_height(float window_height) {
    constexpr float least = 200, share = 0.26f;
    return std::max(least, std::round(window_height * share));
}

MainLayout main_layout(gui::Rect window, CardSizes const& wanted) {
    gui::Rect const inner = window.shrunk(margin);
    float const title_bottom = inner.top + title_height;
    float const footer_top = std::max(inner.bottom - footer_height, title_bottom);
    float const top = title_bottom + gap;
    float const bottom = std::max(footer_top - gap, top);

    MainLayout layout;
    layout.title = {inner.left, inner.top, inner.right, title_bottom};
    layout.footer = {inner.left, footer_top, inner.right, std::max(inner.bottom, footer_top)};

    float right = inner.right; // of the column that holds the player
    if (wanted.chat_width) {
        float const width =
            limited(*wanted.chat_width, least_chat, inner.width() - handle - least_beside_chat);
        float const chat_left = std::max(inner.right - width, inner.left);
        right = std::max(chat_left - handle, inner.left);
        layout.chat_handle = {right, top, chat_left, bottom};
        layout.chat = {chat_left, top, inner.right, bottom};
    }
    float player_bottom = bottom;
    if (wanted.browser_height) {
        float const room = bottom - top;
        float const height = wanted.browser_folded ? std::min(room, folded_browser)
                                                   : limited(*wanted.browser_height, least_browser,
                                                             room - handle - least_above_browser);
        float const browser_top = std::max(bottom - height, top);
        player_bottom = std::max(browser_top - handle, top);
        layout.browser_handle = {inner.left, player_bottom, right, browser_top};
        layout.browser = {inner.left, browser_top, right, bottom};
    }
    layout.player = {inner.left, top, right, player_bottom};
    return layout;
}

} // namespace AiSelkwin::ui
