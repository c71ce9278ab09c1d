/*
 * Runs ffmpeg's whisper filter over a sound file and turns what it writes into a cleaned SubRip
 * file beside the media. transcribe() first settles the model, the engine and the language. It
 * then has ffmpeg write to a scratch file in the media's folder, loads that file and hands the
 * document to write_subtitles(), which creates the file that the caller gets.
 */
#include "core/whisper/ffmpeg_filter.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/run/runner.h"
#include "core/files.h"
#include "core/subtitles/ops.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::whisper {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::whisper::ffmpeg_filter"};

// By default the filter cuts the sound every three seconds, in the middle of words.
constexpr Duration heard_at_once = seconds(30);

// ffmpeg counts the sound that the filter has taken in, and the filter listens to it only then.
std::optional<double> recognised(std::optional<double> taken_in, std::optional<Duration> length) {
    // Sound no longer than one portion gives no fraction, and this test also keeps a length of
    // zero out of the division below. For 120 s of sound, 0.5 taken in gives 0.5 - 30/120 = 0.25,
    // while 0.1 gives 0 instead of a negative number.
    if (!taken_in || !length || *length <= heard_at_once) return std::nullopt;
    return std::max(*taken_in - heard_at_once.seconds() / length->seconds(), 0.0);
}

std::string escaped(std::string_view value, std::string_view special) {
    constexpr std::string_view blanks = " \t\n\v\f\r";
    std::string result;
    for (char const c : value) {
        if (special.contains(c) || blanks.contains(c)) result += '\\';
        result += c;
    }
    return result;
}

} // namespace

std::string escape_value(std::string_view value) {
    // The inner pass is for the options, which ffmpeg reads last, and the outer one for the graph,
    // so they can't be swapped. The outer pass also escapes the backslashes of the inner: a:b
    // becomes a\:b and then a\\:b.
    return escaped(escaped(value, "\\':="), "\\'[],;");
}

std::expected<fs::path, TranscriptionError>
FfmpegWhisperTranscriber::transcribe(TranscriptionRequest const& request,
                                     TranscriptionProgress const& progress, CancelToken const& token) const {
    auto const* const model = std::get_if<Installed>(&request.model);
    if (!model) return std::unexpected(ModelMissing{std::get<Missing>(request.model).model});
    if (!available_) return std::unexpected(EngineUnavailable{});
    TRY(check_language(request.language));

    auto const media = path_parts::absolute(request.media);
    // What the filter writes while it listens counts from 0 and may be cut off at any moment: it never is the
    // result.
    auto const folder = media.parent_path();
    files::Temporary const transcript(folder / files::free_output_name(folder, "heard.srt"));
    // The language goes in unescaped, which works because check_language() has let through just
    // its listed codes.
    auto filter = fmt::format("whisper=model={}:language={}:destination={}:format=srt:queue={}",
                              escape_value(path_parts::absolute(model->path).native()),
                              request.language.value_or("auto"), escape_value(transcript.path().native()),
                              heard_at_once.whole_seconds());
    auto const run = ffmpeg::run::run_filter(
        {.command = ffmpeg::run::PlainJob{media, {"-vn", "-af", std::move(filter), "-f", "null"}},
         .ffmpeg = ffmpeg_,
         .output = transcript.path(),
         .expected_length = request.duration},
        {.progress =
             [&](ffmpeg::run::ProgressUpdate const& update) {
                 progress(recognised(update.fraction, request.duration));
             }},
        token);
    // Cancelling arrives as a run error too, so it is told apart before the rest becomes
    // RunFailed.
    if (!run && std::holds_alternative<ffmpeg::run::WasCancelled>(run.error()))
        return std::unexpected(WasCancelled{});
    if (!run) return std::unexpected(RunFailed{run.error()});
    // A run that succeeds but leaves no file counts as sound without speech, not as a failed run.
    if (!files::is_plain_file(transcript.path())) return std::unexpected(NoSubtitles{});

    auto heard = subtitles::ops::load(transcript.path());
    if (!heard) return std::unexpected(Io{subtitles::text_of(heard.error())});
    auto written = TRY(write_subtitles(std::move(heard->document), media));
    logger.info("subtitles transcribed by the ffmpeg whisper filter into {}", path_parts::display(written));
    return written;
}

} // namespace aiselkwin_core::whisper
