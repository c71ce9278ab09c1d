// read_transcript: what is said in the video, from a subtitle file beside it.

#include "core/base/json.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/chat/perception/tools.h"
#include "core/safety.h"
#include "core/subtitles/ops.h"
#include "core/subtitles/transcript.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::perception {

namespace {

namespace fs = std::filesystem;

// Used for errors while looking at the file, while loading it, and for an exception on the way, so
// the model gets one wording for all of them.
constexpr std::string_view unreadable = "error: the subtitle file could not be read";
constexpr std::string_view wrong_extension = "error: file must be a .srt, .vtt, .ass or .ssa file";

// A std::unexpected converts to an OrAnswer of any type, so functions with different results can
// all return through this.
std::unexpected<std::string> refused(std::string_view answer) {
    return std::unexpected(std::string(answer));
}

// Gives nothing when the argument is absent. Only a string is accepted: a number or a list is
// refused with the caller's own text, which names the argument.
OrAnswer<std::optional<std::string>> optional_text(Json const& arguments, std::string_view key,
                                                   std::string_view refusal) {
    auto const* const value = json::member(arguments, key);
    if (!value || value->is_null()) return std::nullopt;
    if (!value->is_string()) return refused(refusal);
    return json::as_text(value);
}

// Looks at each part, not only the last: "subs/.cache/a.srt" is hidden because of its folder. The
// parts "." and ".." begin with a dot too but hide nothing, so they pass; whether the path stays
// in the video's folder is for resolve_in_folder to say.
bool has_hidden_part(fs::path const& path) {
    return std::ranges::any_of(path, [](fs::path const& part) {
        return part.native().starts_with('.') && part != "." && part != "..";
    });
}

// Folders that the user chose are for what the model writes: it reads only beside the video.
OrAnswer<fs::path> resolve_transcript_file(fs::path const& video, std::string const& name) {
    // The name comes from the model, so it is first resolved against the video's folder, and the
    // later tests look at the result.
    auto const path = safety::resolve_in_folder(video, name, safety::Folders::OfTheVideo);
    // Each case has to return: after the switch *path is read, which holds nothing when the name
    // was refused. A new PathRefusal value needs a case here.
    if (!path) switch (path.error()) {
        case safety::PathRefusal::LoadedVideo:
            return refused("error: file names the video itself, not a subtitle file");
        case safety::PathRefusal::NoName:
            return refused("error: file is empty");
        case safety::PathRefusal::NoVideo:
        case safety::PathRefusal::NotAllowed:
            return refused("error: file must be a subtitle file of the video's folder");
        }
    // Looks at the name as written, for hidden folders in it, and at the file it resolved to,
    // which may be called something else. A path without a file name counts as "." and is refused
    // as well.
    if (has_hidden_part(name) || path_parts::file_name(*path).value_or(".").starts_with('.'))
        return refused("error: file must name a visible file of the video's folder");
    if (!subtitles::transcript::subtitle_kind(*path)) return refused(wrong_extension);
    return *path;
}

// A file that the model names goes first, and a refusal of it is final: no other file is read in
// its place. Without a name the default beside the video is taken, and failing that the answer
// tells the model how to get one.
OrAnswer<fs::path> choose_file(PerceptionContext const& context, std::optional<std::string> const& name) {
    if (name) return resolve_transcript_file(context.video, *name);
    auto file = subtitles::transcript::default_transcript_file(context.video);
    if (file) return *std::move(file);
    // The value goes into ffmpeg's 0:s:N, which counts subtitle streams only, from 0. With 1 and a
    // video film.mkv, the model is told to map 0:s:1 and to write "film.srt".
    if (context.own_text)
        return refused(
            fmt::format("error: no subtitle file next to the video, but subtitles in it: propose an ffmpeg "
                        "action with the arguments -map 0:s:{} -c:s srt and the output \"{}.srt\", which "
                        "takes a second, and read them once the user has run it",
                        *context.own_text, path_parts::stem(context.video).value_or("subtitles")));
    return refused(
        "error: no subtitle file next to the video; name one with \"file\" or run transcribe first");
}

// Runs before the file is loaded, so that nothing huge is read into memory. A file of exactly 4
// MiB, 4194304 bytes, still passes.
OrAnswer<void> check_size(fs::path const& path) {
    constexpr std::uintmax_t mebibyte = 1024 * 1024;
    constexpr std::uintmax_t largest = 4 * mebibyte;
    // With an error code these calls report a failure instead of throwing, so it can be answered
    // here.
    std::error_code error;
    auto const status = fs::status(path, error);
    if (error) return refused(unreadable);
    // Must come before the size is asked for: a folder or a pipe has no useful size, and reading a
    // pipe could wait without end.
    if (!fs::is_regular_file(status)) return refused("error: the subtitle file is not a regular file");
    auto const size = fs::file_size(path, error);
    if (error) return refused(unreadable);
    if (size > largest)
        return refused(fmt::format("error: the subtitle file is larger than {} MiB", largest / mebibyte));
    return {};
}

// Two kinds of error get the same words as the checks made before loading; the others bring their
// own text, which needs the "error: " that answers to the model begin with.
std::string transcript_error_text(subtitles::SubtitleError const& error) {
    if (std::holds_alternative<subtitles::UnknownFormat>(error)) return std::string(wrong_extension);
    if (std::holds_alternative<subtitles::Io>(error)) return std::string(unreadable);
    return "error: " + subtitles::text_of(error);
}

// Carries the file's name along with its content, because the path is chosen inside read_subtitles
// and the answer says which file was read.
struct Transcript {
    subtitles::ParsedSubtitles subtitles;
    std::string file_name;
};

// Everything that touches the disk, as one piece of work: choosing, checking, then loading. The
// first step that refuses gives the answer.
OrAnswer<Transcript> read_subtitles(PerceptionContext const& context,
                                    std::optional<std::string> const& name) {
    auto const path = TRY(choose_file(context, name));
    TRY(check_size(path));
    auto loaded = subtitles::ops::load(path);
    if (!loaded) return std::unexpected(transcript_error_text(loaded.error()));
    return Transcript{*std::move(loaded), path_parts::display(path.filename())};
}

} // namespace

// Reads all the arguments before the disk is touched, so a wrong one is answered at once. It takes
// no budget: reading a transcript is not charged.
OrAnswer<PerceptionAnswer> read_transcript(PerceptionContext const& context, Json const& arguments) {
    auto const file = TRY(optional_text(
        arguments, "file", "error: file must be the name of a subtitle file of the video's folder"));
    subtitles::transcript::TranscriptRequest request;
    request.start = TRY(request_time(arguments, "start"));
    request.end = TRY(request_time(arguments, "end"));
    request.search = TRY(optional_text(arguments, "query", "error: query must be a string"));

    // An exception while reading becomes the "could not be read" answer instead of ending the
    // turn.
    auto const transcript =
        TRY(completed("transcript thread", unreadable, [&] { return read_subtitles(context, file); }));
    // The file is parsed anew on each call, and as a whole; the range and the search words come
    // into play only here.
    return PerceptionAnswer{.text = subtitles::transcript::format_transcript_answer(
                                transcript.subtitles, transcript.file_name, request)};
}

} // namespace aiselkwin_core::chat::perception
