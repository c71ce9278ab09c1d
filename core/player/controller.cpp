/*
 * Decides which picture is seen and how far the media has come. What a person does changes the
 * state and returns an order for the picture decoder; its pictures come back through push_frame(),
 * its end through picture_ended(), and tick() moves the time on. Those that return no order leave
 * a waiting seek or step to the next go_on(). The position is base_ plus what clock_ has gained
 * since running_since_, fed by the played samples or else by the monotonic clock. Sound is matched
 * with generation_ and pictures with feed_generation_, because a seek served from the reel renews
 * only the first.
 */
#include "core/player/controller.h"

#include "core/base/log.h"
#include "core/ffmpeg/seeking.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace aiselkwin_core::player {

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::controller"};

constexpr std::size_t most_queued = 4;
constexpr std::chrono::milliseconds silence_before_own_time(100);
constexpr std::chrono::seconds longest_standstill(2);
constexpr std::chrono::seconds longest_way(3);

Duration between(PlayerController::Instant from, PlayerController::Instant to) {
    auto const passed = std::chrono::nanoseconds(to - from).count();
    return passed > 0 ? Duration::of_nanoseconds(static_cast<std::uint64_t>(passed)) : Duration();
}

// Only the rest below a second is multiplied, which keeps long media from overflowing. At a rate
// of 48000, 72000 frames give 1 s, and the remaining 24000 give 500000000 ns.
Duration time_of_samples(std::uint64_t frames) {
    return {frames / sound_rate,
            static_cast<std::uint32_t>(frames % sound_rate * 1'000'000'000 / sound_rate)};
}

bool look_the_same(VideoFrame const& one, VideoFrame const& other) {
    auto const a = one.pixels.bytes(), b = other.pixels.bytes();
    return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size()) == 0;
}

} // namespace

// The first generation is one above the floor, so nothing numbered up to the floor is taken for
// this controller's. With a count of 250 the last picture is 249; with none it stays unset and
// limits nothing.
PlayerController::PlayerController(PlayerMedia media, std::optional<SoundLink> sound,
                                   std::uint64_t generation_floor, Wake wake)
    : media_(std::move(media)), sound_(std::move(sound)), wake_(std::move(wake)),
      generation_(generation_floor) {
    auto const end = media_.picture_end.value_or(media_.duration);
    auto const count = video_frame::count_until(end, media_.frame_rate);
    if (count > 0) last_picture_ = count - 1;
    begin_generation();
    tell_sound();
}

PlayerController::~PlayerController() {
    if (sound_) sound_->clock().paused = true;
}

// The state stays Ready: the first picture is shown and the sound is decoded ahead, but the time
// stands until play().
PictureOrder PlayerController::start() {
    auto const order = start_pictures(video_frame::first_from(position(), media_.frame_rate));
    begin_sound();
    start_sound();
    return order;
}

PictureOrder PlayerController::play() {
    standstill_since_.reset();
    forget_steps();
    if (left_) return go_to(base_, true); // in search of another picture the decoder went ahead
    if (nothing_left()) return go_to({}, true);
    // A jump made without playing has dropped the old sound and started no new one, so that
    // happens here. With a target still waiting, it would begin at a place about to be left.
    if (!audio_ && !next_target_) {
        begin_sound();
        start_sound();
    }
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

// While a seek is on its way a newer target only replaces the waiting one, so a dragged slider
// does not start a decoder for each place. go_on() goes there when the running seek has found its
// picture or taken too long.
PictureOrder PlayerController::seek(Duration target) {
    forget_steps();
    if (!is<Seeking>() || left_ || is_end(target)) return go_to(target, wants_to_play());
    next_target_ = milliseconds(target.milliseconds());
    return KeepPictures{};
}

// In a steady film the one beside it may look the same, and counts all the same.
PictureOrder PlayerController::step(int by) {
    auto const frame = frame_number();
    if (!media_.is_uneven)
        return seek(start_of_frame(by < 0 ? frame - std::min<std::uint64_t>(frame, 1) : frame + 1));
    // Steps are added up and worked off by go_on(), since each has to see its picture first; one
    // forward and one back cancel out.
    steps_ += by;
    return go_on();
}

bool PlayerController::shows_sought() const {
    return !is<Seeking>() && reel_.shows_current();
}

// A waiting seek goes before steps. The loop makes as many steps as the reel can serve and stops
// at the first order for the caller, or at a picture still to come; the rest stay in steps_.
PictureOrder PlayerController::go_on() {
    if (next_target_ && arrived_) return go_to(*next_target_, wants_to_play());
    PictureOrder order;
    if (beginning_) order = go_to_beginning();
    while ((steps_ != 0 || back_from_) && shows_sought() && !beginning_ &&
           std::holds_alternative<KeepPictures>(order))
        order = make_step();
    return order;
}

// Places that show the same picture lie side by side: on, the decoder passes them, and back they are seen one by one.
PictureOrder PlayerController::make_step() {
    auto const frame = frame_number();
    // A step back goes on until the picture differs from the one it left, or until frame 0. If
    // frames 5 to 7 look the same, a step from 7 passes 6 and 5 and ends at 4.
    if (back_from_) {
        if (frame > 0 && look_the_same(*reel_.shown(), *back_from_)) return go_back_from(frame);
        back_from_.reset();
    } else if (steps_ < 0) {
        ++steps_;
        // The next round compares this picture with itself, finds them equal and so makes the
        // first move back.
        back_from_ = reel_.shown();
    } else if (is<Ended>()) {
        steps_ = 0;
    } else {
        --steps_;
        return go_to(start_of_frame(frame + 1), false, reel_.shown());
    }
    return KeepPictures{};
}

// Where a picture stands for a minute, decoder after decoder would show nothing else.
PictureOrder PlayerController::go_back_from(std::uint64_t frame) {
    // An earlier picture in the reel makes one place back cheap. Otherwise a thread looks for
    // where this picture began, and go_on() makes no more steps until its answer is there; if the
    // thread cannot start, it is one place back after all.
    if (number_of(*reel_.first()) < frame || media_.source.empty())
        return go_to(start_of_frame(frame - 1), false);
    ffmpeg::probe::MediaInfo const film{.path = media_.source, .clock = media_.clock};
    auto look = runtime::spawn_cancellable(
        "player-step", wake_,
        [ffmpeg = media_.ffmpeg, film, at = start_of_frame(frame)](CancelToken const& token) {
            return ffmpeg::seen_since(ffmpeg, film, at, token);
        });
    if (!look) return go_to(start_of_frame(frame - 1), false);
    beginning_ = *std::move(look);
    return KeepPictures{};
}

PictureOrder PlayerController::go_to_beginning() {
    auto const found = beginning_->result.try_receive();
    if (!found && found.error() != Nothing::Closed) return KeepPictures{};
    beginning_.reset();
    auto const before = frame_number() - 1;
    // A search that found nothing counts as one frame back, and a find never leads to less than
    // that. From frame 1500, a beginning at 1200 leads to 1200, and one at 1500 to 1499.
    auto const since = found && *found ? video_frame::number_at(**found, media_.frame_rate) : before;
    return go_to(start_of_frame(std::min(since, before)), false);
}

void PlayerController::forget_steps() {
    steps_ = 0;
    back_from_.reset();
    beginning_.reset();
}

PictureOrder PlayerController::restart() {
    if (is<Ended>()) return KeepPictures{};
    auto const place = position(); // of the picture that is seen
    begin_generation();            // no picture of before serves any more
    reel_.begin(generation_);
    return is<Ready>() ? start() : go_to(place, wants_to_play());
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
    if (is<Ready>() || is<Seeking>()) { // a picture is on its way, and needs no other decoder
        // This clock has not yet heard of the generation that is already running.
        sound_->clock().wanted_generation = generation_;
        begin_sound();
        if (is<Ready>() || wants_to_play()) start_sound();
        return KeepPictures{};
    }
    if (!is<Ended>()) return restart();
    if (auto const point = std::exchange(restart_point_, std::nullopt))
        return go_to(point->position, point->resume);
    return KeepPictures{};
}

// The end counts in whole milliseconds, as a seek's target does: a seek to it always lands there.
bool PlayerController::is_end(Duration target) const {
    // With a duration of zero no target is the end. Nor is a target of zero, or media shorter than
    // a millisecond could not be begun.
    return !media_.duration.is_zero() && !target.is_zero() &&
           target.milliseconds() >= media_.duration.milliseconds();
}

// Drops all that belonged to the old place, then tries in this order: the end, sound alone, a
// picture the reel can serve, a new decoder. Without last_tick_ the next tick adds no time of its
// own, so the jump itself does not count as played.
PictureOrder PlayerController::go_to(Duration target, bool resume, PictureReel::Picture left) {
    next_target_.reset();
    arrived_ = false;
    restart_point_.reset();
    last_tick_.reset();
    looked_back_ = {};
    freeze();
    if (is_end(target)) return go_to_end();
    base_ = milliseconds(target.milliseconds());
    begin_generation();
    if (!media_.has_picture) {
        state_ = Seeking{.resume = resume};
        leave_seek();
        begin_sound();
        if (resume) start_sound();
        return StopPictures{};
    }
    // Past the last picture the sound goes on alone, and that picture stays on screen.
    sought_ = video_frame::first_from(base_, media_.frame_rate);
    if (last_picture_) sought_ = std::min(sought_, *last_picture_);
    left_ = std::move(left);
    // begin_sound() only lets go of the old sound. The new one waits for play(), so going from
    // picture to picture starts no sound decoder.
    if (!resume && turn_to_sought()) {
        begin_sound();
        return KeepPictures{};
    }
    state_ = Seeking{.resume = resume};
    // Who went back a little will do so again: the pictures before this one are then there.
    auto first = sought_;
    // Were kept() 8, going from picture 100 to 97 would start the decoder at 90: push_frame()
    // passes 90 to 96 on into the reel and shows 97.
    if (!resume && reel_.shows_current())
        if (auto const shown = number_of(*reel_.shown()); sought_ < shown && shown - sought_ <= reel_.kept())
            first -= std::min<std::uint64_t>(first, reel_.kept() - 1);
    auto const order = start_pictures(first);
    begin_sound();
    if (resume) start_sound();
    return order;
}

PictureOrder PlayerController::go_to_end() {
    // Has to be asked before end_playback(), which makes the state Ended in any case.
    bool const there = is<Ended>() || (picture_over_ && reel_.shows_current() && reel_.waiting() == 0);
    end_playback();
    audio_.reset();
    tell_sound();
    if (there) return KeepPictures{};
    begin_generation();
    return media_.has_picture ? start_pictures(last_picture_.value_or(0)) : PictureOrder(StopPictures{});
}

// Shows a picture that is still there, or waits for one that the running feed is about to deliver.
bool PlayerController::turn_to_sought() {
    constexpr std::uint64_t soon = 25; // a new decoder would need longer than for so many
    if (!reel_.shows_current() || !last_pushed_) return false;
    bool const all_come = !picture_over_ && needed_from_ <= reel_.last()->pts;
    // With picture 100 pushed last, a running feed that has kept up is waited for up to 125, while
    // 126 needs a new decoder. Once it is over or behind, 100 is the limit.
    if (sought_ < number_of(*reel_.first()) || sought_ > *last_pushed_ + (all_come ? soon : 0)) return false;
    while (number_of(*reel_.shown()) > sought_ && reel_.show_previous())
        turned_ = true;
    while (!is_sought(*reel_.shown()) && reel_.show_next())
        turned_ = true;
    state_ = Seeking{};
    if (is_sought(*reel_.shown())) leave_seek();
    return true;
}

bool PlayerController::is_sought(VideoFrame const& picture) const {
    return number_of(picture) >= sought_ && !(left_ && look_the_same(picture, *left_));
}

PictureOrder PlayerController::start_pictures(std::uint64_t first) {
    if (!media_.has_picture) return StopPictures{};
    feed_generation_ = generation_;
    reel_.begin(generation_);
    feed_start_ = first;
    last_pushed_.reset();
    needed_from_ = {};
    picture_over_ = false;
    return StartPictures{.from = milliseconds(start_of_frame(first).milliseconds()),
                         .generation = generation_};
}

void PlayerController::begin_generation() {
    ++generation_;
    if (sound_) sound_->clock().wanted_generation = generation_;
}

void PlayerController::begin_sound() {
    audio_.reset();
    failure_.reset();
    stalled_since_.reset();
    // follow_samples() measures from here, so the first reading of the new feed adds only what was
    // played since this place.
    last_sound_ = running_position();
    follows_samples_ = sound_ && media_.has_sound && !sound_->clock().lost;
    tell_sound();
}

void PlayerController::start_sound() {
    if (!follows_samples_) return;
    auto started = AudioPipe::start({.ffmpeg = media_.ffmpeg,
                                     .source = media_.source,
                                     .audio_stream = media_.audio_stream,
                                     .start = running_position(),
                                     .generation = generation_,
                                     .wake = wake_});
    if (started) {
        sound_->replace_feed(std::move(started->feed));
        audio_ = std::move(started->pipe);
    } else {
        logger.warn("the sound could not start ({}): the video plays muted", started.error().detail);
        failure_ = started.error().detail;
        follows_samples_ = false;
    }
}

bool PlayerController::wants_picture() const {
    if (!media_.has_picture || picture_over_ || arrived_) return false;
    return is<Ended>() || is<Seeking>() || reel_.waiting() < most_queued;
}

void PlayerController::push_frame(VideoFrame frame) {
    if (frame.tag != feed_generation_ || !wants_picture()) return;
    auto const number = number_of(frame);
    // The reel must have no gaps. If 45 came after 41 and both were kept, a seek to 43 would take
    // 45 for the nearest one.
    if (last_pushed_ && number > *last_pushed_ + 1) reel_.begin(feed_generation_); // some came too late
    last_pushed_ = number;
    reel_.push(std::make_shared<VideoFrame const>(std::move(frame)));
    // Which one is the last shows only when the feed is over.
    if (is<Ended>() || (is<Seeking>() && !is_sought(*reel_.last()))) return reel_.pass();
    if (is<Seeking>() || !reel_.shows_current()) turned_ = reel_.show_next();
    // The picture is shown even though another target waits, so something moves while a slider is
    // dragged; the seek stays open for go_on().
    if (next_target_)
        arrived_ = true;
    else
        leave_seek();
    tell_sound();
}

bool PlayerController::tick(Instant now) {
    if (!failure_ && audio_) failure_ = audio_->failure_text();
    // follow_samples() may clear the flag. Sound alone ends the media in the very tick in which
    // that happens.
    bool const followed_samples = follows_samples_;
    Duration step = last_tick_ ? between(*last_tick_, now) : Duration();
    if (followed_samples) step = follow_samples(now);
    clock_ += step;
    bool const changed = choose_picture();
    if (is<Playing>()) needed_from_ = running_position() - frame_duration();
    bool const sound_ended = followed_samples && !follows_samples_ && audio_ && audio_->over();
    if (sound_ended && !media_.has_picture) finish();
    watch_seek(now);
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
        // A position that stands still while the pipe still decodes, or while nothing plays, is no
        // end of the sound.
        stalled_since_.reset();
    } else if (!stalled_since_) {
        stalled_since_ = now;
    } else if (now - *stalled_since_ >= silence_before_own_time) {
        logger.info("the sound ended before the picture: the monotonic clock takes over");
        follows_samples_ = false;
        // The whole wait is made up for at once: after 110 ms of standstill the step is 110 ms,
        // and the picture loses no time.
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
    bool changed = std::exchange(turned_, false);
    if (!is<Playing>()) return changed;
    auto const now = running_position();
    if (!media_.duration.is_zero() && now >= media_.duration) end_playback();
    // Shows all that is due and so ends on the newest: at 0.13 s, pictures for 0.04, 0.08 and 0.12
    // s leave the last one on screen.
    while (reel_.waiting() > 0 && reel_.next()->pts <= now)
        changed = reel_.show_next();
    return changed;
}

// A decoder that finds nothing for so long may never do so.
void PlayerController::watch_seek(Instant now) {
    if (!next_target_)
        waiting_since_.reset();
    else if (!waiting_since_)
        waiting_since_ = now;
    else if (now - *waiting_since_ >= longest_way)
        arrived_ = true;
}

// After the last picture only the sound moves the media on. Should it stand still for good, the media ends.
void PlayerController::watch_standstill(Instant now, bool moved) {
    if (!picture_over_ || !is<Playing>()) {
        standstill_since_.reset();
        return;
    }
    // Each movement starts the two seconds anew. Without samples to follow, or without a pipe,
    // there is no need to wait, and finish() ends the media once no picture is waiting.
    if (moved || !standstill_since_) standstill_since_ = now;
    if (now - *standstill_since_ >= longest_standstill) {
        logger.warn("the sound stood still past the picture's end: the media ends");
        end_playback();
    } else if (!follows_samples_ || !audio_) {
        finish();
    }
}

PictureOrder PlayerController::picture_ended() {
    if (next_target_) {
        arrived_ = true;
        return KeepPictures{};
    }
    if (!picture_over_ && (is<Seeking>() || is<Ended>())) {
        if (reel_.show_passed()) {
            turned_ = true;
        } else if (feed_start_ > 0 && looked_back_ < seconds(10)) {
            // The feed held no picture at all, so an earlier one is looked for, twice at most. At
            // 25 pictures a second a feed from 500 is followed by one from 475, and that by one
            // from 225.
            looked_back_ = looked_back_.is_zero() ? seconds(1) : seconds(10);
            auto const before = video_frame::number_at(looked_back_, media_.frame_rate);
            return start_pictures(feed_start_ - std::min(feed_start_, before));
        }
    }
    picture_over_ = true;
    if (is<Ended>()) return StopPictures{};
    // During a seek only a pipe that is over and delivered nothing rules the sound out. After a
    // jump without playing there is no pipe yet, and play() may still start one.
    bool const sound_goes_on =
        follows_samples_ &&
        (is<Seeking>() ? !audio_ || !audio_->over() || !audio_->delivered_nothing() : audio_.has_value());
    if (!sound_goes_on && finish()) return StopPictures{};
    leave_seek();
    tell_sound();
    return KeepPictures{};
}

// Ends the media when nothing is left to show.
bool PlayerController::finish() {
    // A paused film stays paused, and a playing one first shows what is waiting. Place and wish to
    // play are read before end_playback() overwrites both.
    if (!is<Seeking>() && !(is<Playing>() && reel_.waiting() == 0)) return false;
    bool const resume = wants_to_play();
    auto const stopped_at = position();
    end_playback();
    // The sound may be longer than the picture; a device that opens late goes on from here.
    bool const early =
        media_.duration.is_zero() || media_.duration - stopped_at > frame_duration() + frame_duration();
    // Only for media with sound and no device yet. At 25 pictures a second, stopping at 8 s of 10
    // is early, but at 9.95 s it is not, as 50 ms is less than two pictures. attach_sound() goes
    // back there.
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
    // Calling play() twice must not move the start, or the time played since would be lost.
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
    // The search for a different picture may have gone past the target, so the position moves to
    // the picture that was found.
    if (std::exchange(left_, nullptr)) base_ = milliseconds(reel_.shown()->pts.milliseconds());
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
    auto position = next_target_.value_or(running_position());
    // Whoever has paused means the picture that he sees: a cut here begins with it. After a seek it begins a little
    // later than asked for.
    if (is<Paused>() && reel_.shows_current()) {
        auto const start = milliseconds(reel_.shown()->pts.milliseconds());
        // At 25 pictures a second, a pause at 1.055 s on the picture of 1.040 s gives 1.040 s.
        // Where the sound has gone on more than a picture's length past the last one, its own
        // position stays.
        if (std::max(start, position) - std::min(start, position) < frame_duration()) position = start;
    }
    return media_.duration.is_zero() ? position : std::min(position, media_.duration);
}

Duration PlayerController::frame_duration() const {
    return start_of_frame(1);
}

// Play then means: from the beginning.
bool PlayerController::nothing_left() const {
    if (is<Ended>()) return true;
    if (is<Ready>() || wants_to_play()) return false;
    bool const only_silence = is<Paused>() && picture_over_ && reel_.waiting() == 0 && audio_ &&
                              audio_->over() && audio_->delivered_nothing();
    // Paused at 9.97 s of 10 with pictures of 40 ms, play begins again. A base_ of zero is left
    // out, so a film of a single picture can still be played.
    bool const on_last_picture = media_.has_picture && !media_.duration.is_zero() && !base_.is_zero() &&
                                 media_.duration - running_position() < frame_duration();
    return only_silence || on_last_picture;
}

std::uint64_t PlayerController::frame_number() const {
    if (!shows_sought()) return video_frame::number_at(position(), media_.frame_rate);
    return std::min(number_of(*reel_.shown()), last_picture_.value_or(UINT64_MAX)); // it may be there twice
}

std::uint64_t PlayerController::number_of(VideoFrame const& picture) const {
    return video_frame::number_at(picture.pts, media_.frame_rate);
}

Duration PlayerController::start_of_frame(std::uint64_t number) const {
    return video_frame::start_of(number, media_.frame_rate);
}

// tick() keeps a copy of the pipe's text in failure_, so it is still there when audio_ has been
// dropped.
std::optional<std::string> PlayerController::failure_text() const {
    if (failure_ || !audio_) return failure_;
    return audio_->failure_text();
}

} // namespace aiselkwin_core::player
