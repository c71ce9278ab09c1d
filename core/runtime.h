#pragma once

// How the window starts work that takes a while and may be stopped: a download, a request, a long job of the
// settings pages. Each task has a thread of its own, so it may block. An owner keeps its tasks in a `Tasks`,
// which calls back on the window's thread:
//
//   tasks.start("slk-update", [](CancelToken const& token) { return look_for_update(token); },
//               [this](std::optional<Update> update) { ... }); // none: it was cancelled, or died
//   tasks.take_in();                                            // once a frame
//
// Work that belongs to one object of many, or to one state of it, is an `Errand` of that object.
//
// A thread that has no frames, and needs an answer only after other work of its own, holds an `Inquiry`.
// `spawn_cancellable` is the single task underneath.

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/base/log.h"
#include "core/base/thread.h"
#include "core/base/wake.h"

#include <chrono>
#include <concepts>
#include <cstdint>
#include <expected>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>

namespace aiselkwin_core::runtime {

// Dropping the handle does not stop the task: its result is then thrown away.
template <class Result> struct CancellableTask {
    Receiver<Result> result; // at most one value, then closed
    CancelFlag cancel;
};

// What the channel of a task carries; work without a result sends an empty value when it is through.
template <class Work>
using ResultOf = std::conditional_t<std::is_void_v<std::invoke_result_t<Work&, CancelToken>>, std::monostate,
                                    std::invoke_result_t<Work&, CancelToken>>;

// Runs `work(token)` on a thread of that name. Every wait of the work takes the token, so cancelling abandons
// the wait at once. A result that is ready wins over a cancellation: whoever cancelled may still receive one.
// Everything that the work owns is released before its channel closes.
template <std::invocable<CancelToken> Work>
[[nodiscard]] std::expected<CancellableTask<ResultOf<Work>>, ThreadError>
spawn_cancellable(std::string thread_name, Wake wake, Work work) {
    using Result = ResultOf<Work>;
    auto [sender, receiver] = channel<Result>(std::move(wake));
    CancelFlag cancel;
    auto body = [sender = std::move(sender), token = cancel.get_token(), work = std::move(work)]() mutable {
        auto const finish = [&]() -> Result {
            auto owned = std::move(work);
            throw_if_cancelled(token);
            if constexpr (std::is_void_v<std::invoke_result_t<Work&, CancelToken>>) {
                owned(token);
                return {};
            } else
                return owned(token);
        };
        sender.send(finish());
    };
    auto started = start_thread(std::move(thread_name), std::move(body));
    if (!started) return std::unexpected(std::move(started).error());
    return CancellableTask<Result>{std::move(receiver), std::move(cancel)};
}

// Work that goes on beside that of the thread which needs its answer. Where no thread can start, it is done when
// the answer is asked for.
template <class Answer> class Inquiry {
public:
    using Work = std::function<Answer(CancelToken const&)>;
    Inquiry(std::string thread_name, Work work)
        : work_(std::move(work)), task_(spawn_cancellable(std::move(thread_name), {}, work_)) {}

    // Once; none when the work died. Work that listens to no token is left behind when this one asks.
    [[nodiscard]] std::optional<Answer> answer(CancelToken const& token = {}) {
        return task_ ? task_->result.receive(token) : std::optional<Answer>(work_(token));
    }

private:
    Work work_;
    std::expected<CancellableTask<Answer>, ThreadError> task_;
};

// The background work of one owner, by name. A new start under a name replaces the old work silently, and so
// does the owner's end: the old work is cancelled and none of its callbacks comes any more.
class Tasks {
public:
    explicit Tasks(Wake wake) : wake_(std::move(wake)) {}
    Tasks(Tasks const&) = delete;
    Tasks& operator=(Tasks const&) = delete;

    // `work(token)`; `then(std::optional<Result>)` comes exactly once, with none when the work died, could not
    // start or was stopped by `cancel`.
    template <class Work, class Then> void start(std::string name, Work work, Then then) {
        start<std::monostate>(
            std::move(name),
            [work = std::move(work)](CancelToken const& token, Sender<std::monostate> const&) mutable {
                return work(token);
            },
            [](std::monostate) {}, std::move(then));
    }

    // Beside those of that name which run already. Gives the name that tells it from them.
    template <class Work, class Then> std::string start_another(std::string_view name, Work work, Then then) {
        auto own_name = unique_name(name);
        start(own_name, std::move(work), std::move(then));
        return own_name;
    }
    template <class Progress, class Work, class OnProgress, class Then>
    std::string start_another(std::string_view name, Work work, OnProgress on_progress, Then then) {
        auto own_name = unique_name(name);
        start<Progress>(own_name, std::move(work), std::move(on_progress), std::move(then));
        return own_name;
    }

    // `work(token, progress)` sends what `on_progress` is called with, always before `then`.
    template <class Progress, class Work, class OnProgress, class Then>
    void start(std::string name, Work work, OnProgress on_progress, Then then) {
        auto [sender, receiver] = channel<Progress>(wake_);
        auto body = [work = std::move(work), progress = std::move(sender)](CancelToken const& token) mutable {
            return work(token, progress);
        };
        using Result = ResultOf<decltype(body)>;
        auto task = spawn_cancellable(name, wake_, std::move(body));
        if (!task) {
            log::Logger{"aiselkwin_core::runtime"}.warn("{} not started ({})", name, task.error().detail);
            task = CancellableTask<Result>{}; // closed: its owner hears of it as of any other end
            wake_();
        }
        tasks_[std::move(name)] = std::make_shared<Running<Progress, Result, OnProgress, Then>>(
            std::move(receiver), *std::move(task), std::move(on_progress), std::move(then));
    }

    void cancel(std::string_view name) {
        if (auto const found = tasks_.find(name); found != tasks_.end()) found->second->cancel();
    }
    // As a new start does: none of its callbacks comes any more.
    void drop(std::string_view name) {
        if (auto const found = tasks_.find(name); found != tasks_.end()) tasks_.erase(found);
    }
    [[nodiscard]] bool running(std::string_view name) const { return tasks_.contains(name); }

    // Once a frame. The callbacks may start and cancel tasks of this very owner.
    void take_in() {
        for (auto const& [name, task] : std::map(tasks_)) {
            auto const current = [&] {
                auto const found = tasks_.find(name);
                return found != tasks_.end() && found->second == task;
            };
            bool const ended = task->ended(); // asked first: all progress was sent before the end
            while (current() && task->report()) {
            }
            if (!ended || !current()) continue;
            tasks_.erase(name);
            task->finish();
        }
    }

    // For the end of the run: waits for the tasks and calls back, as far as the time allows.
    void finish_by(std::chrono::steady_clock::time_point deadline) {
        for (auto const& [name, task] : std::map(tasks_))
            task->wait_until(deadline);
        take_in();
    }

private:
    struct Task {
        virtual ~Task() = default;
        virtual void cancel() = 0;
        virtual bool ended() = 0;
        virtual bool report() = 0; // one piece of progress; false when there is none
        virtual void finish() = 0;
        virtual void wait_until(std::chrono::steady_clock::time_point deadline) = 0;
    };

    template <class Progress, class Result, class OnProgress, class Then> class Running : public Task {
    public:
        Running(Receiver<Progress> progress, CancellableTask<Result> task, OnProgress on_progress, Then then)
            : progress_(std::move(progress)), task_(std::move(task)), on_progress_(std::move(on_progress)),
              then_(std::move(then)) {}
        ~Running() override { cancel(); }

        void cancel() override { task_.cancel.request_stop(); }
        bool ended() override {
            if (answer_ || answer_.error() == Nothing::Closed) return true;
            answer_ = task_.result.try_receive();
            return answer_ || answer_.error() == Nothing::Closed;
        }
        bool report() override {
            auto piece = progress_.try_receive();
            if (piece) on_progress_(*std::move(piece));
            return piece.has_value();
        }
        void finish() override { then_(answer_ ? std::optional<Result>(*std::move(answer_)) : std::nullopt); }
        void wait_until(std::chrono::steady_clock::time_point deadline) override {
            if (!ended()) answer_ = task_.result.receive_until(deadline);
        }

    private:
        Receiver<Progress> progress_;
        CancellableTask<Result> task_;
        OnProgress on_progress_;
        Then then_;
        std::expected<Result, Nothing> answer_ = std::unexpected(Nothing::Yet);
    };

    std::string unique_name(std::string_view name) {
        return std::string(name) + " " + std::to_string(++started_beside_);
    }

    Wake wake_;
    std::map<std::string, std::shared_ptr<Task>, std::less<>> tasks_;
    std::uint64_t started_beside_ = 0;
};

// Work of one object, which keeps it as a member: the work ends with the errand, and its answer then never
// comes. So a state that waits for an answer holds the errand that brings it.
class Errand {
public:
    Errand() = default; // none

    // As Tasks::start, beside any other. `tasks` outlives the errand.
    template <class Work, class Then>
    Errand(Tasks& tasks, std::string_view thread, Work work, Then then) : tasks_(&tasks) {
        name_ = tasks.start_another(thread, std::move(work), while_wanted(std::move(then)));
    }
    template <class Progress, class Work, class OnProgress, class Then>
    static Errand reporting(Tasks& tasks, std::string_view thread, Work work, OnProgress on_progress,
                            Then then) {
        Errand errand;
        errand.tasks_ = &tasks;
        errand.name_ = tasks.start_another<Progress>(thread, std::move(work),
                                                     errand.while_wanted(std::move(on_progress)),
                                                     errand.while_wanted(std::move(then)));
        return errand;
    }

    Errand(Errand&& other) noexcept { *this = std::move(other); }
    Errand& operator=(Errand&& other) noexcept {
        if (this == &other) return *this;
        stop();
        tasks_ = std::exchange(other.tasks_, nullptr);
        name_ = std::move(other.name_);
        wanted_ = std::move(other.wanted_);
        return *this;
    }
    ~Errand() { stop(); }

    [[nodiscard]] bool under_way() const { return tasks_ && tasks_->running(name_); }

private:
    template <class Callback> auto while_wanted(Callback callback) {
        if (!wanted_) wanted_ = std::make_shared<bool>();
        return [wanted = std::weak_ptr<bool>(wanted_), callback = std::move(callback)](auto value) mutable {
            if (!wanted.expired()) callback(std::move(value));
        };
    }
    void stop() {
        wanted_.reset();
        if (auto* const tasks = std::exchange(tasks_, nullptr)) tasks->cancel(name_);
    }

    Tasks* tasks_ = nullptr;
    std::string name_;
    std::shared_ptr<bool> wanted_;
};

} // namespace aiselkwin_core::runtime
