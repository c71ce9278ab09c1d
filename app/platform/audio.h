#pragma once

// The sound card, as the player sees it: a link that takes samples and tells how far they have been played.
// Opening a device can take long, so it happens on a thread of its own; the window gets the link when there
// is one.

#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/player/sound_feed.h"

#include <atomic>
#include <memory>
#include <optional>

namespace AiSelkwin::platform::audio {

struct Closed {}; // never sent: the closing of its channel says that an output is gone

class SoundOutput {
public:
    using Link = std::optional<aiselkwin_core::player::SoundLink>; // none: no device could be opened

    // Opens the system's default device, at the latest two seconds after it was asked to: until then it waits
    // for the output that it replaces to be closed.
    explicit SoundOutput(aiselkwin_core::Wake wake, aiselkwin_core::Receiver<Closed> previous = {});
    // Waits for the device to close, but not for one that is still opening: that one closes by itself.
    ~SoundOutput();
    SoundOutput(SoundOutput&&) noexcept = default;
    SoundOutput& operator=(SoundOutput&&) = delete;

    aiselkwin_core::Receiver<Link> link; // gives one answer

private:
    static void run(std::atomic<bool>& opened, aiselkwin_core::Sender<Link> answer,
                    aiselkwin_core::Receiver<Closed> stop, aiselkwin_core::Receiver<Closed> previous);
    std::shared_ptr<std::atomic<bool>> opened_ = std::make_shared<std::atomic<bool>>(false); // or given up
    aiselkwin_core::Sender<Closed> running_;
    std::optional<aiselkwin_core::Thread> thread_;
};

} // namespace AiSelkwin::platform::audio
