#include "core/runtime.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::runtime {
namespace {

using std::chrono::seconds;

TEST(CancellableTask, SendsItsResultAlsoWhenItWasCancelledMeanwhile) {
    auto [started, start] = channel<bool>();
    auto task = spawn_cancellable("late", {}, [started = std::move(started)](CancelToken const& token) {
        started.send(true);
        while (!token.stop_requested())
            std::this_thread::yield();
        return std::make_unique<int>(7);
    });
    ASSERT_TRUE(task);
    ASSERT_TRUE(start.receive());
    task->cancel.request_stop();
    auto const value = task->result.receive();
    ASSERT_TRUE(value);
    EXPECT_EQ(**value, 7);
    EXPECT_FALSE(task->result.receive());
}

TEST(CancellableTask, ReleasesWhatItOwnsBeforeItsChannelCloses) {
    for (bool const throws : {false, true}) {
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
                sender.send(token.stop_requested() ? 0 : 1);
                return 2;
            });
        ASSERT_TRUE(task);
    }
    EXPECT_EQ(receiver.receive(), 1);
}

} // namespace
} // namespace aiselkwin_core::runtime
