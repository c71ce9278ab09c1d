/*
 * Turns a probed film's streams and the subtitle files beside it into a list of tracks, loads
 * their cues and looks up the words for a position. `of` builds the lists; `select_subtitle` then
 * names the source that still has to be loaded, `extract_subtitle_track` reads it through an
 * ffmpeg pipe or from disk, and `store_cues` files the result under the track's index. From then
 * on `cue_at` can answer. The selection is an index into `subtitles`, read without a bounds check,
 * so whatever shortens or reorders that list has to correct it too.
 */
#include "core/player/tracks.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/confined_input.h"
#include "core/player/pipe_run.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/ops.h"
#include "core/subtitles/transcript.h"

#include <algorithm>
#include <array>

namespace aiselkwin_core::player {

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::tracks"};

// Upper and lower case count as equal here, so "Film.SRT" and "film.mkv" give the same stem.
// Nothing when the path has no stem.
std::optional<std::string> comparable_stem(std::filesystem::path const& path) {
    auto const stem = path_parts::stem(path);
    return stem ? std::optional(text::to_lower(text::with_replacements(*stem))) : std::nullopt;
}

} // namespace

std::optional<TrackSource> Tracks::select_subtitle(std::optional<std::size_t> choice) {
    // An index past the end counts as no choice. `cue_at` and `burnt_in` rely on this when they
    // index the list.
    selected_subtitle = choice && *choice < subtitles.size() ? choice : std::nullopt;
    if (!selected_subtitle) return std::nullopt;
    auto const& track = subtitles[*selected_subtitle];
    if (track.cues || std::holds_alternative<EmbeddedBitmap>(track.source)) return std::nullopt;
    return track.source;
}

std::optional<std::string> Tracks::store_cues(std::size_t track, std::expected<Cues, std::string> result) {
    // A result for an index past the end is dropped, its error too, without a log line.
    if (track >= subtitles.size()) return std::nullopt;
    if (result) {
        subtitles[track].cues = std::move(*result);
        return std::nullopt;
    }
    logger.warn("the subtitle track {} cannot be shown: {}", track, result.error());
    // Loading takes a while, and another track may have been chosen since: that choice stays.
    if (selected_subtitle == track) selected_subtitle.reset();
    return std::move(result).error();
}

std::optional<std::string> Tracks::cue_at(Duration position) const {
    // Also nothing while the selected track is still being loaded.
    if (!selected_subtitle || !subtitles[*selected_subtitle].cues) return std::nullopt;
    return tracks::find_cue(*subtitles[*selected_subtitle].cues, position);
}

std::optional<std::uint32_t> Tracks::burnt_in() const {
    if (!selected_subtitle) return std::nullopt;
    auto const* const pictures = std::get_if<EmbeddedBitmap>(&subtitles[*selected_subtitle].source);
    return pictures ? std::optional(pictures->stream) : std::nullopt;
}

std::optional<std::size_t> Tracks::find_file(std::filesystem::path const& path) const {
    auto const stem = comparable_stem(path);
    if (!stem) return std::nullopt;
    // The first match in list order wins, and embedded tracks are passed over.
    auto const found = std::ranges::find_if(subtitles, [&](SubtitleTrack const& track) {
        auto const* const file = std::get_if<ExternalFile>(&track.source);
        return file && comparable_stem(file->path) == stem;
    });
    if (found == subtitles.end()) return std::nullopt;
    return static_cast<std::size_t>(found - subtitles.begin());
}

std::optional<std::size_t> Tracks::find_or_add_file(std::filesystem::path const& path) {
    if (!aiselkwin_core::subtitles::transcript::subtitle_kind(path)) return std::nullopt;
    auto const found = std::ranges::find_if(subtitles, [&](SubtitleTrack const& track) {
        auto const* const file = std::get_if<ExternalFile>(&track.source);
        return file && path_parts::same(file->path, path);
    });
    // Taken before the insertion, which may invalidate `found`. For a new file it is the old size:
    // with three tracks and no match it is 3, where the new one then lands.
    auto const index = static_cast<std::size_t>(found - subtitles.begin());
    if (found == subtitles.end())
        subtitles.push_back({.label = path_parts::display(path.filename()), .source = ExternalFile{path}});
    return index;
}

void Tracks::drop_files(std::filesystem::path const& gone) {
    // From the back, so that erasing does not move the tracks still to be visited. The test comes
    // before the decrement, which keeps the unsigned index from wrapping on an empty list.
    for (std::size_t at = subtitles.size(); at-- > 0;) {
        auto const* const file = std::get_if<ExternalFile>(&subtitles[at].source);
        if (!file || !path_parts::is_inside(file->path, gone)) continue;
        subtitles.erase(subtitles.begin() + static_cast<std::ptrdiff_t>(at));
        // The selection follows its track. With 3 selected and files 2 and 4 gone, erasing 4
        // changes nothing and erasing 2 makes it 2. An empty selection compares as neither equal
        // nor greater.
        if (selected_subtitle == at)
            selected_subtitle.reset();
        else if (selected_subtitle > at)
            --*selected_subtitle;
    }
}

namespace tracks {

namespace {

// "2 · fr · Commentary"
std::string label_of(std::size_t position, ffmpeg::probe::MediaTrack const& track) {
    auto label = std::to_string(position + 1);
    if (track.language) label += " · " + *track.language;
    // The codec stands in for a missing title: the second track, with neither language nor title,
    // becomes "2 · subrip".
    if (auto const& name = track.title ? track.title : track.codec) label += " · " + *name;
    return label;
}

std::optional<TrackSource> source_of(std::uint32_t stream, ffmpeg::probe::MediaTrack const& track) {
    constexpr std::string_view texts[] = {"srt", "text", "subrip", "webvtt", "mov_text"};
    auto const codec = track.codec.value_or("");
    if (codec == "ass" || codec == "ssa") return EmbeddedText{stream, subtitles::SubtitleFormat::Ass};
    // Keeps the default format, SubRip, so `extract_stream` has ffmpeg convert all of these to
    // "srt".
    if (std::ranges::count(texts, codec) > 0) return EmbeddedText{stream};
    if (track.shows_pictures()) return EmbeddedBitmap{stream};
    return std::nullopt;
}

Cues shown_cues(subtitles::ParsedSubtitles const& parsed) {
    return subtitles::ops::display_cues(parsed.document.cues, parsed.document.format);
}

std::expected<Cues, std::string> load_file(std::filesystem::path const& path) {
    auto const parsed = subtitles::ops::load(path);
    if (!parsed) return std::unexpected(subtitles::text_of(parsed.error()));
    auto cues = shown_cues(*parsed);
    // A file without a single cue is a failure, whereas `extract_stream` hands back an empty list
    // as a success.
    if (cues.empty()) return std::unexpected("no line of the file can be read");
    return cues;
}

// A stream's few kilobytes need no file on the way.
std::expected<Cues, std::string> extract_stream(EmbeddedText const& track,
                                                std::filesystem::path const& executable,
                                                std::filesystem::path const& film, CancelToken const& stop) {
    // Serves as the name of both the encoder and the container. For stream 1 as SubRip the output
    // options are "-map 0:s:1 -c:s srt -f srt pipe:1".
    std::string const format = track.format == subtitles::SubtitleFormat::Ass ? "ass" : "srt";
    auto const failed = [](std::string_view reason) {
        return std::unexpected(fmt::format("the subtitle track could not be extracted: {}", reason));
    };
    auto arguments = ffmpeg::confined_input(film, {"-nostdin", "-hide_banner", "-loglevel", "error"});
    for (auto const& argument :
         {std::string("-map"), fmt::format("0:s:{}", track.stream), std::string("-c:s"), format,
          std::string("-f"), format, std::string("pipe:1")})
        arguments.push_back(argument);
    auto child = process::spawn_child(pipe_run::command(executable, std::move(arguments)));
    if (!child) return failed(child.error().text());
    std::string text;
    auto const failure = pipe_run::read_to_end(
        std::move(*child), "subtitles",
        [&text](platform::Descriptor const& output) -> std::expected<void, process::SystemError> {
            std::array<std::byte, 65536> piece;
            // A count of zero is the end of the output.
            while (auto const count = TRY(platform::read_some(output, piece)))
                text.append(reinterpret_cast<char const*>(piece.data()), count);
            return {};
        },
        stop);
    // Checked before parsing, so that text cut off by a failure is not taken for the whole track.
    if (failure) return failed(*failure);
    auto parsed = subtitles::formats::parse(text, track.format);
    if (track.format == subtitles::SubtitleFormat::Ass) {
        // Of a file with other fields than usual, mkvmerge rewrites the lines and ffmpeg doesn't. Both keep its header.
        auto usual = subtitles::formats::parse(text::replace_all(text, "\nFormat:", "\n;"), track.format);
        // One skipped line is enough to keep the first reading, which follows the header's own
        // fields. Otherwise this one replaces it, even if the first had failed.
        if (usual && usual->skipped == 0) parsed = std::move(usual);
    }
    if (!parsed) return failed(subtitles::text_of(parsed.error()));
    return shown_cues(*parsed);
}

} // namespace

Tracks of(ffmpeg::probe::MediaInfo const& film) {
    Tracks tracks;
    for (std::uint32_t i = 0; i < film.audio_tracks.size(); ++i)
        tracks.audio.push_back({.label = label_of(i, film.audio_tracks[i]), .stream = i});
    // `i` also counts the streams that are left out, as ffmpeg's "0:s:" does. If the second of
    // three cannot be shown, the third sits at index 1 with stream 2 and a label that begins with
    // "3".
    for (std::uint32_t i = 0; i < film.subtitle_tracks.size(); ++i)
        if (auto const source = source_of(i, film.subtitle_tracks[i]))
            tracks.subtitles.push_back({.label = label_of(i, film.subtitle_tracks[i]), .source = *source});
    return tracks;
}

std::optional<std::string> find_cue(Cues const& cues, Duration position) {
    auto const now = position.milliseconds();
    std::optional<std::string> shown;
    for (auto const& cue : cues) {
        // Relies on the cues being sorted by start: no later one can have begun.
        if (cue.start_ms > now) break;
        // The end is exclusive, and a later cue may still be running. With cues from 1000 to 3000
        // and 2000 to 4000, 2500 shows both on separate lines and 3000 only the second.
        if (cue.end_ms <= now) continue;
        shown = shown ? *shown + "\n" + cue.text : cue.text;
    }
    return shown;
}

std::expected<Cues, std::string> extract_subtitle_track(TrackSource const& source,
                                                        std::filesystem::path const& ffmpeg,
                                                        std::filesystem::path const& film,
                                                        CancelToken const& stop) {
    using Result = std::expected<Cues, std::string>;
    // For an external file only its path matters; the token is not consulted.
    return match(
        source, [&](EmbeddedText const& text) { return extract_stream(text, ffmpeg, film, stop); },
        [](EmbeddedBitmap const&) -> Result {
            return std::unexpected("a bitmap subtitle carries pictures, never text");
        },
        [](ExternalFile const& file) { return load_file(file.path); });
}

std::filesystem::path file_in_folder(std::filesystem::path const& folder, std::string_view name) {
    auto const joined = folder / name;
    std::error_code error;
    if (std::filesystem::exists(joined, error)) return joined;
    // Looks for the entry whose name, once made displayable, reads like `name`. The error code
    // makes an unreadable folder end the search instead of throwing.
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
        if (text::with_replacements(entry->path().filename().native()) == name) return entry->path();
    // Nothing matched: the caller gets a path that may not exist.
    return joined;
}

} // namespace tracks

} // namespace aiselkwin_core::player
