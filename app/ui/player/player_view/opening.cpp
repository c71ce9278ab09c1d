/*
 * Brings a film into the player and takes it out again. request_open keeps the request in opening_
 * and asks a thread for the answer; once the file is known to be there, make_room clears the old
 * film away, and finish_opening then loads the new one or records why it cannot. Both of these do
 * nothing when opening_ is empty, so emptying it is how an opening is given up. A film that a
 * preview pushed aside lives on in interrupted_, and subtitles that come while it is away are
 * remembered until it loads.
 */
#include "app/ui/player/player_view.h"

#include "app/ui/player/comparison.h"
#include "app/ui/player/loaded_video.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "core/subtitles/transcript.h"

#include <algorithm>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

namespace {
constexpr log::Logger logger{"AiSelkwin::ui::player_view"};
}

// The old film is left loaded here. It goes only when the thread reports that the file is there
// and make_room runs.
void PlayerView::request_open(OpenRequest request) {
    waiting_.reset();
    close_comparison();
    if (sound_.renew()) wish(session::wish::RenewSound{});
    auto const* const known = ffmpeg_->location();
    player::opening::Question question{.video = request.video,
                                       .ffmpeg = known ? std::optional(*known) : std::nullopt,
                                       .ffmpeg_folder = request.ffmpeg_folder};
    if (!known && !ffmpeg_->searching_since()) // it may have been installed since
        ffmpeg_->start_locate(ffmpeg::locate::search_folders(request.ffmpeg_folder));
    // The request is moved only now, after the question and the ffmpeg search have taken what they
    // need from it.
    opening_ = Opening{.request = std::move(request)};
    auto ahead = std::exchange(ahead_, nullptr);
    // Work done ahead counts only for this very video. ahead_ is emptied either way, so it cannot
    // serve a later request.
    if (ahead && ahead->video() != question.video) ahead.reset();
    using player::opening::IsThere;
    // unload_video and leave_preview cancel the task by this name, so the three must agree.
    tasks_.start<IsThere>(
        "player-open",
        [question = std::move(question), markers = markers_,
         ahead = std::move(ahead)](CancelToken const& token, Sender<IsThere> const& progress) {
            Found found{.answer = ahead ? ahead->answer(progress, token)
                                        : player::opening::open(question, progress)};
            if (ahead) found.pictures = ahead->take_pictures();
            // The markers are looked up by the storage key, which exists only when the answer is a
            // film.
            if (auto const* const film = std::get_if<Film>(&found.answer))
                found.markers = markers->read((*film)->storage_key);
            return found;
        },
        [this](IsThere) { make_room(); },
        [this](std::optional<Found> found) { finish_opening(std::move(found)); });
    wake_();
}

// Opens the same film under its new path and carries over what the user would miss. A film playing
// at 12 s gets the commands Seek to 12 s and Play; a paused one gets only the Seek.
void PlayerView::film_moved(Path const& to) {
    auto const was = state();
    OpenRequest request{.video = to,
                        .commands_after_open = {transport::Seek{was.position}},
                        .markers = was.markers,
                        .tracks = chosen_tracks()};
    if (loaded_ && !previewing() && loaded_->playback.controller().wants_to_play())
        request.commands_after_open.emplace_back(transport::Play{});
    request_open(std::move(request));
}

void PlayerView::make_room() {
    if (!opening_) return; // it was given up meanwhile
    opening_->is_there = true;
    auto const& request = opening_->request;
    // Only the first preview saves the film. A second one finds interrupted_ filled and leaves it,
    // or the first preview would be taken for the film to come back to.
    if (request.preview && !interrupted_ && loaded_)
        interrupted_ = {.film = loaded_->film,
                        .position = loaded_->position(),
                        .markers = loaded_->markers,
                        .tracks = chosen_tracks(),
                        .chips = loaded_->chips,
                        .preview = {}};
    // Another film makes the interrupted one obsolete. When the request brings that same film
    // back, interrupted_ stays until finish_opening has seen how it went.
    if (!request.preview && !brings_back(request)) interrupted_.reset();
    // This must follow the saving above, which reads position, markers and tracks from loaded_.
    close_video();
    if (request.preview && interrupted_) interrupted_->preview = request.preview;
    notice_.reset();
}

void PlayerView::finish_opening(std::optional<Found> found) {
    if (!opening_) return;
    auto request = std::exchange(opening_, std::nullopt).value().request;
    // Asked before the match, because load moves the request away and clears interrupted_.
    bool const was_interrupted = brings_back(request);
    if (found)
        match(
            found->answer, [&](Film& film) { load(std::move(request), std::move(film), *found); },
            [&](player::opening::IsMissing) {
                auto const name = path_parts::display(request.video);
                logger.info("not opened, the file is not there: {}", name);
                if (request.tell_if_missing)
                    wish(session::wish::Notify{i18n::tr_args("Player.Missing", {name})});
                if (was_interrupted) unload_video(); // nothing to come back to
            },
            [&](player::opening::NoFfmpeg) {
                // The request keeps its commands: a video goes on where it was left, however late it opens.
                waiting_ = std::move(request);
                ffmpeg_->not_found();
            },
            [&](player::opening::Unreadable const& reason) { say_unreadable(reason.detail); },
            [&](player::opening::NothingToPlay) { notice_ = std::string(i18n::tr("Player.NoVideo")); });
    else
        say_unreadable("the opening thread gave no answer");
    // A request that waits for ffmpeg may still bring the film back, so interrupted_ is kept for
    // it. In the other cases the return is settled, whether it worked or not.
    if (was_interrupted && !waiting_) interrupted_.reset();
}

void PlayerView::say_unreadable(std::string_view detail) {
    logger.warn("the video cannot be read: {}", detail);
    notice_ = std::string(i18n::tr("Player.Unreadable"));
}

void PlayerView::load(OpenRequest request, Film film, Found& found) {
    // A preview leaves interrupted_ alone, since leave_preview finds the way back in it.
    if (!request.preview) interrupted_.reset();
    ffmpeg_->found(film->ffmpeg);
    auto const& media = film->media;
    auto const display = ffmpeg::probe::display_size(media);
    // A file with no picture is loaded too; this flag then keeps it from asking for a sheet and
    // from having its seeks changed below.
    bool const has_picture = display.width > 0 && display.height > 0;
    auto pictures = player::pictures_of(media, film->ffmpeg.ffmpeg);
    // Braced initialisers run in order: .media copies from pictures before .pictures moves it
    // away. Swapping the two would read a moved-from value.
    Playback::Film playing{.media = {.ffmpeg = pictures.ffmpeg,
                                     .source = media.path,
                                     .clock = media.clock,
                                     .duration = media.duration,
                                     .picture_end = film->picture_end,
                                     .frame_rate = pictures.frame_rate,
                                     .is_uneven = media.uneven_rate.has_value(),
                                     .has_sound = pictures.has_sound,
                                     .has_picture = has_picture},
                           .pictures = std::move(pictures),
                           .is_plain = film->is_plain,
                           .ahead = std::move(found.pictures)};
    loaded_.reset(
        new LoadedVideo{.film = film,
                        .shown_size = {static_cast<float>(display.width), static_cast<float>(display.height)},
                        .playback = Playback(std::move(playing), sound_.link(), highest_generation_, wake_),
                        .tracks = player::tracks::of(media),
                        .tasks = runtime::Tasks(wake_),
                        .markers = found.markers});
    for (auto const& file : film->subtitle_files)
        loaded_->tracks.find_or_add_file(file);
    // Markers in the request win over those that the thread read. An empty set counts as none
    // given.
    if (request.markers != Markers{}) {
        loaded_->markers = request.markers;
        markers_changed();
    }

    // Commands are queued in the order they should take effect: tracks first, then the Seek and
    // Play of the request. close_video empties this queue, so it has to run before load, as it
    // does in make_room.
    if (request.tracks) commands_.push_back(transport::AudioTrack{request.tracks->sound});
    if (auto const subtitle = first_subtitle(request)) commands_.push_back(transport::Subtitle{subtitle});
    loaded_->suggest();
    // This is one picture before the end. With pictures of 40 ms, a film of 10 s gives 9.96 s: a
    // seek to 10 s becomes a seek to 0, one to 9.96 s stays.
    auto const last_picture = media.duration - loaded_->playback.controller().start_of_frame(1);
    for (auto& command : request.commands_after_open) {
        // A video that was left at its end begins anew.
        auto* const seek = std::get_if<transport::Seek>(&command);
        if (seek && has_picture && !loaded_->duration().is_zero() && seek->to > last_picture) seek->to = {};
        commands_.push_back(std::move(command));
    }
    sheet_wanted_ = has_picture;
}

std::optional<ChosenTracks> PlayerView::chosen_tracks() const {
    // During a preview this answers for the film underneath, so that reopening it does not bring
    // the preview's tracks.
    if (interrupted_) return interrupted_->tracks;
    if (!loaded_) return std::nullopt;
    auto const& tracks = loaded_->tracks;
    ChosenTracks chosen{.sound = tracks.selected_audio, .subtitle = {}};
    // The track itself is copied, not its index, because the list may be another one after
    // reopening.
    if (tracks.selected_subtitle) chosen.subtitle = tracks.subtitles[*tracks.selected_subtitle];
    return chosen;
}

std::optional<std::size_t> PlayerView::first_subtitle(OpenRequest const& request) {
    auto& tracks = loaded_->tracks;
    std::optional<std::size_t> choice;
    // A request with tracks but no subtitle leaves the choice empty, which keeps subtitles off as
    // they were. Only a request without tracks looks for a file that goes with the video.
    if (!request.tracks) {
        choice = tracks.find_file(request.video);
    } else if (auto const& kept = request.tracks->subtitle) {
        // The kept track is looked for by its source. If it is missing it is added at the end: in
        // a list of two it becomes index 2.
        auto same = std::ranges::find(tracks.subtitles, kept->source, &player::SubtitleTrack::source);
        if (same == tracks.subtitles.end()) same = tracks.subtitles.insert(same, *kept); // it lies elsewhere
        choice = same - tracks.subtitles.begin();
    }
    // A preview returns before the remembered files are taken, so they still wait for the film
    // that comes back.
    if (previewing()) return choice;
    // The list is emptied whole, along with entries for other videos. If several files belong to
    // this one, the last that gives a track wins.
    for (auto const& [owner, file] : std::exchange(remembered_subtitles_, {}))
        if (path_parts::same(owner, request.video))
            if (auto const track = tracks.find_or_add_file(file)) choice = track;
    return choice;
}

void PlayerView::close_video() {
    bar_.timeline_marks.clear();
    bar_.drag.reset();
    bar_.sheet.reset();
    if (sheets_) sheets_->cancel_pending();
    sheet_wanted_ = false;
    commands_.clear();
    // Read while loaded_ still exists. load hands the number on to the next Playback.
    if (loaded_)
        highest_generation_ = std::max(highest_generation_, loaded_->playback.controller().generation());
    loaded_.reset();
}

void PlayerView::unload_video(std::optional<std::string> notice) {
    close_comparison();
    close_video();
    interrupted_.reset();
    remembered_subtitles_.clear();
    // Cancelling alone would not do: the reset of opening_ is what makes a late answer return
    // without loading anything.
    tasks_.cancel("player-open");
    opening_.reset();
    waiting_.reset();
    notice_ = std::move(notice);
}

OpenStatus PlayerView::open_status() const {
    // The order of these checks matters. A notice from the last attempt stays until make_room, so
    // opening_ must be asked first, and a film counts as opening until its first picture is there.
    if (opening_) return open_status::Opening{};
    if (notice_) return open_status::Failed{*notice_};
    if (loaded_) {
        if (loaded_->playback.awaits_first_picture()) return open_status::Opening{};
        return open_status::Loaded{};
    }
    if (ffmpeg_->absent()) return open_status::Failed{std::string(i18n::tr("Player.FfmpegMissing"))};
    return open_status::Empty{};
}

// True means that the loaded film shows the file now. A file that is only remembered for later
// also gives false. Without made_for it fits whatever video there is.
bool PlayerView::load_subtitle_file(Path const& file, std::optional<Path> const& made_for) {
    if (!subtitles::transcript::subtitle_kind(file)) return false;
    auto const belongs_to = [&](Path const& video) {
        return !made_for || path_parts::same(*made_for, video);
    };
    if (loaded_ && !previewing()) {
        if (!belongs_to(loaded_->film->path())) return false;
        loaded_->select_subtitle(loaded_->tracks.find_or_add_file(file));
        loaded_->suggest();
        wake_();
        return true;
    }
    std::optional<Path> video;
    // The interrupted film comes before the one being opened, which may be just the preview.
    if (interrupted_)
        video = interrupted_->film->path();
    else if (opening_)
        video = opening_->request.video;
    if (video && belongs_to(*video)) remembered_subtitles_.push_back({*video, file});
    return false;
}

void PlayerView::forget_files(Path const& gone) {
    std::erase_if(remembered_subtitles_,
                  [&](SubtitleFile const& kept) { return path_parts::is_inside(kept.file, gone); });
    if (loaded_) loaded_->forget_files(gone);
    if (comparison_ && comparison_->shows(gone)) close_comparison();
}

void PlayerView::set_timeline_marks(Path const& video, std::vector<TimelineMark> marks) {
    if (!loaded_ || !path_parts::same(video, loaded_->film->path())) return;
    // A mark that starts exactly at the end is kept: in a film of 60 s one at 60 s stays and one
    // at 61 s goes. The stable sort leaves marks with equal starts in the order given.
    std::erase_if(marks, [&](TimelineMark const& mark) { return mark.start > loaded_->duration(); });
    std::ranges::stable_sort(marks, {}, &TimelineMark::start);
    bar_.timeline_marks = std::move(marks);
    bar_.drag.reset();
}

} // namespace AiSelkwin::ui
