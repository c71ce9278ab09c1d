/*
 * Answers questions about an action card from its phase: which state it shows, whether it works or
 * can be cancelled, which command and file belong to it, and which lines of a batch may run. The
 * state is not stored but derived from the phase on each call, and works and text_of build on it.
 * Phases are finer than states: ModelMissing and NobodyListens, for example, both read as Refused,
 * so code that needs the reason must ask for the phase itself.
 */
#include "app/session/card.h"

#include "app/session/card/texts.h"
#include "app/session/cards/reencode.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>

namespace AiSelkwin::session {

namespace {

namespace path_parts = core::path_parts;

// A batch of 50 files starts without the question, one of 51 asks.
constexpr std::size_t most_unconfirmed = 50; // files that a batch works on without a further question

// A job in a state other than Running reads as Queued, one that has ended included.
CardState state_of(core::jobs::JobTicket const& job) {
    bool const runs = std::holds_alternative<core::jobs::job_state::Running>(job.state());
    return runs ? CardState::Running : CardState::Queued;
}

} // namespace

// Without an estimate or a parent folder there is nothing to compare with the free room, so no
// lack is reported.
std::optional<std::string> CheckedCommand::lack_of_room() const {
    auto const folder = path_parts::parent(command.output);
    if (!estimate || !folder) return std::nullopt;
    return core::jobs::estimate::not_enough_space_text(*estimate, free_room, *folder);
}

std::size_t card_phase::Batch::count_replacing() const {
    return static_cast<std::size_t>(std::ranges::count_if(
        lines, [](auto const& line) { return std::holds_alternative<batch_line::WouldReplace>(line); }));
}

bool card_phase::Batch::asks_for_count() const {
    return plan.size() > most_unconfirmed;
}

// An unconfirmed count holds back the whole batch, lines that are Ready included. After that a
// Ready line runs, and one that would replace a file runs only with may_replace. An index past the
// end throws, because of at().
bool card_phase::Batch::runs(std::size_t line) const {
    if (asks_for_count() && !count_confirmed) return false;
    return std::holds_alternative<batch_line::Ready>(lines.at(line)) ||
           (may_replace && std::holds_alternative<batch_line::WouldReplace>(lines.at(line)));
}

// A line that the plan could run but that no longer waits has been started, whatever came of it.
// Lines that were not runnable from the outset say nothing and are skipped. plan and lines share
// their index, so plan must be at least as long.
bool card_phase::Batch::begun() const {
    for (std::size_t line = 0; line < lines.size(); ++line) {
        bool const waits = std::holds_alternative<batch_line::Ready>(lines[line]) ||
                           std::holds_alternative<batch_line::WouldReplace>(lines[line]);
        if (!waits && plan[line].runnable()) return true;
    }
    return false;
}

CardState ActionCard::state() const {
    using namespace card_phase;
    return core::match(
        phase, [](Checking const&) { return CardState::Checking; },
        [](FetchingModel const&) { return CardState::Checking; },
        [](ModelMissing const&) { return CardState::Refused; },
        [](NobodyListens const&) { return CardState::Refused; },
        [](Ready const& ready) { return ready.question ? CardState::Confirm : CardState::Ready; },
        [](Working const& working) { return state_of(working.job); },
        [](Done const&) { return CardState::Done; }, [](Failed const&) { return CardState::Failed; },
        [](Refused const&) { return CardState::Refused; },
        [](Dismissed const&) { return CardState::Dismissed; },
        [](Batch const& batch) {
            // Running wins over Queued, wherever it stands: Queued, Ready, Running gives Running,
            // and the loop can stop there. With no line at work the batch reads as Ready, even
            // when all its lines have ended.
            auto state = CardState::Ready;
            for (auto const& line : batch.lines)
                if (auto const* const working = std::get_if<batch_line::Working>(&line)) {
                    state = state_of(working->job);
                    if (state == CardState::Running) break;
                }
            return state;
        });
}

// Queued does not count as work, but a Ready card does while its preview is being made.
bool ActionCard::works() const {
    auto const* const ready = in<card_phase::Ready>();
    auto const now = state();
    return now == CardState::Checking || now == CardState::Running || (ready && ready->preview.under_way());
}

// Goes by phase and not by state: NobodyListens can be cancelled although it shows as Refused,
// while ModelMissing cannot. A batch can be cancelled as long as one line waits or works.
bool ActionCard::can_be_cancelled() const {
    if (auto const* const batch = in<card_phase::Batch>())
        return std::ranges::any_of(batch->lines, [](BatchLineState const& line) {
            using namespace batch_line;
            return std::holds_alternative<Ready>(line) || std::holds_alternative<WouldReplace>(line) ||
                   std::holds_alternative<Working>(line);
        });
    using namespace card_phase;
    return in<Checking>() || in<FetchingModel>() || in<NobodyListens>() || in<Ready>() || in<Working>();
}

// A rewritten command takes the place of the text the card came with.
std::string ActionCard::shown_command() const {
    auto const* const command = as<card_kind::FfmpegCommand>();
    return command && command->rewritten ? card_texts::command_line_text(*command->rewritten) : command_line;
}

// Tries the rewritten command first, then the proposed one with the film's path, if there is a
// film, and falls back to the plain command line when nothing was proposed.
std::string ActionCard::shell_command() const {
    auto const* const command = as<card_kind::FfmpegCommand>();
    if (!command || !command->proposed) return command_line;
    if (command->rewritten) return card_texts::shell_line(*command->rewritten);
    auto const video = film ? std::optional(film->path()) : std::nullopt;
    return card_texts::shell_line(card_texts::proposed_arguments(*command->proposed, video));
}

// A series has many files, so its first one stands for it; otherwise the output itself is the
// result.
std::optional<std::filesystem::path> ActionCard::result_file() const {
    auto const* const done = in<card_phase::Done>();
    if (!done) return std::nullopt;
    return done->first_of_series ? done->first_of_series : std::optional(done->output);
}

// The offer needs a finished command whose facts say that the picture was lost. is_reencode and
// reencoded keep it from being made on a re-encode itself or a second time. The arguments are
// tried last, once the cheaper tests have passed.
bool ActionCard::offers_reencode() const {
    auto const* const done = in<card_phase::Done>();
    auto const* const command = as<card_kind::FfmpegCommand>();
    return done && done->facts && done->facts->picture_lost && !done->reencoded && !is_reencode && command &&
           command->proposed->kept.empty() && reencoding_arguments(command->proposed->action.arguments);
}

std::string text_of(ActionCard const& card) {
    using namespace card_phase;
    auto const with = [](std::string_view name, std::string_view text) {
        return std::string(name) + "(" + core::text::quoted(text) + ")";
    };
    switch (card.state()) {
    case CardState::Checking:
        return "Checking";
    case CardState::Ready:
        return "Ready";
    case CardState::Confirm:
        return "Confirm";
    case CardState::Queued:
        return "Queued";
    case CardState::Running:
        return "Running";
    case CardState::Dismissed:
        return "Dismissed";
    case CardState::Done:
        // Done and Failed each come from a single phase, so in() cannot be null in these two
        // cases.
        return with("Done", path_parts::display(card.in<Done>()->output.filename()));
    case CardState::Failed:
        return with("Failed", card.in<Failed>()->reason);
    case CardState::Refused:
        break;
    }
    // Three phases read as Refused, and each keeps its own reason. A further phase that maps to
    // Refused in state() needs a branch here, or the last line would dereference null.
    if (auto const* const unheard = card.in<NobodyListens>()) return with("Refused", unheard->reason);
    auto const* const missing = card.in<ModelMissing>();
    return with("Refused", missing ? missing->reason : card.in<Refused>()->reason);
}

} // namespace AiSelkwin::session
