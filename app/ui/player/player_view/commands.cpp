// What the player does for each transport command.

#include "app/ui/player/comparison.h"
#include "app/ui/player/loaded_video.h"
#include "app/ui/player/movement.h"
#include "app/ui/player/player_view.h"
#include "core/base/log.h"
#include "core/base/result.h"
#include "core/i18n.h"

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using namespace transport;

namespace {
constexpr log::Logger logger{"AiSelkwin::ui::player_view"};
}

void PlayerView::route_command(TransportCommand command) {
    if (comparison_) return comparison_->obey(command);
    command_film(std::move(command));
}

// Goes past the comparison to the film's own queue. Under a comparison run_commands leaves that
// queue alone, so the command waits there.
void PlayerView::command_film(TransportCommand command) {
    commands_.push_back(std::move(command));
    run_commands(); // at once: what it leads to belongs into the frame in which a key was pressed
    wake_();
}

void PlayerView::run_commands() {
    if (comparison_) return;
    // The queue is emptied before the loop, so a command added meanwhile lands in a new queue and
    // not in the one being walked. Under a notice the commands are dropped, not kept.
    for (auto const& command : std::exchange(commands_, {}))
        if (!notice_) run(command);
}

void PlayerView::run(TransportCommand const& command) {
    // Handled before the check for a film, as a subtitle file may be chosen while none is loaded.
    if (std::holds_alternative<LoadSubtitle>(command)) {
        if (!previewing()) wish(session::wish::PickSubtitle{});
        return;
    }
    if (!loaded_) return;
    auto& video = *loaded_;
    auto& playback = video.playback;
    auto const [plays, to, step] = movement_of(command, playback.controller());
    // An empty value leaves playing or pausing as it is, which differs from false.
    if (plays) *plays ? playback.play() : playback.pause();
    if (to) playback.seek(*to);
    if (step != 0) playback.step_picture(step);
    match(
        command,
        [&](AudioTrack const& choice) {
            // Returns before selected_audio changes, so that index always fits the list that
            // state() reads with it.
            if (choice.index >= video.tracks.audio.size()) return;
            video.tracks.selected_audio = choice.index;
            playback.choose_audio(video.tracks.audio[choice.index].stream);
        },
        [&](Subtitle const& choice) { video.select_subtitle(choice.index); },
        [&](MarkIn) { set_marker(&Markers::start); }, [&](MarkOut) { set_marker(&Markers::end); },
        [&](ClearMarkers) {
            if (previewing() || video.markers == Markers{}) return;
            video.markers = {};
            markers_changed();
        },
        [](auto const&) {});
}

void PlayerView::set_marker(std::optional<Duration> Markers::*which) {
    if (previewing()) return;
    auto const position = loaded_->position();
    auto const name = which == &Markers::start ? "In" : "Out";
    // The change is tried on a copy, so a refusal leaves the film's markers untouched. With the
    // end at 12s, a start at 12s is refused too, since equal markers enclose nothing.
    auto markers = loaded_->markers;
    markers.*which = position;
    if (markers.start && markers.end && *markers.start >= *markers.end) {
        logger.info("marker {} refused at {}s: EndBeforeStart", name, position.seconds());
        wish(session::wish::Notify{std::string(i18n::tr("Markers.EndBeforeStart"))});
        return;
    }
    logger.info("marker {} set at {}s", name, position.seconds());
    loaded_->markers = markers;
    markers_changed();
}

// Has to follow each change of the film's markers, to renew what is suggested and store them under
// the film's key.
void PlayerView::markers_changed() {
    loaded_->suggest();
    markers_->write(loaded_->film->storage_key, loaded_->markers);
}

} // namespace AiSelkwin::ui
