/*
 * Checks the action cards under a chat answer: a card becomes ready, a cut or a retry ends with
 * its file, a command fails with a reason, and the comparison view opens. A check looks once at
 * the current state and returns Done, Pending or a Failure; after Pending it is called again. The
 * card checks count their patience from memory.asked, which must be set before they run, while the
 * comparison keeps its own start times in memory.step. That step memory also holds the marks that
 * keep a button from being pressed twice.
 */
#include "app/script/checks.h"
#include "app/script/label_finder.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <ranges>

namespace AiSelkwin::script {

namespace {

namespace core = aiselkwin_core;
namespace phase = session::card_phase;
using namespace std::chrono_literals;
using core::i18n::tr;
using session::ActionCard;
using session::CardState;

// Counted from the question, not from the start of a step: a card that took 50 s to become ready
// leaves 10 s for its run to end.
constexpr auto patience = 60s;
// Used twice in a row by compares: first for the button to appear, then again from the click for
// the pictures.
constexpr auto patience_with_a_view = 20s;

// What a step says of a card that went another way than it should.
struct Words {
    // The first three come from the calling check; output is the file name for the message about a
    // card that stops at a question.
    std::string_view refused, failed, dismissed, output;
};

// Refused and Failed are looked up as phases because their reason goes into the message. Confirm
// has no phase of its own, it is Ready with an open question, and so is read from state().
std::optional<Failure> went_wrong(ActionCard const& card, Words const& words) {
    if (auto const* const refused = card.in<phase::Refused>())
        return Failure{fmt::format("{}: {}", words.refused, refused->reason)};
    if (auto const* const failed = card.in<phase::Failed>())
        return Failure{fmt::format("{}: {}", words.failed, failed->reason)};
    if (card.in<phase::Dismissed>()) return Failure{std::string(words.dismissed)};
    // Nothing in these checks answers a card's question, so waiting longer would only end in the
    // timeout.
    if (card.state() == CardState::Confirm)
        return Failure{fmt::format("{} already exists beside the video", words.output)};
    return std::nullopt;
}

// The test on Ready comes first, so the flag is set only when the click really happens: a card
// still Checking leaves run_clicked false, and a later call can run it. After the click the flag
// stays true until the step memory is cleared.
void run_once(Stage& stage, Memory& memory, ActionCard const& card) {
    if (card.state() == CardState::Ready && !std::exchange(memory.step.run_clicked, true))
        stage.chat.cards().run(card.id);
}

// Needs memory.asked to hold a time, so ask must have succeeded in an earlier check or step.
StepResult wait(Stage& stage, Memory const& memory, std::string text) {
    if (!expired(*memory.asked, patience, stage.context.now())) return Pending{};
    return Failure{std::move(text)};
}

// Gives null while there is no card yet, which the callers take as a reason to wait and not to
// fail.
ActionCard const* newest(Stage& stage) {
    auto const cards = stage.chat.cards().all();
    return cards.empty() ? nullptr : &cards.back();
}

bool is_listed(Stage const& stage, std::string_view name) {
    return std::ranges::find(stage.browser_names, name) != stage.browser_names.end();
}

} // namespace

// Only looks and does not click, so the card is left for a later check to run. A card already
// queued or running does not count as ready.
StepResult card_is_ready(Stage& stage, Memory& memory) {
    ActionCard const* const card = newest(stage);
    if (!card) return wait(stage, memory, "no action card under the answer");
    if (auto failure = went_wrong(
            *card, {"the card was refused", "the card failed", "the answer's card was dismissed", "cut.mp4"}))
        return *std::move(failure);
    if (card->state() == CardState::Ready) return Done{};
    return wait(
        stage, memory,
        fmt::format("the card was not ready within {} s (card: {})", patience.count(), text_of(*card)));
}

StepResult cut_is_there(Stage& stage, Memory& memory) {
    ActionCard const* const card = newest(stage);
    if (!card) return wait(stage, memory, "no action card under the answer");
    if (auto failure = went_wrong(
            *card, {"the cut was refused", "the cut failed", "the cut's card was dismissed", "cut.mp4"}))
        return *std::move(failure);
    // The card can be Done before the browser lists the file. Then run_once does nothing, as the
    // state is no longer Ready, and the check waits for the listing.
    if (card->state() == CardState::Done && is_listed(stage, "cut.mp4")) return Done{};
    run_once(stage, memory, *card);
    return wait(stage, memory,
                fmt::format("the cut did not end with cut.mp4 in the browser within {} s (card: {})",
                            patience.count(), text_of(*card)));
}

// Here the Failed phase is the wanted end, so went_wrong cannot be used: a refusal, a dismissal or
// a created file fails the step at once.
StepResult command_fails(Stage& stage, Memory& memory) {
    auto const cards = stage.chat.cards().all();
    // Cards that have attempts are left to retry_is_there; this takes the first card without them.
    auto const card = std::ranges::find_if(cards, [](ActionCard const& c) { return !c.attempts; });
    if (card == cards.end()) return wait(stage, memory, "no action card under the answer");
    if (auto const* const failed = card->in<phase::Failed>()) {
        // A reason made of spaces alone counts as none, since it would tell the user nothing.
        if (core::text::trim(failed->reason).empty()) return Failure{"the card failed without a reason"};
        return Done{};
    }
    if (auto const* const refused = card->in<phase::Refused>())
        return Failure{fmt::format("the failing command was refused: {}", refused->reason)};
    if (card->in<phase::Dismissed>()) return Failure{"the failing command's card was dismissed"};
    if (card->in<phase::Done>())
        return Failure{fmt::format("the failing command created {} instead of failing", card->file_name)};
    run_once(stage, memory, *card);
    return wait(
        stage, memory,
        fmt::format("the card did not fail within {} s (card: {})", patience.count(), text_of(*card)));
}

StepResult retry_is_there(Stage& stage, Memory& memory) {
    constexpr std::string_view wanted = "retry.mp4";
    // Newest first, so that after several retries the last one is judged.
    auto const cards = stage.chat.cards().all() | std::views::reverse;
    auto const card = std::ranges::find_if(cards, [](ActionCard const& c) { return c.attempts.has_value(); });
    if (card == cards.end()) return wait(stage, memory, "the retry's card never appeared under the answer");
    if (auto failure = went_wrong(
            *card, {"the retry was refused", "the retry failed", "the retry's card was dismissed", wanted}))
        return *std::move(failure);
    if (card->state() == CardState::Done) {
        // A wrong name is settled as soon as the card is Done: a file called retry_2.mp4 fails the
        // check now instead of using up the 60 s.
        if (card->file_name != wanted)
            return Failure{fmt::format("the retry created {} instead of {} (browser lists: {})",
                                       card->file_name, wanted, stage.browser_names)};
        if (is_listed(stage, wanted)) return Done{};
    }
    run_once(stage, memory, *card);
    return wait(stage, memory,
                fmt::format("the retry did not end with {} in the browser within {} s (card: {})", wanted,
                            patience.count(), text_of(*card)));
}

// A click on the card's own button, once the text has come to rest.
StepResult compares(Stage& stage, Memory& memory) {
    // The function has two phases: until clicked is set it looks for the button, afterwards it
    // waits for the view. These references write into the step memory, which carries the progress
    // from one call to the next.
    auto& comparing = memory.step.comparing;
    auto& clicked = memory.step.clicked;
    auto& target = memory.step.target;
    auto const now = stage.context.now();
    if (!comparing) comparing = now;
    auto const& shown = stage.context.last();
    auto const find = [&](std::string_view key) { return collect_text_centres(shown, tr(key)); };
    if (!clicked) {
        auto const found = find("Card.Compare");
        // Takes the match that was painted last. Finding the label is not enough: the control
        // under its centre must be enabled and take clicks, or the press would do nothing.
        gui::Control const* const under = found.empty() ? nullptr : shown.under(found.back());
        if (under && under->enabled && gui::has(under->senses, gui::Senses::Clicks)) {
            gui::Point const at = found.back();
            // The click needs the same point on two calls in a row. A label seen at y 300 and then
            // at y 280 only moves target; seen at y 280 once more, it is clicked.
            if (target == at) {
                // Script::check moves these into its queue, which hands out one event a frame, so
                // the press and the release reach the window in separate frames.
                memory.step.pointer = {gui::PointerMoved{at}, gui::PointerPressed{at},
                                       gui::PointerReleased{at}, gui::PointerGone{}};
                clicked = now;
            }
            target = at;
            return Pending{};
        }
        // No clickable button now, so a point noted earlier must not count as the first of two
        // equal sightings.
        target.reset();
        if (!expired(*comparing, patience_with_a_view, now)) return Pending{};
        return Failure{fmt::format("the cut's card offered no « Compare » to click within {} s",
                                   patience_with_a_view.count())};
    }
    if (!find("Compare.HalfFailed").empty()) return Failure{"a half of the comparison could not be opened"};
    bool const open = !find("Compare.Before").empty() && !find("Compare.After").empty();
    // The labels tell that the view is open, the textures that both pictures are there. With one
    // picture the count is 1 and the check goes on waiting.
    auto const pictures = std::ranges::count_if(
        stage.context.texture_names(), [](std::string_view name) { return name.starts_with("compare-"); });
    if (open && pictures == 2) return Done{};
    // Counts from the click, so the time spent looking for the button does not shorten the wait
    // for the pictures.
    if (!expired(*clicked, patience_with_a_view, now)) return Pending{};
    return Failure{
        fmt::format("« Compare » did not show both pictures within {} s (view open: {}, pictures: {})",
                    patience_with_a_view.count(), open, pictures)};
}

} // namespace AiSelkwin::script
