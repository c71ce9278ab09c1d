// What the file browser does with files: copying, moving, renaming, and the trash.

#include "app/gui/keys.h"
#include "app/ui/files/files_view.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "core/platform/files.h"

#include <cerrno>
#include <expected>
#include <fmt/format.h>
#include <system_error>
#include <utility>

namespace AiSelkwin::ui::files {

namespace {

using core::i18n::tr;
using core::i18n::tr_args;
using core::path_parts::display;

// Turns what the user chose into work on files and brings the outcome back. Keys and menu choices
// meet in start(); pasting, dropping, renaming and the trash then run as numbered jobs on
// writing_, so that the window goes on drawing. Each job has a second function that takes its
// answer: it sets message_, corrects clipboard_ or the selection, and pushes a wish for each file
// that moved. The trash goes through a queue, to_trash_, which ask_about_trash() works off from
// frame to frame.
constexpr core::log::Logger logger{"AiSelkwin::ui::files_view"};

// The one place that forms these names: finish_by() rebuilds them from their numbers to cancel the
// jobs.
std::string job_name(std::size_t number) {
    return fmt::format("file-browser-{}", number);
}

// Whatever fails is in the answer of the work: only a thread that could not start gives none.
std::string no_thread() {
    // EAGAIN is the error that systems report when they have no resources left for another thread,
    // so its text suits the message.
    return std::generic_category().message(EAGAIN);
}

// The line break goes before each path but the first, so "a" and "b" give two lines with none left
// open at the end.
std::string one_per_line(std::vector<std::filesystem::path> const& paths) {
    std::string text;
    for (auto const& path : paths)
        text += (text.empty() ? "" : "\n") + display(path);
    return text;
}

} // namespace

// Counts first and names afterwards: the first job is number 1, and jobs_ is the highest number
// given out, on which the loop in finish_by() relies.
std::string FilesView::next_job() {
    return job_name(++jobs_);
}

void FilesView::finish_by(std::chrono::steady_clock::time_point deadline) {
    // Nobody notes which jobs still run, so each number given out so far is cancelled, also those
    // long done. Cancelling comes before finish_by(), so that a copy under way can stop early and
    // does not use up the time.
    for (std::size_t job = 1; job <= jobs_; ++job)
        writing_.cancel(job_name(job));
    writing_.finish_by(deadline);
}

void FilesView::take_keys(gui::Ui const& ui) {
    auto& context = ui.context();
    // The keys stay untouched while a text field or a dialog has a use for them. Without a folder
    // nothing here makes sense, and during a question or a move to the trash a second Delete must
    // not begin another.
    if (!folder_ || trash_question_.shown || trashing_ || context.typing() || context.dialog_open()) return;
    if (selection_.primary()) {
        if (ui.take<gui::Copy>() > 0) start(Action::Copy, context);
        if (ui.take<gui::Cut>() > 0) start(Action::Cut, context);
    }
    // Only a paste whose text equals clipboard_.text is taken. Any other stays for whoever wants
    // it, and the message then tells why the files copied here were not pasted.
    if (!clipboard_.entries.empty()) {
        bool other = false;
        int const ours = ui.take<gui::Paste>([&](gui::Paste const& paste) {
            bool const is_ours = paste.text.view() == clipboard_.text;
            other = other || !is_ours;
            return is_ours;
        });
        if (ours > 0)
            start(Action::Paste, context);
        else if (other)
            message_ = tr("FileBrowser.ClipboardChanged");
    }
    if (ui.take(gui::Key::F2) > 0) start(Action::Rename, context);
    if (ui.take(gui::Key::Del) > 0) start(Action::Delete, context);
}

void FilesView::start(Action action, gui::Context& context) {
    switch (action) {
    case Action::Copy:
    case Action::Cut:
        return copy_selection(action == Action::Cut, context);
    case Action::Paste:
        return paste();
    case Action::Rename:
        return rename_selected();
    case Action::Delete:
        // The new selection replaces the queue. A row's menu gets here without the checks in
        // take_keys(), hence the test: the rest of a queue must survive while its first file is on
        // its way to the trash.
        if (!trashing_) to_trash_ = selection_.paths();
    }
}

void FilesView::copy_selection(bool cut, gui::Context& context) {
    auto const& entries = selection_.paths();
    if (entries.empty()) return;
    message_ =
        tr_args(cut ? "FileBrowser.CutCount" : "FileBrowser.CopiedCount", {std::to_string(entries.size())});
    // Nothing happens to the files yet, also when they are cut. The text that copy() returns is
    // kept, because take_keys() recognises our own paste by it.
    clipboard_ = {.entries = entries, .text = context.copy(one_per_line(entries)), .cut = cut};
}

bool FilesView::must_wait() {
    // A refresh opens the folder that is shown already, and then the target is no other one. The
    // caller makes sure that folder_ is set.
    if (!opening_ || core::path_parts::same(*opening_, *folder_)) return false;
    message_ = tr("FileBrowser.FolderOpening");
    return true;
}

void FilesView::paste() {
    if (!folder_ || clipboard_.entries.empty() || must_wait()) return;
    // With the clipboard emptied, a second paste finds nothing while the first is under way.
    auto from = std::exchange(clipboard_, {}); // what cannot be pasted comes back
    Transfer files{.kind = from.cut ? Transfer::Kind::Move : Transfer::Kind::Paste,
                   .entries = from.entries,
                   .folder = *folder_};
    transfer(std::move(files), std::move(from));
}

void FilesView::drop(std::vector<Path> files) {
    if (!must_wait())
        transfer({.kind = Transfer::Kind::Drop, .entries = std::move(files), .folder = *folder_}, {});
}

void FilesView::transfer(Transfer transfer, Clipboard from) {
    // Both are read before transfer is moved into the work, since the answer needs them too.
    auto const kind = transfer.kind;
    auto into = transfer.folder;
    message_ = tr_args(kind == Transfer::Kind::Move ? "FileBrowser.Moving" : "FileBrowser.Copying",
                       {std::to_string(transfer.entries.size())});
    ++transfers_;
    writing_.start(
        next_job(),
        [transfer = std::move(transfer)](core::CancelToken const& cancel) {
            return carry_out(transfer, cancel);
        },
        [this, kind, into = std::move(into), from = std::move(from)](std::optional<Transferred> result) {
            transferred(std::move(result), kind, from);
            // Who has gone on to another folder may have selected something there.
            if (core::path_parts::same(*folder_, into)) selection_.clear();
            // Also after a failure, for some of the entries may have arrived before it.
            refresh_folder();
        });
}

// With an answer, only the entries that were left go back to the clipboard; if no thread started,
// all of them do. The text returns with them, so the same paste can be tried again. Say five were
// cut and two left: the next paste moves these two.
void FilesView::transferred(std::optional<Transferred> result, Transfer::Kind kind, Clipboard from) {
    --transfers_;
    if (result) {
        message_ = std::move(result->message);
        from.entries = std::move(result->left);
        for (auto& moved : result->moved)
            wishes_->push(std::move(moved));
    } else {
        message_ =
            tr_args(kind == Transfer::Kind::Drop ? "FileBrowser.DropFailed" : "FileBrowser.PasteNotStarted",
                    {no_thread()});
    }
    // Something copied in the meantime is newer and stays. Dropped files never came from the
    // clipboard.
    if (kind != Transfer::Kind::Drop && clipboard_.entries.empty() && !from.entries.empty())
        clipboard_ = std::move(from);
}

void FilesView::rename_selected() {
    auto const place = row_of(selection_.primary());
    if (!place) return;
    auto const& entry = rows_[*place].entry;
    // For an entry with a kind, "film.mkv" gives 4, and the field can mark "film" alone. Without a
    // kind the whole name counts.
    auto const stem = entry.kind ? core::path_parts::stem(entry.name).value_or(entry.name) : entry.name;
    renaming_ = {.path = entry.path, .name = entry.name, .stem = stem.size()};
}

void FilesView::rename(Path const& path, std::string const& name) {
    using Renamed = std::expected<Path, core::files::RenameError>;
    writing_.start(
        next_job(), [path, name](core::CancelToken const&) { return core::files::rename(path, name); },
        [this, path](std::optional<Renamed> renamed) {
            // Two ways to fail: the outer optional is empty if no thread started, the inner one
            // holds the error of the renaming itself.
            if (!renamed || !*renamed) {
                message_ =
                    tr_args("FileBrowser.RenameFailed", {renamed ? text_of(renamed->error()) : no_thread()});
                return;
            }
            message_.clear();
            // The selection goes by path, so it would otherwise hold on to a name that is gone.
            selection_.replace_by({**renamed});
            wishes_->push(session::wish::FileMoved{.from = path, .to = **renamed});
            refresh_folder();
        });
}

// A question for each, so that nobody throws away more than he has read.
void FilesView::ask_about_trash(gui::Ui const& ui) {
    // Mostly it is done by then, and no notice flashes up.
    constexpr auto soon = std::chrono::milliseconds(150);
    auto const now = ui.context().now();
    // While a file is on its way, no further question appears. After 40 ms this only makes sure
    // that another frame comes; after 160 ms the notice shows.
    if (trashing_) {
        if (now - trashing_->since < soon)
            ui.context().repaint_after(soon);
        else
            confirm::show_working(ui, trashing_->question, tr("Undo.Working"));
        return;
    }
    if (to_trash_.empty()) return;
    if (!trash_question_.shown) trash_question_.open();
    // A copy, since the queue's first entry is erased before the path is used.
    auto const path = to_trash_.front();
    auto const name = display(core::path_parts::file_name(path).value_or(""));
    auto question = tr_args("FileBrowser.TrashQuestion", {name});
    auto const answer =
        confirm::ask(ui, trash_question_, question, tr("FileBrowser.Trash"), tr("FileBrowser.Cancel"));
    // Cancelling drops the whole rest of the queue. Without an answer it stays as it is, and the
    // next frame asks the same again.
    if (answer == confirm::Answer::Cancelled) to_trash_.clear();
    if (answer != confirm::Answer::Confirmed) return;
    to_trash_.erase(to_trash_.begin());
    move_to_trash(path, std::move(question), now);
}

void FilesView::move_to_trash(Path const& path, std::string question, gui::Instant now) {
    using Trashed = std::expected<void, core::platform::TrashError>;
    // Set before the work starts; until the answer resets it, neither keys nor the next question
    // get through.
    trashing_ = {.question = std::move(question), .since = now};
    writing_.start(
        next_job(), [path](core::CancelToken const&) { return core::platform::move_to_trash(path); },
        [this, path](std::optional<Trashed> trashed) {
            trashing_.reset();
            if (trashed && *trashed) {
                message_ = tr_args("FileBrowser.RecycledCount", {"1"});
                selection_.remove(path);
                // An empty target says that the file has no new place.
                wishes_->push(session::wish::FileMoved{.from = path, .to = {}});
                return refresh_folder();
            }
            if (!trashed) logger.error("file browser: the trash thread ended without an answer");
            message_ =
                tr_args("FileBrowser.DeleteFailed",
                        {trashed ? trashed->error().detail : std::string(tr("FileBrowser.TrashThreadLost"))});
        });
}

} // namespace AiSelkwin::ui::files
