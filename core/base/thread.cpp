#include "core/base/thread.h"

#include "core/base/cancel.h"
#include "core/base/log.h"

#include <condition_variable>
#include <mutex>
#include <pthread.h>
#include <system_error>
#include <thread>

namespace aiselkwin_core {

namespace {

void run(std::string const& name, std::move_only_function<void()> body) {
    try {
        body();
    } catch (Cancelled const&) {
        // Whoever cancelled knows.
    } catch (std::exception const& error) {
        log::panic({.thread = name, .message = error.what()});
    } catch (...) {
        log::panic({.thread = name, .message = "an exception without a text"});
    }
}

} // namespace

struct Thread::Finish {
    std::mutex mutex;
    std::condition_variable changed;
    bool over = false;
};

void Thread::join() const {
    if (!finish_) return;
    std::unique_lock lock(finish_->mutex);
    finish_->changed.wait(lock, [this] { return finish_->over; });
}

bool Thread::join_for(std::chrono::steady_clock::duration time) const {
    if (!finish_) return true;
    std::unique_lock lock(finish_->mutex);
    return finish_->changed.wait_for(lock, time, [this] { return finish_->over; });
}

std::expected<Thread, ThreadError> start_thread(std::string name, std::move_only_function<void()> body) {
    Thread handle;
    handle.finish_ = std::make_shared<Thread::Finish>();
    try {
        std::thread([finish = handle.finish_, name = std::move(name), body = std::move(body)]() mutable {
            pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
            run(name,
                std::move(
                    body)); // the body, and all that it owns, is destroyed before the thread counts as over
            std::lock_guard const lock(finish->mutex);
            finish->over = true;
            finish->changed.notify_all();
        }).detach();
    } catch (std::system_error const& error) {
        return std::unexpected(ThreadError{error.what()});
    }
    return handle;
}

} // namespace aiselkwin_core
