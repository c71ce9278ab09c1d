#include "core/behind_writer.h"
#include "tests/support/http_server.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

namespace aiselkwin_core {
namespace {

using std::chrono::steady_clock;
using testing::ElementsAre;

constexpr auto soon = std::chrono::seconds(30);

TEST(BehindWriter, AnswersFromMemoryUntilTheValueIsOnTheDisk) {
    std::vector<std::string> disk;
    aiselkwin_tests::Gate const spins;
    BehindWriter<std::string, int> writer("test-writer", [&](std::string const& key, int value) {
        spins.wait();
        if (key == "refused") return false;
        disk.push_back(key + "=" + std::to_string(value));
        return true;
    });
    EXPECT_TRUE(writer.write("a", 1));
    writer.write("a", 2);
    writer.write("refused", 3);
    writer.run([&](auto& kept) {
        disk.push_back(kept.latest("a") ? "a waits" : "a is there");
        kept.write_now("b", *kept.latest("refused") + 1);
    });
    EXPECT_EQ(writer.latest("a"), 2);
    spins.open();
    writer.stop(steady_clock::now() + soon);
    EXPECT_THAT(disk, ElementsAre("a=1", "a=2", "a is there", "b=4"));
    EXPECT_EQ(writer.latest("a"), std::nullopt);
    EXPECT_EQ(writer.latest("refused"), 3);
    EXPECT_FALSE(writer.write("a", 5)) << "nobody writes it any more";
}

TEST(BehindWriter, TriesAgainOnceThereIsRoom) {
    std::vector<std::string> disk;
    bool full = true;
    BehindWriter<std::string, int> writer("test-writer", [&](std::string const& key, int value) {
        if (!full) disk.push_back(key + "=" + std::to_string(value));
        return !full;
    });
    auto const set_full = [&](bool is_full) { writer.run([&, is_full](auto&) { full = is_full; }); };
    for (auto const* const key : {"a", "b", "moved"})
        writer.write(key, 1);
    writer.write("a", 2);
    writer.run([](auto& kept) { kept.forget("moved"); });
    set_full(false);
    writer.write("c", 3);
    set_full(true);
    writer.write("d", 4);
    set_full(false);
    writer.stop(steady_clock::now() + soon);
    EXPECT_THAT(disk, ElementsAre("c=3", "a=2", "b=1", "d=4"));
    EXPECT_EQ(writer.latest("a"), std::nullopt);
}

TEST(BehindWriter, NeedsNoOtherWriteToTryAgain) {
    auto [sender, written] = channel<int>();
    BehindWriter<std::string, int> writer(
        "test-writer",
        [&, attempts = 0](std::string const&, int value) mutable {
            bool const is_full = ++attempts < 3;
            if (!is_full) sender.send(value);
            return !is_full;
        },
        {}, std::chrono::milliseconds(1));
    writer.write("a", 5);
    EXPECT_EQ(written.receive_for(soon), 5);
    writer.stop(steady_clock::now() + soon);
}

TEST(BehindWriter, WritesOnlyTheNewestOfABurst) {
    std::vector<int> disk;
    BehindWriter<std::string, int> writer(
        "test-writer",
        [&](std::string const&, int value) {
            disk.push_back(value);
            return true;
        },
        std::chrono::milliseconds(60'000));
    for (int value = 1; value <= 5; ++value)
        writer.write("a", value);
    writer.stop(steady_clock::now() + soon); // which ends the pause
    EXPECT_THAT(disk, ElementsAre(5));
}

} // namespace
} // namespace aiselkwin_core
