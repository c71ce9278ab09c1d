#pragma once

// Finds words in the conversation, whatever their letter case. The field edits `query`; the message list marks
// the hit and brings it into view once, so that it can be scrolled freely afterwards.

#include "app/session/rows.h"

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::session {

class Search {
public:
    std::string query;

    void open(); // with an empty query, unless it is open already
    void close();
    [[nodiscard]] bool is_open() const { return open_; }

    // Once a frame while it is open, after the field. Only what changed is read again.
    void search_matches(std::span<ChatRow const> rows);
    void step_search_match(bool forward); // after the last comes the first

    [[nodiscard]] std::size_t matches() const { return matches_.size(); }
    [[nodiscard]] std::size_t current() const { return current_; } // from 0
    [[nodiscard]] std::optional<RowId> hit() const;
    std::optional<RowId> take_scroll();
    [[nodiscard]] std::string_view words() const { return looked_for_; } // in lower case

private:
    struct Text { // of one row, in lower case
        RowId row;
        std::size_t length; // of the text that it was made of: rows only grow
        std::string lower;
    };
    bool follow(std::span<ChatRow const> rows);

    bool open_ = false;
    bool scroll_ = false;
    std::string looked_for_;
    std::vector<Text> texts_;
    std::vector<RowId> matches_;
    std::size_t current_ = 0;
};

// Where `words`, in lower case, first stand in a text that has them.
struct Found {
    std::size_t from; // byte
    std::size_t to;
};
Found first_match(std::string_view text, std::string_view words);

} // namespace AiSelkwin::session
