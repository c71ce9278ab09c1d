#pragma once

// The program's window. It feeds a Context with what the user does, shows what the views paint, and draws a
// frame only for a reason: input, a wake-up, a deadline that a view set.

#include "app/gui/context.h"

#include <expected>
#include <functional>
#include <memory>
#include <string>

namespace AiSelkwin::gui {

constexpr Size room_for_frame{32, 80}; // and for the desktop's panels, beside the window on its screen

struct WindowOptions {
    std::string title{};
    Size size{1093, 614};
    Size smallest{0, 0};             // where the screen has room for it
    std::optional<Point> position{}; // of the frame's corner
    std::optional<Picture> icon{};
    // Asked when the user or the program wants to close the window. After "no" it stays until it is asked
    // again.
    std::function<bool()> may_close{};
};

// Processor time of the last frame on this thread: the views with the kit, and handing the shapes over.
struct FrameCost {
    Seconds views{};
    Seconds drawing{};
};

struct NoGraphics { // the window cannot be drawn on this machine
    std::string reason;
};
std::string to_text(NoGraphics const& error);

class Window {
public:
    Window(Context& context, WindowOptions options, std::function<void(Ui&)> draw);
    ~Window();
    Window(Window const&) = delete;
    Window& operator=(Window const&) = delete;

    [[nodiscard]] std::expected<void, NoGraphics> show();
    [[nodiscard]] aiselkwin_core::Wake closer() const; // closes it, from any thread
    [[nodiscard]] FrameCost cost() const;
    [[nodiscard]] std::uint64_t frames() const;      // drawn so far
    [[nodiscard]] std::string graphics_card() const; // as its driver names it; empty until the window shows

    struct Parts;

private:
    std::unique_ptr<Parts> parts_;
};

} // namespace AiSelkwin::gui
