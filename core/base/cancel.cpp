/*
 * Sleeps on a condition variable that nobody notifies, so that only the time running out or a stop
 * request ends the wait.
 */
#include "core/base/cancel.h"

#include <condition_variable>
#include <mutex>

namespace aiselkwin_core {

void sleep_for(std::chrono::steady_clock::duration time, CancelToken const& token) {
    std::mutex mutex;
    std::condition_variable_any stopped;
    std::unique_lock lock(mutex);
    stopped.wait_for(lock, token, time, [] { return false; });
    throw_if_cancelled(token);
}

} // namespace aiselkwin_core
