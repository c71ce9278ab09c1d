/*
 * Makes the folder an installer runs from and clears away those that a crash left behind. The two
 * functions agree on the name's beginning and on a lock file inside. The system drops an flock
 * when its process dies, so a folder whose lock can be taken belongs to nobody.
 */
#include "core/providers/ollama_setup/private_folder.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace aiselkwin_core::providers::ollama_setup {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::providers::ollama_setup"};
constexpr std::string_view prefix = "slkw-ollama-";
constexpr char const* lock_name = "lock";

} // namespace

std::expected<PrivateFolder, files::IoError> PrivateFolder::make(fs::path const& base) {
    auto name = (base / prefix).native() + "XXXXXX";
    // mkdtemp writes over the six X in place and lets only the user in, so `name` holds the real
    // path from here on.
    if (!mkdtemp(name.data())) return std::unexpected(platform::SystemError{errno});
    platform::Descriptor lock(
        open((fs::path(name) / lock_name).c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (lock) flock(lock.get(), LOCK_EX | LOCK_NB);
    return PrivateFolder(std::move(name), std::move(lock));
}

void remove_interrupted_installs(fs::path const& base) {
    std::error_code error;
    fs::directory_iterator entry(base, error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
        auto const& folder = entry->path();
        if (!folder.filename().native().starts_with(prefix) || !files::is_own_folder(folder)) continue;
        // O_NOFOLLOW refuses a symbolic link, and O_NONBLOCK keeps a pipe of that name from
        // blocking the cleanup.
        platform::Descriptor const lock(
            open((folder / lock_name).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        // A folder without a lock file stays too: make() may have only just created it.
        if (!lock || flock(lock.get(), LOCK_EX | LOCK_NB) != 0) continue; // another installation's
        logger.info("ollama: the folder of an interrupted installation is deleted ({})",
                    path_parts::display(folder));
        files::discard(folder);
    }
}

} // namespace aiselkwin_core::providers::ollama_setup
