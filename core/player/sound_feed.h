#pragma once

// The way of the sound from the decoder to the sound card, and the clock that comes back. The card's callback
// takes no lock, allocates nothing and frees nothing: samples wait in a ring with one writer and one reader,
// and a feed that was replaced travels back to the window's thread to be released there.
//
//   auto [output, link] = sound_feed::connect();   // when a sound device opens
//   output.pull_samples(buffer);                   // in its callback
//   controller.attach_sound(link);                 // on the window's thread

#include "core/base/duration.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace aiselkwin_core::player {

constexpr std::uint32_t sound_rate = 48000; // stereo frames a second, everywhere

// Interleaved left and right. Whole frames only go in and out.
class SampleRing {
public:
    explicit SampleRing(std::size_t samples) : samples_(samples) {}
    std::size_t write(std::span<float const> from); // how many samples found room
    std::size_t read(std::span<float> into);        // how many there were

private:
    std::vector<float> samples_;
    std::atomic<std::uint64_t> written_ = 0; // ever; only the writer changes it
    std::atomic<std::uint64_t> read_ = 0;    // ever; only the reader changes it
};

// What one audio pipe decodes.
struct SoundFeed {
    std::uint64_t generation = 0; // the seek that it was started for
    std::shared_ptr<SampleRing> ring;
    Duration start; // the media position of its first sample
};

// Shared by the player and the sound card. The card says how far it has played; the player says what it wants
// to hear.
class SoundClock {
public:
    struct Reading {
        std::uint64_t sample_position = 0; // media position in frames of 1/48000 s
        std::uint64_t feed_generation = 0;
    };
    [[nodiscard]] Reading read() const;
    void publish(Reading reading); // by the callback only

    std::atomic<std::uint64_t> wanted_generation = 0; // an older feed is silent
    std::atomic<float> gain = 1;
    std::atomic<bool> paused = false; // silence, and the clock stands
    std::atomic<bool> lost = false;   // the device is gone

private:
    std::atomic<std::uint64_t> sequence_ = 0; // odd while the reading changes
    std::atomic<std::uint64_t> sample_position_ = 0;
    std::atomic<std::uint64_t> feed_generation_ = 0;
};

namespace detail {

// A few values between one thread that offers and one that takes; neither ever waits.
template <class T> class HandOver {
public:
    bool offer(T& value) { // takes the value only when there is room
        auto const end = offered_.load(std::memory_order_relaxed);
        if (end - taken_.load(std::memory_order_acquire) == places_.size()) return false;
        places_[end % places_.size()] = std::move(value);
        offered_.store(end + 1, std::memory_order_release);
        return true;
    }
    std::optional<T> take() {
        auto const next = taken_.load(std::memory_order_relaxed);
        if (next == offered_.load(std::memory_order_acquire)) return std::nullopt;
        std::optional<T> value = std::move(places_[next % places_.size()]);
        taken_.store(next + 1, std::memory_order_release);
        return value;
    }

private:
    std::array<T, 4> places_;
    std::atomic<std::size_t> offered_ = 0;
    std::atomic<std::size_t> taken_ = 0;
};

struct SoundConnection {
    HandOver<SoundFeed> fresh;
    HandOver<SoundFeed> retired;
    SoundClock clock;
    std::optional<SoundFeed> refused; // by a full hand-over; the player's
    std::atomic<bool> output_gone = false;
};

} // namespace detail

// The sound card's end. It belongs to the callback.
class SoundOutputEnd {
public:
    explicit SoundOutputEnd(std::shared_ptr<detail::SoundConnection> connection)
        : connection_(std::move(connection)) {}
    SoundOutputEnd(SoundOutputEnd&&) = default;
    SoundOutputEnd& operator=(SoundOutputEnd&&) = delete;
    ~SoundOutputEnd();

    // Fills the buffer with the next interleaved left and right samples, and with silence where there are
    // none.
    void pull_samples(std::span<float> buffer);

private:
    void take_newest_feed();
    std::shared_ptr<detail::SoundConnection> connection_;
    std::optional<SoundFeed> current_;
    std::optional<SoundFeed> retiring_; // waits for a place on the way back
    std::uint64_t frames_played_ = 0;   // of the current feed
};

// The player's end. Copies share the one connection; all belong to the window's thread, except that whoever
// watches the device may set clock().lost.
class SoundLink {
public:
    explicit SoundLink(std::shared_ptr<detail::SoundConnection> connection)
        : connection_(std::move(connection)) {}

    [[nodiscard]] SoundClock& clock() const { return connection_->clock; }
    void set_volume(std::uint32_t percent) const; // above 100 counts as 100

    // A stalled device takes only a few feeds. The newest one that it had no place for waits here.
    void replace_feed(SoundFeed feed) const;
    void tend() const; // offers it again, and releases the feeds that came back

private:
    std::shared_ptr<detail::SoundConnection> connection_;
};

constexpr std::uint32_t default_volume = 80;

struct SoundEnds {
    SoundOutputEnd output;
    SoundLink link;
};

namespace sound_feed {

SoundEnds connect();

} // namespace sound_feed

} // namespace aiselkwin_core::player
