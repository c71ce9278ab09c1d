/*
 * Runs jobs one at a time, in the order they were added. The running job stays at the front of
 * `jobs_` while `running_` holds its work, and the owner moves things on by calling take_in again
 * and again. Whatever way a job ends, `leave` takes it out of `jobs_` and puts its outcome into
 * `ended_`. Outputs that were never made are remembered, so that later jobs which need them are
 * skipped instead of started.
 */
#include "core/jobs/queue.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/thread.h"
#include "core/i18n.h"

#include <algorithm>
#include <system_error>
#include <utility>

namespace aiselkwin_core::jobs {

namespace {

constexpr log::Logger logger{"aiselkwin_core::jobs::queue"};

std::string name_of(std::filesystem::path const& path) {
    return path_parts::display(path_parts::file_name(path).value_or(path.native()));
}

// What people know the job by.
std::string name_of(Job const& job) {
    if (job.output) return name_of(*job.output);
    return job.inputs.empty() ? job.label : name_of(job.inputs.front());
}

// The binary search needs `jobs_` sorted by id. That holds because `add` appends rising ids and
// erasing keeps the order.
template <class Entries> auto find(Entries& jobs, JobId id) {
    auto const found = std::ranges::lower_bound(jobs, id, {}, &JobQueue::Entry::id);
    return found != jobs.end() && found->id == id ? found : jobs.end();
}

} // namespace

// Ids are not used again, even after `clear`, so an old id cannot come to mean a newer job.
JobId JobQueue::add(Job job, StartWork start) {
    JobId const id{++last_id_};
    jobs_.push_back({id, std::move(job), std::move(start)});
    return id;
}

// Does one step per call: it either looks at the running work or starts the front job. Nothing
// starts while outcomes wait to be collected, so the caller hears of an ended job before the next
// one begins.
std::vector<Ended> JobQueue::take_in() {
    if (running_) {
        if (auto const* const result = running_->work.poll()) end_running(*result);
    } else if (ended_.empty() && !jobs_.empty()) {
        start_first();
    }
    return std::exchange(ended_, {});
}

// If an earlier job failed to make "b.mp4", a job reading it is held back only while no such file
// exists. The pointer leads into `missing_outputs_` and lasts until that list changes.
JobQueue::MissingOutput const* JobQueue::missing_input(Job const& job) const {
    for (auto const& missing : missing_outputs_) {
        auto const is_it = [&](auto const& input) { return path_parts::same(input, missing.path); };
        if (std::ranges::none_of(job.inputs, is_it)) continue; // the disk may be slow: it is asked last
        std::error_code error; // a file of that name may have come from elsewhere
        if (!std::filesystem::exists(missing.path, error)) return &missing;
    }
    return nullptr;
}

void JobQueue::start_first() {
    auto& [id, job, start] = jobs_.front();
    since_ = std::chrono::steady_clock::now();
    if (auto const* const missing = missing_input(job)) {
        // Copied, and the text below is built first, because push_back may move the list and leave
        // `missing` dangling.
        auto const reason = missing->reason;
        auto text = i18n::tr_args("Jobs.InputMissing", {name_of(job), name_of(missing->path), reason});
        logger.info("jobs: {} skipped, its input was never made", job.label);
        // The skipped job's own output is now missing too, so a whole chain of dependent jobs is
        // skipped one after another.
        if (job.output)
            missing_outputs_.push_back({*job.output, i18n::tr_args("Jobs.SkippedReason", {reason})});
        return leave(jobs_.begin(), JobSkipped{std::move(text)});
    }
    auto work = start();
    if (!work) return fail({std::move(work).error()});
    logger.info("jobs: {} started, {} waiting", job.label, jobs_.size() - 1);
    running_.emplace(*std::move(work));
}

void JobQueue::end_running(WorkResult const& result) {
    auto const& job = jobs_.front().job;
    // Asked before `cancelling`: work that finished although it was cancelled still counts as
    // done. Its values are copied out before `running_` is reset, as the result is reached through
    // that work.
    if (result.output) {
        // The file written may differ from the one planned, so the records of both are cleared.
        std::erase_if(missing_outputs_, [&](MissingOutput const& missing) {
            return path_parts::same(missing.path, *result.output) ||
                   (job.output && path_parts::same(missing.path, *job.output));
        });
        JobDone done{*result.output, result.detail, result.created};
        running_.reset();
        return leave(jobs_.begin(), std::move(done));
    }
    if (running_->cancelling) {
        if (job.output)
            missing_outputs_.push_back({*job.output, std::string(i18n::tr("Jobs.CancelledReason"))});
        running_.reset();
        return leave(jobs_.begin(), JobCancelled{.begun = true});
    }
    // No output is recorded as missing here: a file of that name is there for later jobs to read.
    if (result.output_exists) {
        running_.reset();
        return leave(jobs_.begin(), JobNotReplaced());
    }
    JobFailed failed{result.text, result.ffmpeg_failure};
    running_.reset();
    fail(std::move(failed));
}

void JobQueue::fail(JobFailed failed) {
    // Must come before `leave`, which moves the job away and erases its entry.
    if (auto const& output = jobs_.front().job.output)
        missing_outputs_.push_back({*output, i18n::tr_args("Jobs.FailedReason", {failed.reason})});
    leave(jobs_.begin(), std::move(failed));
}

// A waiting job leaves at once. A running one is only asked to stop and keeps its place until
// end_running sees its result; asking again does nothing.
void JobQueue::cancel(JobId id) {
    auto const entry = find(jobs_, id);
    if (entry == jobs_.end()) return;
    if (!running_ || entry != jobs_.begin()) {
        logger.info("jobs: {} cancelled while it waited", entry->job.label);
        return leave(entry, JobCancelled());
    }
    if (std::exchange(running_->cancelling, true)) return;
    logger.info("jobs: {} cancelled, waiting for its work to leave", entry->job.label);
    running_->work.cancel();
}

void JobQueue::follow_files(std::function<void(std::filesystem::path&)> const& follow) {
    for (auto& entry : jobs_) {
        auto& job = entry.job;
        follow(job.video);
        std::ranges::for_each(job.inputs, follow);
        if (job.output) follow(*job.output);
    }
}

void JobQueue::clear() {
    running_.reset();
    jobs_.clear();
    missing_outputs_.clear();
    ended_.clear();
}

// Work that ends in time is reported like any other. Otherwise it is moved to a thread of its own,
// so that `clear` does not wait for it, and its job gets no outcome. Jobs still waiting are
// dropped without one as well.
std::vector<Ended> JobQueue::finish_by(Instant deadline) {
    if (running_) {
        cancel(jobs_.front().id);
        if (auto const* const result = running_->work.wait_until(deadline)) {
            end_running(*result);
        } else {
            logger.warn("jobs: a work did not end in time");
            // Letting go of it waits for it once more.
            auto const reaper = start_thread("slk-reaper", [work = std::move(running_->work)] {});
            if (!reaper) logger.warn("jobs: {}", reaper.error().detail);
        }
    }
    auto ended = std::exchange(ended_, {});
    clear();
    return ended;
}

// A job is gone as soon as it has left `jobs_`, even if its outcome has not been collected yet.
JobState JobQueue::state(JobId id) const {
    auto const entry = find(jobs_, id);
    if (entry == jobs_.end()) return job_state::Gone();
    if (!running_ || entry != jobs_.begin()) return job_state::Waiting();
    return job_state::Running{running_->work.progress(), running_->cancelling};
}

// Erasing ends the life of references and iterators to this entry and those after it, so callers
// return right away and touch no job afterwards.
void JobQueue::leave(std::vector<Entry>::iterator entry, JobOutcome outcome) {
    Instant::duration took{};
    if (entry == jobs_.begin()) took = std::chrono::steady_clock::now() - since_;
    ended_.push_back({std::move(entry->job), std::move(outcome), took});
    jobs_.erase(entry);
}

} // namespace aiselkwin_core::jobs
