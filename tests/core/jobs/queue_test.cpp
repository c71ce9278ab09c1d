#include "core/jobs/queue.h"

#include "core/base/result.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::jobs {
namespace {

constexpr JobId first{CardId{1}, {}}, second{CardId{2}, {}}, third{CardId{3}, {}};

std::string told(JobOutcome const& outcome) {
    return match(
        outcome, [](JobDone const&) { return std::string("done"); },
        [](JobFailed const& failed) { return "failed: " + failed.reason; },
        [](JobSkipped const& skipped) { return "skipped: " + skipped.reason; },
        [](JobCancelled) { return std::string("cancelled"); });
}

std::vector<std::string> notices(JobQueue& queue) {
    std::vector<std::string> texts;
    for (auto const& notice : queue.take_notices())
        texts.push_back(notice.job.label + " " + told(notice.outcome));
    return texts;
}

// a.mp4 becomes b.mp4, b.mp4 becomes c.mp4 ...
class Chain : public testing::Test {
protected:
    Job job(JobId id, std::string label, std::string const& input, std::string const& output) {
        return {.id = id,
                .label = std::move(label),
                .video = folder.path() / "a.mp4",
                .inputs = {folder.path() / input},
                .output = folder.path() / output};
    }
    aiselkwin_tests::TemporaryFolder folder;
    JobQueue queue;
};

TEST_F(Chain, SkipsWhatReadsAFileThatNeverCame) {
    queue.add(job(first, "one", "a.mp4", "b.mp4"));
    queue.add(job(second, "two", "b.mp4", "c.mp4"));
    queue.add(job(third, "three", "c.mp4", "d.mp4"));
    EXPECT_EQ(queue.start_next(), first);
    EXPECT_EQ(queue.start_next(), std::nullopt);
    queue.finish_running(second, JobDone()); // not the one that runs
    queue.finish_running(first, std::unexpected(JobFailed{"no space"}));
    EXPECT_EQ(queue.start_next(), std::nullopt);
    EXPECT_TRUE(queue.empty());
    std::string const why = "the job that made it failed: no space";
    EXPECT_EQ(
        notices(queue),
        (std::vector<std::string>{
            "one failed: no space",
            "two skipped: c.mp4 was not run: its input b.mp4 was never created (" + why + ").",
            "three skipped: d.mp4 was not run: its input c.mp4 was never created (the job that made it was "
            "not run: " +
                why + ")."}));

    folder.file("b.mp4"); // from elsewhere
    queue.add(job(second, "two", "b.mp4", "c.mp4"));
    EXPECT_EQ(queue.start_next(), second);
    queue.finish_running(second, JobDone{folder.path() / "c.mp4"});
    queue.add(job(third, "three", "c.mp4", "d.mp4"));
    EXPECT_EQ(queue.start_next(), third);
}

TEST_F(Chain, CancelsWhatWaitsAtOnceAndWhatRunsAtItsEnd) {
    queue.add(job(first, "one", "a.mp4", "b.mp4"));
    queue.add(job(second, "two", "b.mp4", "c.mp4"));
    queue.start_next();
    EXPECT_EQ(queue.start_next(), std::nullopt);
    EXPECT_FALSE(queue.request_cancel(second));
    EXPECT_TRUE(queue.request_cancel(first));
    ASSERT_TRUE(queue.running_job());
    queue.finish_running(first, std::unexpected(JobFailed{"stopped"}));
    EXPECT_EQ(notices(queue), (std::vector<std::string>{"two cancelled", "one cancelled"}));

    queue.add(job(third, "three", "a.mp4", "d.mp4"));
    EXPECT_EQ(queue.start_next(), third);
    queue.request_cancel(third);
    queue.finish_running(third, JobDone{folder.path() / "d.mp4"}); // it was through already
    EXPECT_EQ(notices(queue), std::vector<std::string>{"three done"});
}

} // namespace
} // namespace aiselkwin_core::jobs
