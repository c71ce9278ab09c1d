/*
 * Runs one ffmpeg job from the first check to the finished file in its place. run_job() takes a
 * temporary name, lets run_ffmpeg() start the program and follow() watch it, tests what came out,
 * and only then flushes and moves it; run_filter() uses the same middle part without a temporary.
 * In follow(), one thread reads progress and sends it through a channel, another keeps error
 * lines, and the calling thread does the progress callbacks and looks for the end, a cancel or a
 * full disk. TemporaryTarget cleans up however run_job() ends after choosing the name.
 */
#include "core/ffmpeg/run/runner.h"

#include "core/base/channel.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/thread.h"
#include "core/ffmpeg/child_lines.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/install.h"
#include "core/ffmpeg/run/leftovers.h"
#include "core/ffmpeg/run/progress_lines.h"
#include "core/ffmpeg/run/verdict.h"
#include "core/platform/files.h"
#include "core/process.h"

#include <algorithm>
#include <csignal>
#include <deque>
#include <fmt/format.h>
#include <memory>
#include <mutex>
#include <span>

namespace aiselkwin_core::ffmpeg::run {

namespace fs = std::filesystem;

namespace {

using Clock = std::chrono::steady_clock;

constexpr auto look_at_child = std::chrono::milliseconds(50);
// Shorter than the program waits for its works at its end: the partial file has to go as well.
constexpr auto time_to_stop = std::chrono::milliseconds(1500);
constexpr auto time_to_drain = std::chrono::seconds(1); // something else may hold ffmpeg's pipes open
constexpr std::size_t most_kept_lines = 500;

// ffmpeg may write to it for an hour, and meanwhile people rename its folder, or one around that.
class TemporaryTarget {
public:
    explicit TemporaryTarget(TempOutput chosen)
        : chosen_(std::move(chosen)), folder_(chosen_.path.parent_path()) {}
    // A copy would remove the temporary while the other object still counts on it.
    TemporaryTarget(TemporaryTarget const&) = delete;
    TemporaryTarget& operator=(TemporaryTarget const&) = delete;
    ~TemporaryTarget() {
        // After a rename both paths are cleaned: the place where the folder is now, and the chosen
        // path under which the name is held.
        if (auto const moved = now(); moved.path != chosen_.path) remove_temp_path(moved);
        remove_temp_path(chosen_); // which also frees the name
    }

    // If "/v/a" was renamed to "/v/b", the file chosen as "/v/a/film.part-7-0.mp4" is given as
    // "/v/b/film.part-7-0.mp4".
    [[nodiscard]] TempOutput now() const { return {chosen_.kind, folder_.path() / chosen_.path.filename()}; }

private:
    // Must stay before folder_, which is built from its path.
    TempOutput chosen_;
    platform::FollowedFolder folder_;
};

// Shared with the reader, which may outlive the run.
class KeptLines {
public:
    void add(std::string_view line) {
        std::lock_guard const lock(mutex_);
        lines_.emplace_back(line);
        if (lines_.size() <= most_kept_lines) return;
        // The verdict needs what was said of a read error, however much follows.
        auto const other = std::ranges::find_if_not(lines_, tells_of_read_error);
        // The oldest line that is not about a read error goes; if all 500 and the new one are, the
        // oldest of them.
        lines_.erase(other == lines_.end() ? lines_.begin() : other);
    }
    std::vector<std::string> copy() const {
        std::lock_guard const lock(mutex_);
        return {lines_.begin(), lines_.end()};
    }

private:
    mutable std::mutex mutex_;
    std::deque<std::string> lines_;
};

struct Report {
    ProgressUpdate update;
    std::optional<double> speed;
};

struct Finished {
    int exit_code = 0;
    std::vector<std::string> error_lines;
    std::optional<double> speed;
    // ffmpeg wrote "progress=end", so tell_of_end() need not send a second end.
    bool end_reported = false;
    Clock::duration took{};
};

// ffmpeg closes its files properly when it is asked with a key.
void stop(process::Child& child) {
    constexpr char key[] = {'q', '\n'};
    (void)platform::write_all(child.input, std::as_bytes(std::span(key)));
    // A failed write needs no handling of its own: a child that does not end within the time is
    // ended by force.
    if (!child.wait_until(Clock::now() + time_to_stop)) child.end_and_reap();
}

// The reason stands last, and only once, among what ffmpeg said.
std::vector<std::string> with_reason(std::vector<std::string> lines, std::string reason) {
    if (std::ranges::find(lines, reason) != lines.end()) return lines;
    // Room for the reason, so that the list stays within its limit.
    if (lines.size() == most_kept_lines) lines.erase(lines.begin());
    lines.push_back(std::move(reason));
    return lines;
}

// Both pipes are read on threads of their own, since ffmpeg would stand still once either was
// full. child.input stays in the child because stop() writes to it.
std::expected<Finished, RunError> follow(process::Child child, Clock::time_point start,
                                         TempOutput const& output, std::optional<Duration> expected_length,
                                         std::function<void(ProgressUpdate const&)> const& on_progress,
                                         CancelToken const& cancel) {
    auto [sender, reports] = channel<Report>();
    // The sender lives in this thread's function, so the channel closes when the output has been
    // read to its end.
    auto const progress_reader =
        start_thread("slk-ffmpeg-out", [pipe = std::move(child.output), sender = std::move(sender), start,
                                        state = ProgressState(expected_length)]() mutable {
            read_lines(pipe, [&](std::string_view line) {
                if (auto const update = state.read_line(line, Clock::now() - start))
                    sender.send({*update, state.reported_speed()});
            });
        });
    auto const kept = std::make_shared<KeptLines>();
    auto const error_reader = start_thread("slk-ffmpeg-err", [pipe = std::move(child.error), kept] {
        read_lines(pipe, [&](std::string_view line) { kept->add(line); });
    });
    for (auto const* reader : {&progress_reader, &error_reader})
        if (!*reader) return std::unexpected(Spawn{{0, reader->error().detail}});

    Finished finished;
    auto const take_in = [&](Report const& report) {
        finished.speed = report.speed;
        finished.end_reported |= report.update.ended;
        if (on_progress) on_progress(report.update);
    };
    std::optional<platform::Ending> ending;
    DiskWatch disk(output.path);
    try {
        while (!(ending = child.try_wait())) {
            auto const report = reports.receive_for(look_at_child, cancel);
            if (report)
                take_in(*report);
            else if (report.error() == Nothing::Closed)
                (void)child.wait_until(Clock::now() + look_at_child, cancel);
            if (!disk.is_filled()) continue;
            stop(child);
            return std::unexpected(Failed{with_reason(kept->copy(), "stopped: No space left on device"), 0});
        }
    } catch (Cancelled const&) {
        // Cancelled comes out of the waits above; ffmpeg has to be stopped before this returns,
        // since TemporaryTarget then removes its file.
        stop(child);
        return std::unexpected(WasCancelled{});
    }
    finished.took = Clock::now() - start;
    // Reports may still lie in the pipe when ffmpeg is gone. The time counts anew for each report,
    // and a closed channel ends the loop early.
    while (auto const report = reports.receive_for(time_to_drain))
        take_in(*report);
    (void)error_reader->join_for(time_to_drain);
    finished.exit_code = ending->exit_code;
    finished.error_lines = kept->copy();
    return finished;
}

std::string video_encoder(PreparedJob const& job) {
    auto const& arguments = match(
        job.command,
        [](gate::PreparedCommand const& approved) -> auto const& { return approved.output_options; },
        [](PlainJob const& plain) -> auto const& { return plain.arguments; });
    return reading::used_video_encoder(arguments, job.output);
}

// Whether a file bears a number that the run may give: "part_%03d.mp4" begins with "part_000.mp4". How many
// there will be is known only when all is encoded, so every later number counts.
bool series_exists(gate::PreparedCommand const& command, fs::path const& output) {
    bool const pictures = command.output_kind == gate::OutputKind::PictureSeries;
    // Pictures count from 1 and parts from 0 unless the command sets a start; the last readable
    // one holds.
    std::uint32_t first = pictures ? 1 : 0;
    for (auto const& option : gate::pair_output_options(command.output_options))
        if (option.name == (pictures ? "-start_number" : "-segment_start_number") && option.value)
            first = numbers::parse_signed<std::uint32_t>(*option.value).value_or(first);
    auto const pattern = output.filename().native();
    auto const counter = pattern.find("%0"); // one digit and a 'd' follow
    if (counter == std::string::npos || counter + 4 > pattern.size()) return false;
    // "part_%03d.mp4" gives "part_", ".mp4" and width 3. Both are views into pattern, which must
    // outlive them.
    std::string_view const front(pattern.data(), counter), back(pattern.data() + counter + 4);
    int const width = pattern[counter + 2] - '0';

    std::error_code error;
    auto const folder = path_parts::parent(output).value_or("");
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        auto const name = entry->path().filename().native();
        if (name.size() <= front.size() + back.size() || !name.starts_with(front)) continue;
        auto const digits = name.substr(front.size(), name.size() - front.size() - back.size());
        auto const number = numbers::parse<std::uint32_t>(digits);
        // Writing the number out again tests width and ending in one go: "part_7.mp4" differs from
        // "part_007.mp4" and is passed over, while "part_1000.mp4" counts, since the width is only
        // the least.
        if (number && *number >= first && name == fmt::format("{}{:0{}}{}", front, *number, width, back))
            return true;
    }
    return false;
}

std::expected<TempOutput, RunError> choose_temporary(PreparedJob const& job) {
    auto path = job.is_sequence ? make_work_folder(job.output) : partial_output(job.output);
    if (!path) return std::unexpected(Failed{{std::move(path).error().text}, 0});
    return TempOutput{job.is_sequence ? TempOutput::Kind::Folder : TempOutput::Kind::File, *std::move(path)};
}

// ffmpeg opens its output again by name, to put the index in front or to begin the next part. By a name that begins
// where it was started, it finds that also in a folder that was renamed.
fs::path seen_from(fs::path const& folder, fs::path const& target) {
    // From "/v", "/v/film.mp4" becomes "./film.mp4", and "/w/film.mp4" stays whole. The "./" also
    // keeps ffmpeg from reading a name such as "a:b.mp4" as a protocol.
    auto const below = target.lexically_relative(folder);
    return below.empty() || *below.begin() == ".." ? target : "." / below;
}

// Starts ffmpeg and gives its end, unless it or one of the files that it read tells of a failure.
std::expected<Finished, RunError> run_ffmpeg(PreparedJob const& job, fs::path const& target,
                                             TempOutput const& output, JobEvents const& events,
                                             CancelToken const& cancel) {
    auto const folder = input_folder(job.command).value_or("");
    process::Command const command{.program = job.ffmpeg,
                                   .arguments = base_args(job.command, seen_from(folder, target)),
                                   .folder = folder,
                                   .input = process::Stream::Pipe,
                                   .output = process::Stream::Pipe,
                                   .error = process::Stream::Pipe};
    Sources const sources(job.command);
    if (events.starting) events.starting(command.arguments);
    auto const start = Clock::now();
    auto child = process::spawn_child(command);
    if (!child) {
        // The start also fails when the folder is at fault; that reason is preferred to the bare
        // spawn error.
        if (auto fault = folder_fault(command.folder)) return std::unexpected(Failed{{*std::move(fault)}, 0});
        return std::unexpected(Spawn{{child.error().code, child.error().text()}});
    }

    auto finished =
        TRY(follow(*std::move(child), start, output, job.expected_length, events.progress, cancel));
    // Has to stand before the general test, as this code is not 0 either.
    if (finished.exit_code == -SIGKILL) return std::unexpected(OutOfMemory{}); // only the kernel ends it so
    if (finished.exit_code != 0)
        return std::unexpected(Failed{std::move(finished.error_lines), finished.exit_code});
    // An exit code of 0 is not enough: a source may have failed in the middle, and its reason
    // turns the run into a failure.
    if (auto fault = sources.fault(finished.error_lines))
        return std::unexpected(Failed{with_reason(std::move(finished.error_lines), *std::move(fault)), 0});
    return finished;
}

void tell_of_end(Finished const& finished, JobEvents const& events) {
    // Comes before flushing and installing in run_job(), so this last update does not yet mean
    // that the job succeeded.
    if (!finished.end_reported && events.progress) events.progress({.fraction = 1, .ended = true});
}

} // namespace

std::expected<void, RunError> check_output_free(PreparedJob const& job) {
    // The user's consent covers a single file; a series is still tested.
    if (job.replace_confirmed && !job.is_sequence) return {};
    std::error_code ignored;
    auto const* const command = std::get_if<gate::PreparedCommand>(&job.command);
    // The link itself is looked at, so one that leads nowhere also counts as an output that
    // exists.
    bool const exists = job.is_sequence && command ? series_exists(*command, job.output)
                                                   : fs::exists(fs::symlink_status(job.output, ignored));
    if (exists) return std::unexpected(OutputExists{});
    return {};
}

std::expected<std::vector<fs::path>, RunError> run_job(PreparedJob job, JobEvents const& events,
                                                       CancelToken const& cancel) {
    // ffmpeg may be started in another folder, where a relative name would mean another place.
    job.output = path_parts::absolute(job.output);
    TRY(check_output_free(job));
    if (cancel.stop_requested()) return std::unexpected(WasCancelled{});
    remove_leftovers(path_parts::parent(job.output).value_or("/"));
    auto const chosen = TRY(choose_temporary(job));
    // From here on each return cleans up through this object, so it must be made before ffmpeg
    // starts.
    TemporaryTarget const temporary(chosen);

    auto const target = job.is_sequence ? chosen.path / job.output.filename() : chosen.path;
    auto finished = TRY(run_ffmpeg(job, target, chosen, events, cancel));
    if (auto fault = output_fault(temporary.now(), job.ffmpeg, finished.error_lines))
        return std::unexpected(Failed{with_reason(std::move(finished.error_lines), *std::move(fault)), 0});
    // A copied stream tells nothing of how fast an encoder is.
    if (auto const encoder = video_encoder(job); finished.speed && !encoder.empty() && encoder != "copy")
        record_speed(encoder, *finished.speed, finished.took);
    tell_of_end(finished, events);

    TRY(flush_output(temporary.now()));
    if (cancel.stop_requested()) return std::unexpected(WasCancelled{}); // a slow disk took its time
    auto const whole = temporary.now().path;
    // The folder may have been renamed during the run, so the final name is built beside the
    // temporary as it lies now.
    job.output = path_parts::with_file_name(whole, job.output.filename().native());
    std::vector created{job.output};
    if (job.is_sequence)
        created = TRY(install_work_outputs(whole, job.output));
    else
        TRY(install_output(whole, job.output, job.replace_confirmed));
    platform::flush_name(job.output);
    return created;
}

std::expected<void, RunError> run_filter(PreparedJob const& job, JobEvents const& events,
                                         CancelToken const& cancel) {
    if (cancel.stop_requested()) return std::unexpected(WasCancelled{});
    // The target is "-" and no temporary is chosen, so nothing is flushed or moved; job.output
    // only tells follow() which disk to watch.
    tell_of_end(TRY(run_ffmpeg(job, "-", {.path = job.output}, events, cancel)), events);
    return {};
}

} // namespace aiselkwin_core::ffmpeg::run
