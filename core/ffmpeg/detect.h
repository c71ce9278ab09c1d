#pragma once

// Measures a media file with one of ffmpeg's analysis filters: where it is silent, black or frozen, where a
// scene ends, how loud it is, and which part of the picture black bars leave. One stream is decoded once and
// written nowhere. It blocks until ffmpeg ends, the time is up or somebody cancels.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/process.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace aiselkwin_core::ffmpeg::detect {

enum class AnalysisKind { Silences, Scenes, Black, Freeze, Loudness, Crop };

// A number that the filter takes. What lies outside its range is brought to the nearer end.
struct Parameter {
    double standard = 0;
    double low = 0;
    double high = 0;

    [[nodiscard]] double effective(std::optional<double> asked) const;
};

struct KindSpec {
    AnalysisKind kind;
    std::string_view name; // as the model says it
    std::optional<Parameter> threshold;
    std::optional<Parameter> min_duration; // seconds
};
KindSpec const& spec_of(AnalysisKind kind);
std::optional<AnalysisKind> kind_named(std::string_view name);

struct AnalysisRequest {
    AnalysisKind kind = AnalysisKind::Silences;
    std::optional<double> threshold;
    std::optional<double> min_duration;
    std::optional<Duration> start;      // none: from the beginning
    std::optional<Duration> end;        // none: to the end
    std::vector<std::size_t> sounds{0}; // a silence is one of them all
    bool square = true;                 // pixels; else black edges are told in those that are shown

    bool operator==(AnalysisRequest const&) const = default;
};

// All times are on the source's timeline, also when only a range was analysed.
struct Span {
    Duration start;
    std::optional<Duration> end; // none: it had not ended when the analysis did

    bool operator==(Span const&) const = default;
};
struct Instant {
    Duration time;
    std::optional<double> score;

    bool operator==(Instant const&) const = default;
};
using DetectEvent = std::variant<Span, Instant>;

struct LoudnessFigures {
    std::optional<double> integrated;  // LUFS
    std::optional<double> range;       // LU
    std::optional<double> true_peak;   // dBFS
    std::optional<double> mean_volume; // dB
    std::optional<double> max_volume;  // dB

    bool operator==(LoudnessFigures const&) const = default;
};

struct CropBox {
    std::uint32_t width = 0, height = 0, x = 0, y = 0;

    bool operator==(CropBox const&) const = default;
};

struct AnalysisRun {
    std::vector<DetectEvent> events; // at most 2000
    std::uint64_t dropped = 0;       // found when the list was full
    std::optional<Duration> reached; // how far the source is known to be analysed
    std::optional<LoudnessFigures> loudness;
    std::optional<CropBox> crop;
    std::optional<std::pair<std::uint32_t, std::uint32_t>> video_size;
    std::optional<Duration> timed_out; // the limit, when the run was stopped at it: the rest is then partial
};

struct CouldNotStart {
    process::SystemError error;
};
struct CouldNotFollow {
    std::string detail;
};
struct WasCancelled {};
struct Failed {
    std::string detail; // ffmpeg's last words, without the folder of the source
};
using DetectError = std::variant<CouldNotStart, CouldNotFollow, WasCancelled, Failed>;
std::string text_of(DetectError const& error);

// `has_scdet`: whether this ffmpeg has the filter of that name; another serves for scenes without it.
[[nodiscard]] std::expected<AnalysisRun, DetectError>
run_analysis(std::filesystem::path const& ffmpeg, std::filesystem::path const& source,
             AnalysisRequest const& request, bool has_scdet, CancelToken const& cancel, Duration limit);
// `output` is the name that ffmpeg prints for what it throws away.
std::vector<std::string> analysis_args(std::filesystem::path const& source, AnalysisRequest const& request,
                                       bool has_scdet, std::string const& output = "-");

std::string number_text(double value, int most_decimals = 4); // "-35", "0.094"

} // namespace aiselkwin_core::ffmpeg::detect
