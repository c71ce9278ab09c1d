/*
 * Shows the queue's jobs as rows with their state and a button to cancel. job_rows_height tells
 * how much room they would like, and show_job_rows makes do with the place it gets: rows and
 * margins shrink first, then the rest scrolls. show_row only reports a click, and the cancelling
 * waits until all rows are done.
 */
#include "app/ui/chat/job_rows.h"

#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/format.h>
#include <optional>
#include <string>
#include <utility>

namespace AiSelkwin::ui::chat {

namespace {

namespace jobs = aiselkwin_core::jobs;
using aiselkwin_core::i18n::tr;
using aiselkwin_core::i18n::tr_args;
using gui::Rect;

constexpr float row_height = 34;
constexpr float gap = 6;
constexpr float margin = 12, least_margin = 3;

std::string state_of(jobs::JobState const& state) {
    auto const* const running = std::get_if<jobs::job_state::Running>(&state);
    if (!running) return std::string(tr("Jobs.WaitingState"));
    auto const fraction = jobs::fraction_of(running->progress);
    if (!fraction) return std::string(tr("Jobs.RunningState"));
    // A fraction of 0.426 reads 43 %, and one outside 0 to 1 is held at the nearer end.
    return fmt::format("{:.0f}\u00a0%", std::clamp(*fraction, 0., 1.) * 100); // never parted by a line's end
}

// True when the job is to be cancelled.
bool show_row(gui::Ui const& block, Rect row, jobs::JobQueue::Entry const& entry,
              jobs::JobState const& state) {
    auto const& palette = theme::palette_for(block.context());
    auto const label = tr("Card.Cancel");
    Rect button = row;
    button.left = row.right - widgets::button_width(block.context(), label);
    auto const cancel =
        block.sense(button, {"cancel", std::to_underlying(entry.id)}, gui::Senses::Button,
                    {.role = gui::Role::Button, .name = tr_args("Jobs.CancelOne", {entry.job.label})});
    auto const face = widgets::paint_button(block, cancel, widgets::ButtonKind::Secondary, 10);
    widgets::paint_centred(block, face.rect, block.layout(label, gui::strong(13)), face.ink);

    float const width = std::max(button.left - gap - row.left, 1.f);
    auto const text = block.layout(tr_args("Jobs.Row", {entry.job.label, state_of(state)}), gui::body(12),
                                   {.width = width, .rows = 2});
    block.painter().text({row.left, row.centre().y - text.height() / 2}, text,
                         std::holds_alternative<jobs::job_state::Waiting>(state) ? palette.ink_2
                                                                                 : palette.ink_1);
    return cancel.clicked;
}

} // namespace

float job_rows_height(session::Cards const& cards) {
    // Three jobs need 3 * 34 + 2 * 6 + 2 * 12 = 138.
    auto const count = static_cast<float>(cards.queue().jobs().size());
    return count == 0 ? 0 : count * row_height + (count - 1) * gap + 2 * margin;
}

void show_job_rows(gui::Ui const& panel, Rect place, session::Cards& cards) {
    auto const& palette = theme::palette_for(panel.context());
    panel.painter().fill(place, 12, palette.panel_raised);
    panel.painter().stroke(place, 12, 1, palette.line);
    // Kept until the rows are done, so that the queue is not changed while the loop walks through
    // it.
    std::optional<jobs::JobId> cancelled;
    // In a place of 30 the row is 30 - 2 * 3 = 24 high with an inset of 3. In one of 138 it has
    // its full 34 and an inset of 12, and three jobs fill it exactly, with nothing to scroll.
    float const height = std::min(row_height, place.height() - 2 * least_margin);
    float const inset = std::clamp((place.height() - height) / 2, least_margin, margin);
    auto const count = static_cast<float>(cards.queue().jobs().size());
    float const content = count * (height + gap) - gap + 2 * inset;
    panel.scroll("jobs", place, {.content = content}, [&](gui::Ui& block, gui::Visible) {
        Rect row = block.rect().without(gui::Insets::sides(margin, inset));
        row.bottom = row.top + height;
        for (auto const& entry : cards.queue().jobs()) { // the running one first
            // A row out of view is neither sensed nor painted, but still moves the next one down.
            if (block.painter().shows(row) && show_row(block, row, entry, cards.queue().state(entry.id)))
                cancelled = entry.id;
            row = row.moved({0, height + gap});
        }
    });
    if (!cancelled) return;
    cards.cancel_job(*cancelled);
    panel.leave_to_heir(); // its row goes once the work has ended
}

} // namespace AiSelkwin::ui::chat
