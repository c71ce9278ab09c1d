#pragma once

// Carries a video's decoded pictures to the window. The decoder is started, read and ended on a thread of its
// own, so that none of it makes the window wait.

#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/player/video_pipe.h"

#include <atomic>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace AiSelkwin::ui {

class VideoFeed {
public:
    [[nodiscard]] static std::expected<VideoFeed, aiselkwin_core::ThreadError>
    start(aiselkwin_core::player::VideoPipeRequest request, aiselkwin_core::Wake wake);
    VideoFeed(VideoFeed&&) noexcept = default;
    VideoFeed& operator=(VideoFeed&& other) noexcept;
    ~VideoFeed(); // the decoder ends by itself, within milliseconds

    // Never waits. After "nothing yet" the window is woken when there is a picture.
    [[nodiscard]] std::expected<aiselkwin_core::player::VideoFrame, aiselkwin_core::Nothing> next();
    [[nodiscard]] bool delivered() const { return delivered_; }
    [[nodiscard]] std::optional<std::string> failure() const; // settled once it is closed

private:
    struct Shared {
        std::atomic<bool> hungry = true;
        std::mutex mutex;
        std::optional<std::string> failure;
        void fail(std::string text);
    };
    VideoFeed() = default;
    static void run(aiselkwin_core::player::VideoPipeRequest const& request, Shared& shared,
                    aiselkwin_core::Sender<aiselkwin_core::player::VideoFrame> const& pictures,
                    aiselkwin_core::Wake const& wake, aiselkwin_core::CancelToken const& stop);

    std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
    aiselkwin_core::Receiver<aiselkwin_core::player::VideoFrame> pictures_;
    aiselkwin_core::CancelFlag stop_;
    bool delivered_ = false;
};

} // namespace AiSelkwin::ui
