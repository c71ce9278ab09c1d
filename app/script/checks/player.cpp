/*
 * Opens the film named by the environment, waits until it is loaded, starts playback and looks for
 * a subtitle line. The start times opening and playing live in the step memory, so these deadlines
 * begin anew with a step. shows_subtitle reads playing without setting it, so plays must come
 * before it in the same step.
 */
#include "app/script/checks.h"
#include "app/ui/player/loaded_video.h"
#include "core/base/result.h"

#include <cstdlib>
#include <fmt/format.h>

namespace AiSelkwin::script {

namespace {

namespace core = aiselkwin_core;
using namespace std::chrono_literals;

constexpr auto patience = 30s;
constexpr char const* video_variable = "AISELKWIN_SCRIPT_VIDEO";

} // namespace

StepResult open_video(Stage& stage, Memory& memory) {
    // The time doubles as the mark that the wish was pushed, so the second call reports Done and
    // does not open the film again.
    if (memory.step.opening) return Done{};
    char const* const video = std::getenv(video_variable);
    if (!video || !*video) return Failure{fmt::format("{} names no video", video_variable)};
    stage.wishes.push(session::wish::OpenVideo{.video = video});
    memory.step.opening = stage.context.now();
    // Done would let the next check of the step run in this same frame and judge the player before
    // the wish has had any effect.
    return Pending{}; // the wish is served at the end of this frame, or of the next
}

StepResult shows_video(Stage& stage, Memory& memory) {
    auto const now = stage.context.now();
    // Keeps the time from open_video if that ran in the same step; otherwise the 30 s start now.
    if (!memory.step.opening) memory.step.opening = now;
    return core::match(
        stage.player.open_status(), [](ui::open_status::Loaded) -> StepResult { return Done{}; },
        [](ui::open_status::Failed const& failed) -> StepResult {
            return Failure{fmt::format("the video did not open: {}", failed.notice)};
        },
        [&](auto const&) -> StepResult {
            if (!expired(*memory.step.opening, patience, now)) return Pending{};
            return Failure{fmt::format("no picture of the video within {} s", patience.count())};
        });
}

StepResult plays(Stage& stage, Memory& memory) {
    auto const now = stage.context.now();
    // The command must go out once: a second Toggle would undo the first and stop the film.
    if (!memory.step.playing) {
        memory.step.playing = now;
        stage.player.route_command(session::transport::Toggle{});
    }
    if (auto const status = stage.player.open_status();
        auto const* failed = std::get_if<ui::open_status::Failed>(&status))
        return Failure{fmt::format("the video stopped playing: {}", failed->notice)};
    // The sound card may open late. Where there is none, the film plays all the same.
    auto const* const film = stage.player.loaded();
    // A film with sound must be heard, or 10 s, a third of the patience, must have passed; from
    // then on the position alone decides.
    bool const heard =
        film && (!film->playback.controller().media().has_sound || film->playback.controller().is_heard() ||
                 expired(*memory.step.playing, patience / 3, now));
    // An empty position compares as less than 1 s, so it waits like a film that has not moved yet.
    if (heard && stage.player.position() > core::seconds(1)) return Done{};
    if (!expired(*memory.step.playing, patience, now)) return Pending{};
    return Failure{fmt::format("the position did not pass 1 s within {} s of playback", patience.count())};
}

StepResult shows_subtitle(Stage& stage, Memory& memory) {
    ui::LoadedVideo const* const video = stage.player.loaded();
    // The position is read only once a video is loaded. The cue must cover the moment now playing,
    // so calls go on until playback reaches a line.
    if (video && video->tracks.cue_at(*stage.player.position())) return Done{};
    if (!expired(*memory.step.playing, patience, stage.context.now())) return Pending{};
    return Failure{fmt::format("no subtitle line on the picture within {} s of playback", patience.count())};
}

} // namespace AiSelkwin::script
