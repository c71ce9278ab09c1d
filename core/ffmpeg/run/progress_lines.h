#pragma once

// Reads what ffmpeg writes with "-progress", line by line, and works out how far a job is, how fast it goes
// and what remains.

#include "core/ffmpeg/progress.h"

#include <chrono>
#include <deque>
#include <string_view>
#include <utility>

namespace aiselkwin_core::ffmpeg::run {

// One for each run.
class ProgressState {
public:
    using Elapsed = std::chrono::steady_clock::duration;

    explicit ProgressState(std::optional<Duration> total) : total_(total) {}

    // None for a line that tells nothing new. The time reported never goes back nor beyond the total, and
    // only the end is reported as a whole.
    std::optional<ProgressUpdate> read_line(std::string_view line, Elapsed since_start);
    [[nodiscard]] std::optional<double> reported_speed() const; // ffmpeg's own latest figure

private:
    [[nodiscard]] std::optional<double> speed_over_window() const;
    [[nodiscard]] std::optional<Eta> eta() const;

    std::optional<Duration> total_;
    Duration furthest_;
    Elapsed elapsed_{};
    std::deque<std::pair<Elapsed, Duration>> window_; // when which output time was reached
    std::deque<double> speeds_;
};

} // namespace aiselkwin_core::ffmpeg::run
