#include "core/base/channel.h"
#include "core/base/log.h"
#include "core/base/thread.h"

#include <gtest/gtest.h>
#include <stdexcept>

namespace aiselkwin_core {
namespace {

TEST(Channel, TellsNothingYetFromClosed) {
    auto [sender, receiver] = channel<int>();
    EXPECT_EQ(receiver.try_receive().error(), Nothing::Yet);
    sender.send(7);
    sender.close();
    EXPECT_EQ(receiver.try_receive(), 7);
    EXPECT_EQ(receiver.try_receive().error(), Nothing::Closed);
    EXPECT_EQ(receiver.receive(), std::nullopt);
}

TEST(Channel, AThreadThatThrowsClosesItsChannel) {
    auto [sender, receiver] = channel<int>();
    auto const thread = start_thread("slk-a-name-longer-than-linux-shows", [sender = std::move(sender)] {
        sender.send(1);
        throw std::runtime_error("broken");
    });
    ASSERT_TRUE(thread);
    EXPECT_EQ(receiver.receive(), 1);
    EXPECT_EQ(receiver.receive(), std::nullopt);
    thread->join();
}

TEST(Channel, ASenderThatWaitsForRoomIsFreedWhenTheReceiverGoes) {
    auto [sender, receiver] = channel<int>({}, 1);
    auto [answer, answered] = channel<bool>();
    sender.send(1);
    ASSERT_TRUE(start_thread("blocked", [sender = std::move(sender), answer = std::move(answer)] {
        answer.send(sender.send(2));
    }));
    EXPECT_EQ(answered.receive_for(std::chrono::milliseconds(20)).error(), Nothing::Yet);
    { auto const gone = std::move(receiver); }
    EXPECT_EQ(answered.receive(), false);
}

TEST(Channel, CancellingEndsAWaitButNotAValueThatIsThere) {
    auto [sender, receiver] = channel<int>();
    CancelFlag flag;
    ASSERT_TRUE(start_thread("canceller", [flag]() mutable { flag.request_stop(); }));
    EXPECT_THROW((void)receiver.receive(flag.get_token()), Cancelled);
    sender.send(3);
    EXPECT_EQ(receiver.receive(flag.get_token()), 3);
}

TEST(Channel, EveryValueAndTheClosingWakeTheWindowUntilItIsGone) {
    int woken = 0;
    std::optional<WakeSource> window(std::in_place, [&] { ++woken; });
    auto [sender, receiver] = channel<int>(window->wake());
    sender.send(1);
    EXPECT_EQ(woken, 1);
    auto copy = sender;
    copy.close();
    EXPECT_EQ(woken, 1);
    window.reset();
    sender.close();
    EXPECT_EQ(woken, 1);
}

} // namespace
} // namespace aiselkwin_core
