/*
 * Drives a JobQueue by hand, with fake works that do nothing but wait for a message. A test adds
 * jobs that are linked by file names, calls take_in to let the queue start one, sends a result
 * through the sender that the started work left in the fixture, and calls take_in again to read
 * what ended. Sending before that first take_in would reach no work, so the order of these calls
 * matters.
 */
#include "core/jobs/queue.h"

#include "core/base/result.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::jobs {
namespace {

constexpr WorkKind kind{.name = "test"};

// Turns an outcome into one line, so that a test can compare whole lists. A cancelled job reads
// "stopped" if it had begun and "cancelled" if it was still waiting.
std::string told(JobOutcome const& outcome) {
    return match(
        outcome, [](JobDone const&) { return std::string("done"); },
        [](JobFailed const& failed) { return "failed: " + failed.reason; },
        [](JobSkipped const& skipped) { return "skipped: " + skipped.reason; },
        [](JobNotReplaced) { return std::string("not replaced"); },
        [](JobCancelled const& cancelled) { return std::string(cancelled.begun ? "stopped" : "cancelled"); });
}

// a.mp4 becomes b.mp4, b.mp4 becomes c.mp4 ... Works end when the test says so.
class Chain : public testing::Test {
protected:
    JobId add(std::string label, std::string const& input, std::string const& output) {
        return queue.add({.label = label,
                          .video = folder.path() / "a.mp4",
                          .inputs = {folder.path() / input},
                          .output = folder.path() / output},
                         [this, label] {
                             // This runs when the queue starts the job, not when the job is added,
                             // so the list shows which jobs really started and in what order.
                             started.push_back(label);
                             auto [sender, receiver] = channel<WorkMessage>();
                             // The fixture holds one sender, so a test can reach only the work
                             // that started last.
                             work = std::move(sender);
                             return RunningWork(kind,
                                                [receiver = std::move(receiver)](auto deadline) mutable {
                                                    return receiver.receive_until(deadline);
                                                },
                                                {});
                         });
    }
    std::vector<std::string> take_in() {
        std::vector<std::string> texts;
        for (auto const& ended : queue.take_in())
            texts.push_back(ended.job.label + " " + told(ended.outcome));
        return texts;
    }
    std::string state(JobId id) const {
        return match(
            queue.state(id), [](job_state::Waiting) { return std::string("waiting"); },
            [](job_state::Running const& running) {
                return std::string(running.cancelling ? "stopping" : "running");
            },
            [](job_state::Gone) { return std::string("gone"); });
    }
    using Texts = std::vector<std::string>;

    aiselkwin_tests::TemporaryFolder folder;
    JobQueue queue;
    Sender<WorkMessage> work;
    Texts started;
};

TEST_F(Chain, SkipsWhatReadsAFileThatNeverCame) {
    // Nobody creates a.mp4 on the disk, yet "one" starts: a missing input alone does not hold a
    // job back. "two" waits because "one" is to make its input.
    auto const one = add("one", "a.mp4", "b.mp4"), two = add("two", "b.mp4", "c.mp4");
    add("three", "c.mp4", "d.mp4");
    EXPECT_EQ(take_in(), Texts());
    EXPECT_EQ(state(one), "running");
    EXPECT_EQ(state(two), "waiting");
    work.send(failed_result(kind, "no space"));
    std::string const why = "the job that made it failed: no space";
    EXPECT_EQ(take_in(), Texts{"one failed: no space"});
    // The failure moves down the chain by one job per take_in, and each reason contains the one
    // before it.
    EXPECT_EQ(take_in(),
              Texts{"two skipped: c.mp4 was not run: its input b.mp4 was never created (" + why + ")."});
    EXPECT_EQ(take_in(), Texts{"three skipped: d.mp4 was not run: its input c.mp4 was never created (the job "
                               "that made it was not run: " +
                               why + ")."});
    EXPECT_EQ(started, Texts{"one"});
    EXPECT_EQ(state(one), "gone");

    folder.file("b.mp4"); // from elsewhere
    add("two", "b.mp4", "c.mp4");
    // The returned list is of no interest, but the call is needed: it starts "two" and so puts the
    // sender for the next line in place.
    take_in();
    work.send(created_result(kind, folder.path() / "c.mp4"));
    EXPECT_EQ(take_in(), Texts{"two done"});
    // The fake work wrote no c.mp4. "three" still starts, because "two" has now ended well.
    add("three", "c.mp4", "d.mp4");
    take_in();
    EXPECT_EQ(started, (Texts{"one", "two", "three"}));
}

TEST_F(Chain, CancelsWhatWaitsAtOnceAndWhatRunsAtItsEnd) {
    auto const one = add("one", "a.mp4", "b.mp4"), two = add("two", "a.mp4", "c.mp4");
    take_in();
    // "two" has not begun, so the next take_in reports it at once. "one" only changes to stopping
    // and stays in the queue until its work sends a result.
    queue.cancel(two);
    queue.cancel(one);
    EXPECT_EQ(state(one), "stopping");
    EXPECT_EQ(take_in(), Texts{"two cancelled"});
    // After a cancel, a failure counts as the stop that was asked for, whereas a finished file
    // further down still counts as done.
    work.send(failed_result(kind, "stopped"));
    EXPECT_EQ(take_in(), Texts{"one stopped"});

    auto const three = add("three", "a.mp4", "d.mp4");
    take_in();
    queue.cancel(three);
    work.send(created_result(kind, folder.path() / "d.mp4")); // it was through already
    EXPECT_EQ(take_in(), Texts{"three done"});
}

TEST_F(Chain, GoesOnAfterAWorkThatCannotStart) {
    // The starter itself fails, so there is no work to wait for. The job must end with that reason
    // and leave the place to "two".
    queue.add({.label = "one"}, []() -> std::expected<RunningWork, std::string> {
        return std::unexpected(std::string("no engine"));
    });
    add("two", "a.mp4", "b.mp4");
    EXPECT_EQ(take_in(), Texts{"one failed: no engine"});
    EXPECT_EQ(take_in(), Texts());
    EXPECT_EQ(started, Texts{"two"});
}

} // namespace
} // namespace aiselkwin_core::jobs
