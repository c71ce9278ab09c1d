// analyze: measures the video with ffmpeg's detectors.

#include "core/base/json.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/chat/perception/answer_cache.h"
#include "core/chat/perception/tools.h"
#include "core/ffmpeg/analysis.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::perception {

namespace {

namespace fs = std::filesystem;
using ffmpeg::detect::AnalysisKind;
using ffmpeg::detect::AnalysisRequest;
using ffmpeg::detect::AnalysisRun;
using ffmpeg::detect::DetectError;

// Loudness needs both of its filters at once; Crop leaves the switch and gets the final return.
std::vector<std::string_view> needed_filters(AnalysisKind kind) {
    switch (kind) {
    case AnalysisKind::Silences:
        return {"silencedetect"};
    case AnalysisKind::Scenes: // there is always one that serves
        return {};
    case AnalysisKind::Black:
        return {"blackdetect"};
    case AnalysisKind::Freeze:
        return {"freezedetect"};
    case AnalysisKind::Loudness:
        return {"ebur128", "volumedetect"};
    case AnalysisKind::Crop:
        break;
    }
    return {"cropdetect"};
}

// Refuses a measurement that cannot work before ffmpeg is started. Silences and loudness need a
// readable sound track, the other kinds a video stream.
OrAnswer<void> check_means(AnalysisKind kind, PerceptionContext const& context) {
    auto const name = ffmpeg::detect::spec_of(kind).name;
    bool const hears = kind == AnalysisKind::Silences || kind == AnalysisKind::Loudness;
    if (hears && context.sounds.empty())
        return std::unexpected(fmt::format("error: {} needs an audio stream, and the video has none", name));
    if (!hears && !context.has_video)
        return std::unexpected(fmt::format("error: {} needs a video stream, and the file has none", name));
    // An empty list says nothing about what ffmpeg can do, so it must not count as a missing
    // filter.
    if (context.catalog->filters.empty()) return {}; // not known: ffmpeg will tell
    for (auto const filter : needed_filters(kind))
        if (!context.catalog->has_filter(filter))
            return std::unexpected(fmt::format("error: the installed ffmpeg has no {} filter", filter));
    return {};
}

// Checks run from the kind to the means to the numbers, and the first failure becomes the answer.
// The finished request is also part of the cache key, so whatever changes a result belongs in it.
OrAnswer<AnalysisRequest> read_request(PerceptionContext const& context, Json const& arguments) {
    auto const kind = analysis_kind(arguments);
    if (!kind)
        return std::unexpected(
            std::string("error: kind must be one of silences, scenes, black, freeze, loudness, crop"));
    TRY(check_means(*kind, context));
    AnalysisRequest request{.kind = *kind, .sounds = context.sounds, .square = context.square};
    auto const range = TRY(read_range(arguments, context));
    request.start = range.start;
    request.end = range.end;
    request.threshold = TRY(request_number(arguments, "threshold"));
    request.min_duration = TRY(request_number(arguments, "min_duration"));
    // read_range compares the two ends only when both are given. An end of 0 without a start
    // passes there, yet leaves nothing to measure, so it is caught here.
    if (request.end && request.end->is_zero()) return std::unexpected(std::string(wrong_order));
    return request;
}

// Size and write time stand for the file's content, so a rewritten video misses the old entry.
// Without them there is no key, and the measurement runs uncached. The ffmpeg path must be set, as
// it is dereferenced unchecked.
std::optional<AnswerKey> answer_cache_key(PerceptionContext const& context, AnalysisRequest const& request,
                                          bool has_scdet) {
    AnswerKey key{
        .request = request, .video = context.video, .ffmpeg = *context.ffmpeg, .has_scdet = has_scdet};
    std::error_code error;
    key.size = fs::file_size(context.video, error);
    if (error) return std::nullopt;
    key.written = fs::last_write_time(context.video, error);
    if (error) return std::nullopt;
    return key;
}

// Looks for a stored run first and measures only on a miss. Errors leave through TRY before the
// store, so a failed or cancelled measurement is tried afresh next time.
std::expected<AnalysisRun, DetectError>
cached_answer(PerceptionContext const& context, AnalysisRequest const& request, CancelToken const& token) {
    // One cache serves all turns and does its own locking. It is never destroyed, so a measurement
    // still running at program exit cannot meet a dead object.
    static auto& cache = *new AnswerCache;
    bool const has_scdet = context.catalog->has_filter("scdet");
    auto const key = answer_cache_key(context, request, has_scdet);
    if (key)
        if (auto known = cache.find(*key)) return *std::move(known);
    // The limit is 120 seconds; the key was taken before this call so that it can be compared with
    // the file's state afterwards.
    auto run = TRY(ffmpeg::detect::run_analysis(*context.ffmpeg, context.video, request, has_scdet, token,
                                                seconds(120)));
    // Of a file that changed meanwhile nobody knows which state was measured.
    if (key && answer_cache_key(context, request, has_scdet) == key) cache.store(*key, run);
    return run;
}

// Where the measured part ends, as far as that is known.
std::optional<Duration> end_of_window(Duration duration, AnalysisRequest const& request,
                                      AnalysisRun const& run) {
    // A run that timed out saw nothing beyond the point it reached, whatever end was asked for.
    if (run.timed_out) return run.reached;
    if (duration.is_zero()) return request.end ? request.end : run.reached;
    // The video's own end caps the request: for a video of 60 s, an asked end of 90 s gives 60 s,
    // one of 30 s stays, and none gives 60 s.
    return std::min(request.end.value_or(duration), duration);
}

// Turns the events of a run into items to show on the video. Loudness and crop yield none at all,
// which differs from an empty list, where a search found nothing.
std::optional<MeasuredSpans> measured_spans(PerceptionContext const& context, AnalysisRequest const& request,
                                            AnalysisRun const& run) {
    if (request.kind == AnalysisKind::Loudness || request.kind == AnalysisKind::Crop) return std::nullopt;
    auto const window_end = end_of_window(context.duration, request, run);
    MeasuredSpans spans{.video = context.video, .items = {}, .kind = request.kind};
    for (auto const& event : run.events)
        spans.items.push_back(match(
            event,
            [](ffmpeg::detect::Instant const& moment) {
                return MeasuredItem{moment.time, {}};
            },
            [&](ffmpeg::detect::Span const& span) {
                // A span without an end was still open when measuring stopped, so it is closed at
                // the window's end: one open from 50 s in a window ending at 60 s becomes 50 to 60
                // s. With no known end it shrinks to its start, and max keeps an end from falling
                // before the start.
                auto const end = span.end ? span.end : window_end;
                return MeasuredItem{span.start, std::max(span.start, end.value_or(span.start))};
            }));
    return spans;
}

OrAnswer<PerceptionAnswer> measure(PerceptionContext const& context, AnalysisRequest const& request,
                                   CancelToken const& token) {
    auto const run = cached_answer(context, request, token);
    if (run)
        return PerceptionAnswer{.text = ffmpeg::detect::render_answer(request, *run),
                                .images = {},
                                .spans = measured_spans(context, request, *run)};
    // Cancelling gets its own wording; the other errors bring their text from the detector.
    if (std::holds_alternative<ffmpeg::detect::WasCancelled>(run.error()))
        return std::unexpected(std::string("error: the analysis was cancelled"));
    return std::unexpected("error: " + ffmpeg::detect::text_of(run.error()));
}

} // namespace

// Also used by status_notice, so the notice and the measurement agree on the kind. Blanks around
// the name are ignored.
std::optional<AnalysisKind> analysis_kind(Json const& arguments) {
    auto const name = json::as_text(json::member(arguments, "kind"));
    return name ? ffmpeg::detect::kind_named(text::trim(*name)) : std::nullopt;
}

OrAnswer<PerceptionAnswer> analyze(PerceptionContext const& context, Json const& arguments,
                                   PerceptionBudget& budget, CancelToken const& token) {
    constexpr std::uint64_t most_analyses = 4;
    // The request is read before the budget is touched, so a malformed call costs nothing and can
    // be corrected. A repeated measurement does count, even when the cache answers it, because the
    // cache is asked later.
    auto const request = TRY(read_request(context, arguments));
    if (budget.analyses >= most_analyses) return std::unexpected(std::string(budget_used_up));
    ++budget.analyses;

    // The lambda holds references to this call's locals, so it must have finished before analyze
    // returns.
    return completed("analysis thread", "error: the analysis could not run",
                     [&] { return measure(context, request, token); });
}

} // namespace aiselkwin_core::chat::perception
