#pragma once

// Takes back the last action that created files, by moving them to the system's trash: only files that are
// still exactly as the action left them, never one that an action read, and none that the player holds open.
//
//   auto plan = history.plan(open_files); // then the user is asked, and the player opens plan->film_instead
//   spare_open_files(*plan, open_files);
//   auto report = run_undo(*plan);
//   auto text = history.finish(*plan, report);
//
// All of it waits for the disk, and belongs on a thread of its own.

#include "core/jobs/journal.h"
#include "core/jobs/queue.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace aiselkwin_core::jobs {

namespace fs = std::filesystem;

struct UndoPlan {
    journal::Entry entry;
    std::vector<journal::CreatedFile> to_trash;
    std::vector<fs::path> changed; // since the action; they stay
    std::vector<fs::path> open;    // in the player; they stay, and can be undone later
    // That the files were made from. The player opens it first, where it shows one that is to go.
    std::optional<fs::path> film_instead{};
};
std::string undo_question_text(UndoPlan const& plan);
// Just before the run: the player may have opened one of the files since the question.
void spare_open_files(UndoPlan& plan, std::span<fs::path const> open_files);

struct UndoReport {
    std::vector<fs::path> trashed;
    std::vector<std::pair<fs::path, std::string>> refused; // by the trash, and why
    std::vector<fs::path> changed_since;                   // the user agreed
};
// The error is a text for the log.
using TrashOperation = std::function<std::expected<void, std::string>(fs::path const&)>;
std::expected<void, std::string> move_to_trash(fs::path const& path); // the system's
UndoReport run_undo(UndoPlan const& plan, TrashOperation const& trash = move_to_trash);

// The undo journal, with what has to be remembered around it from one action to the next.
class UndoHistory {
public:
    explicit UndoHistory(std::optional<journal::UndoJournal> journal);

    // Enters what a job created. The answer is a note for the user when that cannot be undone.
    std::optional<std::string> record(Job const& job, JobDone const& done,
                                      std::int64_t now); // seconds since 1970

    // The user has moved a file, or a folder with files.
    void follow_move(fs::path const& from, fs::path const& to);

    // The action that an undo would take back; null when there is none.
    [[nodiscard]] journal::Entry const* offered() const;
    // Never with nothing to trash. The error is a note for the user: why nothing is undone.
    [[nodiscard]] std::expected<UndoPlan, std::string> plan(std::span<fs::path const> open_files);
    // Takes what a run did into the journal, and tells it. The error is a text for the user as well.
    std::expected<std::string, std::string> finish(UndoPlan const& plan, UndoReport const& report);

private:
    void read_again();
    void set_gap(journal::Id gap);
    [[nodiscard]] std::optional<journal::Entry> enter(Job const& job, JobDone const& done,
                                                      std::int64_t now) const;

    struct BatchLink {
        CardId card;
        journal::Id entry;
    };
    std::optional<journal::UndoJournal> journal_;
    std::optional<journal::Entry> last_;
    std::optional<journal::Id> gap_;
    bool gap_unwritten_ = false;
    std::optional<BatchLink> batch_; // the last recorded action, when it was a line of a batch
    std::set<CardId> unrecorded_batches_;
    std::optional<journal::Id> refused_; // the entry whose files the trash refused last time
    std::optional<journal::Id> missed_;  // the entry whose files and disk were missing last time
};

} // namespace aiselkwin_core::jobs
