#pragma once

// What the window does with a controller, without a window: it runs the picture feed, plays the part of the
// sound card, and lets time pass as fast as ffmpeg delivers.

#include "core/player/controller.h"
#include "core/player/video_pipe.h"

#include <chrono>
#include <optional>
#include <set>

namespace aiselkwin_tests {

namespace player = aiselkwin_core::player;

// 64 seconds whose pictures and samples tell their own time, so that what is seen can be held against what is
// heard: picture n has the brightness 16 + n % 200, and the left channel rises to 1 over the film while the
// right one is constant.
std::filesystem::path timed_film();
std::vector<std::string> timed_picture(std::string const& filter = "null", int seconds = 2);
std::vector<std::string> timed_sound(int seconds);
player::PlayerMedia opened(std::filesystem::path const& film, double duration);

class TestPlayer {
public:
    using Milliseconds = std::chrono::milliseconds;
    enum class Card { Plays, Stalls, Missing };

    explicit TestPlayer(player::PlayerMedia media, Card card = Card::Plays, std::uint32_t width = 64,
                        std::uint32_t height = 36);

    void obey(player::PictureOrder const& order);
    // The card plays for so long, then the window draws a frame.
    void advance(Milliseconds time = Milliseconds(10), Card card = Card::Plays);
    template <class Condition> void until(Condition reached) {
        while (!reached())
            advance();
    }
    // Until so much more of the media has played, or it has ended.
    void play_for(double seconds);

    // How many pictures what is seen is away from what is heard, whose sound may begin later by `delay`; none
    // while there is silence.
    [[nodiscard]] std::optional<int> pictures_apart(double delay = 0) const;
    [[nodiscard]] int seen_picture() const; // of the 200

    player::SoundEnds sound = player::sound_feed::connect();
    player::PlayerController controller;
    std::optional<double> heard; // the time that the last sample told
    std::size_t samples_heard = 0;
    // Seconds that will be heard in all. Until then silence means that ffmpeg has not come so far, on a busy machine
    // for longer than any player waits: no time passes.
    double sound_to_come = 0;
    std::size_t pictures_seen = 0;

private:
    std::uint32_t width_, height_;
    std::optional<player::VideoPipe> feed_;
    bool feed_over_ = false;
    player::PlayerController::Instant now_{};
    int patience_ = 6000; // moments in which no time passes
};

} // namespace aiselkwin_tests
