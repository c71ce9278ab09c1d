/*
 * Checks how hardware encoders are tried with short runs of ffmpeg and how the outcomes are kept.
 * A shell script plays ffmpeg in most tests: it works, fails or hangs by the encoder's name and
 * adds a line for each run, which runs counts. Each of these tests has its own folder, hence its
 * own executable, so outcomes kept for one don't reach another. The last test needs a real ffmpeg.
 */
#include "core/ffmpeg/hw.h"

#include "core/base/thread.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::hw {
namespace {

namespace fs = std::filesystem;
using std::chrono::milliseconds;

constexpr std::chrono::seconds generous(60);

// Works with NVENC, hangs with AMF, waits for a file with QSV, fails with the rest, and notes each run.
fs::path pretending_ffmpeg(aiselkwin_tests::TemporaryFolder const& folder) {
    // "$0" is the script's own path, so its notes and the file it waits for lie beside it as
    // ffmpeg.runs and ffmpeg.go.
    auto const program =
        folder.file("ffmpeg", "#!/bin/sh\n"
                              "echo \"$*\" >> \"$0.runs\"\n"
                              "case \"$*\" in *_nvenc*) exit 0;; *_amf*) exec sleep 60;; "
                              "*hevc_qsv*) until [ -e \"$0.go\" ]; do sleep 0.01; done; exit 0;; esac\n"
                              "exit 1\n");
    fs::permissions(program, fs::perms::owner_all);
    return program;
}

std::vector<catalog::Entry> listing(std::vector<std::string> const& names) {
    std::vector<catalog::Entry> entries;
    for (auto const& name : names)
        entries.push_back({.name = name});
    return entries;
}

std::size_t runs(fs::path const& ffmpeg) {
    auto const text = aiselkwin_tests::read_file(ffmpeg.native() + ".runs");
    return static_cast<std::size_t>(std::ranges::count(text, '\n'));
}

TEST(HardwareEncoders, AreTriedOnceForEachExecutable) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const ffmpeg = pretending_ffmpeg(folder);
    auto const encoders = listing({"hevc_nvenc", "libx264", "h264_qsv", "h264_nvenc"});
    EXPECT_TRUE(has_unprobed_hardware(ffmpeg, encoders));
    EXPECT_EQ(cached_encoders(ffmpeg, encoders), std::nullopt);
    HardwareEncoders const working{"h264_nvenc", "hevc_nvenc"};
    EXPECT_EQ(probe_hardware_encoders(ffmpeg, encoders, generous), working);
    // Three of the four names are hardware encoders; libx264 is not run. The failure of h264_qsv
    // is kept as well, so nothing is left unprobed.
    EXPECT_EQ(runs(ffmpeg), 3U);
    EXPECT_FALSE(has_unprobed_hardware(ffmpeg, encoders));
    // Another spelling of the same path must find the kept outcomes, so the count stays at 3.
    EXPECT_EQ(probe_hardware_encoders(folder.path() / "." / "ffmpeg", encoders, generous), working);
    EXPECT_EQ(runs(ffmpeg), 3U);
    EXPECT_EQ(cached_encoders(ffmpeg, listing({"hevc_nvenc"})), HardwareEncoders{"hevc_nvenc"});

    // A new write time makes the file count as another executable, so the kept outcomes no longer
    // apply.
    fs::last_write_time(ffmpeg, fs::last_write_time(ffmpeg) + std::chrono::seconds(1));
    EXPECT_TRUE(has_unprobed_hardware(ffmpeg, encoders));
}

TEST(HardwareEncoders, ThatHangKeepNoOtherFromBeingTried) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const ffmpeg = pretending_ffmpeg(folder);
    auto const encoders = listing({"h264_amf", "hevc_amf", "h264_mf"});
    // Each call must settle at least one encoder, even one that hangs, so three calls have to do
    // for three names.
    for (std::size_t calls = 0; calls < encoders.size() && has_unprobed_hardware(ffmpeg, encoders); ++calls)
        EXPECT_TRUE(probe_hardware_encoders(ffmpeg, encoders, milliseconds(300)).empty());
    EXPECT_FALSE(has_unprobed_hardware(ffmpeg, encoders));
}

// As the first one does after booting.
TEST(HardwareEncoders, AreTriedAgainWhereTheTimeForAllCutThemShort) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const ffmpeg = pretending_ffmpeg(folder);
    auto const encoders = listing({"h264_nvenc", "hevc_qsv"});
    // hevc_qsv waits for ffmpeg.go, which isn't there yet, so the 500 ms run out. It must stay
    // unprobed rather than be kept as broken.
    probe_hardware_encoders(ffmpeg, encoders, milliseconds(500));
    EXPECT_TRUE(has_unprobed_hardware(ffmpeg, encoders));
    folder.file("ffmpeg.go");
    EXPECT_EQ(probe_hardware_encoders(ffmpeg, listing({"hevc_qsv"}), generous), HardwareEncoders{"hevc_qsv"});
}

TEST(HardwareEncoders, AreProbedByOneCallerAtATime) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const ffmpeg = pretending_ffmpeg(folder);
    auto const encoders = listing({"hevc_qsv"});
    auto const first = start_thread("first", [&] { probe_hardware_encoders(ffmpeg, encoders, generous); });
    ASSERT_TRUE(first);
    // The note shows that the first caller has started ffmpeg, which now hangs until ffmpeg.go
    // appears.
    while (!fs::exists(ffmpeg.native() + ".runs"))
        std::this_thread::yield();
    // The second caller must come back with nothing while the first is still held, since ffmpeg.go
    // is made only afterwards.
    EXPECT_TRUE(probe_hardware_encoders(ffmpeg, encoders).empty());
    folder.file("ffmpeg.go");
    first->join();
    EXPECT_EQ(runs(ffmpeg), 1U);
    EXPECT_EQ(cached_encoders(ffmpeg, encoders), HardwareEncoders{"hevc_qsv"});
    EXPECT_TRUE(probe_hardware_encoders(folder.path() / "missing", encoders).empty());
}

// No machine lacks this encoder, so it shows that the test command itself is sound.
TEST(HardwareEncoders, TheTestCommandEncodes) {
    EXPECT_TRUE(test_encode("ffmpeg", "mpeg4", std::chrono::seconds(30)));
    EXPECT_FALSE(test_encode("ffmpeg", "no_such_encoder", std::chrono::seconds(30)));
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::hw
