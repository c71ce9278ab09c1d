/*
 * Carries a prepared job from an optional loudness measurement through run_job to one closing
 * message. carry_out gives back either the output's path or a RunError, and run_card_command turns
 * that into Done or Failed. An error goes out in two forms within one message: a sentence to show
 * and a structured detail. Progress uses the same sender while carry_out runs.
 */
#include "core/ffmpeg/run/card.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/run/loudness.h"
#include "core/ffmpeg/run/runner.h"
#include "core/i18n.h"

namespace aiselkwin_core::ffmpeg::run {

namespace {

using Outcome = jobs::WorkResult::Outcome;

constexpr std::string_view kind = "ffmpeg";
constexpr Duration time_to_measure = seconds(20);

jobs::FfmpegFailure failure_detail(RunError const& error) {
    if (std::holds_alternative<WasCancelled>(error)) return jobs::RunCancelled{};
    auto const* const failed = std::get_if<Failed>(&error);
    return jobs::RunFailed{text_of(error), failed ? failed->lines : std::vector<std::string>()};
}

// Two errors have translated texts; the generic case takes all others, so a newly added one would
// show its English text_of.
std::string shown_text(RunError const& error) {
    return match(
        error, [](WasCancelled) { return std::string(i18n::tr("Action.FfmpegCancelled")); },
        [](OutputExists) { return std::string(i18n::tr("Action.OutputExists")); },
        [](auto const& other) { return text_of(other); });
}

std::expected<std::filesystem::path, RunError>
carry_out(PreparedJob job, Sender<jobs::WorkMessage> const& messages, CancelToken const& cancel) {
    JobEvents events{.progress = [&](ProgressUpdate const& update) { messages.send(update); }};
    if (auto* const command = std::get_if<gate::PreparedCommand>(&job.command)) {
        TRY(check_output_free(job)); // before a measurement that may take its time
        // Without a measurement the options stay as they were and the run goes on. With one they
        // change inside job, which run_job then receives, so the command that really starts is
        // sent to the card.
        if (auto measured = loudness_first_pass(job.ffmpeg, *command, cancel, time_to_measure)) {
            command->output_options = *std::move(measured);
            events.starting = [&](auto const& arguments) { messages.send(jobs::Command{arguments}); };
        }
    }
    return run_job(std::move(job), events, cancel);
}

} // namespace

void run_card_command(PreparedJob job, Sender<jobs::WorkMessage> const& messages, CancelToken const& cancel) {
    auto const output = carry_out(std::move(job), messages, cancel);
    if (!output) {
        messages.send(jobs::WorkResult{.outcome = Outcome::Failed,
                                       .text = shown_text(output.error()),
                                       .kind = kind,
                                       .ffmpeg_failure = failure_detail(output.error())});
        return;
    }
    auto const name = path_parts::display(output->filename());
    messages.send(jobs::WorkResult{.outcome = Outcome::Done,
                                   .text = i18n::tr_args("Action.Created", {name}),
                                   .kind = kind,
                                   .output = *output});
}

} // namespace aiselkwin_core::ffmpeg::run
