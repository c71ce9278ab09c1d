#include "app/session/undo.h"

#include "core/base/log.h"
#include "core/i18n.h"

#include <chrono>
#include <utility>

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
    : history_(std::move(journal)), trash_(std::move(trash)), tasks_(std::move(wake)) {}

void Undo::ask(Film const& open) {
    if (question() || under_way()) {
        logger.info("undo: one is already under way, this request is refused");
        return tell(RowKind::Note, std::string(tr("Undo.AlreadyRunning")));
    }
    auto plan = history_.plan(files_of(open));
    if (!plan) return tell(RowKind::Note, std::move(plan).error());
    logger.info("undo: {} file(s) await the confirmation", plan->to_trash.size());
    state_ = Asking{*std::move(plan)};
}

void Undo::keep() {
    if (!question()) return;
    logger.info("undo: cancelled, every file stays where it is");
    state_ = {};
}

void Undo::confirm(Film const& open) {
    if (!question()) return;
    jobs::UndoPlan plan = std::get<Asking>(std::exchange(state_, {}));
    jobs::spare_open_files(plan, files_of(open));
    logger.info("undo: {} file(s) go to the trash on its thread", plan.to_trash.size());
    // Once begun, it goes through all files, whoever asks it to stop.
    tasks_.start(
        "slk-undo", [plan, trash = trash_](core::CancelToken const&) { return jobs::run_undo(plan, trash); },
        [this](std::optional<jobs::UndoReport> report) {
            if (report) return finish(*report);
            state_ = {};
            tell(RowKind::Error, history_.lost());
        });
    state_ = Trashing{std::move(plan)};
}

void Undo::finish(jobs::UndoReport const& report) {
    jobs::UndoPlan const plan = std::get<Trashing>(std::exchange(state_, {}));
    auto told = history_.finish(plan, report);
    news_.push_back(told ? UndoNews{RowKind::ActionNote, *std::move(told), plan.entry.video, report.trashed}
                         : UndoNews{RowKind::Error, std::move(told).error(), std::nullopt, report.trashed});
}

void Undo::record(jobs::JobNotice const& notice) {
    if (auto note = history_.record(notice, seconds_since_1970())) tell(RowKind::Note, *std::move(note));
}

std::vector<UndoNews> Undo::take_in() {
    tasks_.take_in();
    return std::exchange(news_, {});
}

void Undo::finish_by(std::chrono::steady_clock::time_point deadline) {
    tasks_.finish_by(deadline);
}

} // namespace AiSelkwin::session
