/*
 * Turns an analysis request and the outcome of its run into the text that the model reads.
 * render_answer writes a header with the range and the numbers really used, then one of three
 * bodies: loudness values, a crop, or a list of events. A run that hit its deadline gets a closing
 * line that says how far it came. The functions append to one string, and the event list measures
 * that string to know when to stop.
 */
#include "core/ffmpeg/analysis.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/timecode.h"

#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::detect {

namespace {

using media::timecode::format_hms;
using media::timecode::format_hms_millis;
using numbers::fixed;

// Counts event lines only, not the header or the closing hints.
constexpr std::size_t most_lines = 60;
// Compared with the whole answer so far, in bytes: an arrow takes three. The "more after" and
// "partial" lines are added after the last check, so they come on top.
constexpr std::size_t most_bytes = 3840;

// The model is told when its number was not taken as it stood.
std::string parameter_text(Parameter const& parameter, std::optional<double> asked, std::string_view unit) {
    double const used = parameter.effective(asked);
    auto const value = number_text(used) + std::string(unit);
    // The note appears only for a number that was asked for and changed. A default taken for lack
    // of one is shown plain.
    if (!asked || *asked == used) return value;
    return fmt::format("{} (asked {}, kept within {}..{})", value, number_text(*asked),
                       number_text(parameter.low), number_text(parameter.high));
}

std::string header(AnalysisRequest const& request) {
    auto const& spec = spec_of(request.kind);
    auto text =
        fmt::format("{} from {} to {}", spec.name, format_hms_millis(request.start.value_or(Duration())),
                    request.end ? format_hms_millis(*request.end) : "the end");
    // A kind without a threshold ends here, before the bracket is opened, so its min_duration
    // would not be shown either.
    if (!spec.threshold) return text;
    // Chooses the label and the unit together, so that "noise" is always given in dB and the other
    // two thresholds without a unit.
    bool const in_decibels = request.kind == AnalysisKind::Silences || request.kind == AnalysisKind::Freeze;
    text += in_decibels                           ? " (noise "
            : request.kind == AnalysisKind::Black ? " (pixel threshold "
                                                  : " (threshold ";
    text += parameter_text(*spec.threshold, request.threshold, in_decibels ? " dB" : "");
    if (spec.min_duration)
        text += ", min_duration " + parameter_text(*spec.min_duration, request.min_duration, " s");
    return text + ")";
}

std::string event_line(DetectEvent const& event, AnalysisRequest const& request, AnalysisRun const& run) {
    if (auto const instant = std::get_if<Instant>(&event)) {
        auto const time = format_hms_millis(instant->time);
        return instant->score ? fmt::format("{} (score {})", time, fixed(*instant->score, 1)) : time;
    }
    auto const& span = std::get<Span>(event);
    auto const start = format_hms_millis(span.start);
    // The span was still open when time ran out. The point reached may be unknown or lie before
    // the span's start, so the later of the two is shown: a start at 65 s with 62 s reached reads
    // as still going at 65 s.
    if (!span.end && run.timed_out)
        return fmt::format("{} → still going at {} (analysis stopped)", start,
                           format_hms_millis(std::max(span.start, run.reached.value_or(span.start))));
    // In a finished run an open span lasted until the end of the range, so the requested end
    // closes it. Without one, no length can be given.
    auto const end = span.end ? span.end : request.end;
    if (!end) return fmt::format("{} → the end", start);
    return fmt::format("{} → {} ({} s)", start, format_hms_millis(*end),
                       fixed((*end - span.start).seconds(), 3));
}

Duration begin_of(DetectEvent const& event) {
    return match(
        event, [](Span const& span) { return span.start; },
        [](Instant const& instant) { return instant.time; });
}

void append_events(std::string& answer, AnalysisRequest const& request, AnalysisRun const& run) {
    // Dropped events were found but not kept, so they count in the total although no line can show
    // them.
    std::uint64_t const total = run.events.size() + run.dropped;
    if (total == 0) {
        answer += ": none found";
        return;
    }
    answer += fmt::format(": {} found", total);
    std::size_t written = 0;
    // Begins at the range's start, so that the hint below has a time even when no line was
    // written.
    auto last = request.start.value_or(Duration());
    for (auto const& event : run.events) {
        auto const line = event_line(event, request, run);
        // The one is for the line break. The first line that does not fit ends the list, even if a
        // later one would, so the written events have no gap and the hint can continue from the
        // last of them.
        if (written == most_lines || answer.size() + 1 + line.size() > most_bytes) break;
        (answer += '\n') += line;
        last = begin_of(event);
        ++written;
    }
    // With 60 kept and 40 dropped events, all 60 lines may fit and the hint still reports 40 more.
    // The subtraction can't wrap, since written never exceeds the kept events.
    if (written < total)
        answer += fmt::format("\n… {} more after {}; call again with start={} or {}", total - written,
                              format_hms_millis(last), format_hms(last.whole_seconds()),
                              request.kind == AnalysisKind::Scenes ? "a larger threshold"
                                                                   : "a larger min_duration");
}

void append_loudness(std::string& answer, AnalysisRun const& run) {
    if (!run.loudness) {
        answer += run.timed_out
                      ? ": nothing measured before the deadline (the loudness summary comes at the end "
                        "of the range); call again on a shorter range with start/end"
                      : ": nothing measured (no audio decoded)";
        return;
    }
    answer += ':';
    auto const add = [&](std::string_view label, std::optional<double> value, std::string_view unit) {
        // Each value may be missing on its own and then leaves no line.
        if (value) answer += fmt::format("\n{}: {} {}", label, fixed(*value, 1), unit);
    };
    add("integrated loudness", run.loudness->integrated, "LUFS");
    add("loudness range", run.loudness->range, "LU");
    add("true peak", run.loudness->true_peak, "dBFS");
    add("mean volume", run.loudness->mean_volume, "dB");
    add("max volume", run.loudness->max_volume, "dB");
}

void append_crop(std::string& answer, AnalysisRun const& run) {
    if (!run.crop) {
        answer += ": no frame measured (the range may hold no key frame)";
        return;
    }
    auto const& [w, h, x, y] = *run.crop;
    auto const crop = fmt::format("crop={}:{}:{}:{}", w, h, x, y);
    // Without the source's size nobody can tell whether the crop removes anything, so only the
    // filter text is given.
    if (!run.video_size) {
        answer += ": " + crop;
        return;
    }
    auto const [width, height] = *run.video_size;
    if (w == width && h == height) {
        answer += fmt::format(": no black bars (source {}x{})", width, height);
        return;
    }
    // These are unsigned numbers, so a crop that reaches past the picture gives 0 instead of
    // wrapping round.
    auto const rest = [](std::uint64_t whole, std::uint64_t kept) { return whole > kept ? whole - kept : 0; };
    // A source of 1920x1080 with crop=1920:800:0:140 has 140 px on top and 1080 - (800 + 140) =
    // 140 px at the bottom.
    answer +=
        fmt::format(": black bars found, {} keeps {}x{} of the source {}x{} (top {} px, bottom {} px, left "
                    "{} px, right {} px)",
                    crop, w, h, width, height, y, rest(height, std::uint64_t(h) + y), x,
                    rest(width, std::uint64_t(w) + x));
}

} // namespace

std::string render_answer(AnalysisRequest const& request, AnalysisRun const& run) {
    auto answer = header(request);
    if (request.kind == AnalysisKind::Loudness)
        append_loudness(answer, run);
    else if (request.kind == AnalysisKind::Crop)
        append_crop(answer, run);
    else
        append_events(answer, request, run);
    if (run.timed_out)
        answer += fmt::format("\npartial: analysed up to {}, stopped after {} s",
                              run.reached ? format_hms_millis(*run.reached) : "an unknown point",
                              run.timed_out->whole_seconds());
    return answer;
}

} // namespace aiselkwin_core::ffmpeg::detect
