/*
 * Exercises an undo journal kept as one JSON file, mostly by appending small made-up entries and
 * checking what reads back or what lies on disk. The fixture gives each test its own temporary
 * folder, and its joined list of labels serves as a compact picture of the whole journal. Later
 * tests fork: children are killed in the middle of an append, or append at the same time as the
 * parent, and the parent then checks the file they shared.
 */
#include "core/jobs/journal.h"

#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <chrono>
#include <cstddef>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace aiselkwin_core::jobs::journal {
namespace {

// The created path follows from the name: "b.mp4" yields "/v/b.mp4" with size 3 and modified 4.
// Several tests rely on these exact values.
Entry action(std::string const& name, std::string const& video = "/v/film.mp4") {
    return {.at = 5, .video = video, .label = name, .inputs = {video}, .created = {{"/v/" + name, 3, 4}}};
}

class Journal : public testing::Test {
protected:
    std::string labels() const {
        std::string all;
        // A failed read becomes one entry labelled "unusable", so it can't be mistaken for an
        // empty journal, which gives "". value_or returns a vector by value, so the loop doesn't
        // refer into the temporary result of read().
        for (auto const& entry : journal.read().value_or(std::vector<Entry>{action("unusable")}))
            all += fmt::format("{}{}", all.empty() ? "" : " ", entry.label);
        return all;
    }
    aiselkwin_tests::TemporaryFolder folder;
    // Members are initialised in declaration order: folder must come before file, and file before
    // journal.
    fs::path const file = folder.path() / "data" / "undo.json";
    UndoJournal const journal{file};
};

TEST_F(Journal, IsWrittenAsOtherVersionsReadIt) {
    EXPECT_EQ(labels(), "");
    auto const stored = journal.append(action("é\"1\".mp4"));
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->id, 1U);
    auto old = action("b.mp4");
    // Covers a created file without a modification time, which must be written as null rather than
    // left out.
    old.created[0].modified.reset();
    ASSERT_TRUE(journal.append(old));
    EXPECT_EQ(aiselkwin_tests::read_file(file),
              R"({"version":1,"entries":[{"id":1,"at":5,"video":"/v/film.mp4","label":"é\"1\".mp4",)"
              R"("inputs":["/v/film.mp4"],"created":[{"path":"/v/é\"1\".mp4","size":3,"modified":4}]},)"
              R"({"id":2,"at":5,"video":"/v/film.mp4","label":"b.mp4","inputs":["/v/film.mp4"],)"
              R"("created":[{"path":"/v/b.mp4","size":3,"modified":null}]}]})");
    EXPECT_EQ(journal.read()->front(), *stored);

    // The byte 0xFF never occurs in UTF-8. The refused append must also leave the two earlier
    // entries as they were.
    EXPECT_FALSE(journal.append(action("bad\xFF.mp4"))) << "no valid text: it cannot be written";
    EXPECT_EQ(labels(), "é\"1\".mp4 b.mp4");
}

TEST_F(Journal, KeepsTheNewestFifty) {
    for (int i = 1; i <= 51; ++i)
        ASSERT_TRUE(journal.append(action(std::to_string(i))));
    // Of ids 1 to 51 the oldest is dropped, and the rest keep their numbers.
    EXPECT_EQ(journal.read()->front().id, 2U);
    EXPECT_EQ(journal.last_entry()->id, 51U);
}

TEST_F(Journal, SetsAsideWhatItCannotRead) {
    aiselkwin_tests::LogLines log;
    std::string const entry = R"({"id":3,"at":5,"video":"/v","label":"x","inputs":[],"created":[]})";
    char const* const unusable[] = {
        "",
        "{",
        R"({"version":2,"entries":[]})",
        R"({"version":1,"entries":[{"id":3,"at":5,"video":"/v","label":"x","created":[]}]})",
        R"({"version":1,"entries":[{"id":-3,"at":5,"video":"/v","label":"x","inputs":[],"created":[]}]})",
        "\xEF\xBB\xBF{\"version\":1,\"entries\":[]}",
        R"({"version":1,"entries":[]} x)",
    };
    // Each round overwrites the journal with bad content. Reading fails, remove_entry reports
    // success yet leaves the bytes alone, and only append moves them aside and starts again at id
    // 1.
    for (auto const* const content : unusable) {
        folder.file("data/undo.json", content);
        EXPECT_FALSE(journal.read()) << content;
        EXPECT_TRUE(journal.remove_entry(3));
        EXPECT_EQ(aiselkwin_tests::read_file(file), content);
        auto const stored = journal.append(action("new"));
        ASSERT_TRUE(stored) << content;
        EXPECT_EQ(stored->id, 1U);
    }
    auto const kept = std::distance(fs::directory_iterator(file.parent_path()), fs::directory_iterator());
    EXPECT_EQ(kept, 7 + 2) << "each one is still there, beside the journal and its lock";

    // Surrounding spaces, another key order and an unknown key are all accepted.
    folder.file("data/undo.json", R"( {"entries":[)" + entry + R"(],"later":{"a":1},"version":1} )");
    EXPECT_EQ(labels(), "x");
    // The entry has no created files and no inputs; last_entry passes over it although read
    // returns it.
    EXPECT_EQ(journal.last_entry(), std::nullopt);
}

TEST_F(Journal, JoinsTheLinesOfABatch) {
    auto const first = journal.append(action("Small · a.mp4"));
    auto again = action("Small · b.mp4");
    again.inputs.emplace_back("/v/other.mp4");
    auto const merged = journal.append_to(first->id, again, "Small");
    ASSERT_TRUE(merged);
    EXPECT_EQ(merged->id, first->id);
    // Both entries name /v/film.mp4, which is kept once.
    EXPECT_EQ(merged->inputs, (std::vector<fs::path>{"/v/film.mp4", "/v/other.mp4"}));
    ASSERT_TRUE(journal.append_to(first->id, action("Small · a.mp4"), "Small"));
    auto const entry = *journal.last_entry();
    ASSERT_EQ(entry.created.size(), 2U);
    EXPECT_EQ(entry.created[1].path, "/v/Small · a.mp4") << "made again: its newest state is the last";

    // This entry differs in video and label, so it becomes an entry of its own despite the id
    // passed in.
    ASSERT_TRUE(journal.append_to(first->id, action("c", "/v/another film.mp4"), "Small"));
    EXPECT_EQ(labels(), "Small c");
    ASSERT_TRUE(
        journal.retain_files(first->id, [](auto const& made) { return made.path == "/v/Small · a.mp4"; }));
    EXPECT_EQ(journal.read()->front().created.size(), 1U);
    // An entry that retains no files disappears altogether.
    ASSERT_TRUE(journal.retain_files(first->id, [](auto const&) { return false; }));
    EXPECT_EQ(labels(), "c");
}

TEST_F(Journal, RemembersItsGap) {
    // A missing file means no gap, whereas content that isn't a usable number reads as after_all.
    // The last case has twenty digits, too many for 64 bits.
    std::pair<char const*, std::optional<Id>> const cases[] = {
        {" 12\n", 12},   {"+12", 12},      {"-12", after_all},
        {"", after_all}, {"x", after_all}, {"99999999999999999999", after_all},
    };
    EXPECT_EQ(journal.read_gap(), std::nullopt);
    for (auto const& [content, gap] : cases) {
        folder.file("data/undo.json.gap", content);
        EXPECT_EQ(journal.read_gap(), gap) << content;
    }
    for (auto const gap : {Id(7), after_all}) {
        ASSERT_TRUE(journal.write_gap(gap));
        EXPECT_EQ(journal.read_gap(), gap);
    }
}

// Ends the process, as SIGKILL does, at its n-th call of this kind.
[[noreturn]] void die_at(long call, UndoJournal const& journal) {
    // Loads the system call number and compares it. A match falls through to the kill; anything
    // else skips one step to the allow. So the first matching call ends the process, before that
    // call is carried out.
    sock_filter steps[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, static_cast<__u32>(call), 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    sock_fprog const program{std::size(steps), steps};
    // Without this flag an unprivileged process may not install a filter.
    prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
    prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program);
    (void)journal.append(action("second"));
    // Reached only if append never makes the chosen call; the parent then counts one death too
    // few. _exit also keeps the child from running the fixture's teardown.
    _exit(0);
}

TEST_F(Journal, IsWholeWhereverTheProgramDies) {
    ASSERT_TRUE(journal.append(action("first")));
    int deaths = 0;
    // A filter can't be removed once installed, so each call gets a fresh child. Even death at the
    // rename must leave the old content in place.
    for (long const call : {SYS_fcntl, SYS_openat, SYS_read, SYS_write, SYS_fsync, SYS_close, SYS_rename}) {
        auto const child = fork();
        if (child == 0) die_at(call, journal);
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        deaths += WIFSIGNALED(status);
        EXPECT_EQ(labels(), "first") << call;
    }
    EXPECT_EQ(deaths, 7);
    ASSERT_TRUE(journal.append(action("third"))) << "nothing that the dead left behind is in the way";
    EXPECT_EQ(labels(), "first third");
}

TEST_F(Journal, LosesNothingBetweenTwoCopiesOfTheProgram) {
    constexpr int each = 20;
    auto const child = fork();
    // Parent and child both run this loop on the same file. Together they add 40 entries, below
    // the limit of fifty, so none may be missing.
    for (int i = 0; i < each; ++i)
        if (auto const stored = journal.append(action(child == 0 ? "theirs" : "ours")); !stored && child == 0)
            _exit(1);
    if (child == 0) _exit(0);
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    auto const entries = *journal.read();
    ASSERT_EQ(entries.size(), 2U * each);
    // Ids must run from 1 to 40 without gaps or repeats, which fails if both processes number an
    // entry from the same earlier state.
    for (std::size_t i = 0; i < entries.size(); ++i)
        EXPECT_EQ(entries[i].id, i + 1);
}

} // namespace
} // namespace aiselkwin_core::jobs::journal
