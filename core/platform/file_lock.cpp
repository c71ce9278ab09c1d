/*
 * Locks whole files with open file description locks, which belong to the opened descriptor: take
 * keeps that descriptor in the object it returns, while probe only asks the kernel, through a
 * descriptor of its own.
 */
#include "core/platform/file_lock.h"

#include <cerrno>
#include <fcntl.h>

namespace aiselkwin_core::platform {

namespace {

struct flock whole_file() {
    // The zeroed fields count: length 0 reaches to the end of the file however it grows, and the
    // F_OFD commands refuse a process id other than 0.
    struct flock lock {};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    return lock;
}

} // namespace

std::expected<FileLock, SystemError> FileLock::take(std::filesystem::path const& path) {
    Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!file) return std::unexpected(SystemError{errno});
    auto lock = whole_file();
    if (fcntl(file.get(), F_OFD_SETLK, &lock) != 0)
        return std::unexpected(SystemError{errno == EACCES ? EAGAIN : errno});
    return FileLock(std::move(file));
}

FileLock::Probe FileLock::probe(std::filesystem::path const& path) {
    Descriptor const file(open(path.c_str(), O_RDWR | O_CLOEXEC));
    auto lock = whole_file();
    if (!file || fcntl(file.get(), F_OFD_GETLK, &lock) != 0) return Probe::Failed;
    // The kernel changes the type to F_UNLCK when nothing stands in the way, and otherwise
    // describes the lock that does.
    return lock.l_type == F_UNLCK ? Probe::Free : Probe::Held;
}

} // namespace aiselkwin_core::platform
