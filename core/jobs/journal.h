#pragma once

// Which files the latest actions created, kept from one run of the program to the next in "undo.json". Every
// operation reads the file afresh and replaces it as a whole, so that a crash leaves the old list or the new.
//
// Beside it, "undo.json.gap" says that an action is missing from the list. Undoing the last one listed would
// then take back an older action than people expect, so the gap withholds what is older than itself.

#include "core/files.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <limits>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace aiselkwin_core::jobs::journal {

namespace fs = std::filesystem;

// As it was when the action ended. Whatever differs since then is no longer the action's.
struct CreatedFile {
    fs::path path;
    std::uint64_t size = 0;
    std::optional<std::int64_t> modified; // milliseconds since 1970; none for a time before it
    bool operator==(CreatedFile const&) const = default;
};
std::optional<CreatedFile> created_file_facts(fs::path const& path); // none: no file, or a link to one
bool is_unchanged(CreatedFile const& file);

struct Entry {
    std::uint64_t id = 0;
    std::int64_t at = 0; // seconds since 1970
    fs::path video;
    std::string label;
    std::vector<fs::path> inputs; // never undone
    std::vector<CreatedFile> created;
    bool operator==(Entry const&) const = default;
};

using Id = std::uint64_t;
constexpr Id after_all = std::numeric_limits<Id>::max(); // a gap whose place is not known
constexpr std::size_t most_entries = 50;

class UndoJournal {
public:
    explicit UndoJournal(fs::path path) : path_(std::move(path)) {}

    // Oldest first. None when there is a file that cannot be used; it stays as it is until the next entry.
    [[nodiscard]] std::optional<std::vector<Entry>> read() const;
    [[nodiscard]] std::optional<Entry> last_entry() const; // that still lists files

    // Each gives the entry as it is stored, with its id.
    [[nodiscard]] std::expected<Entry, files::IoError> append(Entry entry) const;
    // Lines of one batch share an entry: adds to the entry `previous` while that is the last one.
    [[nodiscard]] std::expected<Entry, files::IoError> append_to(Id previous, Entry entry,
                                                                 std::string merged_label) const;

    [[nodiscard]] std::expected<void, files::IoError> remove_entry(Id id) const;
    // Keeps only some of the entry's files, and the entry only while it has any.
    using Keeps = std::function<bool(CreatedFile const&)>;
    [[nodiscard]] std::expected<void, files::IoError> retain_files(Id id, Keeps const& keeps) const;

    // A file was moved, or a folder with files: they are found again where they are.
    [[nodiscard]] std::expected<void, files::IoError> follow_move(fs::path const& from,
                                                                  fs::path const& to) const;

    // Entries up to this id are not offered.
    [[nodiscard]] std::optional<Id> read_gap() const;
    [[nodiscard]] std::expected<void, files::IoError> write_gap(Id gap) const;

private:
    [[nodiscard]] std::expected<void, files::IoError> write(std::vector<Entry> entries) const;
    [[nodiscard]] std::expected<Entry, files::IoError> append_locked(Entry entry) const;
    [[nodiscard]] std::expected<void, files::IoError> set_aside() const;
    [[nodiscard]] std::expected<void, files::IoError>
    change_entry(Id id, std::function<void(Entry&)> const& change) const;
    [[nodiscard]] fs::path gap_path() const;

    fs::path path_;
};
std::optional<UndoJournal> open_journal(); // none when the system names no place for the program's data

} // namespace aiselkwin_core::jobs::journal
