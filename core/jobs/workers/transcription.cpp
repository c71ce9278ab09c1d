/*
 * Turns a transcription request into background work: the sound goes from the video into a
 * temporary folder, one engine recognises it, and the path of the placed subtitles is sent back as
 * the result. start_transcription makes the checks that need no work and trims the engine list, so
 * that transcribe can take its front without looking again. A failure travels as a Failure, text
 * for the card plus ffmpeg's output where there is some, until result_of turns it into a
 * WorkResult. Progress goes through the same sender as the result, which comes last.
 */
#include "core/base/result.h"
#include "core/ffmpeg/run/job.h"
#include "core/ffmpeg/run/leftovers.h"
#include "core/files.h"
#include "core/i18n.h"
#include "core/jobs/retry.h"
#include "core/jobs/workers.h"
#include "core/whisper/cloud.h"

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <utility>

namespace aiselkwin_core::jobs {

namespace {

namespace fs = std::filesystem;

constexpr WorkKind kind{.name = "transcribe", .awaited = true};

std::string shown(std::string_view key) {
    return std::string(i18n::tr(key));
}

// The last handler is generic and takes the alternatives that have no handler of their own; the
// typed ones win over it for theirs.
std::string shown_text(whisper::TranscriptionError const& error) {
    return match(
        error, [](whisper::EngineUnavailable) { return shown("Action.NoTranscriptionEngine"); },
        [](whisper::WasCancelled) { return shown("Action.TranscriptionCancelled"); },
        [](whisper::RunFailed const& failed) {
            return i18n::tr_args("Transcribe.Failed", {retry::failure_text(failed.reason)});
        },
        [](auto const& other) { return text_of(other); });
}

struct Failure {
    std::string text; // for the card
    std::optional<RunFailed> ffmpeg{};
};

// What ffmpeg printed, where it was ffmpeg that failed.
std::optional<RunFailed> details_of(ffmpeg::run::RunError const& error) {
    // Only the Failed alternative is read for lines, so other run errors leave the card without
    // ffmpeg details.
    auto const* const failed = std::get_if<ffmpeg::run::Failed>(&error);
    return failed ? std::optional(RunFailed{text_of(error), failed->lines}) : std::nullopt;
}

Failure failure_of(whisper::TranscriptionError const& error) {
    auto const* const run = std::get_if<whisper::RunFailed>(&error);
    return {shown_text(error), run ? details_of(run->reason) : std::nullopt};
}

// The subtitles' place beside the video.
std::expected<fs::path, Failure> transcribe(TranscriptionRequest const& request,
                                            Sender<WorkMessage> const& messages, CancelToken const& cancel) {
    // Makes one progress callback per phase. It holds messages by reference, so it must not be
    // kept beyond the call of transcribe.
    auto const tell = [&](TranscriptionPhase phase) {
        return [&messages, phase](std::optional<double> fraction) {
            messages.send(TranscriptionProgress{phase, fraction});
        };
    };
    auto const failed = [](std::string text) { return std::unexpected(Failure{std::move(text)}); };
    // Asked before the disk is touched, which is why this text can say that nothing was run.
    if (cancel.stop_requested()) return failed(shown("Action.TranscriptionCancelledNothingRun"));
    ffmpeg::run::remove_leftovers(request.video.parent_path());
    auto made_folder = ffmpeg::run::make_work_folder(request.video, "transcribe");
    if (!made_folder) {
        auto const& error = made_folder.error();
        auto const reason = error.code == EEXIST ? shown("Action.NoFreeWorkFolder") : error.text;
        return failed(i18n::tr_args("Action.TranscriptionNotPrepared", {reason}));
    }
    // Held until transcribe returns, so extraction, recognition and output_name all work while the
    // folder is still owned here.
    files::Temporary const folder(*std::move(made_folder)); // for the sound and whatever the engine writes
    auto const sound = folder.path() / "audio.wav";

    auto const extracting = tell(TranscriptionPhase::Extracting);
    extracting(0);
    auto const extracted = request.extractor->extract_wav({request.video, request.audio_stream}, sound,
                                                          request.video_length, extracting, cancel);
    // Cancelling comes before the error check, so that an extraction cut short by the user is
    // shown as cancelled and not as failed.
    if (cancel.stop_requested()) return failed(shown("Action.TranscriptionCancelled"));
    if (!extracted)
        return std::unexpected(
            Failure{i18n::tr_args("Action.AudioNotExtracted", {retry::failure_text(extracted.error())}),
                    details_of(extracted.error())});

    auto const recognising = tell(TranscriptionPhase::Recognising);
    recognising(0);
    auto const made = request.engines.front()->transcribe(
        {sound, request.model, request.language, request.video_length}, recognising, cancel);
    // Here the error comes first, as the engine reports a cancel itself through WasCancelled. The
    // check after it catches a cancel that came too late for the engine, before the subtitles get
    // their place.
    if (!made) return std::unexpected(failure_of(made.error()));
    if (cancel.stop_requested()) return failed(shown("Action.TranscriptionCancelled"));
    auto placed = whisper::output_name(*made, request.video, request.language);
    if (!placed) return std::unexpected(failure_of(placed.error()));
    return *std::move(placed);
}

WorkResult result_of(std::expected<fs::path, Failure> const& output) {
    if (output) return created_result(kind, *output);
    auto result = failed_result(kind, output.error().text);
    result.ffmpeg_failure = output.error().ffmpeg;
    return result;
}

} // namespace

std::expected<RunningWork, std::string> start_transcription(TranscriptionRequest request, Wake wake) {
    auto& engines = request.engines;
    // Drops the engines ahead of the first available one; those behind it are not asked. With
    // three engines of which the second is available, two remain and the second is at the front.
    // With none available, find_if gives the end and the list becomes empty.
    engines.erase(engines.begin(),
                  std::ranges::find_if(engines, [](auto const& e) { return e->is_available(); }));
    if (engines.empty()) return std::unexpected(shown("Transcribe.NobodyListens"));
    // An unknown length skips this check. A length the engine refuses is reported before any work
    // is started.
    if (request.video_length)
        if (auto const takes = engines.front()->check_length(*request.video_length); !takes)
            return std::unexpected(shown_text(takes.error()));
    // The request moves into the task here, so the engines reference must not be used any more.
    return start_work(kind, "slk-transcribe", "Action.TranscriptionNotStarted", std::move(wake),
                      [request = std::move(request)](auto const& messages, auto const& cancel) {
                          messages.send(result_of(transcribe(request, messages, cancel)));
                      });
}

} // namespace aiselkwin_core::jobs
