#pragma once

// Keeps one opened film or sound in step: the state of playback, a clock that follows the samples the sound
// card has played (or the caller's time where there is no sound to follow), the choice of the picture on
// screen, and the rules by which a media ends. It runs no thread; everything happens on the window's thread.
//
// It starts and stops the sound itself. The picture feed belongs to the view, which knows the size to decode,
// so each command answers with what that feed has to do. A frame of the window then goes:
//
//   while (controller.wants_picture())               // take what the feed has, without waiting
//       if (auto frame = next()) controller.push_frame(std::move(*frame)); else break;
//   if (controller.tick(now)) upload(*controller.shown());
//   if (feed_is_over && controller.picture_ended()) feed.reset();

#include "core/player/audio_pipe.h"
#include "core/player/sound_feed.h"
#include "core/player/video_frame.h"

#include <chrono>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <variant>

namespace aiselkwin_core::player {

struct Ready {}; // opened, nothing played yet
struct Playing {};
struct Paused {};
struct Seeking { // until the first picture of the new position is there
    bool resume = false;
};
struct Ended {};
using PlayerState = std::variant<Ready, Playing, Paused, Seeking, Ended>;

struct PlayerMedia {
    std::filesystem::path ffmpeg;
    std::filesystem::path source;
    Duration duration;                   // zero: unknown
    std::optional<Duration> picture_end; // where the picture stream ends, which may be before the sound
    FrameRate frame_rate;
    std::uint32_t audio_stream = 0; // among the source's audio streams
    bool has_sound = false;
    bool has_picture = true;
};

// What a command means for the picture feed.
struct KeepPictures {};
struct StopPictures {};
struct StartPictures { // in place of any running feed
    Duration from;
    std::uint64_t generation = 0; // the tag that its pictures must carry
};
using PictureOrder = std::variant<KeepPictures, StopPictures, StartPictures>;

class PlayerController {
public:
    using Instant = std::chrono::steady_clock::time_point;

    // Pictures and sound carry the generation of the seek that they were decoded for. A new controller starts
    // above the highest one of those before it, whose last pictures may still be on their way.
    explicit PlayerController(PlayerMedia media, std::optional<SoundLink> sound = {},
                              std::uint64_t generation_floor = 0);
    PlayerController(PlayerController const&) = delete;
    PlayerController& operator=(PlayerController const&) = delete;
    ~PlayerController();

    // Commands.
    [[nodiscard]] PictureOrder start(); // both feeds, where it stands: after opening
    [[nodiscard]] PictureOrder play();  // from the beginning when nothing is left to play
    void pause();
    [[nodiscard]] PictureOrder seek(Duration target); // to the end or past it: the media ends
    // Decodes anew where it stands: after another size, burnt-in subtitle or audio stream.
    [[nodiscard]] PictureOrder restart();
    [[nodiscard]] PictureOrder choose_audio(std::uint32_t audio_stream);
    [[nodiscard]] PictureOrder attach_sound(SoundLink link); // a device that opened late, or again

    // Once in each frame of the window.
    // While playing, until four pictures wait; while paused, until the first one of the position is there.
    [[nodiscard]] bool wants_picture() const;
    void push_frame(VideoFrame frame); // dropped when it is of an older seek, or not wanted
    bool tick(Instant now);            // true: another picture is on screen
    // The feed has delivered its last picture, and none waits. True: stop the feed. False: ask again in the
    // next frame.
    bool picture_ended();

    [[nodiscard]] PlayerState const& state() const { return state_; }
    template <class State> [[nodiscard]] bool is() const { return std::holds_alternative<State>(state_); }
    [[nodiscard]] bool wants_to_play() const; // plays, or will once a seek is done
    [[nodiscard]] PlayerMedia const& media() const { return media_; }
    [[nodiscard]] Duration position() const;
    [[nodiscard]] std::uint64_t generation() const { return generation_; }
    // Shared, so that an upload may still read it when the next one is on screen.
    [[nodiscard]] std::shared_ptr<VideoFrame const> const& shown() const { return shown_; }
    [[nodiscard]] std::uint64_t frame_number() const;
    [[nodiscard]] Duration start_of_frame(std::uint64_t number) const;
    [[nodiscard]] std::optional<std::string> failure_text() const; // why there is no sound

private:
    using Frame = std::shared_ptr<VideoFrame const>;

    void restart_audio();
    PictureOrder go_to(Duration target, bool resume);
    void begin_generation();
    void run();
    void freeze();
    void leave_seek();
    void end_playback();
    bool finish();
    Duration follow_samples(Instant now);
    bool choose_picture();
    void watch_standstill(Instant now, bool moved);
    void tell_sound();
    [[nodiscard]] Duration running_position() const;
    [[nodiscard]] Duration frame_duration() const;
    [[nodiscard]] bool nothing_left() const;
    [[nodiscard]] bool shows_current() const { return shown_ && shown_->tag == generation_; }

    PlayerMedia media_;
    std::optional<SoundLink> sound_;
    std::optional<AudioPipe> audio_;
    std::optional<std::string> failure_;

    PlayerState state_ = Ready{};
    std::deque<Frame> queue_;
    Frame shown_;
    std::uint64_t generation_ = 0;

    // The media's clock only moves forward, by what each tick decides. While it runs, the position is the
    // base and what has passed since.
    Duration clock_;
    std::optional<Duration> running_since_;
    Duration base_;
    bool follows_samples_ = false;
    Duration last_sound_; // the position of the samples at the last tick
    std::optional<Instant> last_tick_;
    std::optional<Instant> stalled_since_;    // the samples stand still and no more will come
    std::optional<Instant> standstill_since_; // the whole clock stands still after the last picture

    std::optional<Duration> last_pushed_; // of this generation
    std::optional<Duration> last_picture_;
    bool picture_over_ = false;    // no more pictures will come; the sound goes on
    bool picture_rewound_ = false; // the feed began at the last picture, before the position
    struct RestartPoint {
        Duration position;
        bool resume;
    };
    std::optional<RestartPoint> restart_point_; // where a late sound device goes on
};

} // namespace aiselkwin_core::player
