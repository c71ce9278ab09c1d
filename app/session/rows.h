#pragma once

// What the message list shows: the user's words, the model's answers, and notes about what happened. A row is
// known by its id, so nothing has to be renumbered when one is inserted.

#include <compare>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace AiSelkwin::session {

struct RowId {
    std::uint64_t value = 0; // 0: before the first row
    auto operator<=>(RowId const&) const = default;
};

enum class RowKind : std::uint8_t { User, Answer, Note, Error, ActionNote, ActionFailed };

struct ChatRow {
    RowId id;
    RowKind kind;
    std::string text;             // an answer grows while it streams; a row without text is not shown
    bool offers_continue = false; // the note after an answer that the length limit cut
    bool offers_settings = false; // an error that the choice of provider, key and model can mend
    bool just_said = false;       // a note, or an answer that was completed while it was shown
    // Of an action that needed no card.
    [[nodiscard]] bool is_outcome() const {
        return kind == RowKind::ActionNote || kind == RowKind::ActionFailed;
    }
};

class Rows {
public:
    RowId append(RowKind kind, std::string text);
    RowId insert_after(RowId place, RowKind kind, std::string text); // at the end when `place` is gone
    RowId insert_before(RowId place, RowKind kind, std::string text);
    void erase(RowId id);
    void replace(std::vector<ChatRow> rows) { rows_ = std::move(rows); }
    void clear() { rows_.clear(); }

    [[nodiscard]] std::span<ChatRow const> all() const { return rows_; }
    [[nodiscard]] ChatRow* find(RowId id);
    [[nodiscard]] RowId last() const { return rows_.empty() ? RowId{} : rows_.back().id; }

private:
    std::vector<ChatRow> rows_;
};

ChatRow new_row(RowKind kind, std::string text);

} // namespace AiSelkwin::session
