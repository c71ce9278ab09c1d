#include "core/jobs/queue.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "core/safety.h"

#include <algorithm>
#include <system_error>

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

auto find(std::vector<Job>& jobs, JobId id) {
    return std::ranges::find(jobs, id, &Job::id);
}

} // namespace

void JobQueue::add(Job job) {
    jobs_.push_back(std::move(job));
}

JobQueue::MissingOutput const* JobQueue::missing_input(Job const& job) const {
    for (auto const& missing : missing_outputs_) {
        std::error_code error; // a file of that name may have come from elsewhere
        if (std::filesystem::exists(missing.path, error)) continue;
        for (auto const& input : job.inputs)
            if (safety::same_path(input, missing.path)) return &missing;
    }
    return nullptr;
}

std::optional<JobId> JobQueue::start_next() {
    if (running_job()) return std::nullopt;
    while (!jobs_.empty()) {
        auto const job = jobs_.begin();
        auto const* const missing = missing_input(*job);
        if (!missing) {
            job->running = true;
            logger.info("jobs: {} started, {} waiting", job->label, jobs_.size() - 1);
            return job->id;
        }
        auto const reason = missing->reason;
        auto const text = i18n::tr_args("Jobs.InputMissing", {name_of(*job), name_of(missing->path), reason});
        logger.info("jobs: {} skipped, its input was never made", job->label);
        if (job->output)
            missing_outputs_.push_back({*job->output, i18n::tr_args("Jobs.SkippedReason", {reason})});
        leave(job, JobSkipped{text});
    }
    return std::nullopt;
}

void JobQueue::finish_running(JobId id, Result result) {
    auto const job = find(jobs_, id);
    if (job == jobs_.end() || !job->running) return;
    bool const cancelled = std::exchange(cancel_requested_, false);
    if (result) {
        std::erase_if(missing_outputs_, [&](MissingOutput const& missing) {
            return (result->created && safety::same_path(missing.path, *result->created)) ||
                   (job->output && safety::same_path(missing.path, *job->output));
        });
        leave(job, *std::move(result));
        return;
    }
    if (job->output)
        missing_outputs_.push_back(
            {*job->output, cancelled ? std::string(i18n::tr("Jobs.CancelledReason"))
                                     : i18n::tr_args("Jobs.FailedReason", {result.error().reason})});
    leave(job, cancelled ? JobOutcome(JobCancelled()) : JobOutcome(std::move(result).error()));
}

bool JobQueue::request_cancel(JobId id) {
    auto const job = find(jobs_, id);
    if (job == jobs_.end() || !job->running) return remove(id);
    if (!std::exchange(cancel_requested_, true))
        logger.info("jobs: running job {} cancelled, waiting for its work to leave", job->label);
    return true;
}

bool JobQueue::remove(JobId id) {
    auto const job = find(jobs_, id);
    if (job == jobs_.end()) return false;
    bool const was_running = job->running;
    if (was_running) {
        cancel_requested_ = false;
        if (job->output)
            missing_outputs_.push_back({*job->output, std::string(i18n::tr("Jobs.CancelledReason"))});
    }
    logger.info("jobs: {} cancelled ({})", job->label, was_running ? "running" : "waiting");
    leave(job, JobCancelled());
    return was_running;
}

void JobQueue::clear() {
    *this = {};
}

Job const* JobQueue::running_job() const {
    auto const job = std::ranges::find(jobs_, true, &Job::running);
    return job == jobs_.end() ? nullptr : &*job;
}

void JobQueue::set_progress(std::optional<double> progress) {
    auto const job = std::ranges::find(jobs_, true, &Job::running);
    if (job != jobs_.end()) job->progress = progress;
}

void JobQueue::leave(std::vector<Job>::iterator job, JobOutcome outcome) {
    notices_.push_back({std::move(*job), std::move(outcome)});
    jobs_.erase(job);
}

} // namespace aiselkwin_core::jobs
