/*
 * Draws which parts of a film are kept and which are removed as one bar, thick for kept and thin
 * for removed. The removed spans are worked out from the kept ones and the film's length, both are
 * sorted by start, and each gets a share of the bar by its length. The same spans in words serve
 * as the bar's tooltip and its accessible name.
 */
#include "app/ui/cards/passages.h"

#include "app/session/card/texts.h"
#include "app/ui/look/theme.h"
#include "core/i18n.h"

#include <algorithm>
#include <string>
#include <vector>

namespace AiSelkwin::ui::cards {

namespace {

using aiselkwin_core::i18n::tr_args;
using session::card_texts::removed_spans;
using session::card_texts::span_list_text;
using Span = aiselkwin_core::ffmpeg::assemble::Span;

constexpr float thick = 12, thin = 2;

struct Passage {
    Span span;
    bool kept;
    [[nodiscard]] float length() const { return static_cast<float>((span.end - span.start).seconds()); }
};

} // namespace

void show_passages(gui::Ui& ui, std::span<Span const> kept, aiselkwin_core::Duration film) {
    auto const removed = removed_spans(kept, film);
    std::string summary = tr_args("Card.KeptSpans", {span_list_text(kept)});
    if (!removed.empty()) summary += " " + tr_args("Card.RemovedSpans", {span_list_text(removed)});

    std::vector<Passage> passages;
    for (Span const& span : kept)
        passages.push_back({span, true});
    for (Span const& span : removed)
        passages.push_back({span, false});
    std::ranges::stable_sort(passages, {}, [](Passage const& passage) { return passage.span.start; });
    float total = 0;
    for (Passage const& passage : passages)
        total += passage.length();
    // Without any length there is nothing to share out, and the widths below would divide by zero.
    if (!(total > 0)) return;

    auto const& palette = theme::palette_for(ui.context());
    gui::Rect const bar = ui.place({ui.rest().width(), thick});
    ui.painter().fill(bar, thin, palette.panel);
    // Even a moment is seen: each passage has a little width of its own.
    auto const count = static_cast<float>(passages.size());
    // With three passages of 10, 30 and 60 seconds on a bar 300 wide, each gets 2 and the other
    // 294 are shared: 31.4, 90.2 and 178.4, again 300 in all. With 200 passages the least width
    // shrinks to 1.5, so they still fit.
    float const least = std::min(bar.width() / count, 2.f);
    float left = bar.left;
    for (Passage const& passage : passages) {
        float const width = least + (bar.width() - count * least) * passage.length() / total;
        gui::Point const middle{left + width / 2, bar.centre().y};
        ui.painter().fill(gui::Rect::around(middle, {width, passage.kept ? thick : thin}), thin,
                          passage.kept ? palette.brand_strong : palette.ink_3);
        left += width;
    }
    auto const response = ui.sense(bar, "passages", gui::Senses::Nothing, {gui::Role::Picture, summary});
    ui.tooltip(response, summary);
}

} // namespace AiSelkwin::ui::cards
