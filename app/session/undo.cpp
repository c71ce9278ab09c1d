#include "app/session/undo.h"

#include "core/base/log.h"
#include "core/base/thread.h"
#include "core/i18n.h"

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace AiSelkwin::session {

namespace {

namespace jobs = core::jobs;
using core::i18n::tr;

constexpr core::log::Logger logger{"AiSelkwin::ui::chat_view"};

std::vector<std::filesystem::path> files_of(Film const& open) {
    return open ? std::vector{open->path()} : std::vector<std::filesystem::path>();
}

std::int64_t seconds_since_1970() {
    auto const now = std::chrono::system_clock::now().time_since_epoch();
    return std::max<std::int64_t>(0, std::chrono::duration_cast<std::chrono::seconds>(now).count());
}

} // namespace

Undo::Undo(core::Wake wake, std::optional<jobs::journal::UndoJournal> journal, jobs::TrashOperation trash)
    : wake_(std::move(wake)), journal_(std::move(journal)), trash_(std::move(trash)) {
    carry_out([](jobs::UndoHistory&) { return std::monostate(); }, [](std::monostate) {});
}

void Undo::start_thread() {
    auto [operations, asked] = core::channel<Operation>();
    auto [answer, answers] = core::channel<Answer>(wake_);
    auto started = core::start_thread(
        "slk-undo", [journal = journal_, asked = std::move(asked), answer = std::move(answer)]() mutable {
            jobs::UndoHistory history(std::move(journal));
            while (auto operation = asked.receive())
                answer.send((*operation)(history));
        });
    if (!started) logger.warn("undo: {}", started.error().detail); // its channels are closed
    operations_ = std::move(operations);
    answers_ = std::move(answers);
}

// `then` gets what `work` has found out.
template <class Work, class Then> void Undo::carry_out(Work work, Then then) {
    if (!operations_) start_thread();
    operations_.send([work = std::move(work), then = std::move(then)](jobs::UndoHistory& history) mutable {
        auto found = work(history);
        auto const* const offered = history.offered();
        return Answer{
            offered ? std::optional(*offered) : std::nullopt,
            [then = std::move(then), found = std::move(found)]() mutable { then(std::move(found)); }};
    });
}

void Undo::ask(Film const& open) {
    if (std::holds_alternative<Looking>(state_)) return;
    if (question() || under_way()) {
        logger.info("undo: one is already under way, this request is refused");
        return tell(RowKind::Note, std::string(tr("Undo.AlreadyRunning")));
    }
    state_ = Looking{};
    carry_out([open = files_of(open)](jobs::UndoHistory& history) { return history.plan(open); },
              [this](std::expected<jobs::UndoPlan, std::string> plan) {
                  state_ = {};
                  if (!plan) return tell(RowKind::Note, std::move(plan).error());
                  logger.info("undo: {} file(s) await the confirmation", plan->to_trash.size());
                  state_ = Asking{*std::move(plan)};
              });
}

void Undo::keep() {
    if (!question()) return;
    logger.info("undo: cancelled, every file stays where it is");
    state_ = {};
}

void Undo::confirm(Film const& open) {
    if (!question()) return;
    jobs::UndoPlan plan = std::get<Asking>(std::exchange(state_, {}));
    if (!plan.film_instead) return move_to_trash(std::move(plan), open);
    state_ = ChangingFilm{std::move(plan)};
    wake_();
}

// The player begins to open the film before the next frame.
void Undo::change_film(PlayerState const& player, Wishes& wishes) {
    auto* const changing = std::get_if<ChangingFilm>(&state_);
    if (!changing) return;
    if (auto film = std::exchange(changing->film_instead, std::nullopt))
        return wishes.push(wish::OpenVideo{*std::move(film)});
    if (!player.opening) move_to_trash(std::move(*changing), player.film);
}

void Undo::move_to_trash(jobs::UndoPlan plan, Film const& open) {
    logger.info("undo: {} file(s) go to the trash", plan.to_trash.size());
    state_ = Trashing{plan};
    carry_out(
        [plan = std::move(plan), open = files_of(open), trash = trash_](jobs::UndoHistory& history) mutable {
            jobs::spare_open_files(plan, open);
            auto report = jobs::run_undo(plan, trash);
            auto told = history.finish(plan, report);
            return told ? UndoNews{RowKind::ActionNote, *std::move(told), plan.entry.video,
                                   std::move(report.trashed)}
                        : UndoNews{RowKind::Error, std::move(told).error(), std::nullopt,
                                   std::move(report.trashed)};
        },
        [this](UndoNews news) {
            state_ = {};
            news_.push_back(std::move(news));
        });
}

jobs::UndoPlan const* Undo::under_way() const {
    if (auto const* const changing = std::get_if<ChangingFilm>(&state_)) return changing;
    return std::get_if<Trashing>(&state_);
}

void Undo::record(jobs::Job const& job, jobs::JobDone const& done) {
    carry_out([job, done, now = seconds_since_1970()](
                  jobs::UndoHistory& history) { return history.record(job, done, now); },
              [this](std::optional<std::string> note) {
                  if (note) tell(RowKind::Note, *std::move(note));
              });
}

void Undo::follow_move(std::filesystem::path const& from, std::filesystem::path const& to) {
    carry_out(
        [from, to](jobs::UndoHistory& history) {
            history.follow_move(from, to);
            return std::monostate();
        },
        [](std::monostate) {});
}

void Undo::take(Answer answer) {
    offered_ = std::move(answer.offered);
    answer.then();
}

// The next operation starts another thread.
void Undo::lose() {
    logger.error("undo: its thread ended without an answer, nothing more is known");
    operations_ = {};
    if (under_way()) tell(RowKind::Error, std::string(tr("Undo.ThreadLost")));
    state_ = {};
}

std::vector<UndoNews> Undo::take_in(PlayerState const& player, Wishes& wishes) {
    change_film(player, wishes);
    while (operations_) {
        auto answer = answers_.try_receive();
        if (answer)
            take(*std::move(answer));
        else if (answer.error() == core::Nothing::Closed)
            lose();
        else
            break;
    }
    return std::exchange(news_, {});
}

void Undo::finish_by(std::chrono::steady_clock::time_point deadline) {
    operations_ = {}; // the thread ends once it has carried out all of them
    while (auto answer = answers_.receive_until(deadline))
        take(*std::move(answer));
}

} // namespace AiSelkwin::session
