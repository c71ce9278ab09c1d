/*
 * Builds one ffmpeg command for an analysis, runs it and turns what it prints into an AnalysisRun.
 * filter_of writes the filter, and analysis_args sets the input, the range and two outputs around
 * it: one that feeds the filter, and a copy whose random name tells the parser where the film's
 * own description is over. run_analysis starts the child and a reader thread, which passes each
 * line to parse_detector_line under a lock. The calling thread waits for the end, the deadline or
 * a cancel, and then takes the result from the shared state.
 */
#include "core/ffmpeg/detect.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/thread.h"
#include "core/ffmpeg/child_lines.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/detect/lines.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/ffmpeg/run/hardening.h"
#include "core/ffmpeg/seeking.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/ranges.h>
#include <mutex>
#include <random>

namespace aiselkwin_core::ffmpeg::detect {

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

// Numbers stand as standard, low, high. spec_of relies on every AnalysisKind having a row here.
constexpr std::array<KindSpec, 6> kinds{{
    {AnalysisKind::Silences, "silences", Parameter{-35, -90, -10}, Parameter{0.5, 0.1, 60}},
    {AnalysisKind::Scenes, "scenes", Parameter{10, 1, 100}, std::nullopt},
    {AnalysisKind::Black, "black", Parameter{0.1, 0.01, 1}, Parameter{0.5, 0.05, 60}},
    {AnalysisKind::Freeze, "freeze", Parameter{-60, -90, -20}, Parameter{2, 0.5, 60}},
    {AnalysisKind::Loudness, "loudness", std::nullopt, std::nullopt},
    {AnalysisKind::Crop, "crop", std::nullopt, std::nullopt},
}};

// Decides between the sound and the picture stream, for the filter's output and for the copy
// alike.
bool listens(AnalysisKind kind) {
    return kind == AnalysisKind::Silences || kind == AnalysisKind::Loudness;
}

std::string filter_of(AnalysisRequest const& request, bool has_scdet) {
    auto const& spec = spec_of(request.kind);
    double const threshold = spec.threshold ? spec.threshold->effective(request.threshold) : 0;
    auto const t = number_text(threshold);
    auto const d = number_text(spec.min_duration ? spec.min_duration->effective(request.min_duration) : 0);
    switch (request.kind) {
    case AnalysisKind::Silences: {
        // Sounds 0 and 2 become "[0:a:0]…[s0];[1:a:2]…[s1];[s0][s1]amix=inputs=2…". The first
        // number is the input, because analysis_args opens the source once for each sound.
        std::string graph, all;
        for (std::size_t at = 0; at < request.sounds.size(); ++at) {
            graph += fmt::format("[{0}:a:{1}]{2}[s{0}];", at, request.sounds[at], filling_pauses);
            all += fmt::format("[s{}]", at);
        }
        // normalize=0 keeps amix from turning each sound down, which would shift everything
        // against the noise threshold.
        return fmt::format("{}{}amix=inputs={}:normalize=0,silencedetect=noise={}dB:d={}", graph, all,
                           request.sounds.size(), t, d);
    }
    case AnalysisKind::Scenes:
        // select rates scenes from 0 to 1 where scdet goes to 100, so a threshold of 10 becomes
        // 0.1. showinfo then prints the pts_time of each picture that passed.
        return has_scdet ? fmt::format("scdet=threshold={}", t)
                         : fmt::format("select='gt(scene,{})',showinfo", number_text(threshold / 100));
    case AnalysisKind::Black:
        return fmt::format("blackdetect=d={}:pix_th={}", d, t);
    case AnalysisKind::Freeze:
        return fmt::format("freezedetect=n={}dB:d={}", t, d);
    case AnalysisKind::Loudness:
        // peak=true is needed for the "Peak:" figure. framelog=verbose puts the line for each
        // frame below the info level, so that it is not printed.
        return "ebur128=peak=true:framelog=verbose,volumedetect";
    case AnalysisKind::Crop:
        // Pixels that are not square are first stretched to the shown width, cut to an even
        // number: 720 with a ratio of 1.5 gives 1080. With reset=0 the box only grows, so the last
        // one printed covers all pictures seen.
        return fmt::format("{}cropdetect=limit=0.094:round=2:reset=0:skip=0",
                           request.square ? "" : "scale=trunc(iw*sar/2)*2:ih,");
    }
    return {};
}

// The user knows where the file is, and the model need not.
std::string without_folder(std::string text, fs::path const& source) {
    // The whole path goes first; were the folder removed before it, the path would no longer be
    // found.
    if (auto const name = path_parts::file_name(source))
        text = text::replace_all(text, path_parts::display(source), text::with_replacements(*name));
    auto const folder = path_parts::parent(source);
    // Removing "/" would take every slash out of the message.
    if (folder && !folder->empty() && *folder != "/")
        text = text::replace_all(text, path_parts::display(*folder), "");
    return text;
}

// Shared with the reader, which may outlive the run when something else holds ffmpeg's error output open.
struct SharedScan {
    std::mutex mutex;
    ScanState state;
};

} // namespace

double Parameter::effective(std::optional<double> asked) const {
    // NaN and infinity count as not asked. For silences, -120 is brought to -90.
    return asked && std::isfinite(*asked) ? std::clamp(*asked, low, high) : standard;
}

KindSpec const& spec_of(AnalysisKind kind) {
    // Dereferenced without a check, which holds as long as the table covers the enum.
    return *std::ranges::find(kinds, kind, &KindSpec::kind);
}

std::optional<AnalysisKind> kind_named(std::string_view name) {
    auto const found = std::ranges::find(kinds, name, &KindSpec::name);
    return found == kinds.end() ? std::nullopt : std::optional(found->kind);
}

std::string text_of(DetectError const& error) {
    return match(
        error, [](CouldNotStart const& e) { return "could not start ffmpeg: " + e.error.text(); },
        [](CouldNotFollow const& e) { return "ffmpeg could not be followed: " + e.detail; },
        [](WasCancelled) { return std::string("the analysis was cancelled"); },
        [](Failed const& e) { return e.detail.empty() ? "ffmpeg failed" : "ffmpeg failed: " + e.detail; });
}

std::string number_text(double value, int most_decimals) {
    auto text = numbers::fixed(value, most_decimals);
    // "-35.0000" loses its zeros, then its point. A tiny negative value ends as "-0" and is given
    // as "0".
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    return text == "-0" ? "0" : text;
}

std::vector<std::string> analysis_args(fs::path const& source, AnalysisRequest const& request, bool has_scdet,
                                       std::string const& output) {
    // Progress goes to the error output, where the filters write too, so one pipe carries
    // everything in order.
    std::vector<std::string> arguments{"-hide_banner", "-nostdin",  "-nostats", "-progress",
                                       "pipe:2",       "-loglevel", "info"};
    auto const add = [&](auto const&... more) { (arguments.emplace_back(more), ...); };
    std::vector<std::string> range;
    auto const start = request.start.value_or(Duration());
    if (!start.is_zero()) range = {"-ss", numbers::fixed(start.seconds(), 3)};
    // "-t" is a length, not an end: from 5 to 12 gives "-ss 5.000 -t 7.000".
    if (request.end && *request.end > start)
        range.insert(range.end(), {"-t", numbers::fixed((*request.end - start).seconds(), 3)});
    // Only key frames are decoded, as black bars rarely need more.
    if (request.kind == AnalysisKind::Crop) range.insert(range.end(), {"-skip_frame", "nokey"});
    // Each sound is read on its own: one that is over would hold back those that are read with it.
    bool const hears_all = request.kind == AnalysisKind::Silences;
    for (std::size_t reader = 0; reader < (hears_all ? request.sounds.size() : 1); ++reader)
        for (auto const& argument : confined_input(source, with_exact_seek(source, range)))
            add(argument);
    if (hears_all)
        add("-vn", "-sn", "-dn", "-filter_complex");
    else if (listens(request.kind))
        add("-map", "0:a:0", "-vn", "-sn", "-dn", "-af");
    else
        add("-map", "0:V:0", "-an", "-sn", "-dn", "-vf"); // V: no cover pictures
    // The null muxer throws the filtered stream away; only the messages count. The film's metadata
    // is kept out of the output.
    add(filter_of(request, has_scdet), "-map_metadata", "-1", "-f", "null", "-");
    // A copy begins before anything is decoded, so its name is printed before the first finding.
    if (run::wants_usable_map(source)) {
        for (auto const& argument : run::null_copy_output(std::vector<std::string>{"-map_metadata", "-1"}))
            add(argument);
        // Here the name takes the place of the last argument, so null_copy_output has to end with
        // its output.
        arguments.back() = output;
    } else {
        add("-map", listens(request.kind) ? "0:a:0" : "0:V:0", "-map_metadata", "-1", "-c", "copy", "-f",
            "null", output);
    }
    return arguments;
}

std::expected<AnalysisRun, DetectError> run_analysis(fs::path const& ffmpeg, fs::path const& source,
                                                     AnalysisRequest const& request, bool has_scdet,
                                                     CancelToken const& cancel, Duration limit) {
    auto const start = request.start.value_or(Duration());
    // analysis_args would leave out "-t" for such a range and read on to the end of the film.
    if (request.end && *request.end <= start) return std::unexpected(Failed{"end must come after start"});
    std::random_device random; // no film can know the name
    auto const output = fmt::format("analysis-{:08x}{:08x}", random(), random());
    auto child = process::spawn_child({.program = ffmpeg,
                                       .arguments = analysis_args(source, request, has_scdet, output),
                                       .output = process::Stream::Null,
                                       .error = process::Stream::Pipe});
    if (!child) return std::unexpected(CouldNotStart{child.error()});
    auto const deadline = Clock::now() + limit.chrono();

    auto const scan = std::make_shared<SharedScan>();
    // Set before the thread starts, so no lock is needed yet. The offset turns times within the
    // range into times of the source.
    scan->state.kind = request.kind;
    scan->state.offset = start;
    scan->state.output = output;
    // The thread owns the pipe and a share of the state, so neither goes away under it if this
    // function returns first.
    auto const reader = start_thread("slk-analysis", [scan, pipe = std::move(child->error)] {
        read_lines(pipe, [&](std::string_view line) {
            std::lock_guard const lock(scan->mutex);
            parse_detector_line(scan->state, line);
        });
    });
    if (!reader) return std::unexpected(CouldNotFollow{reader.error().detail});

    std::optional<platform::Ending> ending;
    try {
        // No ending means that the deadline passed; a cancel arrives as an exception.
        ending = child->wait_until(deadline, cancel);
    } catch (Cancelled const&) {
        child->end_and_reap();
        return std::unexpected(WasCancelled{});
    }
    // Ending the child normally closes the pipe too, which lets the reader finish within the
    // second it is given below.
    if (!ending) child->end_and_reap();
    (void)reader->join_for(std::chrono::seconds(1));

    // The reader may still be running if the join ran out of time.
    std::lock_guard const lock(scan->mutex);
    // A run stopped at its limit is no failure: what was found so far is returned.
    if (ending && !ending->success())
        return std::unexpected(
            Failed{without_folder(fmt::to_string(fmt::join(scan->state.tail, " / ")), source)});
    // finish_scan gets a copy, so a late reader goes on writing to its own state.
    auto run = finish_scan(scan->state);
    if (!ending) run.timed_out = limit;
    return run;
}

} // namespace aiselkwin_core::ffmpeg::detect
