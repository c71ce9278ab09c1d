/*
 * Draws a batch card's planned files as small text lines and turns the user's switches into calls
 * on the session's cards. In each frame lines_to_show picks the indices worth drawing, name_of and
 * shown turn each index into words and a colour, and what is left out is summed up in one closing
 * line. The plan and the line states are read with the same index, so both must keep the same
 * order. The card must be in its Batch phase, since that phase is dereferenced unchecked.
 */
#include "app/ui/cards/batch_lines.h"

#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

namespace AiSelkwin::ui::cards {

namespace {

namespace core = aiselkwin_core;
namespace line = session::batch_line;
using core::i18n::tr;
using core::i18n::tr_args;
using session::BatchLineState;

// Rounds to a tenth of a percent: 0.1254 becomes 125.4, is rounded to 125 and divided to 12.5. A
// fraction outside 0 to 1 is clamped, so the text stays within 0 and 100, and unknown progress
// gives an empty text.
std::string progress_text(core::jobs::Progress const& progress) {
    auto const fraction = core::jobs::fraction_of(progress);
    if (!fraction) return "";
    return core::numbers::to_text(std::round(std::clamp(*fraction, 0., 1.) * 1000) / 10) + " %"; // "12.5 %"
}

// "clip.mov → clip.mp4"
std::string name_of(core::jobs::batch::BatchLine const& planned) {
    if (!planned.output) return planned.entry;
    return planned.entry + " → " + core::path_parts::display(planned.output->filename());
}

struct Shown {
    std::string state; // empty: there is nothing to say yet
    gui::Colour ink;
};
Shown shown(BatchLineState const& state, core::jobs::batch::BatchLine const& planned,
            theme::ThemePalette const& palette) {
    return core::match(
        state,
        [&](line::Ready) {
            return Shown{"", palette.ink_2};
        },
        [&](line::WouldReplace) {
            return Shown{tr_args("Batch.WouldReplace", {core::jobs::batch::entry_name(planned)}),
                         palette.danger};
        },
        [&](line::Working const& working) {
            // Kept in a local because running points into it. A job in any state other than
            // Running is shown as waiting.
            auto const job = working.job.state();
            if (auto const* const running = std::get_if<core::jobs::job_state::Running>(&job))
                return Shown{tr_args("Batch.Running", {progress_text(running->progress)}), palette.ink_1};
            return Shown{std::string(tr("Batch.Waiting")), palette.ink_2};
        },
        [&](line::Created const& created) {
            return Shown{tr_args("Batch.Done", {created.name}), palette.success};
        },
        [&](line::Cancelled) {
            return Shown{std::string(tr("Card.Cancelled")), palette.ink_3};
        },
        [&](line::NotRun const& not_run) {
            return Shown{tr_args("Batch.LineFailed", {not_run.reason}), palette.danger};
        });
}

// Thousands would be laid out in every frame. These tell enough: the first ones, what runs, what would be replaced
// and what was refused.
std::vector<std::size_t> lines_to_show(session::ActionCard const& card, core::jobs::JobQueue const& queue) {
    constexpr std::size_t first = 20, most = 60;
    auto const& lines = card.in<session::card_phase::Batch>()->lines;
    // Only the front of the queue counts as running, and it may belong to another card, hence the
    // comparison of card and line in runs.
    auto const* const job = queue.jobs().empty() ? nullptr : &queue.jobs().front().job;
    auto const runs = [&](std::size_t at) { return job && job->card == card.id && job->line == at; };
    std::vector<std::size_t> chosen;
    for (std::size_t at = 0; at < lines.size(); ++at) {
        bool const matters = std::holds_alternative<line::WouldReplace>(lines[at]) ||
                             std::holds_alternative<line::NotRun>(lines[at]);
        if (at < first || runs(at) || (matters && chosen.size() < most)) chosen.push_back(at);
    }
    return chosen;
}

} // namespace

void show_batch(gui::Ui& ui, session::ActionCard const& card, session::Cards& cards) {
    auto const& batch = *card.in<session::card_phase::Batch>();
    auto const& palette = theme::palette_for(ui.context());
    ui.set_gap(4);
    auto const chosen = lines_to_show(card, cards.queue());
    for (auto const at : chosen) {
        auto const name = name_of(batch.plan[at]);
        auto const [state, ink] = shown(batch.lines[at], batch.plan[at], palette);
        widgets::add_small_widget(ui, state.empty() ? name : tr_args("Batch.Line", {name, state}), ink);
    }
    // The sizes are unsigned. The subtraction cannot wrap as long as there is a plan entry for
    // each line state: 100 files with 20 chosen leave 80.
    if (auto const more = batch.plan.size() - chosen.size(); more > 0)
        widgets::add_small_widget(ui, tr_args("Batch.More", {std::to_string(more)}), palette.ink_3);
    // Draws the switch as well as reading it, so a condition that short-circuits before this call
    // also keeps the switch off the card.
    auto const turned = [&](std::string_view question, std::size_t count, bool agreed) {
        auto const text = tr_args(question, {std::to_string(count)});
        auto const agreement =
            widgets::switch_with_text(ui, text, agreed, gui::body(13), palette.danger, question);
        return agreement.changed && !agreement.second_half;
    };
    // The switch works both ways: the opposite of the present agreement is passed on, so agreement
    // to replacing can be withdrawn.
    if (auto const count = batch.count_replacing();
        count > 0 && turned("Batch.ReplaceConfirm", count, batch.may_replace))
        cards.agree_to_replace(card.id, !batch.may_replace);
    if (batch.asks_for_count() && turned("Batch.Confirm", batch.plan.size(), batch.count_confirmed))
        cards.agree_to_count(card.id);
}

} // namespace AiSelkwin::ui::cards
