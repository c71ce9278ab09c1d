#pragma once

// The one short notice near the top of the window. It goes away by itself; a newer one replaces it.

#include "app/gui/ui.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::ui::toast {

// An API key that could not be stored. Writes of one provider's key are numbered; a newer one makes this
// failure pointless.
struct FailedKeyWrite {
    std::shared_ptr<std::atomic<std::uint64_t> const> newest;
    std::uint64_t number = 0;

    [[nodiscard]] bool superseded() const { return *newest != number; }
};

class Toast {
public:
    void set(std::string text, gui::Instant now);
    // One notice stands for all keys that failed while it shows.
    void show_key_not_saved(std::vector<FailedKeyWrite> failed, std::string_view reason, gui::Instant now);
    // Takes that notice away once each of its keys is being stored anew.
    void drop_superseded();

    void draw(gui::Ui const& window);
    [[nodiscard]] bool free(gui::Instant now) const { return !shown_ || now >= shown_->until; }

private:
    struct Shown {
        std::string text;
        gui::Instant until;
        std::vector<FailedKeyWrite> failed{};
    };
    std::optional<Shown> shown_;
};

} // namespace AiSelkwin::ui::toast
