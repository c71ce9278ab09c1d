/*
 * Finds the rows that contain the query in any case of letters, and steps through them in a
 * circle. search_matches() keeps lower-case copies of the rows and does its work again only when
 * these or the query have changed. first_match() then finds the place within one text.
 */
#include "app/session/search.h"

#include "core/base/text.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace AiSelkwin::session {

namespace text = aiselkwin_core::text;

void Search::open() {
    if (open_) return;
    *this = {};
    open_ = true;
}

void Search::close() {
    *this = {};
}

void Search::search_matches(std::span<ChatRow const> rows) {
    bool const rows_changed = follow(rows);
    auto wanted = text::to_lower(text::trim(query));
    bool const new_query = wanted != looked_for_;
    if (!rows_changed && !new_query) return;
    looked_for_ = std::move(wanted);
    matches_.clear();
    if (!looked_for_.empty())
        for (auto const& row : texts_)
            if (row.lower.contains(looked_for_)) matches_.push_back(row.row);
    // A new query starts at its first match and scrolls there. When only rows changed, the number
    // is kept but wrapped: 4 of now three matches becomes 1.
    if (new_query) {
        current_ = 0;
        scroll_ = !matches_.empty();
    }
    current_ = matches_.empty() ? 0 : current_ % matches_.size();
}

// Whether anything differs from the last time.
bool Search::follow(std::span<ChatRow const> rows) {
    bool changed = texts_.size() != rows.size();
    texts_.resize(rows.size());
    for (std::size_t i = 0; i < rows.size(); ++i) {
        auto const& row = rows[i];
        // A row counts as unchanged while its id and the length of its text stay, which spares the
        // conversion.
        if (texts_[i].row == row.id && texts_[i].length == row.text.size()) continue;
        texts_[i] = {row.id, row.text.size(), text::to_lower(row.text)};
        changed = true;
    }
    return changed;
}

void Search::step_search_match(bool forward) {
    if (matches_.empty()) return;
    // Back is a step of one less than the size, as the unsigned number cannot go below zero: from
    // 0 of three to 2.
    current_ = (current_ + (forward ? 1 : matches_.size() - 1)) % matches_.size();
    scroll_ = true;
}

std::optional<RowId> Search::hit() const {
    return matches_.empty() ? std::nullopt : std::optional(matches_[current_]);
}

std::optional<RowId> Search::take_scroll() {
    return std::exchange(scroll_, false) ? hit() : std::nullopt;
}

// Letters may change their length with their case, so places in the lower-case text are none in this one. The
// shortest beginning that has the words ends with them.
Found first_match(std::string_view whole, std::string_view words) {
    // `words` has to be in lower case already.
    auto const has = [&](std::string_view part) { return text::to_lower(part).contains(words); };
    auto const first_byte = [](std::size_t last, auto const& before) {
        // `before` is false at `last`, so there is always an element to read.
        return *std::ranges::partition_point(std::views::iota(std::size_t{0}, last + 1), before);
    };
    auto const to = first_byte(whole.size(), [&](std::size_t end) {
        return end < whole.size() && !has(text::first_bytes(whole, end));
    });
    auto const beginning = whole.substr(0, to);
    auto const too_late =
        first_byte(to, [&](std::size_t start) { return start < to && has(beginning.substr(start)); });
    // For "two" in "one Two" the beginning ends at 7 and 5 is the first start too late, so it
    // begins at 4. Without a match too_late is 0, and the maximum keeps it from wrapping.
    return {.from = std::max<std::size_t>(too_late, 1) - 1, .to = to};
}

} // namespace AiSelkwin::session
