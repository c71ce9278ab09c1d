/*
 * Adds up the lines of the batches that are at work and shows the sum as a link. A click returns
 * the id of the first such card, in the order of the cards, and leaves it to the caller to go
 * there. Without a batch at work nothing is drawn.
 */
#include "app/ui/chat/batch_progress.h"

#include "app/ui/look/theme.h"
#include "core/i18n.h"

#include <algorithm>
#include <cstddef>
#include <string>
#include <variant>

namespace AiSelkwin::ui::chat {

namespace {

namespace batch_line = session::batch_line;

// Counts the lines that are in any one of the given states. A line holds a single state, so none
// is counted twice.
template <class... Kinds> std::size_t count(session::card_phase::Batch const& batch) {
    return static_cast<std::size_t>(std::ranges::count_if(
        batch.lines, [](auto const& line) { return (std::holds_alternative<Kinds>(line) || ...); }));
}

} // namespace

std::optional<session::CardId> show_batch_progress(gui::Ui const& footer, gui::Rect place,
                                                   session::Cards const& cards) {
    std::size_t finished = 0, under_way = 0;
    std::optional<session::CardId> first;
    for (auto const& card : cards.all()) {
        auto const* const batch = card.in<session::card_phase::Batch>();
        std::size_t const works = batch ? count<batch_line::Working>(*batch) : 0;
        // A batch without a working line is skipped whole, so its finished lines do not swell the
        // sum either.
        if (works == 0) continue;
        if (!first) first = card.id;
        under_way += works;
        finished += count<batch_line::Created, batch_line::Cancelled, batch_line::NotRun>(*batch);
    }
    if (!first) return std::nullopt;

    auto const& palette = theme::palette_for(footer.context());
    // The total is made of the two counts: 3 finished and 2 at work are shown as 3 and 5.
    auto const text = footer.layout(
        aiselkwin_core::i18n::tr_args("Main.BatchProgress",
                                      {std::to_string(finished), std::to_string(finished + under_way)}),
        gui::body(12.5f));
    gui::Rect const link = gui::Rect::at({place.left, place.centre().y - text.height() / 2}, text.size());
    auto const response = footer.sense(link, "batch-progress", gui::Senses::Button,
                                       {.role = gui::Role::Link, .name = text.text()});
    bool const lit = response.hovered || response.focused;
    gui::Colour const ink = lit ? palette.focus_ring : palette.ink_3;
    footer.painter().text(link.corner(), text, ink);
    if (lit) footer.painter().fill({link.left, link.bottom - 1, link.right, link.bottom}, 0, ink);
    if (response.hovered) footer.context().set_cursor(gui::Cursor::Hand);
    return response.clicked ? first : std::nullopt;
}

} // namespace AiSelkwin::ui::chat
