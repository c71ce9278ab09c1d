/*
 * Puts a finished part file under its final name and checks what is left in the folder when single
 * steps fail. The steps are functions in Moves, so a test can have a link, a move or the trash
 * refuse while the others work on real files. The tests hold install_output to one rule: the new
 * file arrives whole, or the old one is still there, at the worst under another name. Contents
 * "old" and "new" tell which file stands under which name.
 */
#include "core/ffmpeg/run/install.h"

#include "tests/support/failing_call.h"
#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <cerrno>
#include <gtest/gtest.h>
#include <sys/syscall.h>

namespace aiselkwin_core::ffmpeg::run {
namespace {

namespace fs = std::filesystem;

class Installation : public testing::Test {
protected:
    // Declared first, as the two paths below are made from it. Each test starts with the part file
    // in place and no output.
    aiselkwin_tests::TemporaryFolder folder;
    fs::path finished = folder.file("out.part.mp4", "new");
    fs::path output = folder.path() / "out.mp4";

    // "out.mp4=new"; what was set aside is called "aside".
    std::string files() const {
        std::vector<std::string> all;
        for (auto const& entry : fs::directory_iterator(folder.path())) {
            auto name = entry.path().filename().native();
            if (name == "out.old.mp4") name = "aside";
            all.push_back(name + "=" + aiselkwin_tests::read_file(entry.path()));
        }
        // A directory is listed in no particular order.
        std::ranges::sort(all);
        std::string text;
        for (auto const& one : all)
            text += one + " ";
        return text;
    }

    // Moves that refuse as often as told, as some file servers do. These have neither hard links nor a trash.
    static Moves refusing(int replacing, int no_replace_after, int code) {
        // Replacing fails the first so many times and works from then on; moving without replacing
        // works so many times and then fails. Each lambda counts its own calls, so a Moves is good
        // for one case.
        Moves moves;
        moves.second_name = [](auto const&, auto const&) {
            return std::unexpected(platform::SystemError{EPERM});
        };
        // there_is_none sets a missing trash apart from one that refuses just now, which another
        // test expects to be handled differently.
        moves.to_trash = [](auto const&) {
            return std::unexpected(platform::TrashError{.detail = "no trash", .there_is_none = true});
        };
        moves.replacing = [=, count = 0](auto const& from, auto const& to) mutable {
            return count++ < replacing ? std::unexpected(platform::SystemError{code})
                                       : platform::move_replacing(from, to);
        };
        moves.no_replace = [=, count = 0](auto const& from, auto const& to) mutable {
            return count++ >= no_replace_after ? std::unexpected(platform::SystemError{code})
                                               : platform::move_no_replace(from, to);
        };
        return moves;
    }
};

TEST_F(Installation, SetsAFileAsideThatCannotBeReplaced) {
    constexpr int always = 99;
    // In the last case one move is allowed, and it sets the old file aside. Putting the new one in
    // place and moving the old one back are then refused, so the old file stays aside and the
    // error names the folder. Without a trash, a successful replacement leaves nothing aside, as
    // the first case shows.
    struct {
        Moves moves;
        std::string error, files;
    } const cases[] = {
        {refusing(0, always, EACCES), "", "out.mp4=new "},
        {refusing(0, 0, ENOSPC), "No space left on device", "out.mp4=old out.part.mp4=new "},
        {refusing(always, always, EACCES), "Permission denied", "out.mp4=old out.part.mp4=new "},
        {refusing(always, 0, EACCES), "Permission denied", "out.mp4=old out.part.mp4=new "},
        {refusing(always, 1, EACCES), "Permission denied; old output kept at " + folder.path().native(),
         "aside=old out.part.mp4=new "},
    };
    for (auto const& c : cases) {
        // Both files are written anew for each case, but one set aside would remain, so the case
        // that leaves "aside" has to be the last.
        folder.file("out.mp4", "old");
        folder.file("out.part.mp4", "new");
        auto const installed = install_output(finished, output, true, c.moves);
        EXPECT_EQ(installed.has_value(), c.error.empty());
        // Failures keep their reason in the last line; other errors have a text of their own. An
        // empty expected text is contained in any, so success is checked by the line before.
        auto const* const failed = installed ? nullptr : std::get_if<Failed>(&installed.error());
        auto const error = failed ? failed->lines.back() : installed ? "" : text_of(installed.error());
        EXPECT_TRUE(error.contains(c.error)) << error;
        EXPECT_EQ(files(), c.files);
    }
}

TEST_F(Installation, GivesAReplacedFileBackFromTheTrash) {
    folder.file("out.mp4", "old");
    // The usual name for the old file is taken, so the next one, out.old-2.mp4, must be used and
    // the user's file left alone.
    folder.file("out.old.mp4", "of the user");
    fs::path thrown_away;
    Moves moves;
    // This trash only notes the path and leaves the file where it is, so its content can be read
    // afterwards.
    moves.to_trash = [&](fs::path const& path) {
        EXPECT_EQ(aiselkwin_tests::read_file(output), "new"); // not before the new one is there
        thrown_away = path;
        return std::expected<void, platform::TrashError>();
    };
    ASSERT_TRUE(install_output(finished, output, true, moves));
    EXPECT_EQ(thrown_away, folder.path() / "out.old-2.mp4");
    EXPECT_EQ(aiselkwin_tests::read_file(thrown_away), "old");
}

// A replaced film that cannot be thrown away is no failure of the installation: the new file is in
// place, the old one stays aside, and a warning names it.
TEST_F(Installation, KeepsWhatTheTrashRefusesForTheMoment) {
    folder.file("out.mp4", "old");
    Moves moves;
    moves.to_trash = [](auto const&) { return std::unexpected(platform::TrashError{"the disk is full"}); };
    aiselkwin_tests::LogLines lines;
    ASSERT_TRUE(install_output(finished, output, true, moves));
    EXPECT_EQ(files(), "aside=old out.mp4=new ");
    EXPECT_EQ(lines.take(),
              std::vector{"WARN the trash did not take the replaced output (the disk is full), it stays as " +
                          (folder.path() / "out.old.mp4").native()});
}

TEST_F(Installation, TakesTheNameOfAFileThatIsGoneByThen) {
    folder.file("out.mp4", "old");
    Moves moves;
    // The old file disappears between the look at it and the link. That must count as a free name,
    // not as an error.
    moves.second_name = [&](auto const& file, auto const&) {
        fs::remove(file);
        return std::unexpected(platform::SystemError{ENOENT});
    };
    EXPECT_TRUE(install_output(finished, output, true, moves));
    EXPECT_EQ(files(), "out.mp4=new ");
}

// The program may be killed at any moment: whoever opens the name finds a whole film.
TEST_F(Installation, NeverLeavesTheNameWithoutAFile) {
    folder.file("out.mp4", "old");
    Moves moves;
    // When the replacing move is tried the name must still lead to the old film, so that one may
    // be given a second name beforehand but must not be moved away. After the refusal the second
    // name must be gone as well.
    moves.replacing = [&](auto const&, fs::path const& to) {
        EXPECT_EQ(aiselkwin_tests::read_file(to), "old");
        return std::unexpected(platform::SystemError{EACCES});
    };
    EXPECT_FALSE(install_output(finished, output, true, moves));
    EXPECT_EQ(files(), "out.mp4=old out.part.mp4=new ");
}

TEST_F(Installation, NeedsNeitherLinksNorSpecialMoves) {
    // Some file systems answer renameat2 with EINVAL when they do not know its flags. Even then a
    // file that is already there must not be replaced, which the second installation checks.
    aiselkwin_tests::with_failing_call({.number = SYS_renameat2, .error = EINVAL, .argument = 4}, [&] {
        ASSERT_TRUE(install_output(finished, output, false));
        EXPECT_EQ(files(), "out.mp4=new ");
        folder.file("out.part.mp4", "newer");
        auto const second = install_output(finished, output, false);
        ASSERT_FALSE(second);
        EXPECT_TRUE(std::holds_alternative<OutputAppeared>(second.error()));
    });
    // A failed ASSERT leaves only the lambda, so the folder is looked at once more out here.
    EXPECT_EQ(files(), "out.mp4=new out.part.mp4=newer ");
}

TEST_F(Installation, NeverReplacesAFolder) {
    // The output name belongs to a folder with a file in it; permission to replace does not extend
    // to that.
    folder.file("out.mp4/inside", "old");
    EXPECT_FALSE(install_output(finished, output, true));
    EXPECT_EQ(aiselkwin_tests::read_file(output / "inside"), "old");
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::run
