/*
 * Feeds ffmpeg's progress lines into one ProgressState and compares each update, flattened by
 * shown(), with the expected text. The state carries over from line to line, so the rows depend on
 * their order. Separate checks cover the text for people and which measured speeds are kept.
 */
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/progress_lines.h"

#include <cmath>
#include <fmt/format.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::run {
namespace {

// No update gives an empty string, an unknown fraction gives ?, and a fraction below 1 that would
// round to 1.000 gives nearly, so it can't pass for the end.
std::string shown(std::optional<ProgressUpdate> const& update) {
    if (!update) return "";
    std::string text = update->fraction ? fmt::format("{:.3f}", *update->fraction) : "?";
    if (update->fraction && *update->fraction < 1 && text == "1.000") text = "nearly";
    if (update->out_time) text += fmt::format(" at {}", update->out_time->seconds());
    if (update->eta) text += fmt::format(" x{} {}s", update->eta->speed, update->eta->remaining.seconds());
    return update->ended ? text + " end" : text;
}

TEST(Progress, IsReadFromFfmpegsLines) {
    ProgressState state(seconds(10));
    // Speed counts from the first output time, 1 s at 1 s. At 5 s the output steps back but 4 is
    // kept: 3 s gained in 4 s is x0.75, so the 6 s left take 8 s.
    struct {
        int elapsed;
        char const* line;
        char const* update;
    } const lines[] = {
        {0, "out_time_us=N/A", ""},
        {0, "out_time_us=-5", ""},
        {0, "out_time_us=", ""},
        {0, "out_time=00:00:01.000000", ""},
        {0, "progress=continue", ""},
        {0, "speed=N/A", ""},
        {0, "speed=0x", ""},
        {0, "speed=1.5", ""},
        {1, "out_time_us=1000000", "0.100 at 1"},
        {2, "speed=   4x", ""},
        {3, "out_time_us=2000000", "0.200 at 2 x4 2s"}, // ffmpeg's own figure until there are three seconds
        {4, "out_time_us=4000000", "0.400 at 4 x1 6s"},
        {5, "out_time_us=3000000", "0.400 at 4 x0.75 8s"},
        {6, "out_time_us=12000000", "nearly at 10 x1.8 0s"},
        {7, " progress=end ", "1.000 end"},
    };
    for (auto const& [elapsed, line, update] : lines)
        EXPECT_EQ(shown(state.read_line(line, std::chrono::seconds(elapsed))), update) << line;
    EXPECT_EQ(state.reported_speed(), 4);

    EXPECT_EQ(shown(ProgressState({}).read_line("out_time_us=1500000", std::chrono::seconds(9))), "? at 1.5");
    EXPECT_EQ(shown(ProgressState(Duration()).read_line("out_time_us=1500000", std::chrono::seconds(9))),
              "nearly at 0");
}

TEST(Progress, IsShownWithSpeedAndTimeLeft) {
    EXPECT_EQ(progress_text({0.76, Duration(3725, 900'000'000)}), "×0.8 — 1:02:05 remaining");
    EXPECT_EQ(progress_text({2, seconds(59)}), "×2.0 — 0:59 remaining");

    // A tiny, endless or undefined speed, or a run even a millisecond under three seconds, must
    // leave the 3 in place.
    for (auto const speed : {2.0, 3.0, 0.005, double(INFINITY), double(NAN)})
        record_speed("libx264", speed, std::chrono::seconds(3));
    record_speed("libx264", 4, std::chrono::milliseconds(2999));
    EXPECT_EQ(measured_speed("libx264"), 3);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::run
