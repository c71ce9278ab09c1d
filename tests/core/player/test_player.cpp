/*
 * Makes the films that tell their own time and plays the part of window and sound card for the
 * player's controller. obey() carries out an order by keeping, dropping or starting the picture
 * pipe. advance() moves everything by one step: it pulls sound, moves the clock, feeds pictures to
 * the controller and lets it tick. seen_picture() and pictures_apart() then read the time back
 * from the output. Orders must be obeyed at once, since the controller relies on the pipe they ask
 * for.
 */
#include "test_player.h"

#include "core/base/result.h"
#include "tests/support/media.h"

#include <cmath>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <thread>

namespace aiselkwin_tests {

using namespace aiselkwin_core;

namespace {

constexpr double film_length = 64;

} // namespace

// Picture N has brightness 16 + N mod 200, so the numbers repeat after 8 s. The filter comes after
// the painting: a picture that select or trim lets through keeps its original number.
std::vector<std::string> timed_picture(std::string const& filter, int seconds) {
    // Sharing such small pictures out among threads costs four times what painting them does.
    return {"-f", "lavfi", "-i",
            fmt::format("color=s=64x36:r=25:d={},format=yuv420p,"
                        "geq=lum=16+mod(N\\,200):cb=128:cr=128:threads=1,{}",
                        seconds, filter)};
}

// The left channel is the time divided by 64 and stays below 1. The right one is constant, because
// the left is 0 at the beginning and could not be told from silence.
std::vector<std::string> timed_sound(int seconds) {
    return {"-f", "lavfi", "-i", fmt::format("aevalsrc=t/{}|0.5:s=48000:d={}", film_length, seconds)};
}

std::filesystem::path timed_film() {
    return media("timed.mkv", joined({timed_picture("null", 64),
                                      timed_sound(64),
                                      {"-c:v", "libx264", "-preset", "ultrafast", "-qp", "0", "-g", "250",
                                       "-c:a", "pcm_s16le"}}));
}

player::PlayerMedia opened(std::filesystem::path const& film, double duration) {
    return {.ffmpeg = "ffmpeg",
            .source = film,
            .duration = Duration::of_seconds(duration).value(),
            .has_sound = true,
            .has_picture = true};
}

// The link is taken from sound, so that member has to be initialised before controller.
TestPlayer::TestPlayer(player::PlayerMedia media, Card card, std::uint32_t width, std::uint32_t height)
    : controller(std::move(media), card == Card::Missing ? std::nullopt : std::optional(sound.link)),
      width_(width), height_(height) {
    obey(controller.start());
}

void TestPlayer::obey(player::PictureOrder const& order) {
    // Play goes on with the same pipe, and what was heard stays valid.
    if (std::holds_alternative<player::KeepPictures>(order)) return;
    feed_.reset();
    feed_over_ = false;
    heard.reset();
    auto const* const start = std::get_if<player::StartPictures>(&order);
    if (!start) return;
    auto pipe = player::VideoPipe::start({.ffmpeg = controller.media().ffmpeg,
                                          .source = controller.media().source,
                                          .start = start->from,
                                          .frame_rate = controller.media().frame_rate,
                                          .tag = start->generation,
                                          .width = width_,
                                          .height = height_},
                                         player::PictureFormat::Yuv420p);
    ASSERT_TRUE(pipe) << pipe.error().detail;
    feed_ = std::move(*pipe);
}

void TestPlayer::advance(Milliseconds time, Card card) {
    heard.reset();
    if (card == Card::Plays) {
        // 48 frames of two samples make a millisecond: 10 ms ask for 960 samples.
        std::vector<float> buffer(static_cast<std::size_t>(time.count()) * 96);
        sound.output.pull_samples(buffer);
        // Silence begins where the right channel is 0. heard ends up as the time of the last
        // sample before it.
        for (std::size_t i = 0; i < buffer.size() && buffer[i + 1] != 0; i += 2) {
            heard = buffer[i] * film_length;
            samples_heard += 2;
        }
    }
    // In silence the card may only be waiting for ffmpeg. Then it takes real time, as every card does.
    if (card == Card::Plays && !heard && controller.media().has_sound) std::this_thread::sleep_for(time);
    // While sound is still due but none came, the clock stands still, so a slow ffmpeg does not
    // count as a stall. patience_ bounds how often that may happen.
    bool const more_to_come = static_cast<double>(samples_heard) < (sound_to_come - 0.1) * 96000;
    if (card == Card::Plays && !heard && more_to_come && patience_ > 0)
        --patience_;
    else
        now_ += time;

    while (feed_ && controller.wants_picture()) {
        auto frame = feed_->wait_for_next();
        feed_over_ = !frame;
        if (!frame) break;
        controller.push_frame(std::move(*frame));
    }
    // Unless the order is to keep the pictures, obey() clears feed_over_ and drops this pipe.
    if (feed_over_ && feed_) obey(controller.picture_ended());
    obey(controller.go_on());
    // Comes last, so that pictures pushed in this step can already be shown.
    if (controller.tick(now_)) ++pictures_seen;
}

void TestPlayer::play_for(double length) {
    auto const end = controller.position() + Duration::of_seconds(length).value();
    until([&] { return controller.position() >= end || controller.is<player::Ended>(); });
}

// Needs a picture on screen. Its first byte is the brightness of the corner, and picture 230 gives
// 30.
int TestPlayer::seen_picture() const {
    return std::to_integer<int>(controller.shown()->pixels.bytes()[0]) - 16;
}

std::optional<int> TestPlayer::pictures_apart(double delay) const {
    if (!heard || !controller.shown()) return std::nullopt;
    // The numbers run in a circle of 200: picture 199 seen against 0 heard at 8 s is 199 apart one
    // way and 1 the other, and the shorter way counts.
    int const apart = std::abs(seen_picture() - static_cast<int>((*heard + delay) * 25) % 200);
    return std::min(apart, 200 - apart);
}

} // namespace aiselkwin_tests
