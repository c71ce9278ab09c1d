#pragma once

// Takes back the last action that created files: the user is asked, then the files go to the trash. Views show
// the question while there is one, and a notice while the files are on their way.
//
// The journal lies on a disk that may be slow, and another copy of the program may hold it. So it belongs to a
// thread that carries out what it is asked for, in that order; its answers are taken in once a frame.

#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "app/session/wish.h"
#include "core/base/channel.h"
#include "core/base/wake.h"
#include "core/jobs/undo.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <utility>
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

    // What the user does. A film that is open is never taken away: where it is to go, the one that it was made from
    // opens first.
    void ask(Film const& open); // the question comes with a later frame, or a note why there is none
    void keep();                // the answer to the question: nothing happens
    void confirm(Film const& open);

    // What the views draw.
    [[nodiscard]] core::jobs::journal::Entry const* offered() const {
        return offered_ ? &*offered_ : nullptr;
    }
    [[nodiscard]] core::jobs::UndoPlan const* question() const { return std::get_if<Asking>(&state_); }
    [[nodiscard]] core::jobs::UndoPlan const* under_way() const;

    // For the cards.
    void record(core::jobs::Job const& job, core::jobs::JobDone const& done);
    void follow_move(std::filesystem::path const& from, std::filesystem::path const& to);
    std::vector<UndoNews> take_in(PlayerState const& player, Wishes& wishes); // once a frame
    void finish_by(std::chrono::steady_clock::time_point deadline);           // the end of the program

private:
    struct Looking {}; // for what there is to undo
    struct Asking : core::jobs::UndoPlan {};
    struct ChangingFilm : core::jobs::UndoPlan {};
    struct Trashing : core::jobs::UndoPlan {};

    struct Answer {
        std::optional<core::jobs::journal::Entry> offered; // by now
        std::move_only_function<void()> then;              // on the window's thread
    };
    using Operation = std::move_only_function<Answer(core::jobs::UndoHistory&)>;

    void change_film(PlayerState const& player, Wishes& wishes);
    void move_to_trash(core::jobs::UndoPlan plan, Film const& open);
    void start_thread();
    template <class Work, class Then> void carry_out(Work work, Then then);
    void take(Answer answer);
    void lose();
    void tell(RowKind kind, std::string text) { news_.push_back({kind, std::move(text)}); }

    core::Wake wake_;
    std::optional<core::jobs::journal::UndoJournal> journal_;
    core::jobs::TrashOperation trash_;
    std::optional<core::jobs::journal::Entry> offered_;
    std::variant<std::monostate, Looking, Asking, ChangingFilm, Trashing> state_;
    std::vector<UndoNews> news_;
    core::Sender<Operation> operations_; // none: the thread has ended
    core::Receiver<Answer> answers_;
};

} // namespace AiSelkwin::session
