#pragma once

// The player's card without a window, in real time: it is drawn when it asks for a frame or is woken, as the
// window does it.

#include "app/ui/look/theme.h"
#include "app/ui/player/loaded_video.h"
#include "app/ui/player/player_view.h"

#include <condition_variable>
#include <gtest/gtest.h>
#include <mutex>

namespace AiSelkwin::ui::test {

class PlayerScreen {
    std::mutex mutex_;
    std::condition_variable changed_;
    bool woken_ = false;
    aiselkwin_core::WakeSource wakes_{[this] {
        std::lock_guard const lock(mutex_);
        woken_ = true;
        changed_.notify_all();
    }};

public:
    explicit PlayerScreen(std::optional<std::filesystem::path> markers = {})
        : player(wakes_.wake(), std::move(markers)) {}

    gui::Frame frame(std::vector<gui::Event> events = {}) {
        return context.frame(
            {.events = std::move(events), .now = std::chrono::steady_clock::now(), .size = size},
            [this](gui::Ui& ui) {
                theme::install_tokens(ui.context(), false);
                player.show(ui);
            });
    }

    template <class Condition> void until(Condition reached) {
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (true) {
            auto const next = frame().next;
            if (reached()) return;
            if (std::chrono::steady_clock::now() > deadline) break;
            std::unique_lock lock(mutex_);
            changed_.wait_until(lock, std::min(next.value_or(deadline), deadline), [this] { return woken_; });
            woken_ = false;
        }
        FAIL() << "it did not happen within a minute";
    }

    void open(std::filesystem::path const& video, std::vector<TransportCommand> commands = {}) {
        player.request_open({.video = video, .commands_after_open = std::move(commands)});
        until([this] { return !std::holds_alternative<open_status::Opening>(player.open_status()); });
    }
    [[nodiscard]] bool is_loaded() const {
        return std::holds_alternative<open_status::Loaded>(player.open_status());
    }
    [[nodiscard]] bool shows(std::string_view text) const { return context.last().shows(text); }
    void click(std::string_view name) {
        auto const* const control = context.last().named(name);
        ASSERT_TRUE(control) << name;
        gui::Point const at = control->rect.centre();
        frame({gui::PointerMoved{at}, gui::PointerPressed{at}, gui::PointerReleased{at}});
    }

    gui::Size size{800, 600};
    gui::Context context;
    PlayerView player;
};

} // namespace AiSelkwin::ui::test
