#pragma once

// What the scenarios do and wait for. Each check is asked again and again, once a frame, until it is done, or
// has waited for too long.

#include "app/script/scenario.h"
#include "app/script/stage.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace AiSelkwin::script {

struct Done {};
struct Pending {};
struct Failure {
    std::string text;
};
using StepResult = std::variant<Done, Pending, Failure>;

// What the checks of a run remember. A picture ends a step, and with it all but the question.
struct Memory {
    struct Step {
        std::size_t checks_done = 0;
        std::optional<gui::Instant> opening, playing, comparing, clicked;
        std::optional<gui::Point> target; // where the text to click was in the last frame
        std::vector<gui::Event> pointer;  // to come, one event a frame
        bool run_clicked = false;
        bool read_back = false;
    };
    std::optional<gui::Instant> asked; // the question, once it was accepted
    Step step;
};

using Check = StepResult (*)(Stage&, Memory&);

struct Step {
    std::string_view picture; // the file's name
    std::vector<Check> checks;
};
std::span<Step const> steps_of(Scenario scenario);

// Whether so much time has passed since then.
bool expired(gui::Instant since, std::chrono::seconds limit, gui::Instant now);

StepResult open_video(Stage&, Memory&); // the one that AISELKWIN_SCRIPT_VIDEO names
StepResult shows_video(Stage&, Memory&);
StepResult plays(Stage&, Memory&);
StepResult shows_subtitle(Stage&, Memory&);

StepResult answers(Stage&, Memory&);
StepResult shows_two_seconds(Stage&, Memory&);
StepResult reads_conversation_back(Stage&, Memory&);

StepResult card_is_ready(Stage&, Memory&);
StepResult cut_is_there(Stage&, Memory&);
StepResult command_fails(Stage&, Memory&);
StepResult retry_is_there(Stage&, Memory&);
StepResult compares(Stage&, Memory&);

StepResult opens_settings(Stage&, Memory&);
StepResult opens_about(Stage&, Memory&);

// Sends the question through the composer's own way, to the model that AISELKWIN_SCRIPT_LLM_URL names.
StepResult ask(Stage&, Memory&, std::string_view question);

} // namespace AiSelkwin::script
