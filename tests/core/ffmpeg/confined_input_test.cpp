/*
 * Lets ffprobe open real files with the arguments that confined_input gives for them. Ordinary
 * sounds and pictures must open under their extensions, a playlist that poses as a film must not,
 * and a path with a percent sign must be taken literally.
 */
#include "core/ffmpeg/confined_input.h"
#include "core/process.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg {
namespace {

namespace fs = std::filesystem;

bool opens(fs::path const& file) {
    auto arguments = confined_input(file);
    // Put in front, because options have to stand before the input that they apply to.
    arguments.insert(arguments.begin(), {"-v", "error"});
    auto const run = process::run_captured({.program = "ffprobe", .arguments = std::move(arguments)},
                                           std::chrono::seconds(20));
    // A program that did not start counts as not opened, just like a file that was refused.
    return run && run->success;
}

// Short sources keep the tests quick: 0.2 s at 25 a second are five pictures. The picture comes
// from an endless source and needs its limit of one frame; -strict -2 admits encoders that ffmpeg
// marks as experimental, such as the one for dts.
std::vector<std::string> const film{"-f", "lavfi", "-i", "testsrc=size=176x144:rate=25:duration=0.2"};
std::vector<std::string> const picture{"-f", "lavfi", "-i", "testsrc=size=176x144", "-frames:v", "1"};
std::vector<std::string> const sound{"-f", "lavfi", "-i", "sine=duration=0.2", "-strict", "-2"};

TEST(ConfinedInput, OpensWhatItsExtensionPromises) {
    for (std::string const extension : {"aiff", "au", "caf", "dts", "tta", "wv"})
        EXPECT_TRUE(opens(aiselkwin_tests::media("kind." + extension, sound))) << extension;
    for (std::string const extension : {"tiff", "ppm", "tga", "exr"})
        EXPECT_TRUE(opens(aiselkwin_tests::media("kind." + extension, picture))) << extension;
}

TEST(ConfinedInput, FollowsNoPlaylistUnderAFilmsName) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The film that the playlist names really exists, so the failure cannot come from a missing
    // file.
    fs::create_directory(folder.path() / "private");
    fs::copy_file(aiselkwin_tests::small_film(), folder.path() / "private/film.mp4");
    EXPECT_FALSE(opens(folder.file("film.mp4", "ffconcat version 1.0\nfile private/film.mp4\n")));
}

TEST(ConfinedInput, ReadsAPictureWhosePathLooksLikeAPattern) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The name holds "%d", which ffmpeg's reader of picture series would take for a running number
    // and then look for other files.
    fs::create_directory(folder.path() / "50%discount");
    for (auto const& [name, content] : {std::pair("kind.png", picture), std::pair("kind.gif", film)}) {
        auto const copy = folder.path() / "50%discount" / name;
        fs::copy_file(aiselkwin_tests::media(name, content), copy);
        EXPECT_TRUE(opens(copy)) << name;
    }
}

} // namespace
} // namespace aiselkwin_core::ffmpeg
