/*
 * Events and panics go to process-wide sinks that threads reach through atomic pointers, without a
 * lock. A setter first stores the sink for good and then publishes its address, so a thread still
 * holding the previous address can finish its call. write() tests the level again, which also
 * filters callers that did not ask wanted().
 */
#include "core/base/log.h"

#include <atomic>
#include <deque>
#include <mutex>

namespace aiselkwin_core::log {

namespace {

// Threads may still log while a sink is replaced and while the process leaves, so none is ever destroyed.
template <class Kept> Kept const* keep(Kept sink) {
    static std::mutex mutex;
    // A deque leaves its elements in place when it grows at the end, so addresses given out
    // earlier stay valid.
    static auto& all = *new std::deque<Kept>;
    std::lock_guard const lock(mutex);
    return &all.emplace_back(std::move(sink));
}

std::atomic<Sink const*> current_sink = nullptr;
std::atomic<PanicSink const*> current_panic_sink = nullptr;
std::atomic<Level> limit = Level::Info;

} // namespace

void set_sink(Sink sink, Level most_detailed) {
    // Set before the sink, so that a thread seeing the new sink does not judge by the older limit.
    limit = most_detailed;
    current_sink = keep(std::move(sink));
}

bool wanted(Level level) {
    return current_sink.load(std::memory_order_acquire) != nullptr && level <= limit.load();
}

void write(Level level, std::string_view target, std::string_view message) {
    if (auto const* sink = current_sink.load(std::memory_order_acquire))
        if (*sink && level <= limit.load()) (*sink)({.level = level, .target = target, .message = message});
}

void set_panic_sink(PanicSink sink) {
    current_panic_sink = keep(std::move(sink));
}

void panic(Panic const& panic) {
    if (auto const* sink = current_panic_sink.load(std::memory_order_acquire))
        (*sink)(panic);
    else
        write(Level::Error, "panic", fmt::format("thread '{}': {}", panic.thread, panic.message));
}

} // namespace aiselkwin_core::log
