/*
 * Runs the file operations on real temporary folders: atomic writing, browsing, naming, renaming,
 * copying and moving. Besides the result, many tests count the entries of a folder afterwards,
 * which reveals temporary files and half-made copies left behind. Failures come from real
 * obstacles such as link loops, pipes and folders in the way, or from system calls made to fail.
 * Moves between disks need a second file system in memory and are skipped without one.
 */
#include "core/files.h"

#include "core/base/thread.h"
#include "tests/support/failing_call.h"
#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <cerrno>
#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

using namespace aiselkwin_core;
using aiselkwin_tests::read_file;
using aiselkwin_tests::TemporaryFolder;
using aiselkwin_tests::with_failing_call;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Counts hidden entries too but doesn't look into subfolders, so a folder with everything in it
// counts as one. A missing folder throws.
std::size_t entries_in(fs::path const& folder) {
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder), {}));
}

TEST(WriteAtomic, MakesFoldersAndReplacesWholeFiles) {
    TemporaryFolder const folder;
    auto const path = folder.path() / "new" / "folder" / "settings.json";
    // The contents get shorter so that a write over the old file, without cutting it, would leave
    // a tail of the longer one. Empty content must still give a file.
    for (std::string const content : {"a longer first content", "short", ""}) {
        ASSERT_TRUE(files::write_atomic(path, content));
        EXPECT_EQ(files::read_file(path).value(), content);
    }
    // One entry means that the temporary sibling of each write is gone.
    EXPECT_EQ(entries_in(path.parent_path()), 1u);
    EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(WriteAtomic, WritesWhereALinkLeads) {
    TemporaryFolder const folder;
    auto const real = folder.path() / "dotfiles" / "settings.json";
    auto const link = folder.path() / "settings.json";
    // The link is relative, so it has to be resolved from the folder it lies in, not from the
    // working directory. In the first round neither the target nor its folder exists yet.
    fs::create_symlink("dotfiles/settings.json", link);
    for (std::string const content : {"before the target exists", "after"}) {
        ASSERT_TRUE(files::write_atomic(link, content));
        // Renaming a new file over the link itself would replace it and leave the real file as it
        // was.
        EXPECT_TRUE(fs::is_symlink(link));
        EXPECT_EQ(read_file(real), content);
    }
    EXPECT_EQ(entries_in(real.parent_path()), 1u);
    // A link to itself has no end to follow; it must give an error, not an endless loop.
    fs::create_symlink("round", folder.path() / "round");
    EXPECT_EQ(files::write_atomic(folder.path() / "round", "x").error().code, ELOOP);
}

TEST(WriteAtomic, TakesAnyNameBesideLeftOvers) {
    TemporaryFolder const folder;
    // 255 bytes is the longest name common Linux file systems take, so a temporary name made by
    // adding a suffix to this one would be refused.
    std::string const longest(255, 'x');
    auto const next = files::temporary_sibling(folder.path(), "a").filename().string(); // "a.4242.7.tmp"
    // The search starts just before .tmp and goes back to the dot in front of the counter. In
    // a.4242.7.tmp that is position 6, so the rest is 7.tmp, and stoi stops at the dot and gives
    // 7.
    auto const number = std::stoi(next.substr(next.rfind('.', next.size() - 5) + 1));
    // Occupies nine numbers in a row from the one just seen, under this process's own id, so that
    // the next writes run into names already taken.
    for (int left_over = number; left_over < number + 9; ++left_over)
        folder.file(fmt::format("a.{}.{}.tmp", getpid(), left_over), "from a crash");
    EXPECT_TRUE(files::write_atomic(folder.path() / "a", "new"));
    EXPECT_TRUE(files::write_atomic(folder.path() / longest, "new"));
    // Nine left-overs and the two written files: 9 + 2 = 11. The left-overs are neither reused nor
    // removed.
    EXPECT_EQ(entries_in(folder.path()), 11u);
}

TEST(WriteAtomic, RefusesWhatIsNoFile) {
    TemporaryFolder const folder;
    EXPECT_EQ(files::write_atomic("/", "x").error().text(), "no parent folder");
    EXPECT_EQ(files::write_atomic(folder.path() / "new" / "..", "x").error().text(), "no file name");
    // The folder called new must not appear: the name is checked before any parent folder is made.
    EXPECT_EQ(entries_in(folder.path()), 0u);
}

TEST(WriteAtomic, LeavesNothingBehindWhenTheTargetCannotBeReplaced) {
    TemporaryFolder const folder;
    fs::create_directories(folder.path() / "target" / "inside");
    auto const written = files::write_atomic(folder.path() / "target", "x");
    ASSERT_FALSE(written);
    // A file can't be renamed over a folder. That shows only in the last step, when the temporary
    // file is already written and has to be removed again.
    EXPECT_EQ(written.error().code, EISDIR);
    EXPECT_EQ(entries_in(folder.path()), 1u);
}

TEST(WriteAtomic, ReadersNeverSeeAPart) {
    TemporaryFolder const folder;
    auto const path = folder.path() / "file";
    // Different letters and lengths make any mixture or cut-off part differ from both contents.
    std::string const contents[] = {std::string(200'000, 'a'), std::string(300'000, 'b')};
    // Written before the writers start, so that the reader finds a file from its first round on.
    ASSERT_TRUE(files::write_atomic(path, contents[0]));
    std::vector<Thread> writers;
    for (auto const& content : contents)
        writers.push_back(start_thread("writer", [&path, &content] {
                              for (int i = 0; i < 20; ++i)
                                  EXPECT_TRUE(files::write_atomic(path, content));
                          }).value());
    // An empty wait only asks whether the thread has ended, so reading goes on until both have.
    // The first is asked again after its end and must still answer true.
    while (!writers[0].join_for({}) || !writers[1].join_for({})) {
        auto const seen = files::read_file(path).value();
        ASSERT_TRUE(seen == contents[0] || seen == contents[1]) << seen.size();
    }
    EXPECT_EQ(entries_in(folder.path()), 1u);
}

TEST(FileBrowser, ListsFoldersThenMediaByName) {
    TemporaryFolder const folder;
    auto const path = folder.path() / "browsed";
    // The folder is named sub.doc to show that the ending decides only for files: x.doc is left
    // out, the folder is listed.
    for (auto const* name :
         {"b.MP4", "A.mp4", "a.mp4", "notes.txt", "x.doc", ".cache.mp4", "sub.doc/file.mp4"})
        folder.file(path / name, "12345");
    // The name carries this process's id, which marks it as unfinished output; it must stay out of
    // the list although it ends in .mp4.
    folder.file(path / fmt::format("cut.part-{}-0.mp4", getpid()), "by a work that goes on");
    fs::create_symlink("A.mp4", path / "link.mp4");
    // A pipe with a media name is no regular file, and opening one to read could wait forever for
    // a writer.
    ASSERT_EQ(mkfifo((path / "pipe.mp4").c_str(), 0600), 0);

    aiselkwin_tests::LogLines lines;
    // The places are tried in order. A missing one costs a log line, not an error, and the next is
    // listed instead.
    fs::path const places[] = {folder.path() / "missing", path};
    auto const listing = files::list_entries(places).value();
    EXPECT_EQ(lines.take(),
              std::vector{"INFO the file browser passes over " + places[0].string() + " does not exist"});
    EXPECT_EQ(listing.folder, path);
    std::vector<std::string> names;
    for (auto const& entry : listing.entries)
        names.push_back(entry.name);
    EXPECT_THAT(names, ElementsAre("sub.doc", "A.mp4", "a.mp4", "b.MP4", "notes.txt"));
    EXPECT_EQ(listing.entries[0].kind, std::nullopt);
    EXPECT_EQ(listing.entries[4].kind, media::MediaKind::Subtitle);
    EXPECT_EQ(listing.entries[4].size, 5u);
    EXPECT_EQ(text_of(files::read_folder(path / "A.mp4").error()),
              (path / "A.mp4").string() + " is not a folder");
}

TEST(FileNames, FollowTheRulesOfEverySystem) {
    for (auto const* good : {"a.mp4", ".profile", "COM10.mp4", "été 1.mkv", "console.txt", "com0"})
        EXPECT_TRUE(files::is_valid_name(good)) << good;
    // Windows keeps device names for itself whatever the ending, so con.txt and NUL.tar.gz fail
    // while console.txt passes. It also drops a space or dot at the end. U+0085 is a control
    // character of two bytes in UTF-8, which a check of single ASCII bytes would miss.
    for (std::string const bad : {"", ".", "..", "a/b", "a\\b", "a|b.mp4", "a ", "a.", "a\n", "a\u0085",
                                  "con.txt", "Aux .mp4", "lpt9", "NUL.tar.gz"})
        EXPECT_FALSE(files::is_valid_name(bad)) << bad;

    TemporaryFolder const folder;
    struct {
        char const *name, *next;
    } const cases[] = {{"clip.mp4", "clip (1).mp4"},
                       {"archive.tar.gz", "archive.tar (1).gz"},
                       {".profile", ".profile (1)"},
                       {"notes.", "notes. (1)"}};
    for (auto const& c : cases) {
        // Asking for a free name doesn't take it: the name comes back unchanged until a file
        // really exists there.
        EXPECT_EQ(files::free_output_name(folder.path(), c.name), c.name);
        folder.file(c.name);
        EXPECT_EQ(files::free_output_name(folder.path(), c.name), c.next);
    }
    // Room for the number is taken from the stem: 247 + 4 for the number + 4 for .mp4 = 255.
    EXPECT_EQ(files::numbered_name(std::string(251, 'x') + ".mp4", 1), std::string(247, 'x') + " (1).mp4");
    // An ending this long can't be kept whole, so the name is cut at its end instead: 2 + 249 + 4
    // = 255.
    EXPECT_EQ(files::numbered_name("x." + std::string(253, 'y'), 1), "x." + std::string(249, 'y') + " (1)");
}

TEST(Renaming, NeverReplaces) {
    TemporaryFolder const folder;
    auto const clip = folder.file("Clip.mp4", "clip");
    auto const other = folder.file("other.mp4", "other");
    EXPECT_EQ(text_of(files::rename(clip, "a|b.mp4").error()), "« a|b.mp4 » is not a valid name");
    EXPECT_EQ(text_of(files::rename(clip, "other.mp4").error()), other.string() + " already exists");
    // A file's own name is not in its way, so this succeeds without a change.
    EXPECT_EQ(files::rename(clip, "Clip.mp4").value(), clip);
    // Two names of one file that differ in case: as on a disk that ignores it, until the last step.
    fs::create_hard_link(clip, folder.path() / "clip.mp4");
    // The system's rename does nothing and reports success when both names lead to the same file.
    // Passing that on would claim a new name while the old one is still there.
    EXPECT_TRUE(std::holds_alternative<files::Exists>(files::rename(clip, "clip.mp4").error()));
    EXPECT_EQ(entries_in(folder.path()), 3u);
    EXPECT_EQ(read_file(clip), "clip");
    EXPECT_EQ(files::rename(clip, "new.mp4").value(), folder.path() / "new.mp4");
    EXPECT_EQ(read_file(other), "other");
}

TEST(Copying, TakesTheFirstFreeName) {
    TemporaryFolder const folder;
    std::string const content(3'000'000, 'x');
    auto const clip = folder.file("clips/clip.mp4", content);
    folder.file("clips/clip (1).mp4", "1");
    folder.file("clips/.hidden/deep", "2");
    // A link inside a copied folder is passed over, which the count of entries below relies on.
    fs::create_symlink(clip, folder.path() / "clips/link.mp4");
    auto const clips = clip.parent_path();

    auto const copy = files::copy_into_folder(clip, clips).value();
    EXPECT_EQ(copy, clips / "clip (2).mp4");
    EXPECT_EQ(read_file(copy), content);

    // The target lies inside the source, so the copy would keep finding its own output to copy.
    EXPECT_EQ(files::copy_into_folder(clips, clips / ".hidden").error().text(),
              "cannot copy a folder into itself");
    // The source itself already holds the name clips in this folder, so the copy gets the first
    // number.
    auto const copies = files::copy_into_folder(clips, folder.path()).value();
    EXPECT_EQ(copies, folder.path() / "clips (1)");
    EXPECT_EQ(read_file(copies / ".hidden/deep"), "2");
    EXPECT_EQ(entries_in(copies), 4u); // without the link

    ASSERT_EQ(mkfifo((folder.path() / "pipe").c_str(), 0600), 0);
    EXPECT_FALSE(files::copy_into_folder(folder.path() / "pipe", clips));
}

TEST(Copying, ShowsNobodyWhatWasPrivate) {
    TemporaryFolder const folder;
    auto const clip = folder.file("clips/clip.mp4", "clip");
    auto const clips = clip.parent_path();
    for (mode_t const mode : {0600, 0444, 0664}) {
        ASSERT_EQ(chmod(clip.c_str(), mode), 0);
        // The owner needs to read and enter the folder for it to be copied at all: 0444 becomes
        // 0544, still without the right to write.
        ASSERT_EQ(chmod(clips.c_str(), mode | 0500), 0);
        auto const copies = files::copy_into_folder(clips, folder.path()).value();
        // From a data DVD nothing comes with the right to write, but people want to put things beside their copies.
        EXPECT_EQ(static_cast<mode_t>(fs::status(copies).permissions()), mode | 0700);
        // The file keeps its mode exactly. 0664 also shows that the usual umask, which would make
        // it 0644, doesn't have the last word.
        EXPECT_EQ(static_cast<mode_t>(fs::status(copies / "clip.mp4").permissions()), mode);
    }
}

// Some network disks take every byte and tell only at the end that there was no room, and a stick may be pulled as
// soon as the copy is called done.
TEST(Copying, IsNotDoneBeforeTheFileIsOnTheDisk) {
    TemporaryFolder const folder;
    auto const clip = folder.file("clip.mp4", "clip");
    // Either call may be the one that reports the full disk, so the error of both has to reach the
    // caller and the copy has to go.
    for (long const call : {SYS_close, SYS_fsync})
        with_failing_call({.number = call, .error = EDQUOT}, [&] {
            auto const copy = files::copy_into_folder(clip, folder.path());
            ASSERT_FALSE(copy);
            EXPECT_EQ(copy.error().code, EDQUOT);
        });
    EXPECT_EQ(entries_in(folder.path()), 1u);
}

TEST(Copying, ThatIsCancelledLeavesNothing) {
    TemporaryFolder const folder;
    auto const clips = folder.file("clips/deep/clip.mp4", "clip").parent_path().parent_path();
    CancelFlag flag;
    // The stop is requested before the copy begins, so even the outermost folder of the copy must
    // not remain.
    flag.request_stop();
    EXPECT_THROW((void)files::copy_into_folder(clips, folder.path(), flag.get_token()), Cancelled);
    EXPECT_EQ(entries_in(folder.path()), 1u);
}

TEST(Moving, KeepsWhatIsInTheWay) {
    TemporaryFolder const folder;
    auto const clip = folder.file("clip.mp4", "new");
    auto const target = folder.file("target/clip.mp4", "old").parent_path();
    // The path leads back to the folder the clip is already in. It must be recognised in spite of
    // its spelling, or the clip would be renamed to clip (1).mp4.
    EXPECT_EQ(files::move_into_folder(clip, folder.path() / "target/..").value(), clip);
    EXPECT_EQ(files::move_into_folder(clip, target).value(), target / "clip (1).mp4");
    EXPECT_FALSE(fs::exists(clip));
    EXPECT_EQ(read_file(target / "clip.mp4"), "old");
    EXPECT_EQ(text_of(files::move_into_folder(target, target).error()), "cannot move a folder into itself");
}

// A folder on another disk than the temporary ones, gone in the end.
class MemoryFolder {
public:
    MemoryFolder() {
        // mkdtemp replaces the X's in place. An empty path tells the tests that there is no such
        // folder, and leaves the destructor nothing to remove.
        if (!mkdtemp(path_.data())) path_.clear();
    }
    ~MemoryFolder() { fs::remove_all(path_); }
    fs::path path() const { return path_; }

private:
    std::string path_ = "/dev/shm/aiselkwin-test-XXXXXX";
};

TEST(Moving, ToAnotherDiskCopiesAndThenTrashesTheSource) {
    TemporaryFolder const folder;
    auto const clip = folder.file("clip.mp4", "clip");
    MemoryFolder const memory;
    if (memory.path().empty()) GTEST_SKIP() << "this machine has no second disk to write to";
    // A rename can't cross file systems, so this move has to copy first and may give up the source
    // only afterwards.
    auto const there = files::move_into_folder(clip, memory.path());
    ASSERT_TRUE(there) << text_of(there.error());
    EXPECT_EQ(read_file(*there), "clip");
    EXPECT_FALSE(fs::exists(clip));

    // There is no trash for files in memory: both stay.
    auto const back = files::move_into_folder(*there, folder.path());
    EXPECT_THAT(text_of(back.error()),
                HasSubstr("copied to " + clip.string() + " but the source could not be trashed: "));
    // With the source still there and a complete copy made, the error names the copy, so that
    // people know the file now exists twice.
    EXPECT_TRUE(fs::exists(*there));
    EXPECT_EQ(read_file(clip), "clip");
}

TEST(Moving, ToAnotherDiskLosesNothingOfAFolder) {
    TemporaryFolder const folder;
    auto const clips = folder.file("clips/clip.mp4", "clip").parent_path();
    fs::create_symlink("clip.mp4", clips / "best.mp4");
    // A time long past can't be mistaken for that of a fresh copy. It is set after the link is
    // made, since a new entry would renew the folder's time.
    auto const last_year = fs::file_time_type::clock::now() - std::chrono::years(1);
    for (auto const& path : {clips / "clip.mp4", clips})
        fs::last_write_time(path, last_year);
    MemoryFolder const memory;
    if (memory.path().empty()) GTEST_SKIP() << "this machine has no second disk to write to";
    // Not yet on the disk: the source must stay.
    with_failing_call({.number = SYS_fsync, .error = EIO}, [&] {
        EXPECT_EQ(text_of(files::move_into_folder(clips, memory.path()).error()), "Input/output error");
    });
    // The unfinished copy is gone and the source intact, which the second attempt below needs.
    EXPECT_EQ(entries_in(memory.path()), 0u);

    auto const there = files::move_into_folder(clips, memory.path());
    ASSERT_TRUE(there) << text_of(there.error());
    // A copy leaves links out, but a move ends with the source in the trash, so the link has to
    // come along, with its relative target unchanged.
    EXPECT_EQ(fs::read_symlink(*there / "best.mp4"), "clip.mp4");
    // The folder's time holds only if it is set after its contents are written, as each new entry
    // changes it.
    for (auto const& path : {*there / "clip.mp4", *there})
        EXPECT_EQ(fs::last_write_time(path), last_year) << path;
    EXPECT_FALSE(fs::exists(clips));

    auto const pipes = folder.file("pipes/clip.mp4", "clip").parent_path();
    // The pipe isn't copied, so trashing the source would lose it: the move has to report an error
    // and keep the source folder.
    ASSERT_EQ(mkfifo((pipes / "pipe").c_str(), 0600), 0);
    EXPECT_THAT(text_of(files::move_into_folder(pipes, memory.path()).error()),
                HasSubstr("1 of its links and special files have no copy"));
    EXPECT_TRUE(fs::exists(pipes / "pipe"));
}

} // namespace
