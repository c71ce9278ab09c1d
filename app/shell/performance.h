#pragma once

// The program's own measurements, switched on by the environment variable AISELKWIN_PERF: "first-frame"
// prints how long the start took, "idle:3" counts the frames and pictures of three idle seconds and closes
// the window.

#include "app/gui/context.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <variant>

namespace AiSelkwin::shell {

struct MeasureNothing {};
struct MeasureFirstFrame {};
struct MeasureIdle {
    std::chrono::seconds time;
};
using PerformanceMode = std::variant<MeasureNothing, MeasureFirstFrame, MeasureIdle>;
PerformanceMode parse_performance_mode(std::string_view text);
PerformanceMode performance_mode(); // from the environment

class Performance {
public:
    Performance(PerformanceMode mode, gui::Instant started) : mode_(mode), started_(started) {}
    [[nodiscard]] bool on() const { return !std::holds_alternative<MeasureNothing>(mode_); }
    // At the end of every frame.
    void frame_done(gui::Context& context, std::uint64_t pictures_shown);

private:
    struct Counters {
        std::atomic<std::uint64_t> frames = 0;
        std::atomic<std::uint64_t> pictures = 0;
        std::atomic<bool> over = false;
    };
    void first_frame(gui::Context& context);

    PerformanceMode mode_;
    gui::Instant started_;
    bool first_ = true;
    std::uint64_t pictures_before_ = 0;
    std::shared_ptr<Counters> counters_ = std::make_shared<Counters>();
};

} // namespace AiSelkwin::shell
