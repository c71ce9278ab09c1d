/*
 * Installs a small packed ffmpeg build from a local HTTP server and checks what the folder holds
 * afterwards. The fixture puts an earlier pair reading "old" there first, so a failed attempt can
 * be shown to leave it as it was. The attempt helper runs download_and_install and turns the
 * outcome into text. Two tests need no download: one clears work folders of interrupted runs, the
 * other checks which pins are accepted.
 */
#include "core/ffmpeg/download.h"

#include "core/base/text.h"
#include "tests/support/ffmpeg_build.h"
#include "tests/support/http_server.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::download {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::packed_ffmpeg;

class FfmpegDownload : public testing::Test {
protected:
    FfmpegDownload() {
        server.answer("/build.tar.xz", {.body = packed_ffmpeg()});
        folder.file("ffmpeg", "old");
        folder.file("ffprobe", "old");
    }

    // An empty string means success; otherwise it is the text of the error.
    std::string attempt(CancelToken const& cancel = {}) {
        auto const installed = download_and_install(
            folder.path(), build, [&](double fraction) { progress.push_back(fraction); }, cancel);
        return installed ? "" : text_of(installed.error());
    }
    std::vector<std::string> left() const {
        std::vector<std::string> names;
        for (auto const& entry : fs::directory_iterator(folder.path()))
            names.push_back(entry.path().filename());
        // A directory iterator promises no order, so the names are sorted before they are
        // compared.
        std::ranges::sort(names);
        return names;
    }
    void expect_earlier_pair() const {
        EXPECT_EQ(aiselkwin_tests::read_file(folder.path() / "ffmpeg"), "old");
        // A leftover work folder would be listed too, so this also proves that the attempt cleaned
        // up.
        EXPECT_EQ(left(), (std::vector<std::string>{"ffmpeg", "ffprobe"}));
    }

    aiselkwin_tests::TemporaryFolder const folder;
    aiselkwin_tests::HttpServer server;
    // Must stay below server, whose address the initialiser needs; members are built in the order
    // they are declared.
    PinnedBuild build = aiselkwin_tests::pinned_ffmpeg(server.url("/build.tar.xz"));
    std::vector<double> progress;
};

TEST_F(FfmpegDownload, ReplacesTheEarlierPairWithOneThatRuns) {
    ASSERT_EQ(attempt(), "");
    EXPECT_EQ(left(), (std::vector<std::string>{"ffmpeg", "ffprobe"}));
    auto const found = locate::find_ffmpeg({.installed_folder = folder.path()});
    ASSERT_TRUE(found);
    // The earlier files only hold the word "old", so this version can come only from the
    // downloaded pair.
    EXPECT_EQ(found->version, "new");
    EXPECT_TRUE(std::ranges::is_sorted(progress));
    EXPECT_EQ(progress.front(), 0);
    EXPECT_EQ(progress.back(), 1);
}

TEST_F(FfmpegDownload, KeepsTheEarlierPairWhenTheFileIsAnother) {
    auto& archive = build.archives.front();
    auto const digest = archive.sha256;
    // Still 64 hex digits, so the pin is well formed and the mismatch shows only once the
    // archive's own digest is known.
    archive.sha256 = std::string(64, 'a');
    EXPECT_EQ(attempt(), "the ffmpeg archive's SHA-256 is " + digest + ", not the pinned " + archive.sha256);
    expect_earlier_pair();
    // With the right digest back, the attempt gets past that check and fails at the missing entry
    // instead.
    archive.sha256 = digest;
    archive.files.front().path = "build/lib/ffmpeg";
    EXPECT_EQ(attempt(), "the archive has no entry \"build/lib/ffmpeg\"");
    expect_earlier_pair();
}

TEST_F(FfmpegDownload, PutsTheEarlierPairBackWhenTheNewOneDoesNotFit) {
    // A folder with a file in it now stands where ffprobe belongs, and a file cannot be renamed
    // onto a folder. Afterwards ffmpeg must read "old" again and the folder must still have its
    // content.
    fs::remove(folder.path() / "ffprobe");
    folder.file("ffprobe/something", "in the way");
    EXPECT_TRUE(attempt().starts_with("ffmpeg installation failed: "));
    expect_earlier_pair();
    EXPECT_TRUE(fs::exists(folder.path() / "ffprobe/something"));
}

TEST_F(FfmpegDownload, StopsWhenCancelled) {
    // Nobody opens this gate, so the response stays unfinished and the download can end only
    // through the flag, which is set after the first bytes are sent.
    aiselkwin_tests::Gate never;
    CancelFlag flag;
    server.script("/build.tar.xz", [never, flag](aiselkwin_tests::Exchange& exchange) {
        exchange.begin();
        exchange.send("first bytes");
        flag.request_stop();
        exchange.wait_for(never);
    });
    EXPECT_EQ(attempt(flag.get_token()), "ffmpeg download cancelled");
    expect_earlier_pair();
}

TEST_F(FfmpegDownload, RemovesOldWorkFoldersAndSavesThePairInThem) {
    auto const now = std::chrono::duration_cast<std::chrono::nanoseconds>(
                         std::chrono::system_clock::now().time_since_epoch())
                         .count();
    // The last part of the name is a time in nanoseconds. A current one marks a folder that may
    // still be in use, so it is kept.
    auto const recent = ".download-1-" + std::to_string(now);
    folder.file(recent + "/archive-0.part");
    // Removed despite its current time, because x stands where the other names have a number.
    folder.file(".download-x-" + std::to_string(now));
    // Cut off between setting the pair aside and moving the new one in.
    fs::create_directories(folder.path() / ".download-7-1/old");
    for (auto const name : {"ffmpeg", "ffprobe"})
        fs::rename(folder.path() / name, folder.path() / ".download-7-1/old" / name);
    // The pair saved in the old work folder must win over this lone file, so ffmpeg reads "old" at
    // the end.
    folder.file("ffmpeg", "new, without its ffprobe");
    remove_orphan_work_folders(folder.path());
    EXPECT_EQ(left(), (std::vector<std::string>{recent, "ffmpeg", "ffprobe"}));
    EXPECT_EQ(aiselkwin_tests::read_file(folder.path() / "ffmpeg"), "old");
}

TEST_F(FfmpegDownload, TakesOnlyWholePins) {
    EXPECT_TRUE(pin_is_usable(build));
    auto const refusal = [&](auto change) {
        // Each change is made to a fresh copy, so the cases do not add up. The server's address is
        // replaced to keep the expected texts fixed.
        auto changed = build;
        change(changed.archives.front());
        EXPECT_FALSE(pin_is_usable(changed));
        auto const checked = check_pin(changed);
        return checked ? "" : text::replace_all(checked.error(), server.url("/build.tar.xz"), "<address>");
    };
    std::string const no_digest = "no digest pinned for linux-x64 (<address>)";
    EXPECT_EQ(refusal([](auto& archive) { archive.sha256.assign(64, '0'); }), no_digest);
    EXPECT_EQ(refusal([](auto& archive) { archive.sha256 = "abc"; }), no_digest);
    EXPECT_EQ(refusal([](auto& archive) { archive.size = 0; }), no_digest);
    // The last file is ffprobe, so adding it again names it twice.
    EXPECT_EQ(refusal([](auto& archive) { archive.files.push_back(archive.files.back()); }),
              "the pin of linux-x64 names ffprobe 2 times");
    // A linux-x64 pin must name the plain program, so the .exe ending is refused.
    EXPECT_EQ(refusal([](auto& archive) { archive.files.front().path += ".exe"; }),
              "the pin of linux-x64 names build/bin/ffmpeg.exe for ffmpeg");
    // The program's own rows lack nothing but the digests, which somebody has to verify first.
    for (auto row : pinned_builds()) {
        for (auto& archive : row.archives)
            archive.sha256.assign(64, 'a');
        EXPECT_TRUE(pin_is_usable(row)) << text_of(row.platform);
    }
    EXPECT_EQ(text_of(NoPinnedBuild{Platform{Arch::Arm64, Os::MacOs}}),
              "no pinned ffmpeg build for this platform (macos-arm64)");
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::download
