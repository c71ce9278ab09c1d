/*
 * Puts a subtitle translation job into the common RunningWork form, with one function that waits
 * for its result until a deadline, one that reads its progress, and the job's own cancel handle.
 */
#include "core/jobs/workers.h"

#include <utility>

namespace aiselkwin_core::jobs {

namespace {

constexpr WorkKind kind{.name = "translate_subtitles",
                        .lost_key = "Translate.StoppedUnexpectedly",
                        .cancelled_key = "Translate.Cancelled"};

}

RunningWork start_translation(TranslationRequest request, Wake wake) {
    auto started = chat::translation::start_job(std::move(request.subtitles), std::move(request.provider),
                                                request.timings, std::move(wake));
    // The receiver moves into the closure, so started.results is spent afterwards.
    auto receive = [results = std::move(started.results)](RunningWork::Deadline deadline) mutable {
        auto result = results.receive_until(deadline);
        return result ? std::expected<WorkMessage, Nothing>(*std::move(result))
                      : std::unexpected(result.error());
    };
    // Progress is read from the job's record at each call and not sent as messages, unlike in
    // transcription.
    auto look = [record = std::move(started.progress)]() -> Progress {
        return TranslationProgress{record->done, record->total, record->thinking};
    };
    return {kind, std::move(receive), std::move(started.cancel), std::move(look)};
}

} // namespace aiselkwin_core::jobs
