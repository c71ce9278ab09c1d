/*
 * Carries samples to the sound card's callback and the played position back, with atomics instead
 * of locks. A new feed goes out through one hand-over; the callback swaps it in and returns the
 * old one through another, and tend() releases it on the player's side. Each counter is changed by
 * one thread only, and its release store makes what was written before it visible to the thread
 * that loads it with acquire.
 */
#include "core/player/sound_feed.h"

#include <algorithm>
#include <limits>
#include <thread>
#include <utility>

namespace aiselkwin_core::player {

namespace {

// The part of the ring that `count` samples from number `first` on lie in: two pieces where it wraps.
template <class Sample> struct Pieces {
    std::span<Sample> head, tail;
    Pieces(std::span<Sample> ring, std::uint64_t first, std::size_t count) {
        // In a ring of 8, four samples from number 14 on begin at place 6: two form the head, and
        // two the tail at places 0 and 1. The count must not exceed the ring's size, nor may the
        // ring be empty.
        auto const begin = static_cast<std::size_t>(first % ring.size());
        head = ring.subspan(begin, std::min(count, ring.size() - begin));
        tail = ring.first(count - head.size());
    }
};

std::size_t whole_frames(std::size_t samples) {
    return samples - samples % 2;
}

std::uint64_t sample_number(Duration position) {
    constexpr auto largest = std::numeric_limits<std::uint64_t>::max();
    // Stops the product from overflowing. Below the limit, 1.5 seconds give 48000 + 24000 = 72000.
    if (position.whole_seconds() >= largest / sound_rate) return largest;
    return position.whole_seconds() * sound_rate +
           std::uint64_t(position.subsecond_nanoseconds()) * sound_rate / 1'000'000'000;
}

std::uint64_t saturating_sum(std::uint64_t a, std::uint64_t b) {
    return a > std::numeric_limits<std::uint64_t>::max() - b ? std::numeric_limits<std::uint64_t>::max()
                                                             : a + b;
}

} // namespace

std::size_t SampleRing::write(std::span<float const> from) {
    auto const written = written_.load(std::memory_order_relaxed);
    auto const used = static_cast<std::size_t>(written - read_.load(std::memory_order_acquire));
    // Cutting to an even count keeps left and right in step: with 7 samples offered and room
    // enough, 6 go in and the caller keeps the last.
    auto const count = whole_frames(std::min(from.size(), samples_.size() - used));
    Pieces<float> const room(samples_, written, count);
    std::ranges::copy(from.first(room.head.size()), room.head.begin());
    std::ranges::copy(from.subspan(room.head.size(), room.tail.size()), room.tail.begin());
    // Stored last, so that a reader that sees the new count also finds the samples in place.
    written_.store(written + count, std::memory_order_release);
    return count;
}

std::size_t SampleRing::read(std::span<float> into) {
    auto const read = read_.load(std::memory_order_relaxed);
    auto const there = static_cast<std::size_t>(written_.load(std::memory_order_acquire) - read);
    auto const count = whole_frames(std::min(into.size(), there));
    Pieces<float const> const samples(samples_, read, count);
    auto const next = std::ranges::copy(samples.head, into.begin()).out;
    std::ranges::copy(samples.tail, next);
    read_.store(read + count, std::memory_order_release);
    return count;
}

SoundClock::Reading SoundClock::read() const {
    for (;;) {
        auto const before = sequence_.load(std::memory_order_acquire);
        Reading const reading{.sample_position = sample_position_.load(std::memory_order_acquire),
                              .feed_generation = feed_generation_.load(std::memory_order_acquire)};
        // An odd number means that publish is at work, a changed one that it ran in between.
        // Either could pair the old feed's position with the new feed's generation, so both are
        // read again.
        if (before % 2 == 0 && sequence_.load(std::memory_order_relaxed) == before) return reading;
        std::this_thread::yield();
    }
}

void SoundClock::publish(Reading reading) {
    auto const before = sequence_.load(std::memory_order_relaxed);
    // The release stores that follow carry this odd number along: a reader that sees a new value
    // also sees that the sequence has changed.
    sequence_.store(before + 1, std::memory_order_relaxed);
    sample_position_.store(reading.sample_position, std::memory_order_release);
    feed_generation_.store(reading.feed_generation, std::memory_order_release);
    sequence_.store(before + 2, std::memory_order_release);
}

SoundOutputEnd::~SoundOutputEnd() {
    // Nobody takes feeds any more, so tend() lets go of a refused one instead of keeping it. An
    // end that was moved from has no connection and reports nothing.
    if (connection_) connection_->output_gone = true;
}

void SoundOutputEnd::take_newest_feed() {
    for (;;) {
        // With no room on the way back, no further feed is taken and the current one plays on.
        // Taking another would overwrite retiring_ and free its ring in the callback.
        if (retiring_ && !connection_->retired.offer(*retiring_)) return;
        retiring_.reset(); // empty by now: its ring went back
        auto fresh = connection_->fresh.take();
        if (!fresh) return;
        retiring_ = std::exchange(current_, std::move(fresh));
        frames_played_ = 0;
        connection_->clock.publish(
            {.sample_position = sample_number(current_->start), .feed_generation = current_->generation});
    }
}

void SoundOutputEnd::pull_samples(std::span<float> buffer) {
    take_newest_feed();
    auto& clock = connection_->clock;
    std::size_t count = 0;
    if (!clock.paused && current_ && current_->generation >= clock.wanted_generation)
        count = current_->ring->read(buffer);
    float const gain = clock.gain;
    for (auto& sample : buffer.first(count))
        sample *= gain;
    std::ranges::fill(buffer.subspan(count), 0.0f);
    // When paused, outdated or out of samples, nothing is published, so the clock stands still
    // during the silence.
    if (count == 0) return;
    frames_played_ += count / 2;
    clock.publish({.sample_position = saturating_sum(sample_number(current_->start), frames_played_),
                   .feed_generation = current_->generation});
}

void SoundLink::set_volume(std::uint32_t percent) const {
    // Loudness as the ear hears it grows with about the cube root.
    float const part = static_cast<float>(std::min(percent, 100u)) / 100;
    // 50 percent gives a gain of 0.125, and the default of 80 gives 0.512.
    clock().gain = part * part * part;
}

void SoundLink::replace_feed(SoundFeed feed) const {
    connection_->refused = std::move(feed);
    tend();
}

void SoundLink::tend() const {
    // Each feed taken is released right here. Emptying this side first also makes room for a
    // callback that is stuck with a retiring feed.
    while (connection_->retired.take()) {
    }
    auto& refused = connection_->refused;
    // After a successful offer the optional still holds a moved-from feed without a ring; the
    // reset keeps that from being offered next time.
    if (refused && (connection_->output_gone || connection_->fresh.offer(*refused))) refused.reset();
}

namespace sound_feed {

SoundEnds connect() {
    auto const connection = std::make_shared<detail::SoundConnection>();
    return {SoundOutputEnd(connection), SoundLink(connection)};
}

} // namespace sound_feed

} // namespace aiselkwin_core::player
