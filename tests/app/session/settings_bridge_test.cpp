/*
 * Checks how settings reach the disk through the writer behind the bridge. Snapshots are handed
 * over and each send returns a receiver for its outcome, while stop_writer() waits for the writer
 * up to a deadline. The tests cover the order of snapshots, a writer that hangs at the end, and
 * how often a failure is told.
 */
#include "app/session/settings_bridge.h"
#include "tests/support/http_server.h"
#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace AiSelkwin::settings_bridge {
namespace {

Settings with_volume(std::uint8_t volume) {
    Settings settings = core::settings::default_settings();
    settings.volume = volume;
    return settings;
}

TEST(SettingsBridge, WritesTheNewestSnapshotBeforeItGoes) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const file = folder.path() / "config.v2.json";
    SettingsBridge bridge(file, {});
    auto first = bridge.send_settings(with_volume(10));
    auto second = bridge.send_settings(with_volume(20));
    // The last of three snapshots has to be on disk at the end. The earlier two still get their
    // answer, so nobody waits for a snapshot that a newer one overtook.
    bridge.save(with_volume(30));
    bridge.stop_writer(std::chrono::steady_clock::now() + std::chrono::seconds(60));
    EXPECT_EQ(core::settings::load(file).first.volume, 30);
    EXPECT_EQ(first.receive(), true);
    EXPECT_EQ(second.receive(), true);
}

TEST(SettingsBridge, ADiskThatDoesNotAnswerKeepsNobodyAtTheEnd) {
    aiselkwin_tests::LogLines lines;
    aiselkwin_tests::TemporaryFolder const folder;
    aiselkwin_tests::Gate const stuck, disk;
    core::WakeSource const window([=] { // the writer calls it, and stands here as it would at the disk
        stuck.open();
        disk.wait();
    });
    SettingsBridge bridge(folder.path() / "config.v2.json", window.wake());
    auto saved = bridge.send_settings(with_volume(10));
    // Without this the writer might not have reached the callback yet, and the stop would meet an
    // idle writer.
    stuck.wait();
    // The deadline is already over, so the call has to come back while the writer still stands.
    // The gate opens only further down; waiting for the writer here would never end.
    bridge.stop_writer(std::chrono::steady_clock::now());
    EXPECT_THAT(lines.take(), testing::Contains(testing::HasSubstr("did not finish in time")));
    disk.open();
    EXPECT_EQ(saved.receive(), true);
}

TEST(SettingsBridge, TellsTheUserOnceForEachRunOfFailures) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const in_the_way = folder.file("settings"); // a file where the folder belongs
    SettingsBridge bridge(in_the_way / "config.v2.json", {});
    auto const save = [&] {
        bool const written = bridge.send_settings(with_volume(10)).receive().value();
        if (!written) bridge.wake_on_write_failure(); // as the window does when it reads the answer
        return written;
    };
    // The first failure of a run leaves a notice and the second leaves none. A successful write
    // ends the run, so the failure after it is told again.
    EXPECT_FALSE(save());
    EXPECT_TRUE(bridge.take_notice());
    EXPECT_FALSE(save());
    EXPECT_FALSE(bridge.take_notice());
    std::filesystem::remove(in_the_way);
    EXPECT_TRUE(save());
    // The successful write has made a folder here with the file in it, so remove() would not be
    // enough.
    std::filesystem::remove_all(in_the_way);
    folder.file("settings");
    EXPECT_FALSE(save());
    EXPECT_TRUE(bridge.take_notice());
}

} // namespace
} // namespace AiSelkwin::settings_bridge
