#include "core/platform/files.h"

#include "tests/support/failing_call.h"
#include "tests/support/small_disk.h"
#include "tests/support/temporary_folder.h"

#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/syscall.h>

namespace {

using namespace aiselkwin_core;
using aiselkwin_tests::read_file;
using aiselkwin_tests::TemporaryFolder;
using aiselkwin_tests::with_failing_call;
namespace fs = std::filesystem;

TEST(MoveNoReplace, WorksOnDisksThatKnowNoSuchMove) {
    TemporaryFolder const folder;
    auto const& root = folder.path();
    auto const file = folder.file("film.mp4", "film");
    auto const inner = folder.file("clips/one.mp4", "one");
    folder.file("taken.mp4", "taken");
    fs::create_directory(root / "empty");
    with_failing_call({.number = SYS_renameat2, .error = EINVAL, .argument = 4}, [&] {
        for (auto const* const taken : {"taken.mp4", "empty"})
            for (auto const& source : {file, inner.parent_path()})
                EXPECT_EQ(platform::move_no_replace(source, root / taken).error().code, EEXIST);
        EXPECT_TRUE(platform::move_no_replace(file, root / "new.mp4"));
        EXPECT_FALSE(platform::move_no_replace(root / "clips", root / "clips/itself"));
        EXPECT_TRUE(platform::move_no_replace(root / "clips", root / "moved"));
    });
    EXPECT_EQ(read_file(root / "new.mp4"), "film");
    EXPECT_EQ(read_file(root / "taken.mp4"), "taken");
    EXPECT_EQ(read_file(root / "moved/one.mp4"), "one");
    EXPECT_EQ(std::distance(fs::directory_iterator(root / "moved"), {}), 1);
    EXPECT_FALSE(fs::exists(file));
}

// A trash that can't be made is told like a disk that has none, and what the latter holds is deleted for good.
TEST(MoveToTrash, CallsNoDiskOneWithoutATrashThatIsOnlyFull) {
    struct {
        char const* disk;
        std::size_t size;
        bool there_is_none;
    } const cases[] = {
        {"size=4m", 1, true},
        {"size=4m", 3'500'000, false},
        {"size=4m,nr_inodes=2", 1, false}, // its root has the other
    };
    for (auto const& c : cases) {
        TemporaryFolder const folder;
        aiselkwin_tests::SmallDisk const disk(folder.path(), c.disk);
        if (!disk.mounted) GTEST_SKIP() << "only root may make a small disk";
        auto const trashed = platform::move_to_trash(folder.file("film.mp4", std::string(c.size, 'x')));
        ASSERT_FALSE(trashed);
        EXPECT_EQ(trashed.error().there_is_none, c.there_is_none) << c.disk << c.size;
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
    }
}

TEST(FollowedFolder, IsFoundUnderItsNewName) {
    TemporaryFolder const folder;
    auto const& root = folder.path();
    auto const day = folder.file("tour/day/film.mp4").parent_path();
    fs::create_directory_symlink("tour", root / "link");
    platform::FollowedFolder const followed(day), through_link(root / "link/day");
    EXPECT_EQ(through_link.path(), root / "link/day");

    fs::rename(root / "tour", root / "holiday");
    folder.file("tour/day/another.mp4");
    EXPECT_EQ(followed.path(), root / "holiday/day");
    EXPECT_EQ(through_link.path(), root / "holiday/day");
    fs::remove_all(root / "holiday");
    EXPECT_EQ(followed.path(), day);
}

TEST(ProgramFor, IsKnownForFilmsAndFolders) {
    fs::path const programs = fs::path(std::getenv("XDG_DATA_HOME")) / "applications";
    fs::create_directory(programs);
    std::ofstream(programs / "viewer.desktop")
        << "[Desktop Entry]\nType=Application\nName=Viewer\nExec=true %f\n";
    std::ofstream(programs / "mimeapps.list")
        << "[Default Applications]\nvideo/mp4=viewer.desktop\ninode/directory=viewer.desktop\n";
    TemporaryFolder const folder;
    EXPECT_TRUE(platform::has_program_for(folder.path()));
    EXPECT_TRUE(platform::has_program_for(folder.path() / "film.mp4"));
    EXPECT_FALSE(platform::has_program_for(folder.path() / "film.unheard-of"));
}

} // namespace
