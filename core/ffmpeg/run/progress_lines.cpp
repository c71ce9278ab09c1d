/*
 * Turns the key=value lines of "-progress" into updates. A "speed=" line is only stored, an
 * "out_time_us=" line moves the reached time forward and gives an update with fraction and eta,
 * and "progress=end" gives the final one. Speed comes from the window of past reports, with
 * ffmpeg's own figures as the fallback while that is too short.
 */
#include "core/ffmpeg/run/progress_lines.h"

#include "core/base/numbers.h"
#include "core/base/text.h"

#include <algorithm>
#include <numeric>

namespace aiselkwin_core::ffmpeg::run {

namespace {

constexpr std::size_t window_length = 12; // reports, of which ffmpeg writes two a second
constexpr auto shortest_measure = std::chrono::seconds(3);
// The largest double below 1, so that a fraction of 1 comes only with the end.
constexpr double nearly_done = 0.9999999999999999;

template <class T> void push_recent(std::deque<T>& recent, T value) {
    if (recent.size() == window_length) recent.pop_front();
    recent.push_back(std::move(value));
}

// "1.52x"; ffmpeg says "N/A" until it knows.
std::optional<double> read_speed(std::string_view text) {
    if (!text.ends_with('x')) return std::nullopt;
    text.remove_suffix(1);
    auto const speed = numbers::parse_signed<double>(text);
    return speed && std::isfinite(*speed) && *speed > 0 ? speed : std::nullopt;
}

} // namespace

std::optional<ProgressUpdate> ProgressState::read_line(std::string_view line, Elapsed since_start) {
    constexpr std::string_view speed_key = "speed=", time_key = "out_time_us=";
    elapsed_ = std::max(elapsed_, since_start);
    line = text::trim(line);
    if (line == "progress=end") return ProgressUpdate{.fraction = 1, .ended = true};
    if (line.starts_with(speed_key)) {
        if (auto const speed = read_speed(text::trim(line.substr(speed_key.size()))))
            push_recent(speeds_, *speed);
        return std::nullopt;
    }
    if (!line.starts_with(time_key)) return std::nullopt;
    auto const microseconds = numbers::parse_signed<std::uint64_t>(text::trim(line.substr(time_key.size())));
    if (!microseconds) return std::nullopt;

    // 1'234'567 becomes 1 second and 234'567'000 nanoseconds.
    Duration const time(*microseconds / 1'000'000,
                        static_cast<std::uint32_t>(*microseconds % 1'000'000) * 1000);
    // A time that falls back or passes the expected length is held here; the clamp also keeps the
    // subtraction in eta() from going below zero.
    furthest_ = std::max(furthest_, total_ ? std::min(time, *total_) : time);
    push_recent(window_, {elapsed_, furthest_});
    ProgressUpdate update{.out_time = furthest_, .eta = eta()};
    if (total_)
        update.fraction =
            total_->is_zero() ? nearly_done : std::min(furthest_.seconds() / total_->seconds(), nearly_done);
    return update;
}

std::optional<double> ProgressState::reported_speed() const {
    return speeds_.empty() ? std::nullopt : std::optional(speeds_.back());
}

std::optional<double> ProgressState::speed_over_window() const {
    if (elapsed_ < shortest_measure) return std::nullopt;
    // From (4 s, 6 s) to (10 s, 15 s) the wall time is 6 s and the output 9 s, so the speed is
    // 1.5. When the output stood still over the window, the mean of the reported speeds is used.
    if (!window_.empty()) {
        auto const& [first_elapsed, first_time] = window_.front();
        auto const& [last_elapsed, last_time] = window_.back();
        auto const wall = last_elapsed - first_elapsed;
        auto const made = last_time - first_time;
        if (wall >= shortest_measure && !made.is_zero())
            return made.seconds() / std::chrono::duration<double>(wall).count();
    }
    if (speeds_.empty()) return std::nullopt;
    return std::accumulate(speeds_.begin(), speeds_.end(), 0.0) / static_cast<double>(speeds_.size());
}

std::optional<Eta> ProgressState::eta() const {
    auto const speed = speed_over_window();
    if (!total_ || !speed) return std::nullopt;
    // 60 s left at speed 1.5 give 40 s.
    auto const remaining = Duration::of_seconds((*total_ - furthest_).seconds() / *speed);
    return remaining ? std::optional(Eta{*speed, *remaining}) : std::nullopt;
}

} // namespace aiselkwin_core::ffmpeg::run
