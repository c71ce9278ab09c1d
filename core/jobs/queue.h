#pragma once

// The works that the user approved, one running at a time, in the order of their approval. The queue starts
// them, follows them and says how each has ended; whoever added one keeps only its id.
//
//   auto const id = queue.add(job, [] { return start_ffmpeg(request); }); // called when its turn comes
//   do ended = queue.take_in(), tell(ended); while (!ended.empty());      // once a frame
//
// A job that reads what an earlier one was to create is skipped when that never came to be.

#include "core/jobs/running_work.h"
#include "core/jobs/work.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::jobs {

enum class CardId : std::uint64_t {};
enum class JobId : std::uint64_t {};

// A card's own work, or one line of its batch.
struct Job {
    CardId card{};
    std::optional<std::size_t> line{};
    std::string label;
    std::filesystem::path video; // that it belongs to
    std::vector<std::filesystem::path> inputs;
    std::optional<std::filesystem::path> output;
};

// The error is a text for people.
using StartWork = std::move_only_function<std::expected<RunningWork, std::string>()>;

namespace job_state {
struct Waiting {};
struct Running {
    Progress progress;
    bool cancelling = false; // its work has not ended yet
};
struct Gone {};
} // namespace job_state
using JobState = std::variant<job_state::Waiting, job_state::Running, job_state::Gone>;

struct JobDone {
    std::filesystem::path created;
    std::optional<std::string> note{};          // what there is to know besides its name
    std::vector<std::filesystem::path> files{}; // all, where it is a series or in parts
};
struct JobFailed {
    std::string reason;
    std::optional<RunFailed> ffmpeg{}; // where it was ffmpeg that failed
};
struct JobSkipped {
    std::string reason;
};
struct JobNotReplaced {}; // its output came since the check: the user has to be asked
struct JobCancelled {
    bool begun = false; // its work was stopped
};
using JobOutcome = std::variant<JobDone, JobFailed, JobSkipped, JobNotReplaced, JobCancelled>;

// What every job leaves behind.
struct Ended {
    Job job;
    JobOutcome outcome;
    std::chrono::steady_clock::duration took{};
};

class JobQueue {
public:
    using Instant = std::chrono::steady_clock::time_point;
    struct Entry {
        JobId id;
        Job job;
        StartWork start;
    };

    JobId add(Job job, StartWork start);
    // Follows the running one, and starts the next as soon as nothing is left to be told of those before it.
    std::vector<Ended> take_in();
    void cancel(JobId id); // one that runs stays until its work has ended
    void follow_files(std::function<void(std::filesystem::path&)> const& follow); // that the user has moved
    void clear(); // nobody hears of these jobs again
    // The end of the program: what runs is stopped and awaited, and all others go.
    std::vector<Ended> finish_by(Instant deadline);

    [[nodiscard]] JobState state(JobId id) const;
    [[nodiscard]] std::span<Entry const> jobs() const { return jobs_; } // the first one may run

private:
    struct MissingOutput {
        std::filesystem::path path;
        std::string reason; // why it was never created
    };
    struct Running { // the first job
        RunningWork work;
        bool cancelling = false;
    };
    [[nodiscard]] MissingOutput const* missing_input(Job const& job) const;
    void start_first();
    void end_running(WorkResult const& result);
    void fail(JobFailed failed);
    void leave(std::vector<Entry>::iterator entry, JobOutcome outcome);

    std::uint64_t last_id_ = 0;
    std::vector<Entry> jobs_; // by their ids
    std::optional<Running> running_;
    Instant since_{}; // when the first job was started
    std::vector<MissingOutput> missing_outputs_;
    std::vector<Ended> ended_;
};

// What a card keeps of its job.
struct JobTicket {
    JobQueue const* queue;
    JobId id;
    [[nodiscard]] JobState state() const { return queue->state(id); }
};

} // namespace aiselkwin_core::jobs
