#pragma once

// The one short notice near the top of the window. It goes away by itself; a newer one replaces it.

#include "app/gui/ui.h"

#include <optional>
#include <string>

namespace AiSelkwin::shell {

class Toast {
public:
    void set(std::string text, gui::Instant now);
    void draw(gui::Ui const& window);
    [[nodiscard]] bool free(gui::Instant now) const { return !shown_ || now >= shown_->until; }

private:
    struct Shown {
        std::string text;
        gui::Instant until;
    };
    std::optional<Shown> shown_;
};

} // namespace AiSelkwin::shell
