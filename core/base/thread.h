#pragma once

// Starts every thread of the program. An exception that leaves a thread's body ends that thread only: it is
// logged, and the channels that the body owned close, which is how others notice.

#include <chrono>
#include <expected>
#include <functional>
#include <memory>
#include <string>

namespace aiselkwin_core {

struct ThreadError {
    std::string detail; // the system's own words
};

// The handle of a started thread. Threads may outlive it, and main(): destroying it does not wait.
class Thread {
public:
    Thread() = default; // no thread: already over
    void join() const;
    [[nodiscard]] bool join_for(std::chrono::steady_clock::duration time) const; // false: still running

private:
    friend std::expected<Thread, ThreadError> start_thread(std::string, std::move_only_function<void()>);
    struct Finish;
    std::shared_ptr<Finish> finish_;
};

// Linux shows the first 15 bytes of the name. A thread that cannot start is a result; the body is then
// destroyed.
[[nodiscard]] std::expected<Thread, ThreadError> start_thread(std::string name,
                                                              std::move_only_function<void()> body);

} // namespace aiselkwin_core
