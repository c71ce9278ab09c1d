/*
 * Runs ffmpeg in a worker, for one approved command or for one line of a batch. Both ways end in
 * the same two steps: carry_out checks the output, may measure loudness and runs the job, then
 * result_of turns the created files or the error into the closing message. A batch line first has
 * its film probed and its command fitted to that film. What really runs is reported as a Command
 * where it differs from the plan.
 */
#include "core/base/result.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/loudness.h"
#include "core/ffmpeg/run/runner.h"
#include "core/jobs/retry.h"
#include "core/jobs/workers.h"

#include <string_view>
#include <utility>
#include <variant>

namespace aiselkwin_core::jobs {

namespace {

namespace run = ffmpeg::run;

constexpr WorkKind kind{.name = "ffmpeg", .awaited = true};
constexpr Duration time_to_measure = seconds(20);

// A RunFailed is what the automatic second try works from, so returning none here rules that try
// out. Errors other than run::Failed still give their text, with an empty list of lines.
std::optional<RunFailed> failure_detail(run::RunError const& error) {
    if (std::holds_alternative<run::WasCancelled>(error) || std::holds_alternative<run::OutOfMemory>(error))
        return std::nullopt; // no other command would help
    auto const* const failed = std::get_if<run::Failed>(&error);
    return RunFailed{text_of(error), failed ? failed->lines : std::vector<std::string>()};
}

// Measures loudness first where that helps.
std::expected<std::vector<std::filesystem::path>, run::RunError>
carry_out(run::PreparedJob job, Sender<WorkMessage> const& messages, CancelToken const& cancel) {
    run::JobEvents events{.progress = [&](run::ProgressUpdate const& update) { messages.send(update); }};
    TRY(run::check_output_free(job)); // before a measurement that may take its time
    // A reference into the job, so the measured options reach the run. It must not be used once
    // the job has been moved into run_job.
    auto& command = std::get<ffmpeg::gate::PreparedCommand>(job.command);
    if (auto measured = run::loudness_first_pass(job.ffmpeg, command, cancel, time_to_measure)) {
        command.output_options = *std::move(measured);
        // Set just for a measured run, whose arguments are no longer the ones that were planned.
        // After a batch line's own Command message, this later one is what counts.
        events.starting = [&](auto const& arguments) { messages.send(Command{arguments}); };
    }
    return run::run_job(std::move(job), events, cancel);
}

// A success must list at least one file, because front() supplies the folder. A first file
// out/img_001.png and the name img_%03d.png give out/img_%03d.png as the output.
WorkResult result_of(std::expected<std::vector<std::filesystem::path>, run::RunError> created,
                     std::filesystem::path const& name) {
    if (created) {
        // Whatever its folder is called by now.
        auto result = created_result(kind, created->front().parent_path() / name);
        result.created = *std::move(created);
        return result;
    }
    auto result = failed_result(kind, retry::failure_text(created.error()));
    result.output_exists = std::holds_alternative<run::OutputExists>(created.error()) ||
                           std::holds_alternative<run::OutputAppeared>(created.error());
    // An output name that is taken is flagged by output_exists alone and leaves no failure for a
    // second try.
    if (!result.output_exists) result.ffmpeg_failure = failure_detail(created.error());
    return result;
}

} // namespace

RunningWork start_ffmpeg(FfmpegRequest request, Wake wake) {
    auto job = run::progress_context(std::move(request.command), std::move(request.ffmpeg),
                                     request.video_length, request.may_replace);
    if (request.output_length) job.expected_length = request.output_length;
    return start_work(kind, "slk-ffmpeg", "Action.FfmpegNotStarted", std::move(wake),
                      [job = std::move(job)](auto const& messages, auto const& cancel) mutable {
                          // Copied in a statement of its own: carry_out takes the job away, and
                          // the order in which a call's arguments are evaluated is not fixed.
                          auto const name = job.output.filename();
                          messages.send(result_of(carry_out(std::move(job), messages, cancel), name));
                      });
}

RunningWork start_batch_line(BatchLineRequest request, Wake wake) {
    return start_work(
        kind, "slk-ffmpeg", "Action.FfmpegNotStarted", std::move(wake),
        [request = std::move(request)](auto const& messages, auto const& cancel) {
            auto const& planned = request.line.runnable()->command;
            auto command = planned;
            std::optional<Duration> length;
            // What cannot be looked into runs as planned: ffmpeg says best what is wrong with it.
            if (auto const film =
                    ffmpeg::probe::probe_with_program(request.ffmpeg.ffprobe, planned.input, cancel)) {
                auto fitting = batch::command_in_turn(request.command, request.video, request.line, *film,
                                                      request.ffmpeg.ffmpeg,
                                                      *request.catalogs->of(request.ffmpeg.ffmpeg), cancel);
                // The line ends here with the reason as its text, and ffmpeg is not started.
                if (!fitting)
                    return (void)messages.send(failed_result(kind, std::move(fitting).error().reason));
                command = *std::move(fitting);
                // A film of zero length leaves the length unknown instead of handing on a total of
                // zero.
                if (!film->duration.is_zero()) length = film->duration;
            }
            // A probe cut short by a cancel looks like a film that cannot be read. Without this
            // check the planned command would still go ahead.
            throw_if_cancelled(cancel);
            auto const arguments = run::prepare_job(command);
            if (arguments != run::prepare_job(planned)) messages.send(Command{arguments});
            auto job =
                run::progress_context(std::move(command), request.ffmpeg.ffmpeg, length, request.may_replace);
            auto const name = job.output.filename();
            messages.send(result_of(carry_out(std::move(job), messages, cancel), name));
        });
}

} // namespace aiselkwin_core::jobs
