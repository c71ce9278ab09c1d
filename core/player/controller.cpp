#include "core/player/controller.h"

#include "core/base/log.h"

#include <utility>

namespace aiselkwin_core::player {

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::controller"};

constexpr std::size_t most_queued = 4;
constexpr std::chrono::milliseconds silence_before_own_time(100);
constexpr std::chrono::seconds longest_standstill(2);

Duration between(PlayerController::Instant from, PlayerController::Instant to) {
    auto const passed = std::chrono::nanoseconds(to - from).count();
    return passed > 0 ? Duration::of_nanoseconds(static_cast<std::uint64_t>(passed)) : Duration();
}

Duration time_of_samples(std::uint64_t frames) {
    return {frames / sound_rate,
            static_cast<std::uint32_t>(frames % sound_rate * 1'000'000'000 / sound_rate)};
}

} // namespace

PlayerController::PlayerController(PlayerMedia media, std::optional<SoundLink> sound,
                                   std::uint64_t generation_floor)
    : media_(std::move(media)), sound_(std::move(sound)), generation_(generation_floor),
      last_picture_(media_.picture_end) {
    if (last_picture_) *last_picture_ -= frame_duration();
    begin_generation();
    tell_sound();
}

PlayerController::~PlayerController() {
    if (sound_) sound_->clock().paused = true;
}

PictureOrder PlayerController::start() {
    picture_over_ = picture_rewound_ = false;
    restart_audio();
    if (!media_.has_picture) return StopPictures{};
    return StartPictures{.from = position(), .generation = generation_};
}

PictureOrder PlayerController::play() {
    standstill_since_.reset();
    if (nothing_left()) return go_to({}, true);
    if (auto* const seeking = std::get_if<Seeking>(&state_))
        seeking->resume = true;
    else
        run();
    tell_sound();
    return KeepPictures{};
}

void PlayerController::pause() {
    if (auto* const seeking = std::get_if<Seeking>(&state_)) seeking->resume = false;
    if (is<Playing>()) {
        freeze();
        state_ = Paused{};
    }
    if (restart_point_) restart_point_->resume = false;
    tell_sound();
}

PictureOrder PlayerController::seek(Duration target) {
    return go_to(target, wants_to_play());
}

PictureOrder PlayerController::restart() {
    if (is<Ended>()) return KeepPictures{};
    if (!is<Ready>()) return seek(position());
    begin_generation();
    return start();
}

PictureOrder PlayerController::choose_audio(std::uint32_t audio_stream) {
    if (audio_stream == media_.audio_stream) return KeepPictures{};
    media_.audio_stream = audio_stream;
    return restart();
}

PictureOrder PlayerController::attach_sound(SoundLink link) {
    if (!media_.has_sound) return KeepPictures{};
    sound_ = std::move(link);
    tell_sound();
    if (!is<Ended>()) return restart();
    if (auto const point = std::exchange(restart_point_, std::nullopt))
        return go_to(point->position, point->resume);
    return KeepPictures{};
}

// The end counts in whole milliseconds, as the target does: a seek to it always lands there.
PictureOrder PlayerController::go_to(Duration target, bool resume) {
    auto const& duration = media_.duration;
    bool const to_end =
        !duration.is_zero() && !target.is_zero() && target.milliseconds() >= duration.milliseconds();
    freeze();
    base_ = to_end ? duration : milliseconds(target.milliseconds());
    begin_generation();
    picture_over_ = picture_rewound_ = false;
    restart_point_.reset();
    last_tick_.reset();
    if (to_end) {
        state_ = Ended{};
        audio_.reset();
        tell_sound();
        return StopPictures{};
    }
    state_ = Seeking{.resume = resume};
    if (!media_.has_picture) leave_seek();
    restart_audio();
    if (!media_.has_picture) return StopPictures{};
    // Past the last picture the sound goes on alone, and that picture stays on screen.
    picture_over_ = picture_rewound_ =
        last_picture_ && *last_picture_ < base_ && !duration.is_zero() && follows_samples_;
    return StartPictures{.from = picture_rewound_ ? milliseconds(last_picture_->milliseconds()) : base_,
                         .generation = generation_};
}

void PlayerController::begin_generation() {
    ++generation_;
    if (sound_) sound_->clock().wanted_generation = generation_;
    queue_.clear();
    last_pushed_.reset();
}

void PlayerController::restart_audio() {
    audio_.reset();
    failure_.reset();
    stalled_since_.reset();
    last_sound_ = position();
    follows_samples_ = sound_ && media_.has_sound && !sound_->clock().lost;
    if (follows_samples_) {
        auto started = AudioPipe::start({.ffmpeg = media_.ffmpeg,
                                         .source = media_.source,
                                         .audio_stream = media_.audio_stream,
                                         .start = position(),
                                         .generation = generation_});
        if (started) {
            sound_->replace_feed(std::move(started->feed));
            audio_ = std::move(started->pipe);
        } else {
            logger.warn("the sound could not start ({}): the video plays muted", started.error().detail);
            failure_ = started.error().detail;
            follows_samples_ = false;
        }
    }
    tell_sound();
}

bool PlayerController::wants_picture() const {
    if (!media_.has_picture || is<Ended>()) return false;
    if (is<Playing>() || is<Seeking>()) return queue_.size() < most_queued;
    return !picture_over_ && queue_.empty() && !shows_current();
}

void PlayerController::push_frame(VideoFrame frame) {
    if (frame.tag != generation_ || !wants_picture()) return;
    last_pushed_ = frame.pts;
    queue_.push_back(std::make_shared<VideoFrame const>(std::move(frame)));
    leave_seek();
    tell_sound();
}

bool PlayerController::tick(Instant now) {
    if (!failure_ && audio_) failure_ = audio_->failure_text();
    bool const followed_samples = follows_samples_;
    Duration step = last_tick_ ? between(*last_tick_, now) : Duration();
    if (followed_samples) step = follow_samples(now);
    clock_ += step;
    bool const changed = choose_picture();
    bool const sound_ended = followed_samples && !follows_samples_ && audio_ && audio_->over();
    if (sound_ended && !media_.has_picture) finish();
    watch_standstill(now, !step.is_zero());
    last_tick_ = running_since_ ? std::optional(now) : std::nullopt;
    if (is<Ended>()) audio_.reset();
    tell_sound();
    if (sound_) sound_->tend();
    return changed;
}

// How far the sound card has come since the last tick.
Duration PlayerController::follow_samples(Instant now) {
    auto const& clock = sound_->clock();
    auto const reading = clock.read();
    auto const played = time_of_samples(reading.sample_position);
    Duration step;
    if (reading.feed_generation != generation_) { // it still plays what was before the seek
        stalled_since_.reset();
    } else if (played > last_sound_) {
        step = played - last_sound_;
        last_sound_ = played;
        stalled_since_.reset();
    } else if (!is<Playing>() || (audio_ && !audio_->over())) { // there is more to come
        stalled_since_.reset();
    } else if (!stalled_since_) {
        stalled_since_ = now;
    } else if (now - *stalled_since_ >= silence_before_own_time) {
        logger.info("the sound ended before the picture: the monotonic clock takes over");
        follows_samples_ = false;
        step = between(*stalled_since_, now);
        stalled_since_.reset();
    }
    if (clock.lost) {
        logger.warn("the sound card is gone: the video plays on muted, on the monotonic clock");
        follows_samples_ = false;
        stalled_since_.reset();
        audio_.reset();
    }
    return step;
}

bool PlayerController::choose_picture() {
    if (is<Ready>() || is<Paused>()) {
        if (shows_current() || queue_.empty()) return false;
        shown_ = std::move(queue_.front());
        queue_.pop_front();
        return true;
    }
    if (!is<Playing>()) return false;
    auto const now = running_position();
    if (!media_.duration.is_zero() && now >= media_.duration) end_playback();
    bool changed = false;
    for (; !queue_.empty() && queue_.front()->pts <= now; changed = true) {
        shown_ = std::move(queue_.front());
        queue_.pop_front();
    }
    if (is<Ended>()) queue_.clear();
    return changed;
}

// After the last picture only the sound moves the media on. Should it stand still for good, the media ends.
void PlayerController::watch_standstill(Instant now, bool moved) {
    if (!picture_over_ || !is<Playing>()) {
        standstill_since_.reset();
        return;
    }
    if (moved || !standstill_since_) standstill_since_ = now;
    if (now - *standstill_since_ >= longest_standstill) {
        logger.warn("the sound stood still past the picture's end: the media ends");
        queue_.clear();
        end_playback();
    } else if (!follows_samples_ || !audio_) {
        finish();
    }
}

bool PlayerController::picture_ended() {
    bool const sound_plays = follows_samples_ && audio_;
    bool goes_on = false;
    if (is<Seeking>()) {
        goes_on = sound_plays && (!audio_->over() || !audio_->delivered_nothing());
    } else if (is<Playing>()) {
        if (last_pushed_) last_picture_ = last_pushed_;
        goes_on = sound_plays;
    }
    if (!goes_on) return finish();
    picture_over_ = true;
    leave_seek();
    tell_sound();
    return false;
}

// Ends the media when nothing is left to show.
bool PlayerController::finish() {
    if (!is<Seeking>() && !(is<Playing>() && queue_.empty())) return false;
    bool const resume = wants_to_play();
    auto const stopped_at = position();
    end_playback();
    // The sound may be longer than the picture; a device that opens late goes on from here.
    bool const early =
        media_.duration.is_zero() || media_.duration - stopped_at > frame_duration() + frame_duration();
    if (media_.has_sound && media_.has_picture && !sound_ && early)
        restart_point_ = {.position = stopped_at, .resume = resume};
    audio_.reset();
    last_tick_.reset();
    tell_sound();
    return true;
}

void PlayerController::end_playback() {
    freeze();
    if (!media_.duration.is_zero()) base_ = media_.duration;
    state_ = Ended{};
}

void PlayerController::run() {
    if (!running_since_) running_since_ = clock_;
    state_ = Playing{};
}

void PlayerController::freeze() {
    base_ = running_position();
    running_since_.reset();
}

void PlayerController::leave_seek() {
    auto const* const seeking = std::get_if<Seeking>(&state_);
    if (!seeking) return;
    if (seeking->resume)
        run();
    else
        state_ = Paused{};
}

void PlayerController::tell_sound() {
    if (sound_) sound_->clock().paused = !is<Playing>();
}

bool PlayerController::wants_to_play() const {
    auto const* const seeking = std::get_if<Seeking>(&state_);
    return is<Playing>() || (seeking && seeking->resume);
}

Duration PlayerController::running_position() const {
    return running_since_ ? base_ + (clock_ - *running_since_) : base_;
}

Duration PlayerController::position() const {
    auto const position = running_position();
    return media_.duration.is_zero() ? position : std::min(position, media_.duration);
}

Duration PlayerController::frame_duration() const {
    return start_of_frame(1);
}

// Play then means: from the beginning.
bool PlayerController::nothing_left() const {
    if (is<Ended>()) return true;
    if (is<Ready>() || wants_to_play()) return false;
    bool const only_silence = is<Paused>() && picture_over_ && queue_.empty() && audio_ && audio_->over() &&
                              audio_->delivered_nothing();
    bool const on_last_picture = media_.has_picture && !media_.duration.is_zero() && !position().is_zero() &&
                                 media_.duration - position() < frame_duration();
    return only_silence || on_last_picture;
}

std::uint64_t PlayerController::frame_number() const {
    bool const by_picture = shows_current() && !picture_rewound_;
    return video_frame::number_at(by_picture ? shown_->pts : position(), media_.frame_rate);
}

Duration PlayerController::start_of_frame(std::uint64_t number) const {
    return video_frame::start_of(number, media_.frame_rate);
}

std::optional<std::string> PlayerController::failure_text() const {
    if (failure_ || !audio_) return failure_;
    return audio_->failure_text();
}

} // namespace aiselkwin_core::player
