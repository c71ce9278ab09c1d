/*
 * Turns a word from the environment into a measuring mode and prints the figures to standard
 * output. frame_done runs at each frame's end and counts; on the first frame it calls first_frame,
 * which prints the start time or starts a waiting thread. That thread and the window share the
 * atomic counters through a shared pointer, so either may end first. When the thread sets `over`
 * and wakes the window, the next frame_done asks it to close.
 */
#include "app/shell/performance.h"

#include "core/base/numbers.h"
#include "core/base/thread.h"

#include <cstdio>
#include <cstdlib>
#include <fmt/format.h>
#include <thread>

namespace AiSelkwin::shell {

namespace {

constexpr auto settling_time = std::chrono::seconds(2); // the work of the start ends meanwhile

void report(std::string const& line) {
    fmt::print("{}\n", line);
    std::fflush(stdout);
}

} // namespace

PerformanceMode parse_performance_mode(std::string_view text) {
    if (text == "first-frame") return MeasureFirstFrame{};
    constexpr std::string_view idle = "idle:";
    if (!text.starts_with(idle)) return MeasureNothing{};
    text.remove_prefix(idle.size());
    // One plus is passed over: "idle:+3" measures three seconds, while "idle:0" measures nothing.
    if (text.starts_with('+')) text.remove_prefix(1);
    auto const seconds = aiselkwin_core::numbers::parse<std::uint32_t>(text);
    if (!seconds || *seconds == 0) return MeasureNothing{};
    return MeasureIdle{std::chrono::seconds(*seconds)};
}

PerformanceMode performance_mode() {
    char const* const wanted = std::getenv("AISELKWIN_PERF");
    return parse_performance_mode(wanted ? wanted : "");
}

void Performance::first_frame(gui::Context& context) {
    if (std::holds_alternative<MeasureFirstFrame>(mode_)) {
        auto const passed = std::chrono::steady_clock::now() - started_;
        report(fmt::format("first-frame {}",
                           std::chrono::duration_cast<std::chrono::milliseconds>(passed).count()));
    }
    auto const* const idle = std::get_if<MeasureIdle>(&mode_);
    if (!idle) return;
    // A thread waits, since the window must not draw a frame only to measure that it draws none.
    (void)aiselkwin_core::start_thread(
        "slk-idle-probe", [time = idle->time, counters = counters_, wake = context.wake()] {
            std::this_thread::sleep_for(settling_time);
            // What was counted during the settling time is dropped here.
            counters->frames = counters->pictures = 0;
            std::this_thread::sleep_for(time);
            report(fmt::format("idle-passes {}", counters->frames.load()));
            report(fmt::format("pictures-shown {}", counters->pictures.load()));
            // Set after both reports and before the wake, so that the frame it causes finds it
            // set.
            counters->over = true;
            wake();
        });
}

void Performance::frame_done(gui::Context& context, std::uint64_t pictures_shown) {
    if (!on()) return;
    ++counters_->frames;
    // The caller gives a running total, so only the growth counts: 10 and then 12 adds 2.
    counters_->pictures += pictures_shown - std::exchange(pictures_before_, pictures_shown);
    if (std::exchange(first_, false)) first_frame(context);
    if (counters_->over) context.ask(gui::CloseWindow{});
}

} // namespace AiSelkwin::shell
