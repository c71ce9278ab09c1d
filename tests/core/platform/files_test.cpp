#include "core/platform/files.h"

#include "tests/support/failing_call.h"
#include "tests/support/temporary_folder.h"

#include <cerrno>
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

} // namespace
