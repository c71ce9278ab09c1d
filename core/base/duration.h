#pragma once

// A position or a length in media: never negative, to the nanosecond, and saturating, since model-written
// times and damaged files hold numbers that overflow chrono's 292 years. Deadlines and animations use
// steady_clock instead.

#include <chrono>
#include <compare>
#include <cstdint>
#include <optional>

namespace aiselkwin_core {

class Duration {
public:
    constexpr Duration() = default;
    // Nanoseconds beyond a second carry over.
    constexpr Duration(std::uint64_t seconds, std::uint32_t nanoseconds)
        : seconds_(seconds), nanoseconds_(nanoseconds % billion) {
        std::uint64_t const carry = nanoseconds / billion;
        if (seconds_ > UINT64_MAX - carry)
            *this = longest();
        else
            seconds_ += carry;
    }

    static constexpr Duration longest() {
        Duration d;
        d.seconds_ = UINT64_MAX;
        d.nanoseconds_ = billion - 1;
        return d;
    }
    static constexpr Duration of_milliseconds(std::uint64_t ms) {
        return {ms / 1000, static_cast<std::uint32_t>(ms % 1000) * 1'000'000};
    }
    static constexpr Duration of_nanoseconds(std::uint64_t ns) {
        return {ns / billion, static_cast<std::uint32_t>(ns % billion)};
    }
    // None for a negative, infinite or undefined number and for one beyond the range; rounded to the
    // nanosecond.
    static std::optional<Duration> of_seconds(double seconds);

    constexpr std::uint64_t whole_seconds() const { return seconds_; }
    constexpr std::uint32_t subsecond_nanoseconds() const { return nanoseconds_; }
    constexpr double seconds() const { return static_cast<double>(seconds_) + nanoseconds_ / 1e9; }
    constexpr std::uint64_t milliseconds() const { // cut, saturating
        if (seconds_ > (UINT64_MAX - 999) / 1000) return UINT64_MAX;
        return seconds_ * 1000 + nanoseconds_ / 1'000'000;
    }
    constexpr std::uint64_t nanoseconds() const { // saturating
        if (seconds_ > (UINT64_MAX - nanoseconds_) / billion) return UINT64_MAX;
        return seconds_ * billion + nanoseconds_;
    }
    std::chrono::steady_clock::duration chrono() const; // saturating
    constexpr bool is_zero() const { return seconds_ == 0 && nanoseconds_ == 0; }

    friend constexpr auto operator<=>(Duration const&, Duration const&) = default;
    friend constexpr Duration operator+(Duration a, Duration b) {
        if (a.seconds_ > UINT64_MAX - b.seconds_) return longest();
        return {a.seconds_ + b.seconds_, a.nanoseconds_ + b.nanoseconds_};
    }
    friend constexpr Duration operator-(Duration a, Duration b) { // never below zero
        if (a <= b) return {};
        if (a.nanoseconds_ >= b.nanoseconds_)
            return {a.seconds_ - b.seconds_, a.nanoseconds_ - b.nanoseconds_};
        return {a.seconds_ - b.seconds_ - 1, billion + a.nanoseconds_ - b.nanoseconds_};
    }
    constexpr Duration& operator+=(Duration other) { return *this = *this + other; }
    constexpr Duration& operator-=(Duration other) { return *this = *this - other; }

private:
    static constexpr std::uint32_t billion = 1'000'000'000;
    std::uint64_t seconds_ = 0;
    std::uint32_t nanoseconds_ = 0;
};

constexpr Duration seconds(std::uint64_t count) {
    return {count, 0};
}
constexpr Duration milliseconds(std::uint64_t count) {
    return Duration::of_milliseconds(count);
}

} // namespace aiselkwin_core
