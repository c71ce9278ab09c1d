/*
 * Creates or empties a file that its owner alone may read and write, and closes it again for
 * another writer to open.
 */
#include "core/media/thumbs/private_file.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>

namespace aiselkwin_core::media::thumbs {

std::expected<void, platform::SystemError> begin_private_file(std::filesystem::path const& path) {
    platform::Descriptor const file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    // open applies its mode just to files it creates; fchmod also narrows an existing one.
    if (!file || fchmod(file.get(), 0600) != 0) return std::unexpected(platform::SystemError{errno});
    return {};
}

} // namespace aiselkwin_core::media::thumbs
