/*
 * Grows one answer in the message list piece by piece and sets notices between its parts. add
 * extends both the whole text and the current row, add_notice starts a new row below the notice,
 * and finish gives the last row its share of the kept answer.
 */
#include "app/session/streamed_answer.h"

#include "core/base/text.h"

#include <utility>

namespace AiSelkwin::session {

namespace {

using aiselkwin_core::text::trim;
using aiselkwin_core::text::trim_start;

} // namespace

bool StreamedAnswer::is_silent() const {
    auto const* const row = rows_->find(row_);
    return row && trim(row->text).empty();
}

bool StreamedAnswer::said_nothing() const {
    return trim(text_).empty();
}

void StreamedAnswer::add(std::string_view piece) {
    text_ += piece;
    auto* const row = rows_->find(row_);
    if (!row) return;
    // What goes on under a notice begins without the blank lines that parted it from what stands above.
    if (row->text.empty() && shown_above_ > 0) piece = trim_start(piece);
    row->text += piece;
}

void StreamedAnswer::add_notice(std::string notice) {
    if (is_silent()) {
        // The silent row stays in use below the notice, so no empty answer is left above it.
        rows_->insert_before(row_, RowKind::Note, std::move(notice));
        return;
    }
    shown_above_ = text_.size();
    rows_->find(row_)->just_said = true;
    row_ = rows_->insert_after(row_, RowKind::Note, std::move(notice));
    row_ = rows_->insert_after(row_, RowKind::Answer, {});
}

void StreamedAnswer::finish(std::string_view whole) {
    auto* const row = rows_->find(row_);
    if (!row) return;
    row->just_said = true;
    auto const above = std::string_view(text_).substr(0, shown_above_);
    if (!whole.starts_with(above)) return; // what was streamed stays as it is
    // If "Let me see." stands above the notice and the whole is "Let me see.\n\nA dog.", the last
    // row gets "A dog."
    auto const rest = shown_above_ > 0 ? trim_start(whole.substr(above.size())) : whole;
    // A blank rest does not wipe out what was streamed.
    if (!trim(rest).empty()) row->text = rest;
}

} // namespace AiSelkwin::session
