/*
 * Drives the player's card from two entry points: step takes in what workers have answered, runs
 * queued commands and moves the film on, while show lays out the card and draws it. Much here
 * hangs on two members: loaded_, the film on the screen, and interrupted_, which keeps the working
 * film aside during a preview and which the getters for that film ask first. A comparison covers
 * both entry points, so each hands over to it after a little work of its own. What the card can't
 * do itself goes out as a wish. The helpers snapshot and tracks read loaded_ unchecked, so callers
 * must know that a film is loaded.
 */
#include "app/ui/player/player_view.h"

#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "app/ui/player/comparison.h"
#include "app/ui/player/loaded_video.h"
#include "app/ui/player/sound_shape.h"
#include "app/ui/player/subtitle_painter.h"
#include "app/ui/settings/ffmpeg_setup.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"

#include <algorithm>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using gui::Rect;
using gui::Ui;

namespace {

constexpr float picture_corner = 10;
constexpr float bar_gap = 12; // between the picture and the bar

} // namespace

// The tasks are given the member wake_, as the parameter has been moved from by then. That relies
// on wake_ being declared before tasks_ in the class.
PlayerView::PlayerView(Wake wake, session::Wishes& wishes, session::Ffmpeg& ffmpeg,
                       std::shared_ptr<MarkersStore> markers)
    : wake_(std::move(wake)), wishes_(&wishes), ffmpeg_(&ffmpeg), markers_(std::move(markers)),
      tasks_(wake_) {
    wish(session::wish::RenewSound{});
}

// Defined here because the header only forward-declares LoadedVideo and Comparison, and their
// unique_ptr members need the complete types to be destroyed.
PlayerView::~PlayerView() = default;

LoadedVideo const* PlayerView::loaded() const {
    return loaded_.get();
}

PlayerView::Film PlayerView::working_film() const {
    if (interrupted_) return interrupted_->film;
    return loaded_ ? loaded_->film : nullptr;
}

std::optional<std::filesystem::path> PlayerView::video() const {
    auto const film = working_film();
    return film ? std::optional(film->path()) : std::nullopt;
}

// During a preview this is the place where the working film was interrupted, not how far the
// preview has played.
std::optional<Duration> PlayerView::position() const {
    if (interrupted_) return interrupted_->position;
    return loaded_ ? std::optional(loaded_->position()) : std::nullopt;
}

session::PlayerState PlayerView::state() const {
    session::PlayerState state{
        .film = working_film(), .opening = opening_.has_value(), .previewing = previewing()};
    if (opening_) state.next = opening_->request.video;
    if (auto const* const found = ffmpeg_->location()) state.ffmpeg = found->ffmpeg;
    state.position = position().value_or(Duration());
    if (interrupted_) state.markers = interrupted_->markers;
    // During a preview the track lists stay empty, while film, position and markers are those of
    // the film set aside. Without any film the position is zero.
    if (interrupted_ || !loaded_) return state;
    auto const labels = tracks();
    state.markers = loaded_->markers;
    state.audio_tracks = labels.audio_labels;
    // selected_audio is an index into the list, whereas the state carries the stream number found
    // there. The check for an empty list keeps the index from reaching past its end.
    if (!state.audio_tracks.empty())
        state.audio_stream = loaded_->tracks.audio[loaded_->tracks.selected_audio].stream;
    state.subtitle_tracks = labels.subtitle_labels;
    return state;
}

bool PlayerView::has_markers() const {
    return loaded_ && loaded_->markers != Markers{};
}

std::vector<SuggestionChip> const& PlayerView::chips() const {
    // Returned by reference when there is no video, so it has to outlive the call.
    static std::vector<SuggestionChip> const none;
    if (interrupted_) return interrupted_->chips;
    return loaded_ ? loaded_->chips : none;
}

void PlayerView::toggle_mute() {
    sound_.set_volume(bar_.toggle_mute(sound_.volume()));
    keep_volume();
}

void PlayerView::keep_volume() {
    // The exchange empties volume_to_store, so one change of volume leads to one wish, however
    // often this is called.
    if (auto const volume = std::exchange(bar_.volume_to_store, {})) wish(session::wish::KeepVolume{*volume});
}

void PlayerView::take_in_answers(gui::Context& context) {
    if (auto link = sound_.poll(context); link && loaded_) loaded_->playback.attach_sound(std::move(*link));
    // The request waited for ffmpeg to be found. It is moved to a local first, so that
    // request_open doesn't work on a reference into a member of this view.
    if (waiting_ && ffmpeg_->location()) {
        auto request = std::move(*waiting_);
        request_open(std::move(request));
    }
    tasks_.take_in();
    // Checked after tasks_.take_in, so whatever its answers did to loaded_ is already taken into
    // account.
    if (!loaded_) return;
    loaded_->take_in_answers(wake_);
    take_sheet(context);
}

// The small pictures for the position bar.
void PlayerView::take_sheet(gui::Context& context) {
    // The request waits until the controller has shown a picture, and clearing the flag makes it
    // go out once. The worker is made for the first film that gets here and then reused.
    if (sheet_wanted_ && loaded_->playback.controller().shown()) {
        sheet_wanted_ = false;
        if (!sheets_)
            sheets_.emplace(player::scrub_preview::PlancheSettings{.ffmpeg = loaded_->film->ffmpeg.ffmpeg},
                            wake_);
        sheets_->request(loaded_->film->path(), loaded_->duration());
    }
    if (!sheets_) return;
    while (auto result = sheets_->results.try_receive()) {
        // The worker outlives a change of film, so a late answer may belong to an earlier one.
        // Comparing paths keeps its pictures off the present film's bar.
        if (!result->planche || !path_parts::same(result->video, loaded_->film->path())) continue;
        auto& [width, height, pixels] = result->planche->picture;
        bar_.sheet = {.pictures =
                          context.texture("scrub-preview", gui::Picture{width, height, std::move(pixels)}),
                      .count = result->planche->count,
                      .columns = result->planche->columns};
    }
}

// Answers are taken in even under a comparison, so sound links and waiting requests aren't held up
// by it. The film itself isn't stepped then, and its queued commands stay in the queue.
void PlayerView::step(gui::Context& context) {
    take_in_answers(context);
    if (comparison_) return comparison_->step(context);
    run_commands();
    if (loaded_) play_on(context);
    follow_preview();
}

void PlayerView::play_on(gui::Context& context) {
    std::optional<Rect> place;
    // Uses the area from the last show, since this frame's layout isn't known yet. With a notice
    // up there is no place for a picture, but the playback is still stepped.
    if (!notice_) place = fitted(loaded_->shown_size, places(context, area_, snapshot(), tracks()).panel);
    loaded_->playback.step(context, place);
    // The failure stays set from frame to frame, so the test for a notice keeps it from being
    // announced again and from replacing an earlier notice.
    if (auto const& failure = loaded_->playback.failure(); failure && !notice_)
        match(
            *failure, [&](Playback::NoPicture) { notice_ = std::string(i18n::tr("Player.NoVideo")); },
            [&](Playback::Unreadable const& reason) { say_unreadable(reason.detail); });
    // Compares this frame with the last: inactive before and active now means the user came back.
    // Staying active or staying away starts no look.
    bool const was_away = std::exchange(is_away_, !context.window().active);
    bool const came_back = was_away && !is_away_; // maybe from where files are moved
    // is_in_doubt comes first because asking clears its flag. Behind came_back it would be skipped
    // on a return, and the flag would cause a second look later.
    if (loaded_->playback.is_in_doubt() || came_back) look_for_file();
}

// Whoever moved it, or pulled its disk, learns why nothing moves any more. Once it is back, the film goes on.
void PlayerView::look_for_file() {
    loaded_->tasks.start(
        "player-look",
        [file = loaded_->film->path()](CancelToken const&) { return player::opening::is_there(file); },
        [this](std::optional<bool> there) {
            // No answer counts as the file being there, so a check that failed doesn't stop the
            // film.
            bool const is_gone = !there.value_or(true);
            // Goes on only when the state changes: with is_gone false and the file now missing,
            // the exchange returns false against true and the notice follows, while a second look
            // finds true against true and stops. During an opening the exchange is skipped, so a
            // change isn't recorded and a later look can still report it.
            if (opening_ || std::exchange(loaded_->is_gone, is_gone) == is_gone) return;
            wish(session::wish::RefreshFolder{}); // which shows what has become of it
            if (!is_gone) return film_moved(loaded_->film->path());
            loaded_->playback.pause();
            notice_ = i18n::tr_args("Player.Missing", {path_parts::display(loaded_->film->path())});
        });
}

void PlayerView::show(Ui& ui, gui::Id composer) {
    // Recorded before the comparison takes over, so the area stays current beneath it. The next
    // step sizes the picture by it, hence the repaint when it changed.
    if (std::exchange(area_, ui.rect()) != ui.rect()) ui.context().repaint(); // for pictures of another size
    if (comparison_) return show_comparison(ui, composer);
    bool const has_bar = loaded_ && !notice_;
    auto const [panel, bar] =
        has_bar ? places(ui.context(), ui.rect(), snapshot(), tracks()) : Places{ui.rect(), {}};
    Ui player = ui.child(panel, "player");
    show_panel(player);
    if (!has_bar) return;
    Ui transport = ui.child(bar, "transport");
    show_bar(transport, snapshot(), tracks());
}

// Static and without a context, so it can't measure the time labels and assumes a width for them,
// with a single soundtrack.
gui::Size PlayerView::usual_picture_area(Rect card) {
    constexpr float usual_time_width = 40;
    float const bar = transport::transport_geometry(card.width(), usual_time_width, 1).height;
    return {card.width(), std::max(card.height() - bar - bar_gap, 0.f)};
}

PlayerView::Places PlayerView::places(gui::Context& context, Rect area,
                                      transport::TransportSnapshot const& snapshot,
                                      transport::TransportTracks const& tracks) {
    // The bar is cut from the bottom and the panel gets the rest. In an area from 0 to 500 with a
    // bar 60 high, the bar starts at 440 and the panel ends at 428. If the area is only 40 high,
    // both limits hold at 0: the bar fills it and the panel is empty, never negative.
    Rect panel = area, bar = area;
    float const height = transport::bar_height(context, bar.width(), snapshot, tracks);
    bar.top = std::max(bar.bottom - height, bar.top);
    panel.bottom = std::max(bar.top - bar_gap, panel.top);
    return {panel, bar};
}

// Right after booting, or on a busy machine, its first answer may take most of a minute.
bool PlayerView::ffmpeg_is_late(gui::Context& context) const {
    constexpr auto usual = std::chrono::seconds(4);
    auto const since = ffmpeg_->searching_since();
    if (!since || ffmpeg_->location()) return false;
    auto const waited = std::chrono::steady_clock::now() - *since;
    // Nothing else need cause a frame while ffmpeg is being searched for, so one is ordered for
    // the moment the limit passes: after 1.5 seconds of waiting, in another 2.5.
    if (waited < usual) context.repaint_after(usual - waited);
    return waited >= usual;
}

void PlayerView::show_panel(Ui& ui) {
    auto const& palette = theme::palette_for(ui.context());
    // The order decides what wins: a notice hides even a loaded film, and a film that is open
    // stays visible while another is being opened.
    if (notice_) {
        ui.sense(ui.rect(), "notice", gui::Senses::Nothing, {gui::Role::Notice, *notice_});
        return show_empty(ui, *notice_, palette.danger);
    }
    if (loaded_) {
        show_picture(ui);
        if (previewing()) show_preview_bar(ui);
    } else if (opening_) {
        auto const* const key = ffmpeg_is_late(ui.context()) ? "FfmpegSetup.Late" : "Player.Opening";
        auto const text =
            ui.layout(i18n::tr(key), gui::body(15), {.width = ui.rect().width(), .centred = true});
        ui.painter().text(Rect::around(ui.rect().centre(), text.size()).corner(), text, palette.ink_2);
    } else if (ffmpeg_->absent()) {
        show_ffmpeg_setup(ui, *ffmpeg_, *wishes_);
    } else {
        show_empty(ui, i18n::tr("Player.Empty"), palette.ink_2);
    }
}

void PlayerView::show_picture(Ui& ui) {
    Rect place = ui.rect();
    if (loaded_->has_picture()) {
        // Where no fitted place exists the rectangle is empty, and the return further down then
        // skips the subtitles and their notice.
        place = fitted(loaded_->shown_size, ui.rect()).value_or(Rect{});
        // A picture that reaches into the round corners would leave splinters of them.
        gui::Point const beside = place.corner() - ui.rect().corner();
        // beside holds the bands left of and above the picture. With a band of 40 at the left, the
        // larger value is 40 and the black ground keeps its round corners; with 4 it is below 10,
        // the picture would reach into them, and the ground is drawn square.
        bool const reaches_corners = std::max(beside.x, beside.y) < picture_corner;
        ui.painter().fill(ui.rect(), reaches_corners ? 0 : picture_corner, gui::black);
        // Has to come before the texture is drawn, as it puts the newest picture on it. Only a
        // picture that differs from the last one is counted.
        if (loaded_->playback.show_newest(ui.context())) ++pictures_shown_;
        ui.painter().image(loaded_->playback.picture(), place);
    } else {
        // A film without a picture shows its sound instead. The played share is 0 while the length
        // is zero, which avoids dividing by it.
        double const length = loaded_->duration().seconds();
        sound_view::show(ui, path_parts::display(loaded_->film->path().filename()),
                         loaded_->sound_shape.peaks(),
                         length > 0 ? loaded_->position().seconds() / length : 0);
    }
    if (place.empty()) return;
    if (auto const cue = loaded_->tracks.cue_at(loaded_->position()))
        subtitle_painter::paint_cue(ui, place, *cue);
    if (loaded_->subtitle_failed)
        subtitle_painter::paint_notice(ui, place, i18n::tr("Player.SubtitleFailed"));
}

void PlayerView::show_empty(Ui& ui, std::string_view text, gui::Colour colour) {
    constexpr float gap = 14, button_height = 34;
    auto const message = ui.layout(text, gui::body(15), {.width = ui.rect().width(), .centred = true});
    gui::Point const middle = ui.rect().centre();
    // Centres message, gap and button as one block. With the middle at 200 and a message 20 high,
    // the block starts at 200 - 68 / 2 = 166 and the button at 166 + 20 + 14 = 200.
    float const top = middle.y - (message.height() + gap + button_height) / 2;
    ui.painter().text({middle.x - message.width() / 2, top}, message, colour);

    auto const label = i18n::tr("Player.Open");
    float const width = widgets::button_width(ui.context(), label);
    Ui button = ui.child(
        Rect::at({middle.x - width / 2, top + message.height() + gap}, {width, button_height}), "open");
    if (widgets::relief_button(button, label, widgets::ButtonKind::Primary).clicked)
        wish(session::wish::PickVideo{});
}

void PlayerView::show_preview_bar(Ui& ui) {
    auto const text = ui.layout(i18n::tr("Player.Previewing"), gui::strong(14));
    auto const label = i18n::tr("Player.LeavePreview");
    float const width = widgets::button_width(ui.context(), label);
    // The width adds up from the parts placed below: 10 of margin, the text, 8 between, the
    // button, 10 of margin. The button's 34 leave 6 above and below in the height of 46.
    Rect const bar =
        Rect::at(ui.rect().corner() + gui::Point{12, 12}, {10 + text.width() + 8 + width + 10, 46});
    ui.painter().fill(bar, 8, gui::Colour::straight(0, 0, 0, 190));
    ui.painter().text({bar.left + 10, bar.centre().y - text.height() / 2}, text, gui::white);
    Ui button = ui.child(Rect::at({bar.right - 10 - width, bar.top + 6}, {width, 34}), "leave-preview");
    if (widgets::relief_button(button, label, widgets::ButtonKind::Secondary).clicked)
        wish(session::wish::LeavePreview{});
}

transport::TransportSnapshot PlayerView::snapshot() const {
    return {.position = loaded_->position(),
            .duration = loaded_->duration(),
            .in_marker = loaded_->markers.start,
            .out_marker = loaded_->markers.end,
            .playing = loaded_->playback.controller().wants_to_play(),
            .volume = sound_.volume()};
}

// Labels keep the order of the loaded tracks, so the selected indices, and the index a command
// brings back, fit both lists.
transport::TransportTracks PlayerView::tracks() const {
    transport::TransportTracks labels{.current_audio = loaded_->tracks.selected_audio,
                                      .selected_subtitle = loaded_->tracks.selected_subtitle};
    for (auto const& track : loaded_->tracks.audio)
        labels.audio_labels.push_back(track.label);
    for (auto const& track : loaded_->tracks.subtitles)
        labels.subtitle_labels.push_back(track.label);
    return labels;
}

void PlayerView::show_bar(Ui& ui, transport::TransportSnapshot const& snapshot,
                          transport::TransportTracks const& tracks) {
    // Events are carried out at once, while the snapshot passed in still holds the values from
    // before them.
    for (auto const& event : transport::show(ui, bar_, snapshot, tracks))
        match(
            event, [&](TransportCommand const& command) { route_command(command); },
            [&](transport::SetVolume volume) { sound_.set_volume(volume.percent); });
    // Follows the events, so a volume that the bar has left to be stored goes out in the same
    // frame.
    keep_volume();
}

} // namespace AiSelkwin::ui
