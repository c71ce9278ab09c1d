#pragma once

// A disk that is soon full. Only root may make one: elsewhere it is not `mounted`, and its test skips.

#include <filesystem>
#include <sys/mount.h>

namespace aiselkwin_tests {

struct SmallDisk {
    SmallDisk(std::filesystem::path const& at, char const* options)
        : place(at), mounted(mount("tmpfs", at.c_str(), "tmpfs", 0, options) == 0) {}
    SmallDisk(SmallDisk const&) = delete;
    SmallDisk& operator=(SmallDisk const&) = delete;
    ~SmallDisk() {
        if (mounted) umount2(place.c_str(), MNT_DETACH);
    }
    std::filesystem::path place;
    bool mounted;
};

} // namespace aiselkwin_tests
