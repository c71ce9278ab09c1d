/*
 * Looks at what a run has left on the disk and compares it with what was asked for. A result is
 * found by its name or as the first file of a numbered series, then probed for its streams, its
 * length, its loudness or the readability of its subtitles. The functions share no state, and
 * doubt or failure mostly comes back as an empty optional, so that a caller reports only what was
 * really measured. The slow steps take a cancel token, and two of them a time limit as well.
 */
#include "app/session/cards/result.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/reading.h"
#include "core/files.h"
#include "core/runtime.h"
#include "core/subtitles/ops.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>

namespace AiSelkwin::session::card_result {

namespace {

namespace fs = std::filesystem;
namespace detect = core::ffmpeg::detect;
namespace gate = core::ffmpeg::gate;
namespace path_parts = core::path_parts;
namespace probe = core::ffmpeg::probe;
namespace reading = core::ffmpeg::reading;

constexpr core::Duration time_to_measure = core::seconds(20);

// What stands before and after the number in the names of a series: "frame_%04d.png".
struct Pattern {
    std::string before, after;
};
// Splits at the one number: "100%%_%04d.png" gives "100%_" and ".png". None for a name without a
// number, with a second one, or with anything but digits between "%" and "d".
std::optional<Pattern> pattern_of(std::string_view name) {
    std::optional<Pattern> pattern;
    std::string text;
    for (std::size_t at = 0; at < name.size(); ++at) {
        if (name[at] == '%' && at + 1 < name.size() && name[at + 1] == '%') {
            ++at; // stands for one
        } else if (name[at] == '%') {
            // The width is passed over and not kept, so number_in() takes "frame_7.png" for
            // "frame_%04d.png" as well.
            auto const kind = name.find_first_not_of("0123456789", at + 1);
            if (pattern || kind == std::string_view::npos || name[kind] != 'd') return std::nullopt;
            pattern = Pattern{.before = std::exchange(text, {}), .after = {}};
            at = kind;
            continue;
        }
        text += name[at];
    }
    if (pattern) pattern->after = std::move(text);
    return pattern;
}

std::optional<std::uint64_t> number_in(std::string_view name, Pattern const& pattern) {
    // Longer than both parts together, so that at least one character is left for the number and
    // the two parts cannot overlap: with "a" before and "a" after, the name "a" would otherwise
    // match twice.
    if (name.size() <= pattern.before.size() + pattern.after.size() || !name.starts_with(pattern.before) ||
        !name.ends_with(pattern.after))
        return std::nullopt;
    name.remove_prefix(pattern.before.size());
    name.remove_suffix(pattern.after.size());
    return core::numbers::parse<std::uint64_t>(name);
}

bool has_picture(probe::MediaInfo const& media) {
    return media.video_codec || media.resolution;
}

// ffprobe guesses the length of such a file by its size.
bool tells_no_length(fs::path const& file) {
    return path_parts::lower_extension(file) == "aac";
}

bool is_finite(std::optional<double> value) {
    return value && std::isfinite(*value);
}

} // namespace

Look look_at(fs::path const& output) {
    std::error_code error;
    auto const pattern = pattern_of(output.filename().native());
    if (!pattern) return {.is_there = fs::is_regular_file(output, error)};
    std::optional<std::pair<std::uint64_t, fs::path>> first;
    // The calls that take an error code are used so that a folder that cannot be read ends the
    // loop and does not throw. A bare file name has no parent and is looked for in ".".
    for (fs::directory_iterator entry(path_parts::parent(output).value_or("."), error), end;
         !error && entry != end; entry.increment(error)) {
        auto const number = number_in(entry->path().filename().native(), *pattern);
        // A directory is listed in no particular order, so the smallest number is sought. Numbers
        // are compared as numbers: 9 comes before 10.
        if (number && (!first || *number < first->first)) first.emplace(*number, entry->path());
    }
    if (!first) return {};
    return {.is_there = true, .first_of_series = std::move(first->second)};
}

std::optional<card_phase::OutputFacts> read_facts(fs::path const& output, Film const& film,
                                                  bool picture_expected, core::CancelToken const& cancel) {
    auto media = probe::probe_with_program(film->ffmpeg.ffprobe, output, cancel);
    if (!media) return std::nullopt;
    // Matroska names a stream's codec even when nothing was written to it.
    bool const lost =
        picture_expected && has_picture(film->media) &&
        !(has_picture(*media) && probe::holds_packet(film->ffmpeg.ffprobe, output, "V").value_or(true));
    if (lost && !look_at(output).is_there) return std::nullopt; // undone while it was read
    return card_phase::OutputFacts{*std::move(media), lost};
}

std::optional<core::Duration> asked_length(card_kind::FfmpegCommand const& ran,
                                           probe::MediaInfo const& film) {
    if (ran.checked->start != CopiedStart::AsAskedFor) return std::nullopt; // the card has said so
    // A length that the proposal states outright goes before one worked out from the command's
    // times.
    if (ran.proposed->length) return ran.proposed->length;
    auto const& command = ran.checked->command;
    // Zero stands for an unknown length. Where either length is only guessed, a comparison would
    // prove nothing.
    bool const is_known =
        !film.duration.is_zero() && !tells_no_length(film.path) && !tells_no_length(command.output);
    return is_known ? reading::certain_length(command, film.duration) : std::nullopt;
}

std::optional<core::Duration> missed_length(probe::MediaInfo const& result, probe::MediaInfo const& film,
                                            std::optional<core::Duration> asked) {
    if (!asked || result.duration.is_zero()) return std::nullopt;
    // The picture may end before the sound does, or the other way about.
    auto const made = probe::media_kinds(result), source = probe::media_kinds(film);
    if (made.has_video != source.has_video || made.has_audio != source.has_audio) return std::nullopt;
    double const picture =
        result.frame_rate ? 1 / *result.frame_rate : 0; // seconds, where there is one a minute
    double const off = std::abs(result.duration.seconds() - asked->seconds());
    // One second, a twentieth of the length or one frame, whichever is most, is let pass. For 10
    // seconds asked that is 1, so 10.8 passes and 11.5 does not; for 60 seconds it is 3. At one
    // frame a minute it is at least 60.
    return off > std::max({1., asked->seconds() * 0.05, picture}) ? asked : std::nullopt;
}

std::optional<detect::LoudnessFigures> measure_loudness(fs::path const& output, Film const& film,
                                                        core::CancelToken const& cancel) {
    auto const run =
        detect::run_analysis(film->ffmpeg.ffmpeg, output, {.kind = detect::AnalysisKind::Loudness}, false,
                             cancel, time_to_measure);
    // Figures from a run that was cut off by the time limit would cover only a part of the sound,
    // so they are dropped.
    if (!run || run->timed_out || !run->loudness) return std::nullopt;
    auto const& found = *run->loudness;
    return is_finite(found.integrated) && is_finite(found.true_peak) ? run->loudness : std::nullopt;
}

std::optional<core::subtitles::transcript::SubtitleQa> check_readability(fs::path const& subtitles) {
    auto const read = core::subtitles::ops::load(subtitles);
    if (!read || read->document.cues.empty()) return std::nullopt;
    return core::subtitles::transcript::quality_check(read->document);
}

std::optional<std::string> free_name(fs::path const& folder, std::string const& name,
                                     std::chrono::steady_clock::duration limit,
                                     core::CancelToken const& cancel) {
    // A dead network drive holds a thread for minutes: it is left behind.
    auto search = core::runtime::spawn_cancellable("slk-free-name", {}, [=](core::CancelToken const&) {
        return core::files::free_output_name(folder, name);
    });
    if (!search) return std::nullopt;
    auto found = search->result.receive_for(limit, cancel);
    return found ? std::optional(*std::move(found)) : std::nullopt;
}

} // namespace AiSelkwin::session::card_result
