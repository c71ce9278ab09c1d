#pragma once

// Keeps one opened film or sound in step: the state of playback, a clock that follows the samples the sound
// card has played (or the caller's time where there is no sound to follow), the choice of the picture on
// screen, and the rules by which a media ends. It runs no thread; everything happens on the window's thread.
//
// It starts and stops the sound itself. The picture feed belongs to the view, which knows the size to decode,
// so each command answers with what that feed has to do. A frame of the window then goes:
//
//   do {
//       while (controller.wants_picture())               // take what the feed has, without waiting
//           if (auto frame = next()) controller.push_frame(std::move(*frame)); else break;
//       if (feed_is_over) obey(controller.picture_ended());
//       obey(controller.go_on());
//   } while (controller.tick(now));
//   if (controller.shown()) upload(*controller.shown());

#include "core/player/audio_pipe.h"
#include "core/player/picture_reel.h"
#include "core/player/sound_feed.h"
#include "core/player/video_frame.h"
#include "core/runtime.h"

#include <chrono>
#include <cstdint>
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
    std::filesystem::path source;        // none: nobody may look into it
    Duration clock;                      // what the source's own clock shows at its beginning
    Duration duration;                   // zero: unknown
    std::optional<Duration> picture_end; // where the picture stream ends, which may be before the sound
    FrameRate frame_rate;
    bool is_uneven = false;         // a picture may stand for several places of that rate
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
    // above the highest one of those before it, whose last pictures may still be on their way. The window is woken
    // when the sound's decoder ends or fails.
    explicit PlayerController(PlayerMedia media, std::optional<SoundLink> sound = {},
                              std::uint64_t generation_floor = 0, Wake wake = {});
    PlayerController(PlayerController const&) = delete;
    PlayerController& operator=(PlayerController const&) = delete;
    ~PlayerController();

    // Commands.
    [[nodiscard]] PictureOrder start(); // both feeds, where it stands: after opening
    [[nodiscard]] PictureOrder play();  // from the beginning when nothing is left to play
    void pause();
    // To the end or past it: the media ends, with its last picture. While a decoder is on its way to an
    // earlier target, only the newest one waits: a key that is held down shows pictures, too. A paused film
    // needs no decoder for a picture near the one on the screen.
    [[nodiscard]] PictureOrder seek(Duration target);
    // On by one picture, or back by one (-1), however long this one stands.
    [[nodiscard]] PictureOrder step(int by);
    // Decodes anew where it stands: after another size, burnt-in subtitle or audio stream.
    [[nodiscard]] PictureOrder restart();
    [[nodiscard]] PictureOrder choose_audio(std::uint32_t audio_stream);
    [[nodiscard]] PictureOrder attach_sound(SoundLink link); // a device that opened late, or again

    // Once in each frame of the window.
    [[nodiscard]] bool wants_picture() const; // until four of them wait
    void push_frame(VideoFrame frame);        // dropped when it is of an older seek, or not wanted
    // The feed has delivered its last picture; said again in each frame until another feed starts.
    [[nodiscard]] PictureOrder picture_ended();
    [[nodiscard]] PictureOrder go_on(); // to the target or the steps that waited
    bool tick(Instant now);             // true: another picture is on screen
    // Earlier pictures of the running feed come too late, and need not be pushed.
    [[nodiscard]] Duration needed_from() const { return needed_from_; }

    [[nodiscard]] PlayerState const& state() const { return state_; }
    template <class State> [[nodiscard]] bool is() const { return std::holds_alternative<State>(state_); }
    [[nodiscard]] bool wants_to_play() const; // plays, or will once a seek is done
    [[nodiscard]] PlayerMedia const& media() const { return media_; }
    [[nodiscard]] Duration position() const;
    [[nodiscard]] std::uint64_t generation() const { return generation_; }
    [[nodiscard]] PictureReel::Picture const& shown() const { return reel_.shown(); }
    [[nodiscard]] std::uint64_t frame_number() const;
    [[nodiscard]] Duration start_of_frame(std::uint64_t number) const;
    [[nodiscard]] bool is_heard() const { return follows_samples_; }
    [[nodiscard]] std::optional<std::string> failure_text() const; // why there is no sound

private:
    PictureOrder go_to(Duration target, bool resume, PictureReel::Picture left = {});
    PictureOrder go_to_end();
    bool turn_to_sought();
    [[nodiscard]] bool is_sought(VideoFrame const& picture) const;
    [[nodiscard]] bool shows_sought() const;
    PictureOrder make_step();
    PictureOrder go_back_from(std::uint64_t frame);
    PictureOrder go_to_beginning();
    void forget_steps();
    PictureOrder start_pictures(std::uint64_t first);
    void begin_sound();
    void start_sound();
    void begin_generation();
    void run();
    void freeze();
    void leave_seek();
    void end_playback();
    bool finish();
    Duration follow_samples(Instant now);
    bool choose_picture();
    void watch_seek(Instant now);
    void watch_standstill(Instant now, bool moved);
    void tell_sound();
    [[nodiscard]] Duration running_position() const;
    [[nodiscard]] Duration frame_duration() const;
    [[nodiscard]] std::uint64_t number_of(VideoFrame const& picture) const;
    [[nodiscard]] bool is_end(Duration target) const;
    [[nodiscard]] bool nothing_left() const;

    using Beginning = runtime::CancellableTask<std::optional<Duration>>;

    PlayerMedia media_;
    std::optional<SoundLink> sound_;
    Wake wake_;
    std::optional<AudioPipe> audio_; // none after a seek while paused
    std::optional<std::string> failure_;

    PlayerState state_ = Ready{};
    PictureReel reel_;
    bool turned_ = false; // another picture is on the screen than at the last tick
    std::uint64_t generation_ = 0;
    std::uint64_t feed_generation_ = 0; // of the pictures; a step needs none of its own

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

    std::uint64_t sought_ = 0;  // the picture that a seek waits for,
    PictureReel::Picture left_; // or, after a step on, the first one from there that is another than this
    PictureReel::Picture back_from_;       // a step back goes on until another than this is seen,
    std::optional<Beginning> beginning_;   // which may stand for long: somebody looks since when
    std::int64_t steps_ = 0;               // that are still to be made: below zero they go back
    std::optional<Duration> next_target_;  // of the newest seek, while an earlier one is under way
    std::optional<Instant> waiting_since_; // that target
    bool arrived_ = false;                 // the earlier one; now it is that target's turn

    std::uint64_t feed_start_ = 0;
    std::optional<std::uint64_t> last_pushed_; // of this feed
    Duration needed_from_;
    std::optional<std::uint64_t> last_picture_;
    Duration looked_back_;      // in search of the last picture, which came before it was expected
    bool picture_over_ = false; // no more pictures will come; the sound may go on
    struct RestartPoint {
        Duration position;
        bool resume;
    };
    std::optional<RestartPoint> restart_point_; // where a late sound device goes on
};

} // namespace aiselkwin_core::player
