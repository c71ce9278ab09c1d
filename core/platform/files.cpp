/*
 * Moves, flushes, trashes and compares files with Linux calls, and asks GLib where the desktop has
 * a say. Moving without replacing tries the kernel's own way first and falls back to a placeholder
 * that move_replacing then overwrites. The trash test builds on free_space, and FollowedFolder on
 * same_file, which decides by identity whether a path still leads to the folder held open.
 */
#include "core/platform/files.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <gio/gio.h>
#include <memory>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace aiselkwin_core::platform {

namespace {

std::expected<void, SystemError> outcome(int result) {
    if (result != 0) return std::unexpected(SystemError{errno});
    return {};
}

// Many network shares and NTFS disks know no move that refuses an existing name, and some know no hard links
// either. Making an empty entry does refuse it everywhere; the plain move then replaces only that.
std::expected<void, SystemError> move_onto_placeholder(fs::path const& from, fs::path const& to) {
    struct stat source {};
    // lstat looks at a link itself. A link to a folder so gets a file as its placeholder, since
    // rename refuses to put anything but a folder onto a folder.
    TRY(outcome(lstat(from.c_str(), &source)));
    bool const is_folder = S_ISDIR(source.st_mode);
    if (is_folder)
        TRY(outcome(mkdir(to.c_str(), 0700)));
    else if (!Descriptor(open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)))
        return std::unexpected(SystemError{errno});
    auto moved = move_replacing(from, to);
    // Takes back the placeholder, or the failed move would leave an empty entry under the new
    // name. The error is already in moved, so these calls may change errno.
    if (!moved) is_folder ? rmdir(to.c_str()) : unlink(to.c_str());
    return moved;
}

// Also a disk that is full has no trash: there is no room to make its first one.
bool could_make_trash(fs::path const& beside) {
    constexpr std::uint64_t room_for_trash = 1 << 20;
    // Space that cannot be determined counts as 0, so the answer is then no.
    if (free_space(beside).value_or(0) < room_for_trash) return false;
    auto folder = path_parts::with_file_name(beside, ".trash-XXXXXX").native();
    // mkdtemp writes the name it chose into the string, and rmdir then removes just that folder.
    return mkdtemp(folder.data()) && rmdir(folder.c_str()) == 0;
}

} // namespace

std::expected<void, SystemError> move_no_replace(fs::path const& from, fs::path const& to) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return {};
    // EINVAL is how a file system says that it does not know the flag; EEXIST and the rest are
    // final.
    if (errno != EINVAL) return std::unexpected(SystemError{errno});
    return move_onto_placeholder(from, to);
}

std::expected<void, SystemError> move_replacing(fs::path const& from, fs::path const& to) {
    return outcome(rename(from.c_str(), to.c_str()));
}

std::expected<void, SystemError> flush_to_disk(fs::path const& path) {
    Descriptor const file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) return std::unexpected(SystemError{errno});
    if (fsync(file.get()) != 0 && errno != EINVAL) return std::unexpected(SystemError{errno});
    return {}; // EINVAL: a folder on a disk that keeps its names by other means
}

std::expected<void, SystemError> flush_whole_disk(fs::path const& path) {
    Descriptor const place(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!place) return std::unexpected(SystemError{errno});
    return outcome(syncfs(place.get()));
}

void flush_name(fs::path const& file) {
    // A bare name such as "a.txt" has an empty parent, which open would refuse; it means the
    // current folder.
    if (auto const folder = path_parts::parent(file)) (void)flush_to_disk(folder->empty() ? "." : *folder);
}

std::expected<void, TrashError> move_to_trash(fs::path const& path) {
    std::unique_ptr<GFile, decltype(&g_object_unref)> const file(g_file_new_for_path(path.c_str()),
                                                                 g_object_unref);
    GError* error = nullptr;
    if (g_file_trash(file.get(), nullptr, &error)) return {};
    // GLib's "not supported" alone is not enough: a full or read-only place may give it too, so a
    // trial folder has to succeed beside the file.
    TrashError result{.detail = error->message,
                      .there_is_none = g_error_matches(error, G_IO_ERROR, G_IO_ERROR_NOT_SUPPORTED) != 0 &&
                                       could_make_trash(path)};
    g_error_free(error);
    return std::unexpected(std::move(result));
}

std::expected<std::uint64_t, SystemError> free_space(fs::path const& path) {
    struct statvfs space {};
    // Climbs to the nearest folder that exists: for a missing /a/b/new it asks /a/b. 1000 free
    // blocks of 4096 bytes give 4096000.
    for (auto place = std::optional(path); place; place = path_parts::parent(*place)) {
        if (statvfs(place->empty() ? "." : place->c_str(), &space) == 0)
            return std::uint64_t(space.f_bavail) * space.f_frsize;
        if (errno != ENOENT && errno != ENOTDIR) break;
    }
    return std::unexpected(SystemError{errno});
}

bool same_file(fs::path const& a, fs::path const& b) {
    struct stat first {
    }, second{};
    // A path that cannot be examined equals nothing, not even itself.
    return stat(a.c_str(), &first) == 0 && stat(b.c_str(), &second) == 0 && first.st_dev == second.st_dev &&
           first.st_ino == second.st_ino;
}

FollowedFolder::FollowedFolder(fs::path path)
    : first_path_(std::move(path)), folder_(open(first_path_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {}

fs::path FollowedFolder::path() const {
    auto const link = fs::path("/proc/self/fd") / std::to_string(folder_.get());
    if (same_file(first_path_, link)) return first_path_;
    std::error_code error;
    auto now = fs::read_symlink(link, error);
    // For a deleted folder the link's text ends in " (deleted)", which is no path to it; comparing
    // the files catches that.
    return same_file(now, link) ? now : first_path_;
}

bool has_program_for(fs::path const& path) {
    std::error_code ignored;
    auto const name = fs::is_directory(path, ignored) ? path / "" : path; // the last '/' tells a folder
    // No content is passed, so the type is guessed from the name alone.
    std::unique_ptr<char, decltype(&g_free)> const type(
        g_content_type_guess(name.c_str(), nullptr, 0, nullptr), &g_free);
    auto* const program = g_app_info_get_default_for_type(type.get(), false);
    if (program) g_object_unref(program);
    return program != nullptr;
}

} // namespace aiselkwin_core::platform
