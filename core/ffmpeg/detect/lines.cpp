/*
 * Reads ffmpeg's messages line by line into a ScanState and makes an AnalysisRun of it.
 * parse_detector_line skips everything up to the named output, then offers a line to the analysis
 * filter's reader, the progress, the video stream and the loudness summary in turn. What none of
 * them takes goes into a short tail, from which an error text can be made. Spans stay open between
 * lines, so lines must come in the order they were printed, and finish_scan must come last to
 * close them.
 */
#include "core/ffmpeg/detect/lines.h"

#include "core/base/numbers.h"
#include "core/base/text.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>
#include <span>

namespace aiselkwin_core::ffmpeg::detect {

namespace {

// Events beyond this are only counted, which bounds the memory that a noisy film can take.
constexpr std::size_t most_events = 2000;
constexpr std::size_t tail_length = 3;

// Lines that carry no finding but are recognised, so that they do not push an error message out of
// the tail.
constexpr std::array<std::string_view, 15> progress_keys{
    "frame=",       "fps=",      "stream_",     "bitrate=",     "total_size=",
    "out_time_ms=", "out_time=", "dup_frames=", "drop_frames=", "speed=",
    "progress=",    "size=",     "Lsize=",      "q=",           "elapsed="};

// The word after the key, wherever the key stands in the line.
std::optional<std::string_view> token_after(std::string_view line, std::string_view key) {
    auto const at = line.find(key);
    if (at == std::string_view::npos) return std::nullopt;
    auto const word = text::first_word(line.substr(at + key.size()));
    // Cuts what is glued to the word: "12.3," gives "12.3". Without a comma or bar the whole word
    // stays.
    return word.substr(0, word.find_first_of(",|"));
}

std::optional<double> number_after(std::string_view line, std::string_view key) {
    auto const token = token_after(line, key);
    return token ? numbers::parse_signed<double>(*token) : std::nullopt;
}

// Filters look ahead and may print a time slightly below zero.
std::optional<Duration> seconds_after(std::string_view line, std::string_view key) {
    auto const number = number_after(line, key);
    // "nan" and "inf" are no time at all, while a slightly negative number below becomes zero.
    if (!number || !std::isfinite(*number)) return std::nullopt;
    return Duration::of_seconds(*number).value_or(Duration());
}

// Short labels such as "I:" must open the line, or they would be found inside others.
std::optional<double> number_after_prefix(std::string_view line, std::string_view prefix) {
    if (!line.starts_with(prefix)) return std::nullopt;
    return numbers::parse_signed<double>(text::first_word(line.substr(prefix.size())));
}

void reach(ScanState& state, Duration time) {
    // Progress and findings both report here and may come out of step; the furthest time stands.
    state.run.reached = std::max(state.run.reached.value_or(Duration()), time);
}

void add_event(ScanState& state, DetectEvent event) {
    if (state.run.events.size() < most_events)
        state.run.events.push_back(event);
    else
        ++state.run.dropped;
}

// Records a span that has begun without an end, and does nothing when none is open.
void leave_open_span(ScanState& state) {
    if (!state.open_span) return;
    reach(state, *state.open_span);
    add_event(state, Span{*state.open_span, {}});
    state.open_span.reset();
}

void start_span(ScanState& state, Duration time) {
    // A second start without an end between them keeps the first span, with its end unknown.
    leave_open_span(state);
    state.open_span = state.offset + time;
}

// What ends without having begun was there when the range began.
void end_span(ScanState& state, Duration time) {
    auto const end = state.offset + time;
    // With an offset of 10, an end at 3 and no start gives a span from 10 to 13. The exchange also
    // clears the open span, so that it is not recorded again.
    auto const start = std::exchange(state.open_span, std::nullopt).value_or(state.offset);
    reach(state, end);
    add_event(state, Span{start, end});
}

bool read_progress(ScanState& state, std::string_view line) {
    constexpr std::string_view time_key = "out_time_us=";
    if (line.starts_with(time_key)) {
        auto const time = numbers::parse_signed<std::uint64_t>(line.substr(time_key.size()));
        // 2500000 microseconds become 2 seconds and 500000000 nanoseconds. A value that is no
        // number, such as "N/A", is passed over, but the line still counts as read.
        if (time)
            reach(state, state.offset + Duration(*time / 1'000'000, std::uint32_t(*time % 1'000'000) * 1000));
        return true;
    }
    return line.starts_with("[out#") ||
           std::ranges::any_of(progress_keys, [&](auto key) { return line.starts_with(key); });
}

std::optional<std::pair<std::uint32_t, std::uint32_t>> picture_size(std::string_view text) {
    auto const sides = text::split_once(text, "x");
    if (!sides) return std::nullopt;
    auto const width = numbers::parse<std::uint32_t>(sides->first);
    auto const height = numbers::parse<std::uint32_t>(sides->second);
    // A zero side also rules out codec tags like "0x31637661", whose part before the x is 0.
    if (!width || !height || *width == 0 || *height == 0) return std::nullopt;
    return std::pair(*width, *height);
}

// "Stream #0:0: Video: h264 (High), yuv420p, 1920x1080 [SAR 1:1 DAR 16:9], 25 fps"
bool read_video_stream(ScanState& state, std::string_view line) {
    auto const parts = text::split_once(line, ": Video:");
    if (!line.starts_with("Stream #") || !parts) return false;
    // Pieces are tried from the left and the first word that reads as a size wins: "h264" and
    // "yuv420p" have no x, "1920x1080" fits.
    for (auto const piece : text::split(parts->second, ','))
        for (auto const word : text::words(piece))
            if (auto const size = picture_size(word)) {
                state.run.video_size = size;
                return true;
            }
    // A video stream without a size is still a known line and stays out of the tail.
    return true;
}

// One line may hold both, as blackdetect prints them.
bool read_span(ScanState& state, std::string_view line, std::string_view start_key,
               std::string_view end_key) {
    auto const start = seconds_after(line, start_key);
    auto const end = seconds_after(line, end_key);
    // The start comes first: "black_start:3 black_end:5" opens a span at 3 and closes it at 5. The
    // other way round, the end would close an older span and the new one would stay open.
    if (start) start_span(state, *start);
    if (end) end_span(state, *end);
    return start || end;
}

bool read_scene(ScanState& state, std::string_view line) {
    auto time = seconds_after(line, "lavfi.scd.time:");
    // showinfo prints this key when it stands in for scdet. It gives no score, so the event has
    // none.
    if (!time) time = seconds_after(line, "pts_time:");
    if (!time) return false;
    reach(state, state.offset + *time);
    add_event(state, Instant{state.offset + *time, number_after(line, "lavfi.scd.score:")});
    return true;
}

// True when the line had a figure, which then is set.
bool take(std::optional<double>& figure, std::optional<double> value) {
    if (value) figure = value;
    return value.has_value();
}

bool read_loudness(ScanState& state, std::string_view line) {
    auto& figures = state.loudness;
    // The heading bears the filter's name in brackets but the figures below it do not, so the flag
    // lets read_loudness_summary take them.
    if (line == "Summary:") return state.summary_seen = true;
    if (take(figures.mean_volume, number_after(line, "mean_volume:")) ||
        take(figures.max_volume, number_after(line, "max_volume:")))
        return true;
    return false;
}

// The lines under "Summary:", which the filter writes last of all.
bool read_loudness_summary(ScanState& state, std::string_view line) {
    // A bracket opens a line of some filter or part of ffmpeg, which is not one of the figures.
    if (!state.summary_seen || line.starts_with('[')) return false;
    auto& figures = state.loudness;
    (void)(take(figures.integrated, number_after_prefix(line, "I:")) ||
           take(figures.range, number_after_prefix(line, "LRA:")) ||
           take(figures.true_peak, number_after_prefix(line, "Peak:")));
    // Headings and figures that are not kept count as read too.
    return true;
}

bool read_crop(ScanState& state, std::string_view line) {
    auto const token = token_after(line, "crop=");
    if (!token) return false;
    std::vector<std::uint32_t> sides;
    for (auto const side : text::split(*token, ':')) {
        auto const number = numbers::parse_signed<std::int64_t>(side);
        if (!number) return false;
        // Negative numbers become 0, so the cast cannot wrap them into huge sides.
        sides.push_back(static_cast<std::uint32_t>(std::clamp<std::int64_t>(*number, 0, UINT32_MAX)));
    }
    if (sides.size() != 4) return false;
    // Each line replaces the box before it, so the last one stands.
    state.run.crop = CropBox{sides[0], sides[1], sides[2], sides[3]};
    // The blank before the key keeps it from matching the end of a longer one, such as "limit:".
    if (auto const time = seconds_after(line, " t:")) reach(state, state.offset + *time);
    return true;
}

std::span<std::string_view const> filters_of(AnalysisKind kind) {
    // Static, because the returned span only points at these arrays.
    static constexpr std::string_view silences[] = {"silencedetect"}, scenes[] = {"scdet", "showinfo"},
                                      black[] = {"blackdetect"}, freeze[] = {"freezedetect"},
                                      loudness[] = {"ebur128", "volumedetect"}, crop[] = {"cropdetect"};
    switch (kind) {
    case AnalysisKind::Silences:
        return silences;
    case AnalysisKind::Scenes:
        return scenes;
    case AnalysisKind::Black:
        return black;
    case AnalysisKind::Freeze:
        return freeze;
    case AnalysisKind::Loudness:
        return loudness;
    case AnalysisKind::Crop:
        return crop;
    }
    return {};
}

// What the analysis filter itself says: "[silencedetect @ 0x55] silence_start: 3", or "[Parsed_scdet_0 @ …".
// ffmpeg also prints the film's title, which may hold anything, but never at the beginning of a line.
std::optional<std::string_view> words_of_filter(AnalysisKind kind, std::string_view line) {
    auto const parts = text::split_once(line, "] ");
    if (!parts || !parts->first.starts_with('[')) return std::nullopt;
    // In "[silencedetect @ 0x55" the sign's blank stands at 14, so the 13 letters after the
    // bracket are taken.
    auto const name = parts->first.substr(1, parts->first.find(" @ ") - 1);
    auto const speaks = [name](std::string_view filter) {
        // ffmpeg numbers the filters of a graph, as in "Parsed_scdet_0", so only the part before
        // the number is compared.
        return name == filter || name.starts_with(fmt::format("Parsed_{}_", filter));
    };
    return std::ranges::any_of(filters_of(kind), speaks) ? std::optional(text::trim(parts->second))
                                                         : std::nullopt;
}

bool read_finding(ScanState& state, std::string_view line) {
    switch (state.kind) {
    case AnalysisKind::Silences:
        return read_span(state, line, "silence_start:", "silence_end:");
    case AnalysisKind::Black:
        return read_span(state, line, "black_start:", "black_end:");
    case AnalysisKind::Freeze:
        // The duration follows from start and end. Its line is only recognised, to keep it out of
        // the tail.
        return read_span(state, line, "lavfi.freezedetect.freeze_start:", "lavfi.freezedetect.freeze_end:") ||
               line.contains("lavfi.freezedetect.freeze_duration:");
    case AnalysisKind::Scenes:
        return read_scene(state, line);
    case AnalysisKind::Loudness:
        return read_loudness(state, line);
    case AnalysisKind::Crop:
        return read_crop(state, line);
    }
    return false;
}

} // namespace

namespace {

bool tells_something(ScanState& state, std::string_view line) {
    if (!state.output.empty()) {
        // The marker line clears the name, and reading starts with the next line. Until then all
        // lines go to the tail, so an error on opening the film is still kept.
        if (line.starts_with("Output #") && line.contains(state.output)) state.output.clear();
        return false;
    }
    auto const finding = words_of_filter(state.kind, line);
    // A line of the right filter that holds no finding goes on to the other readers.
    if (finding && read_finding(state, *finding)) return true;
    // The figures of the summary are indented, and the readers below look at the beginning of the
    // line.
    line = text::trim(line);
    return read_progress(state, line) || read_video_stream(state, line) || read_loudness_summary(state, line);
}

} // namespace

void parse_detector_line(ScanState& state, std::string_view line) {
    if (tells_something(state, line)) return;
    line = text::trim(line);
    // Drops the oldest line first, so the tail ends with ffmpeg's last words.
    if (state.tail.size() == tail_length) state.tail.pop_front();
    state.tail.emplace_back(line);
}

AnalysisRun finish_scan(ScanState state) {
    // A silence that lasts to the end of the range may never get an end line; it is recorded here
    // without one.
    leave_open_span(state);
    // Without a single figure the run has no loudness at all, rather than an empty set.
    if (state.loudness != LoudnessFigures()) state.run.loudness = state.loudness;
    return std::move(state.run);
}

} // namespace aiselkwin_core::ffmpeg::detect
