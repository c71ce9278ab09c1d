#include "app/ui/player/player_view.h"

#include "app/ui/player/loaded_video.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "core/subtitles/transcript.h"

#include <algorithm>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

void PlayerView::request_open(OpenRequest request) {
    if (!previewing)
        previous_video = loaded_      ? std::optional(loaded_->media.path)
                         : requested_ ? std::optional(requested_->video)
                                      : std::nullopt;
    close_video();
    if (sound_.renew()) requests.sound_wanted = true;
    notice_.reset();
    waiting_.reset();

    auto const* const known = std::get_if<FfmpegSetup::Location>(&ffmpeg_setup.presence());
    auto answer = opening::start({.video = request.video,
                                  .ffmpeg = known ? std::optional(*known) : std::nullopt,
                                  .ffmpeg_folder = request.ffmpeg_folder},
                                 wake_);
    requested_ = std::move(request);
    if (answer) {
        opening_ = std::move(*answer);
    } else {
        opening_.reset();
        requested_.reset();
        notice_ = opening::unreadable_notice("no opening thread: " + answer.error().detail);
    }
    wake_();
}

void PlayerView::poll_opening() {
    if (!opening_) return;
    auto answer = opening_->try_receive();
    if (!answer && answer.error() == Nothing::Yet) return;
    opening_.reset();
    auto request = std::exchange(requested_, std::nullopt).value();
    if (!answer) {
        notice_ = opening::unreadable_notice("the opening thread gave no answer");
    } else if (auto* const opened = std::get_if<opening::Opened>(&*answer)) {
        load(std::move(request), std::move(*opened));
    } else if (auto* const unreadable = std::get_if<opening::Unreadable>(&*answer)) {
        notice_ = std::move(unreadable->notice);
    } else { // the request keeps its commands: a video goes on where it was left, however late it opens
        waiting_ = std::move(request);
        ffmpeg_setup.not_found();
    }
}

void PlayerView::load(OpenRequest request, opening::Opened opened) {
    ffmpeg_setup.found(opened.ffmpeg);
    auto& media = opened.probe.info;
    auto const display = ffmpeg::probe::display_size(media);
    bool const has_picture = display.width > 0 && display.height > 0;
    bool const has_sound = !media.audio_tracks.empty();
    if (!has_picture && !has_sound) {
        notice_ = std::string(i18n::tr("Player.NoVideo"));
        return;
    }
    auto const stored_height = media.rotation == 90 || media.rotation == 270 ? display.width : display.height;
    Playback::Film film{.media = {.ffmpeg = opened.ffmpeg.ffmpeg,
                                  .source = media.path,
                                  .duration = media.duration,
                                  .picture_end = opened.probe.picture_end,
                                  .frame_rate = player::video_frame::exact_rate(media.frame_rate),
                                  .has_sound = has_sound,
                                  .has_picture = has_picture},
                        .matrix = player::video_frame::matrix_of(media.color_space, stored_height)};
    auto tracks = player::tracks::of(media);
    loaded_.reset(
        new LoadedVideo{.media = std::move(media),
                        .ffmpeg = std::move(opened.ffmpeg),
                        .shown_size = {static_cast<float>(display.width), static_cast<float>(display.height)},
                        .playback = Playback(std::move(film), sound_.link(), highest_generation_, wake_),
                        .tracks = std::move(tracks),
                        .beside = std::move(opened.beside)});
    for (auto const& file : opened.subtitle_files)
        loaded_->tracks.find_or_add_file(file);
    if (markers_folder_)
        loaded_->markers = player::markers::read_markers_file(*markers_folder_, request.video);
    loaded_->suggest();

    if (auto const subtitle = default_subtitle(request.video))
        commands_.push_back(transport::Subtitle{subtitle});
    auto const last_picture = media.duration - loaded_->playback.controller().start_of_frame(1);
    for (auto& command : request.commands_after_open) {
        // A video that was left at its end begins anew.
        auto* const seek = std::get_if<transport::Seek>(&command);
        if (seek && has_picture && !loaded_->duration().is_zero() && seek->to > last_picture) seek->to = {};
        commands_.push_back(std::move(command));
    }
    requests.just_opened = true;
    sheet_wanted_ = has_picture;
}

std::optional<std::size_t> PlayerView::default_subtitle(Path const& video) {
    auto choice = loaded_->tracks.find_file(video);
    if (previewing) return choice;
    for (auto const& [owner, file] : std::exchange(remembered_subtitles_, {}))
        if (path_parts::same(owner, video))
            if (auto const track = loaded_->tracks.find_or_add_file(file)) choice = track;
    return choice;
}

void PlayerView::close_video() {
    bar_.timeline_marks.clear();
    bar_.drag.reset();
    bar_.sheet.reset();
    if (sheets_) sheets_->cancel_pending();
    sheet_wanted_ = false;
    commands_.clear();
    if (loaded_)
        highest_generation_ = std::max(highest_generation_, loaded_->playback.controller().generation());
    loaded_.reset();
}

void PlayerView::unload_video(std::optional<std::string> notice) {
    close_video();
    remembered_subtitles_.clear();
    opening_.reset();
    requested_.reset();
    waiting_.reset();
    notice_ = std::move(notice);
}

void PlayerView::expect_video(Path video) {
    unload_video();
    requested_ = OpenRequest{.video = std::move(video)};
}

OpenStatus PlayerView::open_status() const {
    if (notice_) return open_status::Failed{*notice_};
    if (requested_) return open_status::Opening{};
    if (loaded_) {
        if (loaded_->playback.awaits_first_picture()) return open_status::Opening{};
        return open_status::Loaded{};
    }
    if (std::holds_alternative<FfmpegSetup::NotFound>(ffmpeg_setup.presence()))
        return open_status::Failed{std::string(i18n::tr("Player.FfmpegMissing"))};
    return open_status::Empty{};
}

bool PlayerView::load_subtitle_file(Path const& file, std::optional<Path> const& made_for) {
    if (!subtitles::transcript::subtitle_kind(file)) return false;
    auto const belongs_to = [&](Path const& video) {
        return !made_for || path_parts::same(*made_for, video);
    };
    if (loaded_ && !previewing) {
        if (!belongs_to(loaded_->media.path)) return false;
        loaded_->select_subtitle(loaded_->tracks.find_or_add_file(file), wake_);
        wake_();
        return true;
    }
    std::optional<Path> video;
    if (previewing)
        video = previous_video;
    else if (requested_)
        video = requested_->video;
    if (video && belongs_to(*video)) remembered_subtitles_.push_back({*video, file});
    return false;
}

void PlayerView::set_timeline_marks(Path const& video, std::vector<TimelineMark> marks) {
    if (!loaded_ || !path_parts::same(video, loaded_->media.path)) return;
    std::erase_if(marks, [&](TimelineMark const& mark) { return mark.start > loaded_->duration(); });
    std::ranges::stable_sort(marks, {}, &TimelineMark::start);
    bar_.timeline_marks = std::move(marks);
    bar_.drag.reset();
}

} // namespace AiSelkwin::ui
