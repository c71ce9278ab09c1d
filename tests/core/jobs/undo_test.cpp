/*
 * Drives UndoHistory against real files in a temporary folder and compares the exact words told to
 * the user. Jobs are recorded with the files they made, plan() picks the latest action, run_undo()
 * moves its files to the trash, and finish() turns the result into text and decides whether the
 * action stays on offer. The three steps must come in that order. Tests change, move or hide files
 * between them to see what is kept, and some open a second history on the same journal file to
 * stand for a restart.
 */
#include "core/jobs/undo.h"

#include "tests/support/temporary_folder.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace aiselkwin_core::jobs {
namespace {

// Members build on one another in declaration order: the folder comes first because the film, the
// journal path and the history are made from it, and it is destroyed last.
class Undo : public testing::Test {
protected:
    // A job that created a file of this content.
    std::optional<std::string> done(std::string const& name, CardId card = CardId{1},
                                    std::optional<std::size_t> line = {}) {
        // The file has to exist before record() is called, so that the history can later tell this
        // file from a changed one. A returned text is a warning, and nullopt means that the action
        // was recorded.
        auto const path = folder.file(name, "made");
        return history.record(
            {.card = card, .line = line, .label = "Cut · " + name, .video = film, .inputs = {film}}, {path},
            ++now);
    }
    std::string undo(std::vector<fs::path> const& open = {}, TrashOperation const& trash = move_to_trash) {
        // An error from plan() or finish() comes back as plain text just like a success, so a test
        // compares one string wherever the undo stopped.
        auto const plan = history.plan(open);
        if (!plan) return plan.error();
        auto const told = history.finish(*plan, run_undo(*plan, trash));
        return told ? *told : told.error();
    }
    bool is_there(std::string const& name) const {
        // symlink_status does not follow links, so a link counts as present by itself, even if its
        // target is gone.
        return fs::exists(fs::symlink_status(folder.path() / name));
    }

    aiselkwin_tests::TemporaryFolder folder;
    fs::path const film = folder.file("film.mp4", "film");
    fs::path const file = folder.path() / "data" / "undo.json";
    UndoHistory history{journal::UndoJournal(file)};
    std::int64_t now = 0;
};

// The environment must set XDG_DATA_HOME: getenv gives null otherwise, and a path cannot be built
// from null.
fs::path trash() {
    return fs::path(std::getenv("XDG_DATA_HOME")) / "Trash" / "files";
}

TEST_F(Undo, MovesWhatTheLastActionsMadeToTheTrash) {
    EXPECT_EQ(undo(), "Nothing to undo: no action of this journal created a file.");
    EXPECT_EQ(done("first of undo.mp4"), std::nullopt);
    EXPECT_EQ(done("second of undo.mp4"), std::nullopt);
    // Planning alone takes nothing off the list: the undo() below makes its own plan and still
    // gets the second file.
    auto const plan = history.plan({});
    ASSERT_TRUE(plan);
    EXPECT_EQ(undo_question_text(*plan), "Undo « Cut · second of undo.mp4 »? These files go to the trash:\n"
                                         "second of undo.mp4");
    EXPECT_EQ(undo(), "1 file(s) sent to the trash.");
    EXPECT_FALSE(is_there("second of undo.mp4"));
    EXPECT_EQ(aiselkwin_tests::read_file(trash() / "second of undo.mp4"), "made");

    // Read from the same journal file while the first history is alive, this shows that the
    // finished undo was written to disk and that the first action is now the latest.
    UndoHistory next_start{journal::UndoJournal(file)};
    ASSERT_TRUE(next_start.offered());
    EXPECT_EQ(next_start.offered()->label, "Cut · first of undo.mp4");
    EXPECT_EQ(undo(), "1 file(s) sent to the trash.");
    EXPECT_EQ(history.offered(), nullptr);
    EXPECT_TRUE(is_there("film.mp4"));
}

TEST_F(Undo, TakesOnlyWhatIsSurelyOurs) {
    auto const path = folder.path() / "out.mp4";
    // Each change leaves something at out.mp4 that is no longer the recorded file. The edit grows
    // it from 4 to 18 bytes, the touch shifts its time by one millisecond, and the link leads to
    // the untouched original, so a check that followed links would be deceived.
    std::pair<char const*, std::function<void()>> const changes[] = {
        {"edited", [&] { folder.file("out.mp4", "longer than before"); }},
        {"touched",
         [&] { fs::last_write_time(path, fs::last_write_time(path) + std::chrono::milliseconds(1)); }},
        {"a link",
         [&] {
             fs::rename(path, folder.path() / "moved.mp4");
             fs::create_symlink("moved.mp4", path);
         }},
        {"a folder",
         [&] {
             fs::remove(path);
             fs::create_directory(path);
         }},
    };
    for (auto const& [what, change] : changes) {
        // Clears what the round before left at this path, be it a file, a link or an empty folder.
        // Removing a missing path is no error.
        fs::remove(path);
        done("out.mp4");
        auto const plan = *history.plan({});
        change();
        // The plan is older than the change, so run_undo() has to look at the file again itself.
        // This result is not given to finish(), which leaves the action on offer for the undo()
        // below, where the change comes before the plan.
        auto const late = run_undo(plan);
        EXPECT_TRUE(late.trashed.empty() && late.changed_since.size() == 1) << what;
        EXPECT_EQ(undo(), "Nothing of « Cut · out.mp4 » was undone. modified since, kept: out.mp4") << what;
        EXPECT_TRUE(is_there("out.mp4")) << what;
        EXPECT_EQ(history.offered(), nullptr) << what;
    }
    fs::remove(path);
    done("out.mp4");
    auto const plan = *history.plan({});
    // A file deleted between plan and run counts neither as trashed nor as changed, and the action
    // is closed all the same.
    fs::remove(path);
    EXPECT_EQ(history.finish(plan, run_undo(plan)), "0 file(s) sent to the trash.");
    EXPECT_EQ(history.offered(), nullptr);
}

TEST_F(Undo, SparesSourcesAndWhatIsOpen) {
    // The output is also the input here. Undo must keep it although nobody has modified it, and
    // tells so with the words for a modified file.
    history.record({.label = "in place", .video = film, .inputs = {film}}, {film}, 1);
    EXPECT_EQ(undo(), "Nothing of « in place » was undone. modified since, kept: film.mp4");
    EXPECT_TRUE(is_there("film.mp4"));

    done("a.mp4", CardId{4}, 0);
    done("b.mp4", CardId{4}, 1);
    // Gives a.mp4 a second path through a link to its own folder, so open files must be matched by
    // the file they lead to and not by the spelling of the path.
    fs::create_symlink(folder.path(), folder.path() / "same");
    std::vector const shown{folder.path() / "same" / "a.mp4"};
    auto plan = *history.plan(shown);
    // An open file stays in the plan as long as there is a film to show in its place. Only
    // spare_open_files() takes it out, which leaves b.mp4 as the one file sent.
    EXPECT_EQ(plan.to_trash.size(), 2U);
    EXPECT_EQ(plan.film_instead, film);
    spare_open_files(plan, shown); // the player still shows it
    EXPECT_EQ(
        history.finish(plan, run_undo(plan)),
        "1 file(s) sent to the trash. open in the player, kept (open another video, then undo again): a.mp4");

    // Without the film there is nothing to show instead, so undo refuses while a.mp4 is open. The
    // action stays, and the next call with nothing open finishes it.
    fs::remove(film);
    EXPECT_EQ(undo(shown),
              "cannot undo while open in the player (open another video, then undo again): a.mp4");
    EXPECT_EQ(undo(), "1 file(s) sent to the trash.");
}

TEST_F(Undo, FindsWhatTheUserHasMoved) {
    auto const made = folder.file("trip/cut.mp4", "made"), seen = folder.file("trip/film.mp4");
    history.record({.label = "Cut", .video = seen, .inputs = {seen}}, {made}, 1);
    auto const trip = folder.path() / "trip", tour = folder.path() / "tour";
    // The file moves first and its folder second: trip/cut.mp4 becomes trip/short.mp4, then
    // tour/short.mp4. The folder's move must also carry the source film along, which film_instead
    // shows.
    for (auto const& [from, to] : {std::pair(made, trip / "short.mp4"), std::pair(trip, tour)}) {
        fs::rename(from, to);
        history.follow_move(from, to);
    }
    auto const plan = history.plan(std::vector{tour / "short.mp4"});
    ASSERT_TRUE(plan);
    EXPECT_EQ(plan->film_instead, tour / "film.mp4");
    EXPECT_EQ(undo(), "1 file(s) sent to the trash.");
    EXPECT_FALSE(is_there("tour/short.mp4"));
}

TEST_F(Undo, WaitsForADiskThatMayBeAway) {
    auto const disk = folder.path() / "disk", away = folder.path() / "away";
    auto const made = folder.file("disk/made.mp4", "made"), on_disk = folder.file("disk/film.mp4");
    // Both actions name the same file, so a single rename of the folder hides the files of both.
    for (auto const* const label : {"First", "Second"})
        history.record({.label = label, .video = on_disk, .inputs = {on_disk}}, {made}, ++now);
    fs::rename(disk, away);
    EXPECT_EQ(undo(), "Nothing of « Second » was undone. its files are not there: perhaps their disk is "
                      "not connected. If you undo again without it, this action leaves the undo list.");
    fs::rename(away, disk);
    // Planning while the files are back clears the earlier miss. The next absence therefore counts
    // as a first one again, and only a second in a row drops the action.
    EXPECT_TRUE(history.plan({}));
    fs::rename(disk, away);
    EXPECT_TRUE(undo().contains("not connected"));
    EXPECT_EQ(undo(), "Nothing of « Second » was undone. its files are no longer there.");
    EXPECT_EQ(history.offered()->label, "First");
    EXPECT_TRUE(undo().contains("not connected")) << "of this one for the first time";
    fs::rename(away, disk);
    EXPECT_EQ(undo(), "1 file(s) sent to the trash.");
}

TEST_F(Undo, GivesUpOnFilesThatTheTrashRefusesTwice) {
    // Takes the place of move_to_trash and fails for each file. One refusal keeps the action for
    // another try, a second gives it up and leaves the file where it is.
    auto const refuse = [](fs::path const&) { return std::unexpected(std::string("no trash on this disk")); };
    done("a.mp4");
    EXPECT_EQ(undo({}, refuse), "0 file(s) sent to the trash. the system refused to put in the trash: a.mp4");
    ASSERT_TRUE(history.offered());
    EXPECT_TRUE(undo({}, refuse).contains("refused the trash again"));
    EXPECT_EQ(history.offered(), nullptr);
    EXPECT_TRUE(is_there("a.mp4"));
}

TEST_F(Undo, TreatsABatchAsOneAction) {
    done("a.mp4", CardId{4}, 0);
    done("b.mp4", CardId{4}, 1);
    // Lines of one card merge into one action, and its label loses the part that names a single
    // file: "Cut · a.mp4" becomes "Cut".
    EXPECT_EQ(history.offered()->label, "Cut");
    done("c.mp4", CardId{5}, 0);
    EXPECT_EQ(history.offered()->created.size(), 1U) << "another batch";
    EXPECT_EQ(undo(), "1 file(s) sent to the trash.");
    EXPECT_EQ(undo(), "2 file(s) sent to the trash.");
}

TEST_F(Undo, TakesAWholeSeriesBack) {
    JobDone series{folder.path() / "%d.png"};
    for (int number = 0; number < 8; ++number)
        series.files.push_back(folder.file(std::to_string(number) + ".png"));
    history.record({.label = "Pictures", .video = film, .inputs = {film}}, series, 1);
    // The question names five files, 0.png to 4.png, and counts the other three of the eight.
    EXPECT_TRUE(undo_question_text(*history.plan({})).ends_with("\n3.png\n4.png\n… and 3 more"));
    EXPECT_EQ(undo(), "8 file(s) sent to the trash.");
}

TEST_F(Undo, NeverReachesPastAnActionThatItMissed) {
    std::string const missed =
        "The last action cannot be undone: what it created could not be recorded in the undo journal.";
    done("a.mp4");
    // The byte FF cannot occur in UTF-8, so this name cannot be written to the journal as text.
    EXPECT_EQ(done("bad\xFF.mp4"), missed);
    // The missed action blocks the way: undo must not take a.mp4 in its place, since the user
    // would expect the last action to go.
    EXPECT_EQ(undo(), missed);
    EXPECT_EQ(UndoHistory(journal::UndoJournal(file)).offered(), nullptr) << "not after a restart either";
    EXPECT_EQ(done("c.mp4"), std::nullopt);
    EXPECT_EQ(undo(), "1 file(s) sent to the trash.");
    // Once c.mp4 is undone the gap is the latest action again, so a.mp4 stays out of reach.
    EXPECT_EQ(undo(), missed);
    EXPECT_TRUE(is_there("a.mp4"));

    constexpr CardId batch{9};
    EXPECT_EQ(done("bad\xFE.mp4", batch, 0), missed);
    EXPECT_EQ(done("bad\xFD.mp4", batch, 1), std::nullopt) << "said once for a batch";
    // This line is recorded without a warning, yet the undo below refuses the whole batch because
    // two of its lines are missing.
    EXPECT_EQ(done("d.mp4", batch, 2), std::nullopt);
    EXPECT_EQ(undo(), missed) << "the batch is recorded only in part";
}

} // namespace
} // namespace aiselkwin_core::jobs
