#pragma once

// A window without a desktop, in real time: it draws when it asked for a frame or is woken, as the window does.

#include "app/gui/context_state.h"
#include "app/gui/ui.h"

#include <chrono>
#include <condition_variable>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::test {

class LiveScreen {
    std::mutex mutex_;
    std::condition_variable changed_;
    bool woken_ = false;
    aiselkwin_core::WakeSource wakes_{[this] {
        std::lock_guard const lock(mutex_);
        woken_ = true;
        changed_.notify_all();
    }};

public:
    LiveScreen() { context.state().wake = wakes_.wake(); }

    gui::Frame frame(std::vector<gui::Event> events = {}) {
        auto frame = context.frame({.events = std::move(events),
                                    .now = std::chrono::steady_clock::now(),
                                    .size = size,
                                    .window = window},
                                   [this](gui::Ui& ui) { draw(ui); });
        requests.insert(requests.end(), frame.requests.begin(), frame.requests.end());
        return frame;
    }

    template <class Condition> void until(Condition reached) {
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::minutes(4);
        while (true) {
            auto const next = frame().next;
            if (reached()) return;
            if (std::chrono::steady_clock::now() > deadline) break;
            std::unique_lock lock(mutex_);
            changed_.wait_until(lock, std::min(next.value_or(deadline), deadline), [this] { return woken_; });
            woken_ = false;
        }
        std::string texts;
        for (auto const& text : context.last().texts)
            texts += text.text + "\n";
        FAIL() << "it did not happen within four minutes. The window shows:\n" << texts;
    }

    [[nodiscard]] bool shows(std::string_view text) const { return context.last().shows(text); }
    void click(std::string_view name) {
        auto const* const control = context.last().named(name);
        ASSERT_TRUE(control) << name;
        gui::Point const at = control->rect.centre();
        frame({gui::PointerMoved{at}, gui::PointerPressed{at}, gui::PointerReleased{at}});
    }
    void double_click(gui::Point at) { // however slow the machine is
        window.double_click_time = std::chrono::hours(1);
        for (int i = 0; i < 2; ++i) {
            frame({gui::PointerMoved{at}, gui::PointerPressed{at}, gui::PointerReleased{at}});
            frame(); // the second click meets what the first one has led to
        }
        window.double_click_time = {};
    }
    // Whether the window was asked for something of this kind since the start.
    template <class Request> [[nodiscard]] bool asked() const {
        return std::ranges::any_of(requests,
                                   [](auto const& r) { return std::holds_alternative<Request>(r); });
    }

    gui::Size size{1280, 800};
    // Else what is pressed at once would count as one double press.
    gui::WindowState window{.double_click_time = {}};
    gui::Context context;
    std::function<void(gui::Ui&)> draw;
    std::vector<gui::WindowRequest> requests;
};

} // namespace AiSelkwin::test
