/*
 * Finds out on a thread of its own whether a video can be opened, and sends a single Answer
 * through a channel. ffmpeg is looked for unless the question brings it, then the file is probed,
 * then its folder is searched for companions. A failure in either of the first two steps ends the
 * work with its own kind of answer; one in the last does not.
 */
#include "app/ui/player/look_into.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "core/player/tracks.h"
#include "core/subtitles/transcript.h"

namespace AiSelkwin::ui::opening {

using namespace aiselkwin_core;

namespace {

constexpr log::Logger logger{"AiSelkwin::ui::player_view"};

// Without a folder that can be listed, beside and subtitle_files stay empty and the video opens
// all the same.
void look_around(std::filesystem::path const& video, Opened& opened) {
    auto const folder = path_parts::parent(video);
    if (!folder) return;
    auto const names = media::extensions::list_media(*folder);
    if (!names) {
        logger.info("the video's folder cannot be listed ({})", names.error().text());
        return;
    }
    opened.beside = media::extensions::classify(path_parts::display(video.filename()), *names);
    for (auto const& name : opened.beside.included)
        if (subtitles::transcript::subtitle_kind(name))
            opened.subtitle_files.push_back(player::tracks::file_in_folder(*folder, name));
}

Answer answer_to(Question const& question) {
    auto ffmpeg = question.ffmpeg;
    if (!ffmpeg) {
        auto found = ffmpeg::locate::find_ffmpeg(ffmpeg::locate::search_folders(question.ffmpeg_folder));
        if (!found) {
            logger.warn("no ffmpeg to open a video ({})", ffmpeg::locate::text_of(found.error()));
            return NoFfmpeg{};
        }
        ffmpeg = std::move(*found);
    }
    auto probe = ffmpeg::probe::probe_for_player(ffmpeg->ffprobe, question.video);
    if (!probe)
        return Unreadable{
            unreadable_notice(fmt::format("probing {} failed ({})", path_parts::display(question.video),
                                          ffmpeg::probe::text_of(probe.error())))};
    // The location is moved only now, since the probe above still needed its ffprobe.
    Opened opened{.probe = std::move(*probe), .ffmpeg = std::move(*ffmpeg)};
    look_around(question.video, opened);
    return opened;
}

} // namespace

std::expected<Receiver<Answer>, ThreadError> start(Question question, Wake wake) {
    auto [sender, receiver] = channel<Answer>(std::move(wake));
    auto const thread =
        start_thread("player-open", [question = std::move(question), sender = std::move(sender)] {
            sender.send(answer_to(question));
        });
    // If the thread did not start, no answer would ever come, so the caller gets the error instead
    // of a receiver.
    if (!thread) return std::unexpected(thread.error());
    // A structured binding is not moved by a plain return, hence the explicit move.
    return std::move(receiver);
}

std::string unreadable_notice(std::string_view detail) {
    logger.warn("the video cannot be read: {}", detail);
    return std::string(i18n::tr("Player.Unreadable"));
}

} // namespace AiSelkwin::ui::opening
