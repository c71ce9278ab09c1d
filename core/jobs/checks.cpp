/*
 * Decides whether an assembly, a subtitle translation or a cut into segments can get a card, and
 * returns what the card needs. The checks run from cheap to costly: a video must be loaded and the
 * number of paths must fit the action before names, files on disk and formats are looked at. The
 * first failure ends a check, and most reasons are looked up by key in the interface language. The
 * order also protects the code, since later steps take paths by position and rely on the count
 * tested earlier. The last few functions turn player requests and name lists into values or texts.
 */
#include "core/jobs/checks.h"

#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/chat/parser.h"
#include "core/ffmpeg/allow/formats.h"
#include "core/ffmpeg/gate/file_names.h"
#include "core/files.h"
#include "core/i18n.h"
#include "core/safety.h"
#include "core/subtitles/transcript.h"
#include "core/subtitles/translate.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace aiselkwin_core::jobs {

namespace {

namespace fs = std::filesystem;
namespace assemble = ffmpeg::assemble;

std::unexpected<std::string> refuse(std::string_view key) {
    return std::unexpected(std::string(i18n::tr(key)));
}

// The number is shown to the user, so callers count from 1.
std::unexpected<std::string> refuse_input(std::string_view key, std::size_t number) {
    return std::unexpected(i18n::tr_args(key, {std::to_string(number)}));
}

bool leads_up(fs::path const& path) {
    // Compares whole parts of the path: "../a.mp4" is caught, "a..b.mp4" is not.
    return std::ranges::find(path, "..") != path.end();
}

// Such a name means one file of the folder, to ffmpeg too.
bool is_plain_name(std::string_view written) {
    return !leads_up(written) && !ffmpeg::gate::begins_counter(written);
}

bool is_media_input(fs::path const& path) {
    using media::MediaKind;
    auto const kind = media::extensions::kind_of_extension(path);
    auto const allowed = ffmpeg::allow::formats::input_extensions();
    // Both must hold: the extension means video or sound, and ffmpeg is allowed to read it. A
    // picture fails the first test even if the list of input formats has its extension.
    return (kind == MediaKind::Video || kind == MediaKind::Audio) &&
           std::ranges::find(allowed, path_parts::lower_extension(path)) != allowed.end();
}

// None means the count is right. Picture in picture takes exactly two inputs, the other modes 2 to
// 10: 11 give TooMany with 11, and three for Pip give PipNeedsTwo.
std::optional<assemble::AssembleError> wrong_count(chat::Assemble const& action) {
    auto const count = action.inputs.size();
    if (action.mode == chat::AssembleMode::Pip)
        return count == 2 ? std::nullopt : std::optional(assemble::AssembleError(assemble::PipNeedsTwo{}));
    if (count < 2) return assemble::TooFew{};
    if (count > 10) return assemble::TooMany{count};
    return std::nullopt;
}

std::string span_text(assemble::Span const& span) {
    return media::timecode::format_hms_millis(span.start) + "-" +
           media::timecode::format_hms_millis(span.end);
}

} // namespace

std::expected<CheckedAssemble, std::string> check_media_paths(chat::Assemble const& action,
                                                              std::vector<fs::path> const& paths,
                                                              std::optional<fs::path> const& video) {
    if (!video) return refuse("Action.NoVideoNothingWritten");
    // One path for each input and one for the output: three inputs need four paths. This also
    // ensures that there is a last path to take as the output, and that both lists of inputs can
    // be read with one index.
    if (paths.size() != action.inputs.size() + 1) return refuse("Action.PathsNotResolved");
    if (auto const error = wrong_count(action)) return std::unexpected(assemble::text_of(*error));
    CheckedAssemble checked{action, {paths.begin(), paths.end() - 1}, paths.back()};
    for (std::size_t at = 0; at < checked.inputs.size(); ++at) {
        auto const& input = checked.inputs[at];
        // The name as written and the path found for it are tested separately, because either
        // could lead up out of a folder.
        if (!is_plain_name(action.inputs[at]) || leads_up(input))
            return refuse_input("Action.InputPlainName", at + 1);
        if (!files::is_plain_file(input)) return refuse_input("Action.InputMissing", at + 1);
        if (!is_media_input(input)) return refuse_input("Action.InputNotMedia", at + 1);
    }
    // The counter test is repeated on the file name of the resolved path, which is what ffmpeg
    // gets to see.
    if (!is_plain_name(action.output) || ffmpeg::gate::begins_counter(checked.output.filename().native()))
        return refuse("Action.OutputPlainName");
    // Without default encoders for this output, it is no format that the program can assemble
    // into.
    if (!assemble::default_encoders(checked.output))
        return std::unexpected(assemble::text_of(assemble::AssembleError(assemble::NotMediaOutput())));
    // ffmpeg would overwrite a file while still reading it. Paths are compared with same_path and
    // not as text, since one file can be written in several ways.
    if (std::ranges::any_of(checked.inputs,
                            [&](auto const& input) { return safety::same_path(input, checked.output); }))
        return refuse("Action.OutputDiffersFromInputs");
    return checked;
}

std::expected<chat::translation::TranslationRequest, std::string>
check_translation(chat::TranslateSubtitles const& action, std::vector<fs::path> const& paths,
                  std::optional<fs::path> const& video) {
    using subtitles::transcript::subtitle_kind;
    using subtitles::translate::is_language_code;
    if (!video) return refuse("Action.NoVideoNothingWritten");
    // With an output there are two paths, without one just the input. So front() is valid from
    // here on, but back() is the output only once action.output is known to be set.
    if (paths.size() != (action.output ? 2 : 1)) return refuse("Action.PathsNotResolved");
    auto const& input = paths.front();
    if (!is_plain_name(action.input)) return refuse("Action.InputInFolderPlain");
    if (!files::is_plain_file(input)) return refuse("Action.SubtitleMissing");
    if (!subtitle_kind(input)) return refuse("Action.InputNotSubtitle");
    if (!is_language_code(action.target_language)) return refuse("Action.InvalidTargetLanguage");
    if (action.source_language && !is_language_code(*action.source_language))
        return refuse("Action.InvalidSourceLanguage");
    chat::translation::TranslationRequest request{.input = input, .target_language = action.target_language};
    // Without an output the request leaves its output unset. This return must come before back()
    // is read, which would otherwise be the input again.
    if (!action.output) return request;

    auto const& output = paths.back();
    std::error_code error;
    if (!is_plain_name(*action.output)) return refuse("Action.OutputPlainName");
    if (!chat::parser::is_subtitle_output_name(output)) return refuse("Action.OutputSubtitleName");
    // The subtitles keep their format. The input's kind is known by now, so an output without a
    // kind differs from it and is refused as well.
    if (subtitle_kind(output) != subtitle_kind(input)) return refuse("Action.OutputSameFormat");
    if (safety::same_path(input, output)) return refuse("Action.OutputDiffersFromInput");
    // Looks at the link itself and not at its target, so a link that leads nowhere also counts as
    // existing. Unlike a batch, a translation does not replace files.
    if (fs::exists(fs::symlink_status(output, error))) return refuse("Action.OutputExistsNotOverwritten");
    request.output = output;
    return request;
}

std::expected<PreparedSegments, std::string> prepare_edit_segments(chat::EditSegments const& action,
                                                                   fs::path const& output,
                                                                   ffmpeg::probe::MediaInfo const* film) {
    // Spans are worked out against the film's length, so a film not yet probed, or one of length
    // zero, cannot be cut.
    if (!film || film->duration.is_zero()) return refuse("Action.MediaNotProbed");
    if (film->path.native().find_first_of("\r\n") != std::string::npos)
        return std::unexpected(
            "the video's path holds a line break, which keeps ffmpeg from reading single passages: "
            "rename it first");
    auto const video = ffmpeg::probe::media_kinds(*film);
    std::vector<assemble::Span> segments;
    for (auto const& segment : action.segments)
        segments.push_back({segment.start, segment.end});
    auto const mode = action.mode == chat::SegmentMode::Keep ? assemble::SegmentsMode::Keep
                                                             : assemble::SegmentsMode::Remove;
    // Whichever mode was asked for, the result is the list of spans that stay. Title, length and
    // summary below are built from it, which is why the summary says "keep" for Remove too.
    auto const kept = assemble::kept_spans(mode, segments, video.duration, video.has_video, video.has_audio);
    if (!kept) return std::unexpected(assemble::text_of(kept.error()));
    // The command is built with the reel before the reel is moved into the result; after the move
    // it could no longer be used here.
    auto reel = assemble::reel_of(*kept, *film);
    auto const arguments = assemble::segments_command(*kept, reel, *film, output);
    if (!arguments) return std::unexpected(assemble::text_of(arguments.error()));

    // The output's length, not the film's: kept spans of 2 s and 5 s give 7 s.
    auto const length = assemble::sum_durations(*kept);
    auto const title =
        i18n::tr_args("Card.EditSegmentsTitle",
                      {std::to_string(kept->size()), media::timecode::format_hms(length.whole_seconds())});
    std::vector<std::string> spans;
    for (auto const& span : *kept)
        spans.push_back(span_text(span));
    // The title with the number of passages and their length stands in only when the action
    // brought no description. action.output keeps the name as written, output the resolved path.
    return PreparedSegments{
        .command = {.action = {.arguments = *arguments,
                               .output = action.output,
                               .description = action.description.value_or(title)},
                    .output = output,
                    .kept = *kept,
                    .reel = std::move(reel),
                    .length = length},
        .summary = fmt::format("edit_segments keep {} -> {}", fmt::join(spans, ", "), action.output)};
}

std::string select_track(std::string_view kind_key, std::int64_t index, std::size_t tracks) {
    auto const asked = std::to_string(index);
    // Must come first: with no tracks, tracks - 1 below would wrap around to a huge number. Tracks
    // count from 0, so of three the highest index named is 2. Whether the index is really out of
    // range is for the caller to test.
    if (tracks == 0) return i18n::tr_args("Action.TrackIndexNoTracks", {asked, i18n::tr(kind_key)});
    return i18n::tr_args("Action.TrackIndexOutOfRange",
                         {asked, i18n::tr(kind_key), std::to_string(tracks - 1)});
}

std::optional<Duration> seconds_to_duration(std::optional<double> seconds) {
    if (!seconds) return aiselkwin_core::seconds(10);
    // Zero, negative values and NaN fail the comparison and give none. of_seconds may give none as
    // well, for a number that it cannot hold.
    return *seconds > 0 ? Duration::of_seconds(*seconds) : std::nullopt;
}

std::string format_list(std::vector<std::string> const& names) {
    // The leading space lets a caller append the result to a sentence without testing for an empty
    // list.
    return names.empty() ? "" : fmt::format(" ({})", fmt::join(names, ", "));
}

} // namespace aiselkwin_core::jobs
