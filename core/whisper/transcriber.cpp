/*
 * Holds what the transcription engines share: the texts of their errors, the check of the language
 * code, and the two steps that put subtitles on disk. write_subtitles() cleans a document and
 * creates a file for it in the media's folder; output_name() later moves a finished file to a name
 * made from the media, a number if needed, and the language. The language is checked there again,
 * since it becomes part of the file name.
 */
#include "core/whisper/transcriber.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/files.h"
#include "core/i18n.h"
#include "core/platform/files.h"
#include "core/subtitles/formats.h"

#include <algorithm>
#include <cerrno>
#include <fmt/format.h>

namespace aiselkwin_core::whisper {

namespace fs = std::filesystem;

namespace {

// Bounds the search in output_name(): the plain name first, then the numbers 1 to 999.
constexpr int attempts = 1000;

// The codes that the models were trained with.
constexpr std::string_view languages[] = {
    "af", "am", "ar", "as", "az", "ba", "be", "bg", "bn", "bo", "br", "bs", "ca",  "cs",  "cy", "da", "de",
    "el", "en", "es", "et", "eu", "fa", "fi", "fo", "fr", "gl", "gu", "ha", "haw", "he",  "hi", "hr", "ht",
    "hu", "hy", "id", "is", "it", "ja", "jw", "ka", "kk", "km", "kn", "ko", "la",  "lb",  "ln", "lo", "lt",
    "lv", "mg", "mi", "mk", "ml", "mn", "mr", "ms", "mt", "my", "ne", "nl", "nn",  "no",  "oc", "pa", "pl",
    "ps", "pt", "ro", "ru", "sa", "sd", "si", "sk", "sl", "sn", "so", "sq", "sr",  "su",  "sv", "sw", "ta",
    "te", "tg", "th", "tk", "tl", "tr", "tt", "uk", "ur", "uz", "vi", "yi", "yo",  "yue", "zh"};

} // namespace

std::string text_of(TranscriptionError const& error) {
    return match(
        error, [](EngineUnavailable) { return std::string("this transcription engine is not available"); },
        [](WasCancelled) { return std::string("the transcription was cancelled"); },
        [](RunFailed const& e) {
            return i18n::tr_args("Transcribe.Failed", {ffmpeg::run::text_of(e.reason)});
        },
        [](Failed const& e) { return i18n::tr_args("Transcribe.Failed", {e.text}); },
        [](NoSubtitles) { return std::string(i18n::tr("Transcribe.NoSubtitles")); },
        [](Io const& e) { return i18n::tr_args("Transcribe.NotWritten", {e.detail}); },
        [](ModelMissing const& e) {
            constexpr std::uint64_t megabyte = 1'000'000;
            // Rounded up to whole megabytes: 77'691'713 bytes are told as 78.
            return i18n::tr_args("Transcribe.ModelMissing",
                                 {e.model->name, std::to_string((e.model->size + megabyte - 1) / megabyte)});
        });
}

std::expected<void, TranscriptionError> check_language(std::optional<std::string> const& language) {
    // A binary search needs the list in byte order, with "haw" between "ha" and "he", so a new
    // code must go in its sorted place. Case counts: "fr" passes and "FR" does not. No language at
    // all is fine and means detection.
    if (!language || std::ranges::binary_search(languages, std::string_view(*language))) return {};
    return std::unexpected(Failed{i18n::tr_args("Transcribe.BadLanguage", {*language})});
}

std::expected<fs::path, TranscriptionError> write_subtitles(subtitles::SubtitleDocument document,
                                                            fs::path const& media) {
    for (auto& cue : document.cues) // speech models begin each line with a blank
        cue.text = std::string(text::trim(cue.text));
    // Trimming has to come first: a cue of nothing but blanks is empty only after it. When no cue
    // is left, no file is created.
    std::erase_if(document.cues, [](auto const& cue) { return cue.text.empty(); });
    if (document.cues.empty()) return std::unexpected(NoSubtitles{});
    auto const folder = media.parent_path();
    auto path = folder / files::free_output_name(folder, "transcript.srt");
    if (auto const written = files::create_file(path, subtitles::formats::write_text(document)); !written)
        return std::unexpected(Io{written.error().text()});
    return path;
}

std::expected<fs::path, TranscriptionError> output_name(fs::path const& subtitles, fs::path const& media,
                                                        std::optional<std::string> const& language) {
    TRY(check_language(language));
    // The content goes to disk before the move, so that the final name doesn't appear ahead of the
    // data it stands for.
    if (auto const flushed = platform::flush_to_disk(subtitles); !flushed)
        return std::unexpected(Io{flushed.error().text()});
    auto const stem = path_parts::stem(media).value_or("subtitles");
    for (int attempt = 0; attempt < attempts; ++attempt) {
        // For "fr" the endings run ".fr.srt", ".1.fr.srt", ".2.fr.srt" and so on.
        auto const ending = fmt::format("{}.{}.srt", attempt > 0 ? fmt::format(".{}", attempt) : "",
                                        language.value_or("auto"));
        constexpr std::size_t longest_name = 255; // bytes, on every file system that matters here
        // Only the stem is shortened, so number, language and extension survive: ".1.fr.srt" takes
        // 9 bytes and leaves 246 for the stem. The longest ending, ".999.auto.srt", has 13, so the
        // subtraction can't wrap around.
        auto const name = std::string(text::first_bytes(stem, longest_name - ending.size())) + ending;
        auto candidate = path_parts::with_file_name(media, name);
        // The move itself finds out whether the name is free. A separate test beforehand would let
        // another program take the name in between.
        auto const moved = platform::move_no_replace(subtitles, candidate);
        if (moved) {
            platform::flush_name(candidate);
            return candidate;
        }
        // Only a taken name is worth another number; any other error would come back with each
        // attempt.
        if (moved.error().code != EEXIST) return std::unexpected(Io{moved.error().text()});
    }
    return std::unexpected(Io{std::string(i18n::tr("Transcribe.NoFreeName"))});
}

} // namespace aiselkwin_core::whisper
