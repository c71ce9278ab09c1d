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

std::string shown_text(whisper::TranscriptionError const& error) {
    return match(
        error, [](whisper::EngineUnavailable) { return shown("Action.NoTranscriptionEngine"); },
        [](whisper::WasCancelled) { return shown("Action.TranscriptionCancelled"); },
        [](auto const& other) { return text_of(other); });
}

// The subtitles' place beside the video, or the text of a failure.
std::expected<fs::path, std::string> transcribe(TranscriptionRequest const& request,
                                                Sender<WorkMessage> const& messages,
                                                CancelToken const& cancel) {
    auto const tell = [&](TranscriptionPhase phase) {
        return [&messages, phase](std::optional<double> fraction) {
            messages.send(TranscriptionProgress{phase, fraction});
        };
    };
    if (cancel.stop_requested()) return std::unexpected(shown("Action.TranscriptionCancelledNothingRun"));
    ffmpeg::run::remove_leftovers(request.video.parent_path());
    auto made_folder = ffmpeg::run::make_work_folder(request.video, "transcribe");
    if (!made_folder) {
        auto const& error = made_folder.error();
        auto const reason = error.code == EEXIST ? shown("Action.NoFreeWorkFolder") : error.text;
        return std::unexpected(i18n::tr_args("Action.TranscriptionNotPrepared", {reason}));
    }
    files::Temporary const folder(*std::move(made_folder)); // for the sound and whatever the engine writes
    auto const sound = folder.path() / "audio.wav";

    auto const extracting = tell(TranscriptionPhase::Extracting);
    extracting(0);
    auto const extracted =
        request.extractor->extract_wav(request.video, sound, request.video_length, extracting, cancel);
    if (cancel.stop_requested()) return std::unexpected(shown("Action.TranscriptionCancelled"));
    if (!extracted)
        return std::unexpected(
            i18n::tr_args("Action.AudioNotExtracted", {retry::failure_text(extracted.error())}));

    auto const recognising = tell(TranscriptionPhase::Recognising);
    recognising(0);
    auto const made = request.engines.front()->transcribe(
        {sound, request.model, request.language, request.video_length}, recognising, cancel);
    if (!made) return std::unexpected(shown_text(made.error()));
    if (cancel.stop_requested()) return std::unexpected(shown("Action.TranscriptionCancelled"));
    auto placed = whisper::output_name(*made, request.video, request.language);
    if (!placed) return std::unexpected(shown_text(placed.error()));
    return *std::move(placed);
}

} // namespace

std::expected<RunningWork, std::string> start_transcription(TranscriptionRequest request, Wake wake) {
    auto& engines = request.engines;
    engines.erase(engines.begin(),
                  std::ranges::find_if(engines, [](auto const& e) { return e->is_available(); }));
    if (engines.empty()) return std::unexpected(whisper::consent_missing());
    return start_work(kind, "slk-transcribe", "Action.TranscriptionNotStarted", std::move(wake),
                      [request = std::move(request)](auto const& messages, auto const& cancel) {
                          auto const output = transcribe(request, messages, cancel);
                          messages.send(output ? created_result(kind, *output)
                                               : failed_result(kind, output.error()));
                      });
}

} // namespace aiselkwin_core::jobs
