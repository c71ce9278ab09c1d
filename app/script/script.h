#pragma once

// Drives the real window through a named scenario without a hand on the mouse: it acts through the
// application's own operations, waits for what must come, takes a picture of the window after each step, and
// closes it.

#include "app/script/checks.h"
#include "core/base/channel.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::script {

struct NotSet {};
struct Success {};
using Outcome = std::variant<NotSet, Success, Failure>;

class Script {
public:
    Script(Scenario scenario, std::filesystem::path screenshots, gui::Context& context);
    void run_step(Stage stage); // at the end of every frame
    [[nodiscard]] Outcome const& outcome() const { return outcome_; }

private:
    StepResult check(Stage& stage);
    void take_picture(gui::Context& context);
    void take_capture_result();

    Scenario scenario_;
    std::span<Step const> steps_; // that are left
    std::filesystem::path folder_;
    Outcome outcome_;
    bool finished_ = false;
    unsigned settled_frames_ = 0;
    Memory memory_;
    std::shared_ptr<std::vector<gui::Event>> pointer_;           // to come, one event a frame
    using Written = std::optional<Failure>;                      // none: the file is on disk
    std::optional<aiselkwin_core::Receiver<Written>> capturing_; // a picture is on its way
};

} // namespace AiSelkwin::script
