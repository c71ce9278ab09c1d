#pragma once

// Drives the real window through a named scenario without a hand on the mouse: it acts through the
// application's own operations, waits for what must come, takes a picture of the window after each step, and
// closes it.

#include "app/gui/context.h"
#include "app/script/scenario.h"
#include "core/base/channel.h"

#include <filesystem>
#include <optional>
#include <string>
#include <variant>

namespace AiSelkwin::ui {
class PlayerView;
}

namespace AiSelkwin::script {

struct NotSet {};
struct Success {};
struct Failure {
    std::string text;
};
using Outcome = std::variant<NotSet, Success, Failure>;

class Script {
public:
    Script(Scenario scenario, std::filesystem::path screenshots, gui::Context& context);
    void run_step(gui::Context& context, ui::PlayerView& player); // at the end of every frame
    [[nodiscard]] Outcome const& outcome() const { return outcome_; }

private:
    struct Done {};
    struct Pending {};
    using StepResult = std::variant<Done, Pending, Failure>;

    StepResult check(gui::Instant now, ui::PlayerView& player);
    StepResult picture_shown(gui::Instant now, ui::PlayerView const& player);
    StepResult plays(gui::Instant now, ui::PlayerView& player);
    StepResult subtitle_line(gui::Instant now, ui::PlayerView const& player) const;
    void take_picture(gui::Context& context);
    void take_capture_result();

    Scenario scenario_;
    std::filesystem::path folder_;
    Outcome outcome_;
    bool finished_ = false;
    unsigned settled_frames_ = 0;
    std::size_t pictures_taken_ = 0;
    std::optional<gui::Instant> picture_wait_start_, playback_start_;
    using Written = std::optional<Failure>;                      // none: the file is on disk
    std::optional<aiselkwin_core::Receiver<Written>> capturing_; // a picture is on its way
};

} // namespace AiSelkwin::script
