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
#include "core/ffmpeg/run/progress_lines.h"
#include "core/process.h"

#include <algorithm>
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
constexpr auto time_to_stop = std::chrono::seconds(2);
constexpr auto time_to_drain = std::chrono::seconds(1); // something else may hold ffmpeg's pipes open
constexpr auto shortest_measured_run = std::chrono::seconds(3);
constexpr std::size_t most_kept_lines = 500;

class TemporaryTarget {
public:
    explicit TemporaryTarget(TempOutput owned) : owned_(std::move(owned)) {}
    TemporaryTarget(TemporaryTarget const&) = delete;
    TemporaryTarget& operator=(TemporaryTarget const&) = delete;
    ~TemporaryTarget() { remove_temp_path(owned_); }

private:
    TempOutput owned_;
};

// Shared with the reader, which may outlive the run.
class KeptLines {
public:
    void add(std::string_view line) {
        std::lock_guard const lock(mutex_);
        if (lines_.size() == most_kept_lines) lines_.pop_front();
        lines_.emplace_back(line);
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
    bool end_reported = false;
    Clock::duration took{};
};

// ffmpeg closes its files properly when it is asked with a key.
void stop(process::Child& child) {
    constexpr char key[] = {'q', '\n'};
    (void)platform::write_all(child.input, std::as_bytes(std::span(key)));
    if (!child.wait_until(Clock::now() + time_to_stop)) child.end_and_reap();
}

std::expected<Finished, RunError> follow(process::Child child, std::optional<Duration> expected_length,
                                         std::function<void(ProgressUpdate const&)> const& on_progress,
                                         CancelToken const& cancel) {
    auto const start = Clock::now();
    auto [sender, reports] = channel<Report>();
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
        if (!*reader) return std::unexpected(Io{{0, reader->error().detail}});

    Finished finished;
    auto const take_in = [&](Report const& report) {
        finished.speed = report.speed;
        finished.end_reported |= report.update.ended;
        if (on_progress) on_progress(report.update);
    };
    std::optional<platform::Ending> ending;
    try {
        while (!(ending = child.try_wait())) {
            auto const report = reports.receive_for(look_at_child, cancel);
            if (report)
                take_in(*report);
            else if (report.error() == Nothing::Closed)
                (void)child.wait_until(Clock::now() + look_at_child, cancel);
        }
    } catch (Cancelled const&) {
        stop(child);
        return std::unexpected(WasCancelled{});
    }
    finished.took = Clock::now() - start;
    while (auto const report = reports.receive_for(time_to_drain))
        take_in(*report);
    (void)error_reader->join_for(time_to_drain);
    finished.exit_code = ending->exit_code;
    finished.error_lines = kept->copy();
    return finished;
}

// On a full disk ffmpeg says that it could not finish a file, and yet that all went well.
bool tells_of_unfinished_file(std::string_view line) {
    if (line.starts_with('[')) line.remove_prefix(std::min(line.find("] ") + 2, line.size()));
    return line.starts_with("Error writing trailer") || line.starts_with("Error closing file");
}

bool wrote_something(TempOutput const& temporary) {
    if (temporary.kind == TempOutput::Kind::Folder) {
        auto const files = work_outputs(temporary.path);
        return files && !files->empty();
    }
    std::error_code error;
    auto const size = fs::file_size(temporary.path, error);
    return !error && size > 0;
}

std::optional<std::string> video_encoder(JobCommand const& command) {
    auto const& arguments = match(
        command, [](gate::PreparedCommand const& approved) -> auto const& { return approved.output_options; },
        [](PlainJob const& job) -> auto const& { return job.arguments; });
    auto const encoder = reading::video_encoder(arguments);
    return encoder && encoder != "copy" ? std::optional(std::string(*encoder)) : std::nullopt;
}

// The file that the first number gives: "part_%03d.mp4" begins with "part_000.mp4".
fs::path first_of_series(gate::PreparedCommand const& command, fs::path const& output) {
    bool const pictures = command.output_kind == gate::OutputKind::PictureSeries;
    std::uint32_t number = pictures ? 1 : 0;
    for (auto const& option : gate::pair_output_options(command.output_options))
        if (option.name == (pictures ? "-start_number" : "-segment_start_number") && option.value)
            number = numbers::parse_signed<std::uint32_t>(*option.value).value_or(number);
    auto const name = output.filename().native();
    auto const counter = name.find("%0"); // one digit and a 'd' follow
    if (counter == std::string::npos || counter + 4 > name.size()) return output;
    return path_parts::with_file_name(output, fmt::format("{}{:0{}}{}", name.substr(0, counter), number,
                                                          name[counter + 2] - '0', name.substr(counter + 4)));
}

std::expected<TempOutput, RunError> choose_temporary(PreparedJob const& job) {
    auto path = job.is_sequence ? make_work_folder(job.output) : partial_output(job.output);
    if (!path) return std::unexpected(Io{std::move(path).error()});
    return TempOutput{job.is_sequence ? TempOutput::Kind::Folder : TempOutput::Kind::File, *std::move(path)};
}

} // namespace

std::expected<void, RunError> check_output_free(PreparedJob const& job) {
    if (job.replace_confirmed && !job.is_sequence) return {};
    std::error_code ignored;
    auto const* const command = std::get_if<gate::PreparedCommand>(&job.command);
    auto const first = job.is_sequence && command ? first_of_series(*command, job.output) : job.output;
    if (fs::exists(fs::symlink_status(first, ignored))) return std::unexpected(OutputExists{});
    return {};
}

std::expected<fs::path, RunError> run_job(PreparedJob job, JobEvents const& events,
                                          CancelToken const& cancel) {
    job.output = path_parts::absolute(job.output);
    TRY(check_output_free(job));
    if (cancel.stop_requested()) return std::unexpected(WasCancelled{});
    auto const temporary = TRY(choose_temporary(job));
    TemporaryTarget const removed_at_the_end(temporary);

    process::Command command{.program = job.ffmpeg,
                             .folder = input_folder(job.command).value_or(""),
                             .input = process::Stream::Pipe,
                             .output = process::Stream::Pipe,
                             .error = process::Stream::Pipe};
    command.arguments =
        base_args(job.command, job.is_sequence ? temporary.path / job.output.filename() : temporary.path);
    if (events.starting) events.starting(command.arguments);
    auto child = process::spawn_child(command);
    if (!child) return std::unexpected(Spawn{{child.error().code, child.error().text()}});

    auto finished = TRY(follow(*std::move(child), job.expected_length, events.progress, cancel));
    if (finished.exit_code != 0 || std::ranges::any_of(finished.error_lines, tells_of_unfinished_file) ||
        !wrote_something(temporary))
        return std::unexpected(Failed{std::move(finished.error_lines), finished.exit_code});
    if (auto const encoder = video_encoder(job.command);
        encoder && finished.speed && finished.took >= shortest_measured_run)
        record_speed(*encoder, *finished.speed);
    if (!finished.end_reported && events.progress) events.progress({.fraction = 1, .ended = true});

    if (job.is_sequence)
        TRY(install_work_outputs(temporary.path, job.output));
    else
        TRY(install_output(temporary.path, job.output, job.replace_confirmed));
    return job.output;
}

} // namespace aiselkwin_core::ffmpeg::run
