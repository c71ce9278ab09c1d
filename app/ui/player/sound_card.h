#pragma once

// The player's connection to the sound card, which opens while the window is already in use, and the volume
// that holds for whatever card there is.

#include "app/gui/context.h"
#include "core/base/channel.h"
#include "core/player/sound_feed.h"

#include <cstdint>
#include <optional>

namespace AiSelkwin::ui {

class PlayerSound {
public:
    using Link = aiselkwin_core::player::SoundLink;
    using Answer = aiselkwin_core::Receiver<std::optional<Link>>;

    void await(Answer answer);
    [[nodiscard]] std::optional<Link> poll(gui::Context& context); // the link that has just arrived
    [[nodiscard]] std::optional<Link> const& link() const { return link_; }
    // True when a new sound card has to be opened: the last one is gone, or there was none.
    [[nodiscard]] bool renew();

    void set_volume(std::uint8_t percent);
    [[nodiscard]] std::uint8_t volume() const { return volume_; }

private:
    std::optional<Answer> answer_;
    std::optional<gui::Instant> waiting_since_;
    std::optional<Link> link_;
    bool had_none_ = false;
    std::uint8_t volume_ = aiselkwin_core::player::default_volume;
};

} // namespace AiSelkwin::ui
