#pragma once

// The program's start with a film. Looking into it needs no window, and the first decoder neither that nor what
// is found, only a guess at the size in which the window will show it: all three begin at the same time.

#include "core/player/opened_video.h"

namespace aiselkwin_core::player {

struct FirstPictures {
    VideoPipeRequest request;
    VideoPipe pipe;
};

class OpeningAhead {
public:
    OpeningAhead(opening::Question question, Duration from, PixelSize room);

    [[nodiscard]] std::filesystem::path const& video() const { return question_.video; }
    // What opening::open answers, and how it reports: waits for it, once.
    opening::Answer answer(Sender<opening::IsThere> const& progress, CancelToken const& cancel);
    // After the answer. None where it has no picture.
    [[nodiscard]] std::optional<FirstPictures> take_pictures() { return std::exchange(pictures_, {}); }

private:
    struct Found {
        opening::Answer answer;
        std::optional<FirstPictures> pictures{};
    };
    opening::Question question_;
    Receiver<opening::IsThere> is_there_;
    Receiver<Found> found_;
    std::optional<FirstPictures> pictures_;
};

} // namespace aiselkwin_core::player
