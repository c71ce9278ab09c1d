/*
 * Keeps the listing of one folder and what hangs on it: selection, renaming, pictures and the
 * question about the trash. A folder is read by a job in reading_, whose second function gets the
 * answer and hands it to show_listing or show_unreadable, which set folder_. opening_ is the
 * folder on its way, and until the answer comes it counts before folder_.
 */
#include "app/ui/files/files_view.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"

#include <algorithm>
#include <expected>
#include <unordered_set>
#include <utility>

namespace AiSelkwin::ui::files {

namespace {

using core::i18n::tr;

constexpr core::log::Logger logger{"AiSelkwin::ui::files_view"};
constexpr auto reader = "file-browser"; // a newer reading replaces the one before

} // namespace

void FilesView::show_first_of(std::vector<Path> places) {
    opening_.reset();
    // The outer optional is empty if the job gave no answer, the inner one if none of the places
    // could be listed. In both cases what is shown stays.
    reading_.start(
        reader,
        [places = std::move(places)](core::CancelToken const&) -> std::optional<Listing> {
            auto listing = core::files::list_entries(places);
            if (!listing) return std::nullopt;
            return Listing{std::move(listing->folder), make_rows(std::move(listing->entries))};
        },
        [this](std::optional<std::optional<Listing>> answer) {
            if (answer && *answer) show_listing(**std::move(answer));
        });
}

void FilesView::go_to_folder(Path folder) {
    using Answer = std::expected<Listing, core::files::FolderError>;
    // Asked before opening_ is set, since is_bound_for reads it and would then say yes to every
    // folder.
    if (transfers_ == 0 && !is_bound_for(folder)) message_.clear(); // it told of what was done here
    opening_ = folder;
    reading_.start(
        reader,
        [folder = std::move(folder)](core::CancelToken const&) -> Answer {
            auto entries = core::files::read_folder(folder);
            if (!entries) return std::unexpected(std::move(entries).error());
            return Listing{folder, make_rows(*std::move(entries))};
        },
        [this](std::optional<Answer> answer) {
            opening_.reset();
            // Another message may have taken its place by now, and that one stays.
            if (message_ == tr("FileBrowser.FolderOpening")) message_.clear();
            if (!answer) return;
            if (*answer)
                show_listing(**std::move(answer));
            else
                show_unreadable(answer->error());
        });
}

void FilesView::follow_folder(Path const& folder) {
    if (!is_bound_for(folder)) go_to_folder(folder);
}

bool FilesView::is_bound_for(Path const& folder) const {
    auto const& there = opening_ ? opening_ : folder_;
    return there && core::path_parts::same(*there, folder);
}

void FilesView::refresh_folder() {
    // One that is being read may have been read too early.
    if (auto const there = opening_ ? opening_ : folder_) go_to_folder(*there);
}

void FilesView::take_in() {
    reading_.take_in();
    writing_.take_in();
}

void FilesView::leave_folder() {
    rows_.clear();
    selection_.clear();
    pictures_.forget();
    renaming_.reset();
    to_trash_.clear();
    trash_question_ = {};
}

void FilesView::show_listing(Listing listing) {
    // A new reading of the same folder keeps the selection and the renaming, as far as their
    // entries are still there.
    if (!folder_ || !core::path_parts::same(*folder_, listing.folder)) leave_folder();
    folder_ = std::move(listing.folder);
    unreadable_ = false;
    rows_ = std::move(listing.rows);
    sort_rows(rows_, sort_);
    pictures_.ask_again();
    if (renaming_ && !row_of(&renaming_->path)) renaming_.reset();
    if (selection_.paths().empty()) return;
    // These are views into the paths of rows_, so rows_ must not change while the set is in use.
    std::unordered_set<std::string_view> there;
    for (auto const& row : rows_)
        there.insert(row.entry.path.native());
    selection_.keep_if([&](Path const& path) { return there.contains(path.native()); });
    // An index into rows_, so it can be found only after the sorting.
    place_ = row_of(selection_.primary());
}

void FilesView::show_unreadable(core::files::FolderError const& error) {
    logger.info("the file browser cannot list {}", text_of(error));
    leave_folder();
    // Set although nothing could be read, so that refresh_folder can try the folder again.
    folder_ = error.folder;
    unreadable_ = true;
}

// A null path, or one that is not in rows_, gives nullopt.
std::optional<std::size_t> FilesView::row_of(Path const* path) const {
    auto const is_it = [&](Row const& row) { return row.entry.path == *path; };
    auto const row = path ? std::ranges::find_if(rows_, is_it) : rows_.end();
    if (row == rows_.end()) return std::nullopt;
    return static_cast<std::size_t>(row - rows_.begin());
}

std::vector<std::string> FilesView::names() const {
    std::vector<std::string> names;
    for (auto const& row : rows_)
        names.push_back(row.entry.name);
    return names;
}

} // namespace AiSelkwin::ui::files
