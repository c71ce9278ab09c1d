/*
 * Checks work on threads that can be cancelled. A task spawned on its own sends at most one result
 * into a channel, which closes after the task has ended. Tasks keeps such work under names and
 * passes progress and one final answer to callbacks, where an empty answer stands for work that
 * threw or was cancelled.
 */
#include "core/runtime.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::runtime {
namespace {

using std::chrono::seconds;

TEST(CancellableTask, SendsItsResultAlsoWhenItWasCancelledMeanwhile) {
    auto [started, start] = channel<bool>();
    auto task = spawn_cancellable("late", {}, [started = std::move(started)](CancelToken const& token) {
        started.send(true);
        // Returns only after seeing the stop, so the result is certain to be produced after the
        // cancellation.
        while (!token.stop_requested())
            std::this_thread::yield();
        // A unique_ptr cannot be copied, so the result must be moved all the way to the receiver.
        return std::make_unique<int>(7);
    });
    ASSERT_TRUE(task);
    // Makes sure the task is running before it is cancelled.
    ASSERT_TRUE(start.receive());
    task->cancel.request_stop();
    auto const value = task->result.receive();
    ASSERT_TRUE(value);
    EXPECT_EQ(**value, 7);
    EXPECT_FALSE(task->result.receive());
}

TEST(CancellableTask, ReleasesWhatItOwnsBeforeItsChannelCloses) {
    for (bool const throws : {false, true}) {
        // The task's copy raises the count to 2. It must be back at 1 as soon as the channel
        // reports Closed, so the function is destroyed before the channel closes, whether it threw
        // or was cancelled.
        auto const owned = std::make_shared<int>();
        auto task = spawn_cancellable("guarded", {}, [copy = owned, throws](CancelToken const& token) {
            if (throws) throw std::runtime_error("broken");
            sleep_for(std::chrono::hours(1), token);
        });
        ASSERT_TRUE(task);
        task->cancel.request_stop();
        EXPECT_EQ(task->result.receive_for(seconds(10)).error(), Nothing::Closed);
        EXPECT_EQ(owned.use_count(), 1);
    }
}

TEST(CancellableTask, GoesOnWithoutItsHandle) {
    auto [sender, receiver] = channel<int>();
    {
        auto const task =
            spawn_cancellable("dropped", {}, [sender = std::move(sender)](CancelToken const& token) {
                // Sends 1 if no stop was requested: dropping the handle must not cancel the task.
                sender.send(token.stop_requested() ? 0 : 1);
                return 2;
            });
        ASSERT_TRUE(task);
    }
    EXPECT_EQ(receiver.receive(), 1);
}

TEST(Tasks, CallBackOnceWithAllProgressBeforeTheAnswer) {
    Tasks tasks{{}};
    std::vector<std::string> said;
    tasks.start<int>(
        "count",
        [](CancelToken const&, Sender<int> const& progress) {
            for (int i = 1; i <= 3; ++i)
                progress.send(i);
            return std::string("done");
        },
        [&](int i) { said.push_back(std::to_string(i)); },
        [&](std::optional<std::string> answer) { said.push_back(answer.value_or("none")); });
    tasks.start(
        "dies", [](CancelToken const&) -> int { throw std::runtime_error("broken"); },
        [&](std::optional<int> answer) { said.push_back(answer ? "some" : "died"); });
    tasks.start(
        "waits", [](CancelToken const& token) { sleep_for(std::chrono::hours(1), token); },
        [&](std::optional<std::monostate> answer) { said.push_back(answer ? "some" : "cancelled"); });
    // Cancelling still leads to a callback, with an empty answer, unlike replacing a task by name.
    tasks.cancel("waits");
    tasks.finish_by(std::chrono::steady_clock::now() + seconds(30));
    tasks.take_in();
    // Progress comes before its own answer, and the tasks report in the order they were started.
    EXPECT_EQ(said, (std::vector<std::string>{"1", "2", "3", "done", "died", "cancelled"}));
    EXPECT_FALSE(tasks.running("count"));
}

TEST(Tasks, ReplaceSilentlyAlsoFromWithinACallback) {
    Tasks tasks{{}};
    std::vector<int> answers;
    auto const answer = [&](std::optional<int> value) { answers.push_back(value.value_or(0)); };
    tasks.start(
        "same", [](CancelToken const&) { return 1; }, answer);
    // Takes over the name, so the first task's callback is not called and 1 does not appear among
    // the answers.
    tasks.start(
        "same", [](CancelToken const&) { return 2; },
        [&](std::optional<int> value) {
            answer(value);
            // Replaces the entry whose callback is running at this moment, so that callback must
            // stay alive until it returns.
            tasks.start(
                "same", [](CancelToken const&) { return 3; }, answer);
        });
    // Two rounds, because the third task is started only while the second one's answer is
    // delivered.
    for (int i = 0; i < 2; ++i)
        tasks.finish_by(std::chrono::steady_clock::now() + seconds(30));
    EXPECT_EQ(answers, (std::vector{2, 3}));
}

} // namespace
} // namespace aiselkwin_core::runtime
