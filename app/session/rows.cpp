/*
 * Keeps the rows in one vector in the order shown and finds them by id from the front. Ids only
 * count up, so that of an erased row does not come back.
 */
#include "app/session/rows.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace AiSelkwin::session {

namespace {

RowId next_id() {
    static std::uint64_t last = 0; // the rows of all conversations live on the window's thread
    // Counted up first, so the first row gets 1 and 0 stays free for the place before it.
    return {++last};
}

// An answer is still to be written, and the user's own words are no news.
ChatRow row_said_now(RowKind kind, std::string text) {
    ChatRow row = new_row(kind, std::move(text));
    row.just_said = kind != RowKind::User && kind != RowKind::Answer;
    return row;
}

} // namespace

ChatRow new_row(RowKind kind, std::string text) {
    return {.id = next_id(), .kind = kind, .text = std::move(text)};
}

RowId Rows::append(RowKind kind, std::string text) {
    return rows_.emplace_back(row_said_now(kind, std::move(text))).id;
}

RowId Rows::insert_after(RowId place, RowKind kind, std::string text) {
    auto const found = std::ranges::find(rows_, place, &ChatRow::id);
    // There is nothing after the end to step to, so a row whose place is gone is appended.
    auto const next = found == rows_.end() ? found : std::next(found);
    return rows_.insert(next, row_said_now(kind, std::move(text)))->id;
}

RowId Rows::insert_before(RowId place, RowKind kind, std::string text) {
    // A place that is gone gives the end here as well.
    auto const found = std::ranges::find(rows_, place, &ChatRow::id);
    return rows_.insert(found, row_said_now(kind, std::move(text)))->id;
}

void Rows::erase(RowId id) {
    std::erase_if(rows_, [id](ChatRow const& row) { return row.id == id; });
}

// The pointer holds only until rows are added, erased or replaced.
ChatRow* Rows::find(RowId id) {
    auto const found = std::ranges::find(rows_, id, &ChatRow::id);
    return found == rows_.end() ? nullptr : &*found;
}

} // namespace AiSelkwin::session
