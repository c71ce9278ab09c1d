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

// Until the user drags it, the file browser has what a wide film leaves that fills the column. Where the film is
// short of height itself, the browser still shows some rows. Without a film it leads to one.
float usual_browser(float column_width, float room, bool film) {
    constexpr float beside_picture = 36, below_picture = 122; // margins, and the player's controls
    constexpr float least = 200, share = 0.28f, share_without_film = 0.56f;
    if (!film) return std::round(share_without_film * room);
    float const player = (column_width - beside_picture) * 9 / 16 + below_picture;
    return std::round(std::max({least, share * room, room - handle - player}));
}

} // namespace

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
    if (wanted.browser != CardSizes::Browser::None) {
        float const room = bottom - top;
        float const open_height =
            limited(wanted.browser_height.value_or(usual_browser(right - inner.left, room, wanted.film)),
                    least_browser, room - handle - least_above_browser);
        float const height =
            wanted.browser == CardSizes::Browser::Folded ? std::min(room, folded_browser) : open_height;
        float const browser_top = std::max(bottom - height, top);
        player_bottom = std::max(browser_top - handle, top);
        layout.browser_handle = {inner.left, player_bottom, right, browser_top};
        layout.browser = {inner.left, browser_top, right, bottom};
    }
    layout.player = {inner.left, top, right, player_bottom};
    return layout;
}

} // namespace AiSelkwin::ui
