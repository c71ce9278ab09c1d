#include "core/base/thread.h"

#include "core/base/cancel.h"
#include "core/base/log.h"

#include <condition_variable>
#include <memory>
#include <mutex>
#include <pthread.h>
#include <system_error>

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
    using Work = std::move_only_function<void()>;
    auto work = std::make_unique<Work>(
        [finish = handle.finish_, name = std::move(name), body = std::move(body)]() mutable {
            pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
            // The body, and all that it owns, is destroyed before the thread counts as over.
            run(name, std::move(body));
            std::lock_guard const lock(finish->mutex);
            finish->over = true;
            finish->changed.notify_all();
        });
    // Detached from the start, as std::thread cannot be: of a thread that is detached later the leak check never
    // learns the end, and mistakes the next one with its number for it.
    pthread_attr_t detached;
    pthread_attr_init(&detached);
    pthread_attr_setdetachstate(&detached, PTHREAD_CREATE_DETACHED);
    pthread_t thread{};
    auto const start = [](void* started) -> void* {
        (*std::unique_ptr<Work>(static_cast<Work*>(started)))();
        return nullptr;
    };
    int const error = pthread_create(&thread, &detached, start, work.get());
    pthread_attr_destroy(&detached);
    if (error != 0) return std::unexpected(ThreadError{std::generic_category().message(error)});
    (void)work.release(); // the thread's own
    return handle;
}

} // namespace aiselkwin_core
