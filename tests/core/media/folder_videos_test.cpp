/*
 * Checks the list of videos around a film: the time at which each was taken, and where the list
 * begins. The first test builds files with and without that time, the second needs only empty
 * files, because there just the names and their order count.
 */
#include "core/media/folder_videos.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace aiselkwin_core::media {
namespace {

namespace fs = std::filesystem;

TEST(FolderVideos, TellWhenTheyWereTaken) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const film = aiselkwin_tests::small_film().native();
    // Copies the streams of the small film unchanged and adds only the creation time, plus the
    // options that decide where it is stored.
    auto const add = [&](std::string const& name, std::vector<std::string> const& options) {
        std::vector<std::string> arguments{"-i",   film,        "-c",
                                           "copy", "-metadata", "creation_time=2026-07-04T12:00:00Z"};
        arguments.insert(arguments.end(), options.begin(), options.end());
        fs::copy_file(aiselkwin_tests::media("taken " + name, arguments), folder.path() / name);
    };
    add("behind.mov", {}); // the film's facts stand behind its pictures, or before them
    add("before.mp4", {"-movflags", "+faststart"});
    fs::copy_file(film, folder.path() / "untold.mp4");
    // The length is given because the text holds zero bytes, at which it would otherwise end. Both
    // boxes declare a size of 1, less than their own headers.
    folder.file("broken.mp4", std::string("\0\0\0\1moov\0\0\0\1mvhd", 16));
    folder.file("empty.avi");
    folder.file("words.srt");

    auto const taken = std::chrono::sys_days(std::chrono::year(2026) / 7 / 4) + std::chrono::hours(12);
    auto const videos = videos_around(folder.path() / "before.mp4");
    ASSERT_EQ(videos.size(), 5U);
    for (auto const& video : videos) {
        // Picks behind.mov and before.mp4 by their first letters; broken.mp4, empty.avi and
        // untold.mp4 must be listed without a time.
        bool const tells = video.name.starts_with("be");
        EXPECT_EQ(video.taken, tells ? std::optional<FolderVideo::Time>(taken) : std::nullopt) << video.name;
        EXPECT_TRUE(video.changed);
    }
}

TEST(FolderVideos, BeginNearTheFilmWhereThereAreMany) {
    aiselkwin_tests::TemporaryFolder const folder;
    for (int i = 100; i < 150; ++i)
        folder.file(fmt::format("{}.mp4", i));
    auto const videos = videos_around(folder.path() / "130.mp4");
    ASSERT_EQ(videos.size(), 50U);
    // The list starts five places before the film and wraps around: 125 to 149, then 100 to 124.
    // Number 101 has just one file before it, so its list starts at 100 and does not reach back
    // over the end.
    EXPECT_EQ(videos[0].name, "125.mp4");
    EXPECT_EQ(videos.back().name, "124.mp4");
    EXPECT_EQ(videos_around(folder.path() / "101.mp4")[0].name, "100.mp4");
}

} // namespace
} // namespace aiselkwin_core::media
