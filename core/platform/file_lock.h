#pragma once

// An exclusive lock on a file that lasts as long as the object, and never longer than the process: children
// that outlive the program do not inherit it.

#include "core/platform/child.h"

#include <expected>
#include <filesystem>

namespace aiselkwin_core::platform {

class FileLock {
public:
    // Creates the file when it is missing. EAGAIN: another process holds the lock.
    [[nodiscard]] static std::expected<FileLock, SystemError> take(std::filesystem::path const& file);

    enum class Probe { Free, Held, Failed };
    static Probe probe(std::filesystem::path const& file); // takes nothing and creates nothing

private:
    explicit FileLock(Descriptor file) : file_(std::move(file)) {}
    Descriptor file_;
};

} // namespace aiselkwin_core::platform
