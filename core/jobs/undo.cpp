/*
 * Undoes the last recorded action by moving the files it created to the trash, and keeps the
 * journal in step. UndoHistory::plan sorts the entry's files into those to trash, those kept as
 * changed and those spared as open; run_undo carries the plan out without touching the history,
 * and finish takes its report to settle the journal. A stored gap marks the id up to which no
 * entry is offered, so that an older action is not undone in place of a newer one that was not
 * recorded.
 */
#include "core/jobs/undo.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "core/platform/files.h"
#include "core/safety.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <iterator>
#include <map>
#include <string_view>

namespace aiselkwin_core::jobs {

namespace {

using journal::CreatedFile;
using journal::Entry;

constexpr log::Logger logger{"aiselkwin_core::jobs::undo"};

bool contains(std::span<fs::path const> paths, fs::path const& path) {
    return std::ranges::any_of(paths, [&](fs::path const& one) { return safety::same_path(one, path); });
}

bool is_source(Entry const& entry, fs::path const& path) {
    return safety::same_path(entry.video, path) || contains(entry.inputs, path);
}

// Looks at the link itself, so one whose target is gone still counts as there.
bool is_there(fs::path const& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

// Five of them, and how many more there are: a film has thousands of pictures.
std::string names(std::span<fs::path const> paths, std::string_view separator) {
    constexpr std::size_t most = 5;
    std::vector<std::string> texts;
    for (auto const& path : paths.first(std::min(paths.size(), most)))
        texts.push_back(path_parts::display(path_parts::file_name(path).value_or(path.native())));
    if (paths.size() > most)
        texts.push_back(i18n::tr_args("Undo.More", {std::to_string(paths.size() - most)}));
    return fmt::to_string(fmt::join(texts, separator));
}

// A sentence that names files; empty without any.
std::string about(std::string_view key, std::span<fs::path const> paths) {
    return paths.empty() ? "" : i18n::tr_args(key, {names(paths, ", ")});
}

// Callers can pass every sentence they might need: about() gives an empty one where there is no
// file, and it is dropped here.
std::string joined(std::vector<std::string> sentences) {
    std::erase(sentences, "");
    return fmt::to_string(fmt::join(sentences, " "));
}

// The first test that fits decides for each file. One that no longer exists fits none and appears
// nowhere in the plan.
UndoPlan plan_undo(Entry const& entry, std::span<fs::path const> open_files) {
    UndoPlan plan{.entry = entry};
    bool const film_is_there = is_there(entry.video);
    for (auto const& file : entry.created) {
        bool const is_open = contains(open_files, file.path);
        // This must come before the check for changes: a file that is also the action's source
        // could pass as unchanged, and the trash would then take the user's source.
        if (is_source(entry, file.path)) { // written anew by the action
            plan.changed.push_back(file.path);
        } else if (is_open && !film_is_there) {
            plan.open.push_back(file.path);
        } else if (is_unchanged(file)) {
            plan.to_trash.push_back(file);
            // An open file reaches this point only if the film still exists, so there is something
            // to show in its place.
            if (is_open) plan.film_instead = entry.video;
        } else if (is_there(file.path)) {
            plan.changed.push_back(file.path);
        }
    }
    return plan;
}

std::string report_text(UndoPlan const& plan, UndoReport const& report, std::string_view refused_key) {
    std::vector<fs::path> refused;
    for (auto const& [path, reason] : report.refused)
        refused.push_back(path);
    return joined({i18n::tr_args("Undo.Done", {std::to_string(report.trashed.size())}),
                   about("Undo.Kept", plan.changed), about("Undo.Spared", plan.open),
                   about("Undo.ChangedSince", report.changed_since), about(refused_key, refused)});
}

// "Small copies · clip_small.mp4" names one line of a batch, and "Small copies" all of it.
std::string batch_label(std::string_view label, fs::path const& output) {
    auto const line = " · " + path_parts::display(output.filename());
    // The label has to be longer than the suffix, so it never becomes empty.
    if (label.size() > line.size() && label.ends_with(line)) label.remove_suffix(line.size());
    return std::string(label);
}

std::string not_recorded() {
    return std::string(i18n::tr("Undo.NotRecorded"));
}

} // namespace

std::string undo_question_text(UndoPlan const& plan) {
    std::vector<fs::path> paths;
    std::ranges::transform(plan.to_trash, std::back_inserter(paths), &CreatedFile::path);
    return i18n::tr_args("Undo.Question", {plan.entry.label, names(paths, "\n")});
}

// Brings a plan up to date with files that were opened after it was made. The order of the rest
// stays as it was.
void spare_open_files(UndoPlan& plan, std::span<fs::path const> open_files) {
    auto const opened = std::ranges::stable_partition(
        plan.to_trash, [&](CreatedFile const& file) { return !contains(open_files, file.path); });
    // The files must be copied to the open list before the erase, because opened refers to the
    // tail of to_trash.
    std::ranges::transform(opened, std::back_inserter(plan.open), &CreatedFile::path);
    plan.to_trash.erase(opened.begin(), opened.end());
}

std::expected<void, std::string> move_to_trash(fs::path const& path) {
    if (auto const moved = platform::move_to_trash(path); !moved)
        return std::unexpected(moved.error().detail);
    return {};
}

// Time has passed since the plan, so each file is looked at again just before it is moved. A
// refusal does not stop the others. A file that has vanished enters no list of the report, and
// finish then lets it leave the journal.
UndoReport run_undo(UndoPlan const& plan, TrashOperation const& trash) {
    UndoReport report;
    for (auto const& file : plan.to_trash) {
        auto const& path = file.path;
        auto const shown = path_parts::display(path);
        if (!is_there(path)) {
            logger.info("undo journal: {} is gone since the plan, nothing to trash", shown);
        } else if (!is_unchanged(file)) {
            logger.info("undo journal: {} changed since the confirmation, kept", shown);
            report.changed_since.push_back(path);
        } else if (auto const trashed = trash(path); trashed) {
            logger.info("undo journal: {} went to the trash", shown);
            report.trashed.push_back(path);
        } else {
            logger.warn("undo journal: {} could not be trashed: {}", shown, trashed.error());
            report.refused.emplace_back(path, trashed.error());
        }
    }
    return report;
}

UndoHistory::UndoHistory(std::optional<journal::UndoJournal> journal) : journal_(std::move(journal)) {
    read_again();
}

void UndoHistory::read_again() {
    if (!journal_) return;
    last_ = journal_->last_entry();
    // While a gap could not be written, the one in memory is newer than the one on disk and must
    // not be replaced by it.
    if (!gap_unwritten_) gap_ = journal_->read_gap();
}

// With a gap of 7, entry 7 is hidden and entry 8 is offered. The pointer leads into last_ and is
// good only until the next read_again.
Entry const* UndoHistory::offered() const {
    return last_ && (!gap_ || last_->id > *gap_) ? &*last_ : nullptr;
}

// Returns a text when the user should learn that the action cannot be undone, and nothing
// otherwise.
std::optional<std::string> UndoHistory::record(Job const& job, JobDone const& done, std::int64_t now) {
    if (!journal_) return std::nullopt;
    // A new action breaks the "twice in a row" that finish looks for.
    refused_.reset();

    auto const stored = enter(job, done, now);
    if (!stored) {
        // The latest action has no entry, whether it created nothing or the journal could not be
        // written. Hiding all older ones keeps the next undo from reaching past it.
        set_gap(journal::after_all);
        // A failed line leaves its own batch's link in place, so later lines can still join the
        // same entry.
        if (!job.line || (batch_ && batch_->card != job.card)) batch_.reset();
        // insert() reports false for a card that is already known: the first failed line of a
        // batch is told, the later ones stay silent. A job outside a batch is told each time.
        bool const told = job.line && !unrecorded_batches_.insert(job.card).second;
        return told ? std::nullopt : std::optional(not_recorded());
    }
    logger.info("undo journal: action {} recorded, {} file(s) to undo", stored->id, stored->created.size());
    batch_ = job.line ? std::optional(BatchLink{job.card, stored->id}) : std::nullopt;
    // Otherwise the new entry has to lie above the gap. If it got id 8 and the gap is 8 or higher,
    // the gap becomes 7: 8 is offered, while everything before it stays hidden. A lower gap is
    // left alone unless its last write failed, in which case it is written once more.
    if (job.line && unrecorded_batches_.contains(job.card))
        set_gap(journal::after_all); // the entry is incomplete, and so would be its undo
    else if (gap_ && (gap_unwritten_ || *gap_ >= stored->id))
        set_gap(std::min(*gap_, stored->id - 1));
    read_again();
    return std::nullopt;
}

std::optional<Entry> UndoHistory::enter(Job const& job, JobDone const& done, std::int64_t now) const {
    Entry entry{.at = now, .video = job.video, .label = job.label, .inputs = job.inputs, .created = {}};
    // The list of files counts when there is one, else the single created path. Files whose facts
    // cannot be read are left out, as nothing could later tell whether they had changed.
    for (auto const& path : done.files.empty() ? std::vector{done.created} : done.files)
        if (auto file = journal::created_file_facts(path)) entry.created.push_back(*std::move(file));
    if (entry.created.empty()) {
        logger.info("undo journal: {} created nothing to undo", job.label);
        return std::nullopt;
    }
    // Lines of one batch share an entry, so one undo takes them all back. That needs the link left
    // by an earlier line of the same card; without it a new entry begins.
    bool const continues = job.line && batch_ && batch_->card == job.card;
    auto const stored =
        continues ? journal_->append_to(batch_->entry, std::move(entry), batch_label(job.label, done.created))
                  : journal_->append(std::move(entry));
    if (stored) return *stored;
    logger.warn("undo journal: not written: {}", stored.error().text());
    return std::nullopt;
}

void UndoHistory::follow_move(fs::path const& from, fs::path const& to) {
    if (!journal_) return;
    // If this fails the journal keeps the old path, and a later undo will look for the file there.
    if (auto const written = journal_->follow_move(from, to); !written)
        logger.warn("undo journal: what was moved will not be found: {}", written.error().text());
    read_again();
}

// Needs a journal; record has checked for one. The gap holds in memory even if the write fails,
// and the flag lets a later call try again with the same value instead of returning early.
void UndoHistory::set_gap(journal::Id gap) {
    if (gap_ == gap && !gap_unwritten_) return;
    gap_ = gap;
    auto const written = journal_->write_gap(gap);
    gap_unwritten_ = !written;
    if (!written)
        logger.warn("undo journal: its gap was not written, the next start may offer another undo: {}",
                    written.error().text());
}

std::expected<UndoPlan, std::string> UndoHistory::plan(std::span<fs::path const> open_files) {
    // Cleared on every call, so only two calls in a row for the same entry count as a repeated
    // miss.
    auto const missed_before = std::exchange(missed_, std::nullopt);
    read_again(); // another copy of the program may have acted since
    auto const* const entry = offered();
    // With a gap there was an action, only no usable record of it. Without one there is nothing to
    // undo at all.
    if (!entry && gap_) return std::unexpected(not_recorded());
    if (!entry) return std::unexpected(std::string(i18n::tr("Undo.Nothing")));

    auto plan = plan_undo(*entry, open_files);
    if (!plan.to_trash.empty()) return plan;
    // The entry stays in the journal: once the files are closed, it can be undone.
    if (!plan.open.empty())
        return std::unexpected(joined({about("Undo.Open", plan.open), about("Undo.Kept", plan.changed)}));
    // Taking the first file is valid because enter() never stores an entry without files.
    auto const folder = entry->created.front().path.parent_path();
    bool const disk_may_be_away = plan.changed.empty() && !(is_there(entry->video) && is_there(folder));
    // A drive that is not connected looks just like deleted files. The first time, the entry is
    // kept and the user is told so; if the next call finds the same again, it is removed.
    if (disk_may_be_away && missed_before != entry->id) {
        missed_ = entry->id;
        return std::unexpected(
            joined({i18n::tr_args("Undo.NothingLeft", {entry->label}), std::string(i18n::tr("Undo.Away"))}));
    }
    if (auto const removed = journal_->remove_entry(entry->id); !removed)
        logger.warn("undo journal: {}", removed.error().text());
    logger.info("undo: nothing to trash, {} file(s) kept", plan.changed.size());
    refused_.reset();
    read_again();
    auto const why =
        plan.changed.empty() ? std::string(i18n::tr("Undo.Gone")) : about("Undo.Kept", plan.changed);
    // The label comes from the plan's own copy, since read_again has replaced what entry pointed
    // to.
    return std::unexpected(joined({i18n::tr_args("Undo.NothingLeft", {plan.entry.label}), why}));
}

// Expects a plan made by plan(), which guarantees a journal. The files have already been moved by
// now, so an error here concerns only the record.
std::expected<std::string, std::string> UndoHistory::finish(UndoPlan const& plan, UndoReport const& report) {
    auto const id = plan.entry.id;
    // The trash may never take a file: after a second refusal it leaves the journal, which would be stuck.
    bool const drop_refused = !report.refused.empty() && refused_ == id;
    if (drop_refused)
        logger.warn("undo journal: the trash refused action {} twice in a row, its refused files leave the "
                    "journal",
                    id);
    // Holds the files that may leave the journal. Refused ones are taken out and so remain for
    // another try, unless this is the second refusal.
    std::map<fs::path, CreatedFile> planned;
    for (auto const& file : plan.entry.created)
        planned.emplace(file.path, file);
    if (!drop_refused)
        for (auto const& [path, reason] : report.refused)
            planned.erase(path);
    // Say a was trashed, b refused and c open: b and c stay. After a second refusal b leaves and c
    // still stays. Files that are gone or were changed leave with the trashed ones.
    auto const stays = [&](CreatedFile const& file) {
        auto const known = planned.find(file.path);
        return known == planned.end() || known->second != file || // recorded since the plan was made
               contains(plan.open, file.path);
    };
    auto const updated = journal_->retain_files(id, stays);
    // Remembered only once the journal was written, and cleared by an undo without refusals, so
    // that the two refusals really follow each other.
    if (updated) refused_ = report.refused.empty() || drop_refused ? std::nullopt : std::optional(id);
    read_again();
    if (!updated) {
        logger.error("undo journal: action {} stayed in the journal: {}", id, updated.error().text());
        // The text depends on whether anything went to the trash: either the undo failed as a
        // whole, or the files are gone and only the journal lags behind.
        return std::unexpected(i18n::tr_args(
            report.trashed.empty() ? "Undo.Failed" : "Undo.JournalNotWritten", {updated.error().text()}));
    }
    auto const text = report_text(plan, report, drop_refused ? "Undo.RefusedDropped" : "Undo.Refused");
    logger.info("undo: {}", text);
    return text;
}

} // namespace aiselkwin_core::jobs
