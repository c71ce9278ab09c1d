#include "core/files.h"

#include "core/base/thread.h"
#include "tests/support/temporary_folder.h"

#include <cerrno>
#include <fstream>
#include <gtest/gtest.h>

namespace {

using namespace aiselkwin_core;
using aiselkwin_tests::TemporaryFolder;
namespace fs = std::filesystem;

std::size_t entries_in(fs::path const& folder) {
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder), {}));
}

TEST(WriteAtomic, MakesFoldersAndReplacesWholeFiles) {
    TemporaryFolder const folder;
    auto const path = folder.path() / "new" / "folder" / "settings.json";
    for (std::string const content : {"a longer first content", "short", ""}) {
        ASSERT_TRUE(files::write_atomic(path, content));
        EXPECT_EQ(files::read_file(path).value(), content);
    }
    EXPECT_EQ(entries_in(path.parent_path()), 1u);
    EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(WriteAtomic, RefusesWhatIsNoFile) {
    TemporaryFolder const folder;
    EXPECT_EQ(files::write_atomic("/", "x").error().text(), "no parent folder");
    EXPECT_EQ(files::write_atomic(folder.path() / "new" / "..", "x").error().text(), "no file name");
    EXPECT_EQ(entries_in(folder.path()), 0u);
}

TEST(WriteAtomic, LeavesNothingBehindWhenTheTargetCannotBeReplaced) {
    TemporaryFolder const folder;
    fs::create_directories(folder.path() / "target" / "inside");
    auto const written = files::write_atomic(folder.path() / "target", "x");
    ASSERT_FALSE(written);
    EXPECT_EQ(written.error().code, EISDIR);
    EXPECT_EQ(entries_in(folder.path()), 1u);
}

TEST(WriteAtomic, ReadersNeverSeeAPart) {
    TemporaryFolder const folder;
    auto const path = folder.path() / "file";
    std::string const contents[] = {std::string(200'000, 'a'), std::string(300'000, 'b')};
    ASSERT_TRUE(files::write_atomic(path, contents[0]));
    std::vector<Thread> writers;
    for (auto const& content : contents)
        writers.push_back(start_thread("writer", [&path, &content] {
                              for (int i = 0; i < 20; ++i)
                                  EXPECT_TRUE(files::write_atomic(path, content));
                          }).value());
    while (!writers[0].join_for({}) || !writers[1].join_for({})) {
        auto const seen = files::read_file(path).value();
        ASSERT_TRUE(seen == contents[0] || seen == contents[1]) << seen.size();
    }
    EXPECT_EQ(entries_in(folder.path()), 1u);
}

} // namespace
