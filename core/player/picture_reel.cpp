/*
 * Keeps the pictures in one deque, split by next_: those before it were shown or passed, those
 * from it on still wait. Stepping moves the index and shares a pointer, while pass() also drops
 * the oldest from the front and lowers next_ with each, so that it still points at the same
 * picture.
 */
#include "core/player/picture_reel.h"

#include <algorithm>
#include <utility>

namespace aiselkwin_core::player {

void PictureReel::begin(std::uint64_t tag) {
    tag_ = tag;
    pictures_.clear();
    next_ = 0;
}

void PictureReel::push(Picture picture) {
    pictures_.push_back(std::move(picture));
}

bool PictureReel::show_next() {
    if (waiting() == 0) return false;
    shown_ = pictures_[next_];
    pass();
    return true;
}

bool PictureReel::show_previous() {
    // The last one passed lies at next_ - 1, so a step back needs two: with next_ at 3, it becomes
    // 2 and picture 1 is shown.
    if (next_ < 2) return false;
    shown_ = pictures_[--next_ - 1];
    return true;
}

void PictureReel::pass() {
    ++next_;
    for (; next_ > kept(); --next_)
        pictures_.pop_front();
}

bool PictureReel::show_passed() {
    if (next_ == 0) return false;
    shown_ = pictures_[next_ - 1];
    return true;
}

// Two seconds of a small window's pictures, and fewer of large ones.
std::size_t PictureReel::kept() const {
    constexpr std::size_t most_bytes = 48'000'000;
    auto const size = pictures_.empty() ? 0 : pictures_.front()->pixels.bytes().size();
    // Pictures of 4,000,000 bytes give 12. The lower bound of 2 is what show_previous needs.
    return std::clamp<std::size_t>(most_bytes / std::max<std::size_t>(size, 1), 2, 50);
}

} // namespace aiselkwin_core::player
