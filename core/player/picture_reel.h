#pragma once

// The pictures around the one on the screen, in their order: those that wait for their time, and some that
// were shown just now, so that stepping back and forth needs no decoder.

#include "core/player/video_frame.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>

namespace aiselkwin_core::player {

class PictureReel {
public:
    // Shared, so that an upload may still read a picture when the next one is on screen.
    using Picture = std::shared_ptr<VideoFrame const>;

    // Of a feed whose pictures bear this tag. What is on the screen stays there until one of them comes.
    void begin(std::uint64_t tag);
    void push(Picture picture);

    bool show_next();
    bool show_previous();
    void pass();        // the next one, without showing it
    bool show_passed(); // the last of those

    [[nodiscard]] Picture const& shown() const { return shown_; }
    [[nodiscard]] bool shows_current() const { return shown_ && shown_->tag == tag_; }
    [[nodiscard]] std::size_t waiting() const { return pictures_.size() - next_; }
    [[nodiscard]] Picture const& next() const { return pictures_[next_]; }   // when one waits
    [[nodiscard]] Picture const& first() const { return pictures_.front(); } // when one is there
    [[nodiscard]] Picture const& last() const { return pictures_.back(); }   // when one is there
    [[nodiscard]] std::size_t kept() const; // how many remain behind the next one

private:
    std::uint64_t tag_ = 0;
    std::deque<Picture> pictures_;
    std::size_t next_ = 0; // the first that waits
    Picture shown_;
};

} // namespace aiselkwin_core::player
