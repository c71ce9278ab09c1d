#pragma once

// Work that a card waits for, on a thread of its own. It belongs to the phase that needs the answer: once the
// card has left that phase, the work is stopped and its answer never comes.

#include "core/runtime.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace AiSelkwin::session {

class Errand {
public:
    Errand() = default; // none

    // As Tasks::start, under a name that no other errand has. `tasks` outlives the errand.
    template <class Work, class Then>
    Errand(aiselkwin_core::runtime::Tasks& tasks, std::string_view thread, Work work, Then then)
        : Errand(tasks, thread) {
        tasks.start(name_, std::move(work), while_wanted(std::move(then)));
    }
    template <class Progress, class Work, class OnProgress, class Then>
    static Errand reporting(aiselkwin_core::runtime::Tasks& tasks, std::string_view thread, Work work,
                            OnProgress on_progress, Then then) {
        Errand errand(tasks, thread);
        tasks.start<Progress>(errand.name_, std::move(work), errand.while_wanted(std::move(on_progress)),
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
    Errand(aiselkwin_core::runtime::Tasks& tasks, std::string_view thread)
        : tasks_(&tasks), name_(unique_name(thread)), wanted_(std::make_shared<bool>()) {}

    static std::string unique_name(std::string_view thread) {
        static std::uint64_t count = 0; // only the window's thread starts errands
        return std::string(thread) + " " + std::to_string(++count);
    }
    template <class Callback> auto while_wanted(Callback callback) {
        return [wanted = std::weak_ptr<bool>(wanted_), callback = std::move(callback)](auto value) mutable {
            if (!wanted.expired()) callback(std::move(value));
        };
    }
    void stop() {
        wanted_.reset();
        if (auto* const tasks = std::exchange(tasks_, nullptr)) tasks->cancel(name_);
    }

    aiselkwin_core::runtime::Tasks* tasks_ = nullptr;
    std::string name_;
    std::shared_ptr<bool> wanted_;
};

} // namespace AiSelkwin::session
