#pragma once

// The works that the user approved, one running at a time, in the order of their approval. The queue starts
// nothing itself: its owner asks which work is next, starts it, and reports its end.
//
// A job that reads what an earlier one was to create is skipped when that never came to be.

#include <compare>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace aiselkwin_core::jobs {

enum class CardId : std::uint64_t {};

// A card's own work, or one line of its batch.
struct JobId {
    CardId card;
    std::optional<std::size_t> line;
    auto operator<=>(JobId const&) const = default;
};

struct Job {
    JobId id;
    std::string label;
    std::filesystem::path video; // that it belongs to
    std::vector<std::filesystem::path> inputs;
    std::optional<std::filesystem::path> output;
    bool running = false;
    std::optional<double> progress; // 0 to 1
};

struct JobDone {
    std::optional<std::filesystem::path> created;
};
struct JobFailed {
    std::string reason;
};
struct JobSkipped {
    std::string reason;
};
struct JobCancelled {};
using JobOutcome = std::variant<JobDone, JobFailed, JobSkipped, JobCancelled>;

// What every job leaves behind.
struct JobNotice {
    Job job;
    JobOutcome outcome;
};

class JobQueue {
public:
    using Result = std::expected<JobDone, JobFailed>;

    void add(Job job);
    // The job whose work is to be started now. Passes over those that lack an input.
    std::optional<JobId> start_next();
    void finish_running(JobId id, Result result); // nothing happens unless it is the running one

    // True when the job runs: its work has to be stopped, and the job leaves when that has ended.
    bool request_cancel(JobId id);
    bool remove(JobId id); // whether it was the running one
    void clear();

    [[nodiscard]] std::span<Job const> jobs() const { return jobs_; }
    [[nodiscard]] bool empty() const { return jobs_.empty(); }
    [[nodiscard]] Job const* running_job() const;
    void set_progress(std::optional<double> progress); // of the running job
    std::vector<JobNotice> take_notices() { return std::exchange(notices_, {}); }

private:
    struct MissingOutput {
        std::filesystem::path path;
        std::string reason; // why it was never created
    };
    [[nodiscard]] MissingOutput const* missing_input(Job const& job) const;
    void leave(std::vector<Job>::iterator job, JobOutcome outcome);

    std::vector<Job> jobs_;
    std::vector<MissingOutput> missing_outputs_;
    std::vector<JobNotice> notices_;
    bool cancel_requested_ = false; // for the running job
};

} // namespace aiselkwin_core::jobs
