#pragma once

// The player's card without a window, in real time.

#include "app/ui/look/theme.h"
#include "app/ui/player/loaded_video.h"
#include "app/ui/player/player_view.h"
#include "tests/support/live_screen.h"

namespace AiSelkwin::ui::test {

class PlayerScreen : public AiSelkwin::test::LiveScreen {
public:
    explicit PlayerScreen(std::optional<std::filesystem::path> markers = {})
        : player(context.wake(), wishes, ffmpeg,
                 std::make_shared<PlayerView::MarkersStore>(std::move(markers))) {
        size = {800, 600};
        draw = [this](gui::Ui& ui) {
            theme::install_tokens(ui.context(), false);
            step();
            player.show(ui);
        };
    }

    void step() { // what the application does before it draws a page
        ffmpeg.take_in();
        player.step(context);
    }
    void open(std::filesystem::path const& video, std::vector<TransportCommand> commands = {}) {
        player.request_open({.video = video, .commands_after_open = std::move(commands)});
        until([this] { return !std::holds_alternative<open_status::Opening>(player.open_status()); });
    }
    [[nodiscard]] bool is_loaded() const {
        return std::holds_alternative<open_status::Loaded>(player.open_status());
    }

    // What the player has wished for since the last call: the last of these wishes.
    template <class Wish> std::optional<Wish> wished() {
        std::optional<Wish> last;
        for (auto const& wish : wishes.take())
            if (auto const* const found = std::get_if<Wish>(&wish)) last = *found;
        return last;
    }

    session::Wishes wishes;
    session::Ffmpeg ffmpeg{context.wake(), wishes};
    PlayerView player;
};

} // namespace AiSelkwin::ui::test
