#pragma once

// One answer on its way into the message list. What the model says before it looks at the film stands above the
// notice that it looked, and what it says afterwards below.

#include "app/session/rows.h"

#include <cstddef>
#include <string>
#include <string_view>

namespace AiSelkwin::session {

class StreamedAnswer {
public:
    explicit StreamedAnswer(Rows& rows) : rows_(&rows), row_(rows.append(RowKind::Answer, {})) {}

    void add(std::string_view piece);
    void add_notice(std::string notice);
    void finish(std::string_view whole); // the answer as it is kept

    [[nodiscard]] RowId row() const { return row_; } // the last one
    [[nodiscard]] bool is_silent() const;            // since the question, or the last notice
    [[nodiscard]] bool said_nothing() const;         // at all

private:
    Rows* rows_;
    RowId row_;
    std::string text_;            // as it came
    std::size_t shown_above_ = 0; // how much of it stands above the last notice
};

} // namespace AiSelkwin::session
