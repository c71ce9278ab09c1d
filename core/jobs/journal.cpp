/*
 * Stores what each action created as a list of entries in one JSON file, oldest first, so that it
 * can be undone later. Whatever changes the list takes a lock, reads the whole list, alters it in
 * memory and replaces the file in one atomic write. A missing journal reads as an empty list, an
 * unusable one as none: appending then moves it aside and starts anew, while the other changes
 * leave it as it is. A second small file beside it holds the gap, and is read and written without
 * the lock.
 */
#include "core/jobs/journal.h"

#include "core/base/json.h"
#include "core/base/local_time.h"
#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/paths.h"
#include "core/platform/file_lock.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fmt/format.h>
#include <iterator>
#include <nlohmann/json.hpp>
#include <set>
#include <string_view>
#include <sys/stat.h>
#include <thread>

namespace aiselkwin_core::jobs::journal {

namespace {

using files::IoError;

constexpr log::Logger logger{"aiselkwin_core::jobs::journal"};
// A journal with another number is not read, and the next append sets it aside. So a change of
// this number puts existing journals out of use.
constexpr std::uint64_t format_version = 1;

// Reading: each function gives none when its part is not as it was written.

template <class T, class Read>
std::optional<std::vector<T>> read_list(Json const* value, Read const& read_one) {
    // One bad item makes the whole list none, so a damaged journal is never taken for a shorter
    // one.
    if (!value || !value->is_array()) return std::nullopt;
    std::vector<T> list;
    for (auto const& item : *value) {
        auto one = read_one(item);
        if (!one) return std::nullopt;
        list.push_back(*std::move(one));
    }
    return list;
}

std::optional<CreatedFile> read_file(Json const& value) {
    auto const path = json::as_text(json::member(value, "path"));
    auto const size = json::as_unsigned(json::member(value, "size"));
    auto const* const time = json::member(value, "modified");
    auto const modified = json::as_integer(time);
    // "modified" may be missing or null, which stands for an unknown time, but a value of another
    // type spoils the record.
    if (!path || !size || (time && !time->is_null() && !modified)) return std::nullopt;
    return CreatedFile{*path, *size, modified};
}

std::optional<Entry> read_entry(Json const& value) {
    auto const id = json::as_unsigned(json::member(value, "id"));
    auto const at = json::as_integer(json::member(value, "at"));
    auto const video = json::as_text(json::member(value, "video"));
    auto const label = json::as_text(json::member(value, "label"));
    auto inputs = read_list<fs::path>(json::member(value, "inputs"),
                                      [](Json const& input) { return json::as_text(&input); });
    auto created = read_list<CreatedFile>(json::member(value, "created"), read_file);
    if (!id || !at || !video || !label || !inputs || !created) return std::nullopt;
    return Entry{*id, *at, *video, *label, *std::move(inputs), *std::move(created)};
}

// The newest ones.
void cap(std::vector<Entry>& entries) {
    // New entries are added at the back, so the oldest stand in front and go first. With a limit
    // of 3, five entries lose their first two.
    if (entries.size() > most_entries)
        entries.erase(entries.begin(), entries.end() - static_cast<std::ptrdiff_t>(most_entries));
}

OrderedJson written(CreatedFile const& file) {
    return {{"path", file.path.native()},
            {"size", file.size},
            {"modified", file.modified ? OrderedJson(*file.modified) : OrderedJson(nullptr)}};
}

OrderedJson written(Entry const& entry) {
    auto inputs = OrderedJson::array(), created = OrderedJson::array();
    for (auto const& input : entry.inputs)
        inputs.push_back(input.native());
    for (auto const& file : entry.created)
        created.push_back(written(file));
    return {{"id", entry.id},       {"at", entry.at},   {"video", entry.video.native()},
            {"label", entry.label}, {"inputs", inputs}, {"created", created}};
}

// JSON text is UTF-8, while a path may hold any bytes. The caller asks this before it builds the
// record, so that one such name fails the write and the file on disk stays as it was.
bool can_be_written(Entry const& entry) {
    auto const is_text = [](fs::path const& path) { return text::is_valid_utf8(path.native()); };
    return is_text(entry.video) && std::ranges::all_of(entry.inputs, is_text) &&
           std::ranges::all_of(entry.created, is_text, &CreatedFile::path);
}

// Another copy of the program may be about to change the journal, too: neither may lose the other's entry.
// None where the disk knows no locks.
std::expected<std::optional<platform::FileLock>, IoError> lock_out_others(fs::path const& journal) {
    // A steady clock, so that setting the system's time neither shortens nor prolongs the wait.
    auto const deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    std::error_code error; // a folder that cannot be made fails the writing
    fs::create_directories(path_parts::parent(journal).value_or(""), error);
    for (;;) {
        // The lock is a file of its own, "undo.json.lock", because the atomic write replaces the
        // journal itself. It has to be held by a named variable in the caller until the writing is
        // done.
        auto lock = platform::FileLock::take(fs::path(journal) += ".lock");
        if (lock) return *std::move(lock);
        // EAGAIN means that someone else holds the lock, and is tried again every 5 ms. Any other
        // error lets the caller go on without a lock, and only the deadline makes the change fail.
        if (lock.error().code != EAGAIN) return std::nullopt;
        if (std::chrono::steady_clock::now() > deadline) return std::unexpected(lock.error());
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

} // namespace

std::optional<CreatedFile> created_file_facts(fs::path const& path) {
    struct stat status {};
    // lstat looks at a link itself and not at its target, so links, like folders, give none.
    if (lstat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
    CreatedFile file{path, static_cast<std::uint64_t>(status.st_size), {}};
    auto const& time = status.st_mtim;
    // Whole milliseconds: 12 s and 345,678,901 ns become 12,345. A time before 1970 is left
    // unknown.
    if (time.tv_sec >= 0) file.modified = std::int64_t(time.tv_sec) * 1000 + time.tv_nsec / 1'000'000;
    return file;
}

bool is_unchanged(CreatedFile const& file) {
    auto const now = created_file_facts(file.path);
    // Where either time is unknown, the size decides alone. A file that is gone, or is no longer a
    // regular one, counts as changed.
    return now && now->size == file.size &&
           (!file.modified || !now->modified || now->modified == file.modified);
}

std::optional<UndoJournal> open_journal() {
    auto const folder = paths::data_folder();
    return folder ? std::optional(UndoJournal(*folder / "undo.json")) : std::nullopt;
}

std::optional<std::vector<Entry>> UndoJournal::read() const {
    auto const content = files::read_file(path_);
    // No file yet is the normal first state, and not a failure: callers can append to the empty
    // list at once.
    if (!content && content.error().code == ENOENT) return std::vector<Entry>();
    if (!content) {
        logger.warn("undo journal unreadable, ignored ({}): {}", content.error().text(),
                    path_parts::display(path_));
        return std::nullopt;
    }
    auto const record = json::parse(*content);
    auto const version = record ? json::as_unsigned(json::member(*record, "version")) : std::nullopt;
    // The entries are read before the version is compared, so a journal of another format whose
    // entries don't fit is logged as corrupt. Both cases give none.
    auto entries = version ? read_list<Entry>(json::member(*record, "entries"), read_entry) : std::nullopt;
    if (!entries) {
        logger.warn("undo journal corrupt, ignored ({}): {}",
                    record ? "not a list of actions" : record.error().detail, path_parts::display(path_));
        return std::nullopt;
    }
    if (version != format_version) {
        logger.warn("undo journal of format {} (expected {}), ignored: {}", *version, format_version,
                    path_parts::display(path_));
        return std::nullopt;
    }
    cap(*entries);
    return entries;
}

std::expected<void, IoError> UndoJournal::write(std::vector<Entry> entries) const {
    cap(entries);
    // Checked for all entries, older ones included, before anything reaches the disk.
    if (!std::ranges::all_of(entries, can_be_written))
        return std::unexpected(IoError(EILSEQ, "a file's name is not valid text"));
    OrderedJson record{{"version", format_version}, {"entries", OrderedJson::array()}};
    for (auto const& entry : entries)
        record["entries"].push_back(written(entry));
    return files::write_atomic(path_, json::to_text(record));
}

std::optional<Entry> UndoJournal::last_entry() const {
    auto const entries = read();
    if (!entries) return std::nullopt;
    // Searched from the back for the newest entry that still has files. Entries that created
    // nothing are passed over, but stay in the journal.
    auto const last = std::find_if(entries->rbegin(), entries->rend(),
                                   [](Entry const& entry) { return !entry.created.empty(); });
    return last == entries->rend() ? std::nullopt : std::optional(*last);
}

std::expected<Entry, IoError> UndoJournal::append(Entry entry) const {
    auto const lock = TRY(lock_out_others(path_));
    return append_locked(std::move(entry));
}

// The caller must hold the lock already, since the new id and the list depend on nobody writing
// between the reading and the writing.
std::expected<Entry, IoError> UndoJournal::append_locked(Entry entry) const {
    auto entries = read();
    if (!entries) {
        // If the unusable file can't be moved away, this returns its error, and the write below
        // never replaces it.
        TRY(set_aside());
        entries.emplace();
    }
    // One more than the largest id present, wherever that stands: after 4 and 7 comes 8. The id is
    // set before the entry is copied into the list, so that the caller gets the same one back.
    entry.id = entries->empty() ? 1 : std::ranges::max(*entries, {}, &Entry::id).id + 1;
    entries->push_back(entry);
    TRY(write(*std::move(entries)));
    return entry;
}

std::expected<void, IoError> UndoJournal::set_aside() const {
    // The time in the suffix keeps journals set aside at different seconds apart.
    auto const kept =
        files::set_aside(path_, local_time(std::chrono::system_clock::now(), ".unusable-%Y%m%d-%H%M%S"));
    if (!kept) {
        logger.warn("unusable undo journal could not be kept aside ({}), left untouched",
                    kept.error().text());
        return std::unexpected(kept.error());
    }
    if (*kept) logger.warn("unusable undo journal kept as {}", path_parts::display(**kept));
    return {};
}

std::expected<Entry, IoError> UndoJournal::append_to(Id previous, Entry entry,
                                                     std::string merged_label) const {
    auto const lock = TRY(lock_out_others(path_));
    auto entries = read();
    // Merging needs the previous action to be still the last one, and of the same video. Otherwise
    // the entry is added on its own, by append_locked and not append, which would ask again for
    // the lock held here.
    if (!entries || entries->empty() || entries->back().id != previous ||
        !path_parts::same(entries->back().video, entry.video))
        return append_locked(std::move(entry));

    // A reference into the list: the merged entry keeps its id and video, and takes the new time
    // and the merged label. The label of the new entry is dropped.
    auto& last = entries->back();
    last.at = entry.at;
    last.label = std::move(merged_label);
    for (auto& input : entry.inputs)
        if (std::ranges::none_of(last.inputs,
                                 [&](auto const& known) { return path_parts::same(known, input); }))
            last.inputs.push_back(std::move(input));
    std::set<fs::path> made_again; // by the same batch: their latest state counts
    for (auto const& file : entry.created)
        made_again.insert(path_parts::folded(file.path));
    // Old records of files made again go before the new ones are added, so no path is there twice.
    // If "a" and "b" were known and "a" is made anew, "b" and then the new "a" remain. An old size
    // or time would make is_unchanged fail for the new file.
    std::erase_if(last.created,
                  [&](auto const& known) { return made_again.contains(path_parts::folded(known.path)); });
    std::ranges::move(entry.created, std::back_inserter(last.created));
    // Copied before the list is moved away, since "last" points into it.
    Entry merged = last;
    TRY(write(*std::move(entries)));
    return merged;
}

std::expected<void, IoError> UndoJournal::remove_entry(Id id) const {
    // Without files the entry is taken out by change_entry.
    return change_entry(id, [](Entry& entry) { entry.created.clear(); });
}

std::expected<void, IoError> UndoJournal::retain_files(Id id, Keeps const& keeps) const {
    return change_entry(id, [&](Entry& entry) {
        // "keeps" is called while the lock is held, so it must not change the journal itself.
        std::erase_if(entry.created, [&](CreatedFile const& file) { return !keeps(file); });
    });
}

std::expected<void, IoError> UndoJournal::change_entry(Id id,
                                                       std::function<void(Entry&)> const& change) const {
    auto const lock = TRY(lock_out_others(path_));
    auto entries = read();
    // An unusable journal or an unknown id counts as success, with nothing written.
    if (!entries) return {};
    auto const entry = std::ranges::find(*entries, id, &Entry::id);
    if (entry == entries->end()) return {};
    auto const before = entry->created.size();
    change(*entry);
    // Only the number of created files is compared. A change that alters anything else, or
    // replaces one file by another, would not be saved.
    if (entry->created.size() == before) return {};
    if (entry->created.empty()) entries->erase(entry);
    return write(*std::move(entries));
}

std::expected<void, IoError> UndoJournal::follow_move(fs::path const& from, fs::path const& to) const {
    auto const lock = TRY(lock_out_others(path_));
    auto const entries = read();
    if (!entries) return {};
    // Applied to every path in every entry, as one file can be the result of one action and the
    // input or video of a later one.
    auto const follow = [&](fs::path& path) { path = path_parts::after_move(path, from, to); };
    auto moved = *entries;
    for (auto& entry : moved) {
        follow(entry.video);
        std::ranges::for_each(entry.inputs, follow);
        std::ranges::for_each(entry.created, follow, &CreatedFile::path);
    }
    // Written only if some path differs, so a move that concerns no entry leaves the file alone.
    return moved == *entries ? std::expected<void, IoError>() : write(std::move(moved));
}

fs::path UndoJournal::gap_path() const {
    return fs::path(path_) += ".gap";
}

std::optional<Id> UndoJournal::read_gap() const {
    auto const content = files::read_file(gap_path());
    // A number gives its own place: "12" reads as 12. Empty or unreadable text gives after_all.
    if (content) return numbers::parse_signed<Id>(text::trim(*content)).value_or(after_all);
    // Only a file that certainly isn't there means no gap. Any other failure is taken as
    // after_all, so that a gap is never overlooked.
    if (content.error().code == ENOENT || content.error().code == ENOTDIR) return std::nullopt;
    logger.warn("undo journal: its gap is unreadable, the older actions are not offered ({})",
                content.error().text());
    return after_all;
}

std::expected<void, IoError> UndoJournal::write_gap(Id gap) const {
    // An empty file stands for a gap without a place.
    return files::write_atomic(gap_path(), gap == after_all ? "" : std::to_string(gap));
}

} // namespace aiselkwin_core::jobs::journal
