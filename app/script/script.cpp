/*
 * Carries a scenario forward a little at the end of each frame: the checks of the front step run
 * until all are done, the window settles, a picture is taken, and the step is dropped. A failure
 * or the end of the last step sets the outcome, which leads to the closing of the window. While
 * capturing_ holds a receiver, no check runs.
 */
#include "app/script/script.h"

#include "app/script/screenshot.h"
#include "core/base/result.h"

#include <iterator>
#include <utility>

namespace AiSelkwin::script {

namespace {

namespace core = aiselkwin_core;
using namespace std::chrono_literals;

constexpr auto pause_between_checks = 50ms;
// Frames counted once all checks of the step are done; the picture is asked for in the third.
constexpr unsigned frames_to_settle = 3;

// Goes by the type of the event alone; keys and other kinds still pass.
bool is_real_pointer(gui::Event const& event) {
    return core::match(
        event, [](gui::PointerMoved const&) { return true; }, [](gui::PointerPressed const&) { return true; },
        [](gui::PointerReleased const&) { return true; }, [](gui::PointerGone const&) { return true; },
        [](gui::Scrolled const&) { return true; }, [](auto const&) { return false; });
}

} // namespace

// The filter holds its own share of the queue, so the queue lives on if the context keeps the
// filter longer than the Script.
Script::Script(Scenario scenario, std::filesystem::path screenshots, gui::Context& context)
    : scenario_(scenario), steps_(steps_of(scenario)), folder_(std::move(screenshots)),
      pointer_(std::make_shared<std::vector<gui::Event>>()) {
    // Whoever sits at the machine must not change what the run shows; the run's own hand takes its place.
    context.filter_input([pointer = pointer_](std::vector<gui::Event>& events) {
        // Must come before the push: the script's own events have the same types and would be
        // erased too.
        std::erase_if(events, is_real_pointer);
        if (pointer->empty()) return;
        events.push_back(pointer->front());
        pointer->erase(pointer->begin());
    });
}

// What is done stays done: a later check may undo it, as reading the conversation back drops its cards.
StepResult Script::check(Stage& stage) {
    auto const& checks = steps_.front().checks;
    // done refers into the step memory, so the loop resumes at the first open check. If the second
    // of three is Pending, checks_done stays 1 and the first is not called again.
    for (auto& done = memory_.step.checks_done; done < checks.size(); ++done) {
        auto result = checks[done](stage, memory_);
        auto& moves = memory_.step.pointer;
        // Taken over before the result is looked at, because compares queues its click and returns
        // Pending.
        pointer_->insert(pointer_->end(), moves.begin(), moves.end());
        moves.clear();
        if (!std::holds_alternative<Done>(result)) return result;
    }
    return Done{};
}

void Script::take_picture(gui::Context& context) {
    auto const path = folder_ / steps_.front().picture;
    auto [sender, receiver] = core::channel<Written>(context.wake());
    capturing_ = std::move(receiver);
    context.ask(gui::TakePicture{[path, sender = std::move(sender)](gui::Picture const& picture) {
        auto const written = write_screenshot(path, picture);
        sender.send(written ? std::nullopt : Written(Failure{written.error().text}));
    }});
}

void Script::take_capture_result() {
    auto const written = capturing_->try_receive();
    // Yet means that the picture is still on its way; another error means that no result will
    // come.
    if (!written && written.error() == core::Nothing::Yet) return;
    capturing_.reset();
    if (!written)
        outcome_ = Failure{"the window gave no picture"};
    else if (*written)
        outcome_ = **written;
    else if (steps_ = steps_.subspan(1); steps_.empty())
        outcome_ = Success{};
    settled_frames_ = 0;
    // Clears the part for one step only; memory_.asked stays, as later steps still count from the
    // question.
    memory_.step = {};
}

void Script::run_step(Stage stage) {
    gui::Context& context = stage.context;
    if (finished_) return;
    // A result that has arrived is dealt with in this same frame: capturing_ is then empty, and
    // the next step or the close follows at once.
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
        check(stage),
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
