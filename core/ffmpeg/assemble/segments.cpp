#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/ffmpeg/assemble/text.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/ffmpeg/seeking.h"

#include <algorithm>
#include <cmath>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg::assemble {

namespace {

constexpr std::size_t most_segments = 50;
constexpr auto shortest_span = milliseconds(40); // less than a picture at 25 a second shows nothing
constexpr auto shortest_output = milliseconds(100);
// The decoder gives its last pictures only when more follow, and some files hold the sound seconds behind them.
constexpr auto behind = seconds(3);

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

// Some containers count time in pictures, and ffmpeg rounds what a part is moved by to that: so it is moved by whole ones.
class Grid {
public:
    explicit Grid(probe::MediaInfo const& film)
        : rate_(film.uneven_rate.value_or(film.frame_rate.value_or(0))), first_(film.video_delay) {}

    // The last picture that begins at the moment or before it.
    Duration before(Duration moment) const {
        return moment < first_ ? Duration() : first_ + whole(moment - first_, std::floor);
    }
    Duration at_least(Duration length) const { return whole(length, std::ceil); }

private:
    Duration whole(Duration length, double (*rounded)(double)) const {
        return rate_ > 0 ? Duration::of_seconds(rounded(length.seconds() * rate_) / rate_).value_or(length)
                         : length;
    }
    double rate_;
    Duration first_;
};

// The film's pictures behind the filters that mend them.
struct Pictures {
    std::string filters; // each with a comma behind it
    double rate = 0;     // zero when unknown
    bool anew = false;   // counted by a filter, from the reel's beginning on
};

Pictures pictures_of(probe::MediaInfo const& film) {
    auto filters = picture_filters(film);
    auto const rate = joining_rate(film);
    bool const is_slide_show = !film.uneven_rate && film.frame_rate != rate;
    if (is_slide_show) filters.push_back("fps=" + numbers::to_text(*rate));
    std::string text;
    for (auto const& filter : filters)
        text += filter + ',';
    return {std::move(text), rate.value_or(0), film.uneven_rate || is_slide_show};
}

// In seconds of the reel.
struct Stretch {
    double start, end;
};

// Moves both ends between two pictures, one of which begins at `picture`. The last one is shown to its end, and a
// sound that is over before would tick.
Stretch whole_pictures(Stretch const& passage, double picture, double rate) {
    if (rate == 0) return passage;
    auto const number = [&](double time) { return std::round((time - picture) * rate); };
    auto const start = number(passage.start), end = std::max(number(passage.end), start + 1);
    return {std::max(picture + start / rate, 0.0), picture + end / rate};
}

std::string picture_chain(Pictures const& pictures, Stretch const& passage, double part_before) {
    // Filters need neither see the parts before nor fill the time between them.
    bool const sees_others = part_before > 0 && !pictures.filters.empty();
    auto const own = sees_others ? fmt::format("trim=start={:.6f},", part_before) : "";
    // Some containers round the times of pictures.
    auto const room = pictures.rate > 0 ? 0.25 / pictures.rate : 0;
    constexpr double rounded = 0.001;
    return fmt::format("{}{}trim=start={:.6f}:end={:.6f},setpts=round(PTS-{:.6f}/TB),format=pix_fmts=yuv420p",
                       own, pictures.filters, std::max(passage.start - room, 0.0), passage.end - room,
                       passage.start + rounded);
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

Reel reel_of(std::span<Span const> passages, probe::MediaInfo const& film, std::span<Duration const> leads) {
    // The decoder's first pictures after a key frame may lean on those before it.
    constexpr auto before = milliseconds(200);
    // ffmpeg goes back to the key frame before a part, which must not reach into the part before. Where pictures stand
    // for long, it may be the film's first. Without an index there is no way back, and the clock ends after a day.
    constexpr auto usual_way_back = seconds(40);
    bool const has_index = lead_in(film.path, usual_way_back).is_zero();
    auto way_back = usual_way_back;
    // H.265 goes on counting its pictures behind a key frame: sent back to lower numbers, the decoder mixes them up. So
    // what lies near each other is read in one go.
    bool const counts_on = film.video_codec == "hevc";
    constexpr auto between_key_frames = seconds(12);
    Grid const grid(film);
    Reel reel{.clock = film.clock, .parts = {}, .apart = {}, .sounds = probe::readable_sounds(film)};
    for (std::size_t at = 0; at < passages.size(); ++at) {
        auto const& passage = passages[at];
        auto lead = std::max(lead_in(film.path, passage.start), std::min(passage.start, before));
        if (at < leads.size()) lead = std::max(lead, leads[at]);
        Span const own{grid.before(passage.start - lead), passage.end + behind};
        if (counts_on && at > 0 && own.start < reel.parts.back().end + between_key_frames)
            reel.parts.back().end = own.end;
        else
            reel.parts.push_back(own);
        auto const& part = reel.parts.back();
        reel.apart = std::max(reel.apart, part.end - part.start);
        if (has_index) way_back = std::max(way_back, part.start);
    }
    reel.apart = grid.at_least(reel.apart + way_back);
    return reel;
}

std::expected<std::string, SegmentsError> segments_command(std::span<Span const> passages, Reel const& reel,
                                                           probe::MediaInfo const& film,
                                                           std::filesystem::path const& output) {
    auto const encoders = default_encoders(output);
    if (!encoders) return std::unexpected(NotMediaOutput{});
    bool const has_video = probe::media_kinds(film).has_video && encoders->has_video;
    // A recording may hold each voice in a track of its own. WebM's usual encoder refuses some forms of sound.
    bool const keeps_all = has_video && !encoders->audio.empty();
    auto const sounds = keeps_all ? reel.sounds.size() : std::min<std::size_t>(reel.sounds.size(), 1);
    if (!has_video && sounds == 0) return std::unexpected(NoStreams{});
    if (passages.empty()) return std::unexpected(TooShort{});
    auto const pictures = has_video ? pictures_of(film) : Pictures();
    std::string graph, pieces;
    double place = 0, part_before = 0; // where the part begins, and the one before ends
    auto part = reel.parts.begin();
    for (std::size_t at = 0; at < passages.size(); ++at) {
        if (passages[at].end + behind > part->end) {
            part_before = place + (part->end - part->start).seconds();
            place += reel.apart.seconds();
            ++part;
        }
        double const moved = place - part->start.seconds();
        auto const passage =
            whole_pictures({passages[at].start.seconds() + moved, passages[at].end.seconds() + moved},
                           pictures.anew ? 0 : film.video_delay.seconds() + moved, pictures.rate);
        // Both are moved by the same time: the one that begins later stays later.
        if (has_video) {
            graph += fmt::format("[0:V:0]{}[v{}];", picture_chain(pictures, passage, part_before), at);
            pieces += fmt::format("[v{}]", at);
        }
        for (std::size_t sound = 0; sound < sounds; ++sound) {
            auto const label = fmt::format("[a{}]", at * sounds + sound);
            graph += fmt::format("[{0}:a:{1}]atrim=start={2:.6f}:end={3:.6f},asetpts=PTS-{2:.6f}/TB{4};",
                                 sound + 1, reel.sounds[sound], passage.start, passage.end, label);
            pieces += label;
        }
    }
    graph += fmt::format("{}concat=n={}:v={:d}:a={}{}", pieces, passages.size(), has_video, sounds,
                         has_video ? "[v]" : "");
    for (std::size_t sound = 0; sound < sounds; ++sound)
        graph += sound_label(sound);
    return output_text(graph, has_video, sounds, *encoders);
}

} // namespace aiselkwin_core::ffmpeg::assemble
