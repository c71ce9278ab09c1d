#include "app/script/script.h"

#include "app/script/screenshot.h"
#include "app/ui/player/loaded_video.h"
#include "app/ui/player/player_view.h"
#include "core/base/result.h"

#include <fmt/format.h>

namespace AiSelkwin::script {

namespace {

namespace core = aiselkwin_core;
using namespace std::chrono_literals;

constexpr auto patience = 30s;
constexpr auto pause_between_checks = 50ms;
constexpr unsigned frames_to_settle = 3;

bool is_real_pointer(gui::Event const& event) {
    return core::match(
        event, [](gui::PointerMoved const&) { return true; }, [](gui::PointerPressed const&) { return true; },
        [](gui::PointerReleased const&) { return true; }, [](gui::PointerGone const&) { return true; },
        [](gui::Scrolled const&) { return true; }, [](auto const&) { return false; });
}

} // namespace

Script::Script(Scenario scenario, std::filesystem::path screenshots, gui::Context& context)
    : scenario_(scenario), folder_(std::move(screenshots)) {
    // Whoever sits at the machine must not change what the run shows.
    context.filter_input([](std::vector<gui::Event>& events) { std::erase_if(events, is_real_pointer); });
}

Script::StepResult Script::picture_shown(gui::Instant now, ui::PlayerView const& player) {
    if (!picture_wait_start_) picture_wait_start_ = now;
    return core::match(
        player.open_status(), [](ui::open_status::Loaded) -> StepResult { return Done{}; },
        [](ui::open_status::Failed const& failed) -> StepResult {
            return Failure{fmt::format("the video did not open: {}", failed.notice)};
        },
        [&](auto const&) -> StepResult {
            if (now - *picture_wait_start_ < patience) return Pending{};
            return Failure{fmt::format("no picture of the video within {} s", patience.count())};
        });
}

Script::StepResult Script::plays(gui::Instant now, ui::PlayerView& player) {
    if (!playback_start_) {
        playback_start_ = now;
        player.route_command(ui::transport::Toggle{});
    }
    if (auto const status = player.open_status();
        auto const* failed = std::get_if<ui::open_status::Failed>(&status))
        return Failure{fmt::format("the video stopped playing: {}", failed->notice)};
    if (player.position() > core::seconds(1)) return Done{};
    if (now - *playback_start_ < patience) return Pending{};
    return Failure{fmt::format("the position did not pass 1 s within {} s of playback", patience.count())};
}

Script::StepResult Script::subtitle_line(gui::Instant now, ui::PlayerView const& player) const {
    ui::LoadedVideo const* const video = player.loaded();
    if (video && video->tracks.cue_at(*player.position())) return Done{};
    if (now - *playback_start_ < patience) return Pending{};
    return Failure{fmt::format("no subtitle line on the picture within {} s of playback", patience.count())};
}

Script::StepResult Script::check(gui::Instant now, ui::PlayerView& player) {
    if (scenario_ == Scenario::Smoke) return Done{};
    auto result = picture_shown(now, player);
    if (!std::holds_alternative<Done>(result) || scenario_ == Scenario::VideoOpen) return result;
    result = plays(now, player);
    if (!std::holds_alternative<Done>(result) || scenario_ != Scenario::Subtitles) return result;
    return subtitle_line(now, player);
}

void Script::take_picture(gui::Context& context) {
    auto const path = folder_ / screenshot_names(scenario_)[pictures_taken_];
    auto [sender, receiver] = core::channel<Written>(context.wake());
    capturing_ = std::move(receiver);
    context.ask(gui::TakePicture{[path, sender = std::move(sender)](gui::Picture const& picture) {
        auto const written = write_screenshot(path, picture);
        sender.send(written ? std::nullopt : Written(Failure{written.error().text}));
    }});
}

void Script::take_capture_result() {
    auto const written = capturing_->try_receive();
    if (!written && written.error() == core::Nothing::Yet) return;
    capturing_.reset();
    if (!written)
        outcome_ = Failure{"the window gave no picture"};
    else if (*written)
        outcome_ = **written;
    else if (++pictures_taken_ == screenshot_names(scenario_).size())
        outcome_ = Success{};
    settled_frames_ = 0;
    picture_wait_start_ = playback_start_ = std::nullopt;
}

void Script::run_step(gui::Context& context, ui::PlayerView& player) {
    if (finished_) return;
    if (capturing_) take_capture_result();
    if (capturing_) return;
    if (!std::holds_alternative<NotSet>(outcome_)) {
        finished_ = true;
        // A successful "playing-10s" plays on, for whoever wants to watch or measure it.
        if (scenario_ != Scenario::Playing10s || std::holds_alternative<Failure>(outcome_))
            context.ask(gui::CloseWindow{});
        return;
    }
    core::match(
        check(context.now(), player),
        [&](Done) {
            if (++settled_frames_ >= frames_to_settle) take_picture(context);
            context.repaint();
        },
        [&](Pending) { context.repaint_after(pause_between_checks); },
        [&](Failure const& failure) {
            outcome_ = failure;
            context.repaint();
        });
}

} // namespace AiSelkwin::script
