#pragma once

// Takes back the last action that created files: the user is asked, then the files go to the trash on a
// thread of their own. Views show the question while there is one, and a notice while the files are on their
// way.

#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "core/jobs/undo.h"
#include "core/runtime.h"

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::session {

// How an undo ended, or why there was none.
struct UndoNews {
    RowKind kind;
    std::string text;
    std::optional<std::filesystem::path> video{}; // whose conversation it belongs to; none: what is shown
    std::vector<std::filesystem::path> trashed{};
};

class Undo {
public:
    Undo(core::Wake wake, std::optional<core::jobs::journal::UndoJournal> journal,
         core::jobs::TrashOperation trash);

    // What the user does. A film that is open is never taken away.
    void ask(Film const& open);
    void keep(); // the answer to the question: nothing happens
    void confirm(Film const& open);

    // What the views draw.
    [[nodiscard]] core::jobs::journal::Entry const* offered() const { return history_.offered(); }
    [[nodiscard]] core::jobs::UndoPlan const* question() const { return std::get_if<Asking>(&state_); }
    [[nodiscard]] core::jobs::UndoPlan const* under_way() const { return std::get_if<Trashing>(&state_); }

    // For the cards.
    void record(core::jobs::JobNotice const& notice);
    std::vector<UndoNews> take_in();                                // once a frame
    void finish_by(std::chrono::steady_clock::time_point deadline); // the end of the program

private:
    struct Asking : core::jobs::UndoPlan {};
    struct Trashing : core::jobs::UndoPlan {};

    void tell(RowKind kind, std::string text) { news_.push_back({kind, std::move(text)}); }
    void finish(core::jobs::UndoReport const& report);

    core::jobs::UndoHistory history_;
    core::jobs::TrashOperation trash_;
    std::variant<std::monostate, Asking, Trashing> state_;
    std::vector<UndoNews> news_;
    core::runtime::Tasks tasks_; // the last member: its end comes first
};

} // namespace AiSelkwin::session
