/*
 * Collects log events as lines of text by taking the place of the global log sink until the object
 * goes. The sink holds its own reference to the state, so a call that is still running then writes
 * to live memory.
 */
#include "tests/support/log_lines.h"

#include "core/base/log.h"

#include <mutex>
#include <utility>

namespace aiselkwin_tests {

namespace log = aiselkwin_core::log;

struct LogLines::State {
    std::mutex mutex;
    std::vector<std::string> lines;
};

LogLines::LogLines() : state_(std::make_shared<State>()) {
    log::set_sink(
        [state = state_](log::Event const& event) {
            // The level's number is the index, so this order must follow log::Level.
            constexpr char const* names[] = {"ERROR", "WARN", "INFO", "DEBUG", "TRACE"};
            std::lock_guard const lock(state->mutex);
            state->lines.push_back(fmt::format("{} {}", names[static_cast<int>(event.level)], event.message));
        },
        log::Level::Trace);
}

LogLines::~LogLines() {
    log::set_sink({}, log::Level::Error);
}

std::vector<std::string> LogLines::take() {
    std::lock_guard const lock(state_->mutex);
    return std::exchange(state_->lines, {});
}

} // namespace aiselkwin_tests
