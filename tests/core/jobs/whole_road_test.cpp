/*
 * Runs real ffmpeg jobs from an approved command to the trash, with the queue, retry and undo
 * working together. accept() queues a job, run_all() takes in what ended, records successes in the
 * undo history and hands back failures, and undo() reverses the latest recorded action. The test
 * compares the folder's names before, between and after, so a leftover file would show.
 */
#include "film_folder.h"

#include "core/jobs/retry.h"
#include "core/jobs/undo.h"
#include "core/jobs/workers.h"

#include <cstdlib>
#include <gmock/gmock.h>
#include <set>
#include <thread>

namespace aiselkwin_core::jobs {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

// What the cards and their queue do, without a window: an accepted command becomes a job, and what the job
// made can be taken back.
class WholeRoad : public FilmFolder {
protected:
    void accept(std::string label, ffmpeg::gate::PreparedCommand const& command, CardId card,
                std::optional<std::size_t> line = {}) {
        // The card and line travel with the job into the history, where the lines of one card
        // become a single action.
        Job job{.card = card,
                .line = line,
                .label = std::move(label),
                .video = film,
                .inputs = {command.input},
                .output = command.output};
        // The command is captured by copy because the queue may call this after accept() has
        // returned and its reference is gone.
        queue.add(std::move(job),
                  [command] { return start_ffmpeg({.ffmpeg = "ffmpeg", .command = command}); });
    }

    // Runs all that waits. Gives what failed.
    std::vector<Ended> run_all() {
        std::vector<Ended> failed;
        // Bounds the wait, so a job that hangs makes the checks fail after a minute instead of
        // blocking the test run.
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (!queue.jobs().empty() && std::chrono::steady_clock::now() < deadline) {
            // A success is recorded as soon as it is taken in, so the order of ending is the order
            // of undoing.
            for (auto& ended : queue.take_in())
                if (auto const* const done = std::get_if<JobDone>(&ended.outcome))
                    EXPECT_EQ(history.record(ended.job, *done, 1), std::nullopt);
                else
                    failed.push_back(std::move(ended));
            std::this_thread::yield();
        }
        return failed;
    }
    static std::vector<std::string> error_lines(Ended const& ended) {
        // Both accesses throw if the job did not fail in ffmpeg itself, which ends the test with
        // an error.
        return std::get<JobFailed>(ended.outcome).ffmpeg.value().error_lines;
    }

    std::string undo() {
        auto const plan = history.plan({});
        return plan ? history.finish(*plan, run_undo(*plan)).value() : plan.error();
    }

    // The names come sorted, as std::ranges::includes needs them.
    static std::set<std::string> names_in(fs::path const& place) {
        std::set<std::string> names;
        for (auto const& entry : fs::directory_iterator(place))
            names.insert(entry.path().filename());
        return names;
    }

    JobQueue queue;
    // A folder apart from the films, so that undo.json does not appear among the names compared.
    // It must be declared before the history that uses its path.
    aiselkwin_tests::TemporaryFolder const data;
    UndoHistory history{journal::UndoJournal(data.path() / "undo.json")};
};

TEST_F(WholeRoad, LeadsThereAndBack) {
    add("second.mp4");
    // Matches the batch pattern but holds plain text, so one of the three lines is bound to fail.
    folder.file("third.mp4", "no film at all");
    auto const before = names_in(folder.path());

    auto const checked =
        check({.arguments = "-vf scale=160:-2", .output = "{name} on the road.mkv", .batch = {"*.mp4"}});
    auto const& plan = std::get<batch::BatchPlan>(checked);
    CardId const batch_card{1}, card{2}, corrected_card{3};
    for (auto const& job : batch::runnable_lines(plan, "Small copies"))
        accept(job.label, plan[job.line].runnable()->command, batch_card, job.line);
    auto const failed_lines = run_all();
    ASSERT_EQ(failed_lines.size(), 1U);
    // Lines count from 0: film is 0, second is 1, and third, the broken one, is 2.
    EXPECT_EQ(failed_lines.front().job.line, 2);
    EXPECT_EQ(retry::failure_text(error_lines(failed_lines.front())),
              "The file is not a video ffmpeg can read, or it is damaged.");

    // Asks for subtitle streams of a film that has none, so ffmpeg fails before it makes a file.
    std::string const arguments = "-map 0:s -c copy";
    accept("Subtitles", approved(arguments, "sound on the road.mka"), card);
    auto const failed = run_all();
    ASSERT_EQ(failed.size(), 1U);
    auto const decision = retry::next_retry({0, 3}, *std::get<JobFailed>(failed.front().outcome).ffmpeg,
                                            arguments, folder.path());
    auto const& told = std::get<retry::Retry>(decision).text;
    EXPECT_THAT(told, HasSubstr("matches no streams"));
    // The text for the retry must not reveal where the user's files lie.
    EXPECT_THAT(told, Not(HasSubstr(folder.path().native())));

    // Uses the output name of the failed job again, which works only if that job left no file
    // behind.
    accept("Sound", approved("-map 0:a -c copy", "sound on the road.mka"), corrected_card);
    EXPECT_TRUE(run_all().empty());

    std::set<std::string> const made{"film on the road.mkv", "second on the road.mkv",
                                     "sound on the road.mka"};
    auto after = before;
    after.insert(made.begin(), made.end());
    EXPECT_EQ(names_in(folder.path()), after);

    // The failed subtitle job never entered the history, so the sound is followed directly by the
    // batch with its two good lines.
    EXPECT_EQ(history.offered()->label, "Sound");
    EXPECT_EQ(undo(), "1 file(s) sent to the trash.");
    EXPECT_EQ(history.offered()->label, "Small copies");
    EXPECT_EQ(undo(), "2 file(s) sent to the trash.");
    EXPECT_EQ(names_in(folder.path()), before);
    auto const trash = names_in(fs::path(std::getenv("XDG_DATA_HOME")) / "Trash" / "files");
    // Looks for the three names among the others, because the trash may also hold files of other
    // tests.
    EXPECT_TRUE(std::ranges::includes(trash, made));
}

} // namespace
} // namespace aiselkwin_core::jobs
