/*
 * Passes decoded pictures from a video pipe to the window through a channel. start() makes the
 * channel and gives its sending end to a worker thread, where run() forwards frames until the pipe
 * ends or a stop is requested. The window collects them with next(), and the hungry flag in Shared
 * tells the worker that a wake is due. A failure text is written before the channel closes, so it
 * is final by then.
 */
#include "app/ui/player/video_feed.h"

#include "core/base/log.h"
#include "core/base/thread.h"

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

namespace {
constexpr log::Logger logger{"AiSelkwin::ui::player_view"};
}

std::expected<VideoFeed, ThreadError> VideoFeed::start(player::VideoPipeRequest request, Wake wake) {
    VideoFeed feed;
    auto [sender, receiver] = channel<player::VideoFrame>({}, 1);
    feed.pictures_ = std::move(receiver);
    // The worker co-owns Shared, so the flag and the mutex outlive a feed that is dropped while
    // run() is still busy.
    auto const thread = start_thread("player-feed", [request = std::move(request), shared = feed.shared_,
                                                     sender = std::move(sender), wake,
                                                     stop = feed.stop_.get_token()]() mutable {
        try {
            run(request, *shared, sender, wake, stop);
        } catch (Cancelled const&) { // the window has another feed by now
        }
        sender.close();
        wake();
    });
    if (!thread) return std::unexpected(thread.error());
    return feed;
}

void VideoFeed::run(player::VideoPipeRequest const& request, Shared& shared,
                    Sender<player::VideoFrame> const& pictures, Wake const& wake, CancelToken const& stop) {
    auto pipe = player::VideoPipe::start(request, player::PictureFormat::Yuv420p);
    if (!pipe) {
        logger.warn("the video pipe could not start ({})", pipe.error().detail);
        shared.fail(pipe.error().detail);
        return;
    }
    while (auto picture = pipe->frames().receive(stop)) {
        if (!pictures.send(std::move(*picture), stop)) return;
        // Comes after the send, so that the woken window finds the picture, and wakes once per
        // wish rather than once per frame.
        if (shared.hungry.exchange(false)) wake();
    }
    if (auto failure = pipe->failure_text()) shared.fail(std::move(*failure));
}

void VideoFeed::Shared::fail(std::string text) {
    std::lock_guard const lock(mutex);
    failure = std::move(text);
}

VideoFeed& VideoFeed::operator=(VideoFeed&& other) noexcept {
    if (this == &other) return *this;
    stop_.request_stop();
    shared_ = std::move(other.shared_);
    pictures_ = std::move(other.pictures_);
    // The emptied feed gets a flag without a stop state; otherwise its destructor would stop the
    // thread that now serves this feed.
    stop_ = std::exchange(other.stop_, CancelFlag(std::nostopstate));
    delivered_ = other.delivered_;
    return *this;
}

VideoFeed::~VideoFeed() {
    stop_.request_stop();
}

std::expected<player::VideoFrame, Nothing> VideoFeed::next() {
    auto picture = pictures_.try_receive();
    if (!picture && picture.error() == Nothing::Yet) {
        // Set before the second look: a frame sent since the first one may have found hungry false
        // and woken nobody.
        shared_->hungry = true;
        picture = pictures_.try_receive(); // one may have come before the thread could see the wish
    }
    delivered_ = delivered_ || picture;
    return picture;
}

std::optional<std::string> VideoFeed::failure() const {
    std::lock_guard const lock(shared_->mutex);
    return shared_->failure;
}

} // namespace AiSelkwin::ui
