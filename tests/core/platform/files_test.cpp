#include "core/platform/files.h"

#include "tests/support/temporary_folder.h"

#include <cerrno>
#include <cstddef>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <thread>

namespace {

using namespace aiselkwin_core;
using aiselkwin_tests::read_file;
using aiselkwin_tests::TemporaryFolder;
namespace fs = std::filesystem;

// For the calling thread, every disk becomes one that knows no flags of a rename.
bool forget_rename_flags() {
    sock_filter steps[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat2, 0, 2),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[4])),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EINVAL),
    };
    sock_fprog const program{std::size(steps), steps};
    return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
           prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

TEST(MoveNoReplace, WorksOnDisksThatKnowNoSuchMove) {
    TemporaryFolder const folder;
    auto const& root = folder.path();
    auto const file = folder.file("film.mp4", "film");
    auto const inner = folder.file("clips/one.mp4", "one");
    folder.file("taken.mp4", "taken");
    fs::create_directory(root / "empty");
    std::thread([&] {
        ASSERT_TRUE(forget_rename_flags());
        for (auto const* const taken : {"taken.mp4", "empty"})
            for (auto const& source : {file, inner.parent_path()})
                EXPECT_EQ(platform::move_no_replace(source, root / taken).error().code, EEXIST);
        EXPECT_TRUE(platform::move_no_replace(file, root / "new.mp4"));
        EXPECT_FALSE(platform::move_no_replace(root / "clips", root / "clips/itself"));
        EXPECT_TRUE(platform::move_no_replace(root / "clips", root / "moved"));
    }).join();
    EXPECT_EQ(read_file(root / "new.mp4"), "film");
    EXPECT_EQ(read_file(root / "taken.mp4"), "taken");
    EXPECT_EQ(read_file(root / "moved/one.mp4"), "one");
    EXPECT_EQ(std::distance(fs::directory_iterator(root / "moved"), {}), 1);
    EXPECT_FALSE(fs::exists(file));
}

} // namespace
