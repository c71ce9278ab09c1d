#include "core/base/result.h"
#include "core/ffmpeg/assemble/text.h"
#include "core/ffmpeg/lead_in.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::assemble {

namespace {

constexpr std::size_t most_segments = 50;
constexpr auto shortest_span = milliseconds(40); // less than a picture at 25 a second shows nothing
constexpr auto shortest_output = milliseconds(100);

Duration whole_milliseconds(Duration time) {
    return milliseconds(time.milliseconds());
}

// Passages that overlap or touch become one.
std::vector<Span> merged(std::vector<Span> spans) {
    std::ranges::sort(spans, {}, [](Span const& span) { return std::pair(span.start, span.end); });
    std::vector<Span> result;
    for (auto const& span : spans)
        if (!result.empty() && span.start <= result.back().end + milliseconds(1))
            result.back().end = std::max(result.back().end, span.end);
        else
            result.push_back(span);
    return result;
}

std::vector<Span> gaps_between(std::span<Span const> spans, Duration video) {
    std::vector<Span> gaps;
    Duration start;
    for (auto const& span : spans) {
        gaps.push_back({start, span.start});
        start = span.end;
    }
    gaps.push_back({start, video});
    return gaps;
}

} // namespace

std::string text_of(SegmentsError const& error) {
    return match(
        error, [](NoStreams) { return std::string("the loaded file has no video or audio stream to cut"); },
        [](UnknownVideoDuration) {
            return std::string("the loaded video's duration is not known: the segments cannot be checked");
        },
        [](NoSegment) { return std::string("no segment was given"); },
        [](TooManySegments const& e) {
            return fmt::format("{} segments: at most {} may be joined in one output", e.count, most_segments);
        },
        [](EmptySegment const& e) {
            return fmt::format("segment {} does not end after it starts", e.number);
        },
        [](StartsAfterEnd const& e) {
            return fmt::format("segment {} starts after the end of the video, which lasts {}", e.number,
                               seconds_text(e.video));
        },
        [](TooShort) { return std::string("the output would be empty or shorter than 0.1 s"); },
        [](NotMediaOutput const& e) { return text_of(AssembleError(e)); });
}

std::expected<std::vector<Span>, SegmentsError> kept_spans(SegmentsMode mode, std::span<Span const> segments,
                                                           Duration video, bool has_video, bool has_audio) {
    video = whole_milliseconds(video);
    if (!has_video && !has_audio) return std::unexpected(NoStreams{});
    if (video.is_zero()) return std::unexpected(UnknownVideoDuration{});
    if (segments.empty()) return std::unexpected(NoSegment{});
    if (segments.size() > most_segments) return std::unexpected(TooManySegments{segments.size()});
    std::vector<Span> spans;
    for (std::size_t at = 0; at < segments.size(); ++at) {
        Span const span{whole_milliseconds(segments[at].start), whole_milliseconds(segments[at].end)};
        if (span.start >= span.end) return std::unexpected(EmptySegment{at + 1});
        if (span.start >= video) return std::unexpected(StartsAfterEnd{at + 1, video});
        spans.push_back({span.start, std::min(span.end, video)});
    }
    spans = merged(std::move(spans));
    if (mode == SegmentsMode::Remove) spans = gaps_between(spans, video);
    std::erase_if(spans, [](Span const& span) { return span.end - span.start < shortest_span; });
    if (sum_durations(spans) < shortest_output) return std::unexpected(TooShort{});
    if (spans.size() > most_segments) return std::unexpected(TooManySegments{spans.size()});
    return spans;
}

Duration sum_durations(std::span<Span const> spans) {
    Duration sum;
    for (auto const& span : spans)
        sum += span.end - span.start;
    return sum;
}

Reel reel_of(std::span<Span const> passages, std::filesystem::path const& film, Duration clock) {
    // ffmpeg goes back to the key frame before a passage: that must not reach into the one before.
    constexpr auto between_passages = seconds(40);
    // The decoder gives its last pictures only when more follow, and some files hold the sound seconds behind them.
    constexpr auto behind = seconds(3);
    // And its first ones after a key frame may lean on those before it.
    constexpr auto before = milliseconds(200);
    Reel reel{.clock = clock, .parts = {}, .apart = {}};
    for (auto const& passage : passages) {
        auto const lead = std::max(lead_in(film, passage.start), std::min(passage.start, before));
        auto const& part = reel.parts.emplace_back(passage.start - lead, passage.end + behind);
        reel.apart = std::max(reel.apart, part.end - part.start + between_passages);
    }
    return reel;
}

std::expected<std::string, SegmentsError> segments_command(std::span<Span const> passages, Reel const& reel,
                                                           bool has_video, bool has_audio,
                                                           std::filesystem::path const& output) {
    auto const encoders = default_encoders(output);
    if (!encoders) return std::unexpected(NotMediaOutput{});
    has_video = has_video && encoders->has_video;
    if (!has_video && !has_audio) return std::unexpected(NoStreams{});
    if (passages.empty()) return std::unexpected(TooShort{});
    std::string graph, pieces;
    Duration place;
    for (std::size_t at = 0; at < passages.size(); ++at, place += reel.apart) {
        auto const& [start, end] = passages[at];
        auto const from = place + (start - reel.parts[at].start);
        auto const begins = seconds_text(from), ends = seconds_text(from + (end - start));
        // Both are moved by the same time: the one that begins later stays later.
        if (has_video) {
            graph +=
                fmt::format("[0:V:0]trim=start={0}:end={1},setpts=PTS-{0}/TB,format=pix_fmts=yuv420p[v{2}];",
                            begins, ends, at);
            pieces += fmt::format("[v{}]", at);
        }
        if (has_audio) {
            graph +=
                fmt::format("[0:a:0]atrim=start={0}:end={1},asetpts=PTS-{0}/TB[a{2}];", begins, ends, at);
            pieces += fmt::format("[a{}]", at);
        }
    }
    graph += fmt::format("{}concat=n={}:v={:d}:a={:d}{}{}", pieces, passages.size(), has_video, has_audio,
                         has_video ? "[v]" : "", has_audio ? "[a]" : "");
    return output_text(graph, has_video, has_audio, *encoders);
}

} // namespace aiselkwin_core::ffmpeg::assemble
