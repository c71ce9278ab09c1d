#pragma once

// What std::filesystem cannot promise about files: moves that never replace, contents that are on the disk
// when a call returns, the trash, the free space.

#include "core/platform/child.h"

#include <cstdint>
#include <expected>
#include <filesystem>

namespace aiselkwin_core::platform {

namespace fs = std::filesystem;

// EEXIST when the target exists, whatever it is, also when it appears at the last moment; EXDEV across file
// systems.
[[nodiscard]] std::expected<void, SystemError> move_no_replace(fs::path const& from, fs::path const& to);
[[nodiscard]] std::expected<void, SystemError> move_replacing(fs::path const& from, fs::path const& to);

// Waits until the file's content, or a folder's list of names, is on the disk.
[[nodiscard]] std::expected<void, SystemError> flush_to_disk(fs::path const& path);
// The same for all that is on the path's disk: for many new files this is ten times as fast as one by one.
[[nodiscard]] std::expected<void, SystemError> flush_whole_disk(fs::path const& path);
// So that a new file is also found by its name, should its disk be pulled now. Some disks cannot promise it, and
// have the name all the same.
void flush_name(fs::path const& file);

struct TrashError {
    std::string detail;
    bool there_is_none = false; // for files at this place; otherwise it may take the file another time
};
[[nodiscard]] std::expected<void, TrashError> move_to_trash(fs::path const& path);

// What an ordinary user may still write to the disk that holds the path; the path itself need not exist yet.
[[nodiscard]] std::expected<std::uint64_t, SystemError> free_space(fs::path const& path);

// Device and inode: two names of one file, also through links and letter case, are equal.
[[nodiscard]] bool same_file(fs::path const& a, fs::path const& b);

// A folder that is found again after it, or one around it, was renamed or moved on its disk.
class FollowedFolder {
public:
    explicit FollowedFolder(fs::path path);
    // The first path as long as that leads there, and again when the folder is gone.
    [[nodiscard]] fs::path path() const;

private:
    fs::path first_path_;
    Descriptor folder_;
};

// Whether the desktop knows a program that opens such a file or folder.
[[nodiscard]] bool has_program_for(fs::path const& path);

} // namespace aiselkwin_core::platform
