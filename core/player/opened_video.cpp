#include "core/player/opened_video.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/media/video_key.h"
#include "core/player/tracks.h"
#include "core/subtitles/transcript.h"

#include <fmt/format.h>
#include <system_error>
#include <utility>

namespace aiselkwin_core::player {

namespace {

namespace fs = std::filesystem;

constexpr log::Logger logger{"aiselkwin_core::player::opened_video"};

bool is_file(fs::path const& path) {
    std::error_code error;
    auto const type = fs::status(path, error).type();
    return !error && type != fs::file_type::not_found && type != fs::file_type::directory;
}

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

} // namespace

bool same_film(OpenedVideo const* one, OpenedVideo const* other) {
    if (!one || !other) return one == other;
    return path_parts::same(one->path(), other->path());
}

opening::Answer opening::open(Question const& question, Sender<IsThere> const& progress) {
    if (!is_file(question.video)) return IsMissing{};
    progress.send({});
    auto ffmpeg = question.ffmpeg;
    if (!ffmpeg) {
        auto found = ffmpeg::locate::find_ffmpeg(ffmpeg::locate::search_folders(question.ffmpeg_folder));
        if (!found) {
            logger.warn("no ffmpeg to open a video ({})", ffmpeg::locate::text_of(found.error()));
            return NoFfmpeg{};
        }
        ffmpeg = *std::move(found);
    }
    auto probe = ffmpeg::probe::probe_for_player(ffmpeg->ffprobe, question.video);
    if (!probe)
        return Unreadable{fmt::format("probing {} failed ({})", path_parts::display(question.video),
                                      ffmpeg::probe::text_of(probe.error()))};
    auto const display = ffmpeg::probe::display_size(probe->info);
    if ((display.width == 0 || display.height == 0) && probe->info.audio_tracks.empty())
        return NothingToPlay{};
    OpenedVideo video{.media = std::move(probe->info),
                      .picture_end = probe->picture_end,
                      .ffmpeg = *std::move(ffmpeg),
                      .folder = path_parts::parent(question.video),
                      .storage_key = chat::history_store::video_key(question.video)};
    look_around(video);
    return std::make_shared<OpenedVideo const>(std::move(video));
}

} // namespace aiselkwin_core::player
