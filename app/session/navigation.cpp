/*
 * Turns one command of the model into a text for the conversation and, when it passes its checks,
 * into a wish. navigate() refuses everything without a film, then visits the command with a
 * Navigation that lives for this one call. Nothing here waits for the player, so the position is
 * reckoned along: each jump writes its target to the caller's variable, and the next command
 * counts from there.
 */
#include "app/session/navigation.h"

#include "core/base/result.h"
#include "core/base/timecode.h"
#include "core/i18n.h"
#include "core/jobs/checks.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace chat = core::chat;
using chat::ActionOutcome;
using core::i18n::tr_args;
using core::media::timecode::format_hms_millis;

// The values may be views of temporaries, as with Stop's neighbour Seek and its formatted times:
// these last until the call has returned.
ActionOutcome done(std::string_view key, std::vector<std::string_view> const& values = {}) {
    return {.done = true, .text = tr_args(key, values)};
}

ActionOutcome failed(std::string_view key, std::vector<std::string_view> const& values = {}) {
    return {.done = false, .text = tr_args(key, values)};
}

class Navigation {
public:
    // Reads the length through the film, so a null film has to be turned away before, as
    // navigate() does.
    Navigation(PlayerState const& player, core::Duration& position, Wishes& wishes)
        : player_(player), position_(position), wishes_(wishes), length_(player.film->media.duration) {}

    ActionOutcome operator()(chat::Play) { return drive(transport::Play{}, "Action.Playing"); }
    ActionOutcome operator()(chat::Pause) { return drive(transport::Pause{}, "Action.Paused"); }
    ActionOutcome operator()(chat::Stop) {
        // A Forward by 10 seconds that follows in the same answer leads to 0:10, wherever the film
        // was before.
        position_ = {};
        return drive(transport::Stop{}, "Action.Stopped");
    }
    ActionOutcome operator()(chat::Seek seek) {
        // The very end is still allowed. With an unknown length there is nothing to check against,
        // and a refused jump leaves the position as it was.
        if (!length_.is_zero() && seek.position > length_)
            return failed("Action.SeekBeyondDuration",
                          {format_hms_millis(seek.position), format_hms_millis(length_)});
        return go_to(seek.position);
    }
    ActionOutcome operator()(chat::Forward forward) {
        auto const by = core::jobs::seconds_to_duration(forward.seconds);
        if (!by) return failed("Action.PositiveOffset");
        auto const target = position_ + *by;
        // Unlike Seek, this stops at the end: from 95 seconds of 100, 10 more lead to 100. Without
        // a known length they lead to 105.
        return go_to(length_.is_zero() ? target : std::min(target, length_));
    }
    ActionOutcome operator()(chat::Rewind rewind) {
        auto const by = core::jobs::seconds_to_duration(rewind.seconds);
        if (!by) return failed("Action.PositiveOffset");
        return go_to(position_ - *by);
    }
    ActionOutcome operator()(chat::Volume volume) {
        // Clamped before it is narrowed: 300 becomes 100, where the cast alone would make it 44.
        // The text names the clamped value.
        auto const percent = static_cast<std::uint8_t>(std::clamp<std::int64_t>(volume.percent, 0, 100));
        wishes_.push(wish::SetVolume{percent});
        return done("Action.VolumeSet", {std::to_string(percent)});
    }
    ActionOutcome operator()(chat::SelectAudioTrack track) {
        auto const tracks = player_.audio_tracks.size();
        // Indices count from zero: of two tracks, 0 and 1 pass. For others no wish is pushed, and
        // select_track() words the answer.
        if (!is_track(track.index, tracks))
            return {.text = core::jobs::select_track("Action.KindAudio", track.index, tracks)};
        return drive(transport::AudioTrack{static_cast<std::size_t>(track.index)},
                     "Action.AudioTrackSelected", std::to_string(track.index));
    }
    ActionOutcome operator()(chat::SelectSubtitleTrack track) {
        auto const tracks = player_.subtitle_tracks.size();
        // Has to come before the range check, which would refuse -1.
        if (track.index == -1) return drive(transport::Subtitle{}, "Action.SubtitlesHidden");
        if (!is_track(track.index, tracks))
            return {.text = core::jobs::select_track("Action.KindSubtitle", track.index, tracks)};
        return drive(transport::Subtitle{static_cast<std::size_t>(track.index)},
                     "Action.SubtitleTrackSelected", std::to_string(track.index));
    }

private:
    static bool is_track(std::int64_t index, std::size_t tracks) {
        // cmp_less compares by value, so -1 would be less than two tracks; the sign needs its own
        // test.
        return index >= 0 && std::cmp_less(index, tracks);
    }
    ActionOutcome go_to(core::Duration target) {
        // Set at once, since the wish is only queued here.
        position_ = target;
        return drive(transport::Seek{target}, "Action.PositionSet", format_hms_millis(target));
    }
    ActionOutcome drive(TransportCommand command, std::string_view key, std::string_view value = {}) {
        wishes_.push(wish::DrivePlayer{std::move(command)});
        // One value is passed in any case, an empty one for texts such as that of Play.
        return done(key, {value});
    }

    PlayerState const& player_;
    core::Duration& position_;
    Wishes& wishes_;
    core::Duration length_; // zero: not known
};

} // namespace

ActionOutcome navigate(chat::PlayerCommand const& command, PlayerState const& player,
                       core::Duration& position, Wishes& wishes) {
    // This holds for Volume too, though it does not look at the film.
    if (!player.film) return failed("Action.NoVideoOpen");
    return std::visit(Navigation(player, position, wishes), command);
}

} // namespace AiSelkwin::session
