/*
 * Checks the names and the pruning of cached pictures. A key follows the size and the last change
 * of the film, while pruning goes by the last use, so the tests set both times by hand and do not
 * depend on the clock of the file system.
 */
#include "core/media/thumbs/cache.h"
#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

namespace aiselkwin_core::media::thumbs {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::TemporaryFolder;
using testing::UnorderedElementsAre;

// Seconds since 1970 of the last use and the last change.
void date(fs::path const& file, std::time_t used, std::time_t modified) {
    timespec const times[2] = {{used, 0}, {modified, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, file.c_str(), times, 0), 0);
}

std::set<std::string> names_in(fs::path const& folder) {
    std::set<std::string> names;
    for (auto const& entry : fs::directory_iterator(folder))
        names.insert(entry.path().filename());
    return names;
}

TEST(PictureCache, NamesFilesAfterWhatTheyWereMadeFrom) {
    TemporaryFolder const folder;
    auto const film = folder.file("film.mp4", "1234");
    date(film, 0, 5);
    auto const key = cache_key(film);
    ASSERT_TRUE(key);
    EXPECT_THAT(*key, testing::MatchesRegex("[0-9a-f]{32}"));

    // Reading a film must not cost it its picture, so the time of last use stays out of the key.
    date(film, 7, 5); // only read
    EXPECT_EQ(cache_key(film), key);
    date(film, 0, 6);
    EXPECT_NE(cache_key(film), key);
    folder.file("film.mp4", "12345");
    // Writing the file changed its time, so it is set back to 5; only the length now differs from
    // the first key.
    date(film, 0, 5);
    EXPECT_NE(cache_key(film), key);
    // Times before 1970 count as 0, so -5 and 0 share a key.
    date(film, 0, -5);
    auto const before_1970 = cache_key(film);
    date(film, 0, 0);
    EXPECT_EQ(cache_key(film), before_1970);
    EXPECT_EQ(cache_key(folder.path() / "none"), std::nullopt);
}

TEST(PictureCache, ForgetsWhatWasNotUsedForLongest) {
    TemporaryFolder const folder;
    auto const file = [&](char const* name, std::time_t used) {
        auto const path = folder.file(name, "1234");
        date(path, used, used);
        return path;
    };
    auto const now = std::time(nullptr);
    auto const oldest = file("a.png", 1);
    file("a.json", 2);
    file("b.png", 3);
    auto const newest = file("c.png", 4);
    // Unfinished files get one hour: this one is 59 minutes old and stays, the next is 61 minutes
    // old and goes.
    file("d.part-1-0.png", now - 3540);
    file("e.part-1-1.png", now - 3660);
    auto& shown = HandedOutPictures::all();

    // Four files of 4 bytes make exactly 16, so none of them goes. The unfinished file is not
    // counted, or the sum would be 20.
    prune_cache(folder.path(), 16);
    EXPECT_THAT(names_in(folder.path()),
                UnorderedElementsAre("a.png", "a.json", "b.png", "c.png", "d.part-1-0.png"));
    shown.add(1, oldest);
    // One byte too few costs one file. It is b.png although a.json is older, because a.png is on
    // show and its details stay with it.
    prune_cache(folder.path(), 15, newest);
    EXPECT_THAT(names_in(folder.path()), UnorderedElementsAre("a.png", "a.json", "c.png", "d.part-1-0.png"));
    prune_cache(folder.path(), 8, newest); // what is on show goes too when nothing else is left
    EXPECT_THAT(names_in(folder.path()), UnorderedElementsAre("a.json", "c.png", "d.part-1-0.png"));
    shown.remove(1);
    mark_used(folder.path() / "a.json");
    // mark_used made a.json the latest, so c.png is now the older of the two and goes.
    prune_cache(folder.path(), 7);
    EXPECT_THAT(names_in(folder.path()), UnorderedElementsAre("a.json", "d.part-1-0.png"));

    aiselkwin_tests::LogLines log;
    prune_cache(folder.path() / "none", 0);
    EXPECT_THAT(log.take(), testing::ElementsAre(testing::HasSubstr("the picture cache cannot be read: ")));
}

} // namespace
} // namespace aiselkwin_core::media::thumbs
