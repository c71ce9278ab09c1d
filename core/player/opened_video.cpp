/*
 * Finds out what must be known before a film can be played, and answers with a shared, constant
 * record or with the reason why there is none. open() leads through the steps: is the file there,
 * which ffmpeg serves, what does ffprobe say, what lies beside the film. The search for ffmpeg may
 * already bring a probe along, which open() then uses instead of asking again. The remaining
 * functions compare two opened films or derive the decoding request from the probed facts.
 */
#include "core/player/opened_video.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/media/video_key.h"
#include "core/player/tracks.h"
#include "core/runtime.h"
#include "core/subtitles/transcript.h"

#include <expected>
#include <fmt/format.h>
#include <system_error>
#include <utility>

namespace aiselkwin_core::player {

namespace {

namespace fs = std::filesystem;

constexpr log::Logger logger{"aiselkwin_core::player::opened_video"};

// Needs video.media to be filled, because path() reads from it. A folder that cannot be listed
// does not stop the film from opening: beside and subtitle_files just stay empty.
void look_around(OpenedVideo& video) {
    if (!video.folder) return;
    auto const names = media::extensions::list_media(*video.folder);
    if (!names) {
        logger.info("the video's folder cannot be listed ({})", names.error().text());
        return;
    }
    video.beside = media::extensions::classify(path_parts::display(video.path().filename()), *names);
    for (auto const& name : video.beside.included)
        if (subtitles::transcript::subtitle_kind(name))
            video.subtitle_files.push_back(tracks::file_in_folder(*video.folder, name));
}

using Probe = std::expected<ffmpeg::probe::PlayerProbe, ffmpeg::probe::ProbeError>;
using Found = std::expected<ffmpeg::locate::FfmpegLocation, ffmpeg::locate::LocateError>;

// Both programs are asked for their versions before they count as found. That takes as long as looking into
// the film, so it happens at the same time, with the ffprobe that will most likely be the one.
std::optional<ffmpeg::locate::FfmpegLocation> search_and_probe(opening::Question const& question,
                                                               std::optional<Probe>& probe) {
    auto const search = ffmpeg::locate::search_folders(question.ffmpeg_folder);
    runtime::Inquiry<Found> finding(
        "ffmpeg-search", [search](CancelToken const&) { return ffmpeg::locate::find_ffmpeg(search); });
    auto const likely = ffmpeg::locate::likely_location(search);
    // Runs on the calling thread while the inquiry searches, so the wait is about that of the
    // slower one, not the sum of both.
    if (likely) probe = ffmpeg::probe::probe_for_player(likely->ffprobe, question.video);
    // An inquiry that gives no answer is treated like a failed search.
    auto found = finding.answer().value_or(std::unexpected(ffmpeg::locate::LocateError{}));
    if (!found) {
        logger.warn("no ffmpeg to open a video ({})", ffmpeg::locate::text_of(found.error()));
        return std::nullopt;
    }
    // A probe counts only if it was made with the ffprobe that the search settled on. If the
    // likely one was A and the search found B, the result of A is dropped and open() probes again
    // with B.
    if (!likely || likely->ffprobe != found->ffprobe) probe.reset();
    return *std::move(found);
}

opening::Answer opened(opening::Question const& question, ffmpeg::locate::FfmpegLocation ffmpeg,
                       Probe probe) {
    using namespace opening;
    if (!probe)
        return Unreadable{fmt::format("probing {} failed ({})", path_parts::display(question.video),
                                      ffmpeg::probe::text_of(probe.error()))};
    // Taken before the probe's info is moved into the video below. A missing picture size alone is
    // no obstacle: with at least one audio track the film still opens as sound.
    auto const display = ffmpeg::probe::display_size(probe->info);
    if ((display.width == 0 || display.height == 0) && probe->info.audio_tracks.empty())
        return NothingToPlay{};
    OpenedVideo video{.media = std::move(probe->info),
                      .picture_end = probe->picture_end,
                      .is_plain = probe->is_plain,
                      .ffmpeg = std::move(ffmpeg),
                      .folder = path_parts::parent(question.video),
                      .storage_key = chat::history_store::video_key(question.video)};
    look_around(video);
    return std::make_shared<OpenedVideo const>(std::move(video));
}

} // namespace

VideoPipeRequest pictures_of(ffmpeg::probe::MediaInfo const& media, fs::path ffmpeg) {
    auto const display = ffmpeg::probe::display_size(media);
    // For a film turned by a quarter, the height of the stored picture is the width on display.
    // One stored as 1920x1080 and shown as 1080x1920 thus gives matrix_of() 1080, the same as
    // without the rotation.
    bool const lies = media.rotation == 90 || media.rotation == 270;
    auto const rate = video_frame::exact_rate(media.uneven_rate ? media.uneven_rate : media.frame_rate);
    return {.ffmpeg = std::move(ffmpeg),
            .source = media.path,
            .frame_rate = rate,
            .delay = media.video_delay,
            .clock = media.clock,
            .matrix = video_frame::matrix_of(media.color_space, lies ? display.width : display.height),
            .decoder_threads = video_pipe::threads_for(display.width, display.height, rate),
            .has_sound = !media.audio_tracks.empty()};
}

// Two null pointers are the same, a null and a film are not; only two films have their paths
// compared.
bool same_film(OpenedVideo const* one, OpenedVideo const* other) {
    if (!one || !other) return one == other;
    return path_parts::same(one->path(), other->path());
}

// Both the paths and the storage keys, read as paths, must have the same parent. Two films side by
// side whose keys lie in different folders do not count as together, and neither does a null.
bool lie_together(OpenedVideo const* one, OpenedVideo const* other) {
    auto const same_folder = [](fs::path const& a, fs::path const& b) {
        return path_parts::same(a.parent_path(), b.parent_path());
    };
    return one && other && same_folder(one->path(), other->path()) &&
           same_folder(one->storage_key, other->storage_key);
}

// status() follows links, so a link to a directory is refused like the directory itself, and one
// that leads nowhere counts as not there.
bool opening::is_there(fs::path const& video) {
    std::error_code error;
    auto const type = fs::status(video, error).type();
    return !error && type != fs::file_type::not_found && type != fs::file_type::directory;
}

opening::Answer opening::open(Question const& question, Sender<IsThere> const& progress) {
    if (!is_there(question.video)) return IsMissing{};
    // Sent before the slow part, and not at all for a missing film.
    progress.send({});
    std::optional<Probe> probe;
    auto ffmpeg = question.ffmpeg;
    if (!ffmpeg) {
        ffmpeg = search_and_probe(question, probe);
        if (!ffmpeg) return NoFfmpeg{};
    }
    // Still empty when ffmpeg was known beforehand, when there was no likely place to try, or when
    // the search chose another ffprobe. From here on the probe holds a result or an error, which
    // the dereferences below rely on.
    if (!probe) probe = ffmpeg::probe::probe_for_player(ffmpeg->ffprobe, question.video);
    // A disk that slept, or is far away, has given a part by now: a second look is quicker.
    if (!*probe && std::holds_alternative<ffmpeg::probe::DidNotAnswer>(probe->error()))
        probe = ffmpeg::probe::probe_for_player(ffmpeg->ffprobe, question.video);
    return opened(question, *std::move(ffmpeg), *std::move(probe));
}

} // namespace aiselkwin_core::player
