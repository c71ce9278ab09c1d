/*
 * Checks which files of a folder belong to a film. A listing of names is sorted into those
 * included at once and those that stay pending, and a pending one can then be included by its
 * path, which moves it from one list to the other.
 */
#include "core/media/companions.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace aiselkwin_core::media::extensions {
namespace {

using testing::ElementsAre;

TEST(Companions, AreFoundByTheVideosName) {
    aiselkwin_tests::TemporaryFolder const folder;
    for (auto const* name : {"Movie.mp4", "MOVIE.srt", "Movie.en.srt", "Movie.mkv", "Movie Part 2.mp4",
                             "Movie Part 2.srt", "cover.jpg", "notes.txt", "Extras.mp4/inside"})
        folder.file(name);
    std::filesystem::create_symlink("Movie.mp4", folder.path() / "link.mp4");

    auto const names = list_media(folder.path());
    ASSERT_TRUE(names);
    // Sorted by bytes, so capitals come first. The folder Extras.mp4 and the link are left out,
    // though both names look like videos.
    EXPECT_THAT(*names, ElementsAre("MOVIE.srt", "Movie Part 2.mp4", "Movie Part 2.srt", "Movie.en.srt",
                                    "Movie.mkv", "Movie.mp4", "cover.jpg", "notes.txt"));
    auto const opened = classify("Movie.mp4", *names);
    // Here the film's name, in any case, must be followed by a dot. Other videos and notes.txt
    // land in neither list.
    EXPECT_THAT(opened.included, ElementsAre("MOVIE.srt", "Movie.en.srt"));
    EXPECT_THAT(opened.pending, ElementsAre("Movie Part 2.srt", "cover.jpg"));

    auto const refreshed = folder_media(folder.path() / "Movie.mp4");
    ASSERT_TRUE(refreshed);
    // folder_media is wider than classify: "Movie Part 2.srt" is included as well, since its name
    // begins with "Movie". The order ignores case, which puts "MOVIE.srt" last.
    EXPECT_THAT(refreshed->included, ElementsAre("Movie Part 2.srt", "Movie.en.srt", "MOVIE.srt"));
    EXPECT_THAT(refreshed->pending, ElementsAre("cover.jpg"));

    EXPECT_EQ(list_media(folder.path() / "none").error().code, ENOENT);
    EXPECT_FALSE(folder_media(folder.path() / "none/Movie.mp4"));
}

TEST(Companions, AreIncludedOnce) {
    FolderScan scan{.included = {"film.srt"}, .pending = {"notes.srt", "song.mp3"}};
    EXPECT_EQ(include_pending(scan, "/v/film.mp4", "/v/notes.srt"), Inclusion::Included);
    // The dot in the path changes nothing: it is the same file, and it must not be listed twice.
    EXPECT_EQ(include_pending(scan, "/v/film.mp4", "/v/./notes.srt"), Inclusion::AlreadyIncluded);
    EXPECT_EQ(include_pending(scan, "/v/film.mp4", "/other/song.mp3"), Inclusion::Refused);
    EXPECT_EQ(include_pending(scan, "/v/film.mp4", "/v/unknown.mp3"), Inclusion::Refused);
    EXPECT_EQ(scan.included, (std::vector<std::string>{"film.srt", "notes.srt"}));
    EXPECT_EQ(scan.pending, std::vector<std::string>{"song.mp3"});
}

} // namespace
} // namespace aiselkwin_core::media::extensions
