#pragma once

// Work on whole files: the program's own, which are never seen half written, and those that a person copies,
// moves and renames in the file browser, where nothing is ever replaced. Everything here blocks: call it from
// a worker thread.

#include "core/base/cancel.h"
#include "core/base/extensions.h"
#include "core/base/secret_text.h"
#include "core/platform/files.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace aiselkwin_core::files {

namespace fs = std::filesystem;

// `code` is an errno value, so that callers can tell a missing file (ENOENT) from the rest.
struct IoError {
    int code = 0;
    std::string detail;

    IoError(int error, std::string text) : code(error), detail(std::move(text)) {}
    IoError(platform::SystemError const& error) : IoError(error.code, error.text()) {}
    [[nodiscard]] std::string const& text() const { return detail; }
};

// What a file is called while it is written, beside the one that it becomes: "clip.mp4.4242.7.tmp". Nothing else
// bears that name, also when a crash left such files behind.
fs::path temporary_sibling(fs::path const& folder, std::string_view name);

// Replaces a file as a whole: whoever reads it, also after a crash, finds the old content or the new. Missing
// folders are made; only the user may read the file. A link stays, and the file behind it is replaced.
[[nodiscard]] std::expected<void, IoError> write_atomic(fs::path const& path,
                                                        std::span<std::byte const> bytes);
[[nodiscard]] std::expected<void, IoError> write_atomic(fs::path const& path, std::string_view text);

// Makes a file of the user's, on the disk as a whole or not at all; EEXIST when anything has its name.
[[nodiscard]] std::expected<void, IoError> create_file(fs::path const& path, std::string_view text);

bool is_plain_file(fs::path const& path); // and no link to one
// A folder, and no link to one, that belongs to this user and that nobody else may change. In a place that is open
// to everybody, as the system's temporary folder is, only such a one can be trusted.
bool is_own_folder(fs::path const& path);

// Removes a file, or a folder with everything in it. The log tells what stays.
bool discard(fs::path const& path);

// A file or folder that is discarded when its owner ends. What was given its final name before then stays.
class Temporary {
public:
    explicit Temporary(fs::path path) : path_(std::move(path)) {}
    Temporary(Temporary&& other) noexcept : path_(std::exchange(other.path_, {})) {}
    Temporary& operator=(Temporary&& other) noexcept {
        std::swap(path_, other.path_);
        return *this;
    }
    ~Temporary();
    [[nodiscard]] fs::path const& path() const { return path_; }

private:
    fs::path path_;
};

[[nodiscard]] std::expected<std::string, IoError> read_file(fs::path const& path);
[[nodiscard]] std::expected<SecretText, IoError> read_secret_file(fs::path const& path);

// A row of the file browser: a folder, or a media file.
struct BrowserEntry {
    std::string name;
    fs::path path;
    std::uint64_t size = 0;
    std::optional<std::chrono::system_clock::time_point> modified;
    std::optional<media::MediaKind> kind; // none: a folder
};

struct FolderError {
    fs::path folder;
    IoError reason;
};
std::string text_of(FolderError const& error);

// Folders first, then files, each by name. Links, hidden entries and files that are no media are left out.
[[nodiscard]] std::expected<std::vector<BrowserEntry>, FolderError> read_folder(fs::path const& folder);

// The folder wished for, the videos folder, the home folder.
std::vector<fs::path> browser_places(std::optional<fs::path> const& folder);
struct Listing {
    fs::path folder;
    std::vector<BrowserEntry> entries;
};
std::optional<Listing> list_entries(std::span<fs::path const> places); // of the first that can be read

std::string format_file_date(std::chrono::system_clock::time_point time); // local, "2026-01-31 18:05"

// The same names are allowed as on every system: folders are shared.
bool is_valid_name(std::string_view name);
// "clip (1).mp4"; the longest names lose the end of their stem.
std::string numbered_name(std::string_view name, std::uint32_t number);
std::string free_output_name(fs::path const& folder, std::string_view name);

struct InvalidName {
    std::string name;
};
struct Exists {
    fs::path path;
};
struct Failed {
    std::string detail;
};
using RenameError = std::variant<InvalidName, Exists, Failed>;
std::string text_of(RenameError const& error);

// Gives the entry another name in its folder. Also changes only the letter case where the disk ignores it.
[[nodiscard]] std::expected<fs::path, RenameError> rename(fs::path const& path, std::string_view new_name);
// EEXIST when anything is at the target, EXDEV when that is on another disk.
[[nodiscard]] std::expected<void, IoError> rename_no_replace(fs::path const& from, fs::path const& to);

// Keeps a file that cannot be used out of the way of the one that takes its place: "config.json" as
// "config.json.corrupt-20260131-180500", or with a number behind that. None when there is no file.
[[nodiscard]] std::expected<std::optional<fs::path>, IoError> set_aside(fs::path const& file,
                                                                        std::string_view ending);

// A file, or a folder with the folders and files in it, under the first free name, which it bears only when it is
// whole. A cancelled copy throws Cancelled and leaves nothing; the same goes for a move, whose source stays.
[[nodiscard]] std::expected<fs::path, IoError>
copy_into_folder(fs::path const& source, fs::path const& folder, CancelToken const& cancel = {});

// Copied to another disk, but the source did not go to the trash, perhaps since parts of it have no copy.
struct SourceKept {
    fs::path copy;
    std::string detail;
};
using MoveError = std::variant<IoError, SourceKept>;
std::string text_of(MoveError const& error);
[[nodiscard]] std::expected<fs::path, MoveError>
move_into_folder(fs::path const& source, fs::path const& folder, CancelToken const& cancel = {});

} // namespace aiselkwin_core::files
