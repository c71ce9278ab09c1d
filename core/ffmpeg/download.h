#pragma once

// Installs a pinned ffmpeg into the program's own folder when the user has none. The pair that was there
// before is set aside until the new one is in place, and comes back when anything fails. Everything blocks:
// run it as a cancellable task.

#include "core/archive.h"
#include "core/base/cancel.h"
#include "core/ffmpeg/download/pins.h"
#include "core/net/client.h"

#include <expected>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <variant>

namespace aiselkwin_core::ffmpeg::download {

struct InvalidPin {
    std::string detail;
};
struct Download {
    net::client::ClientError reason;
};
struct TooLarge {
    std::uint64_t pinned;
};
struct Digest {
    std::string computed, pinned;
};
struct Archive {
    archive::ArchiveError reason;
};
struct Install {
    std::string detail;
};
struct WasCancelled {};
using DownloadError = std::variant<InvalidPin, Download, TooLarge, Digest, Archive, Install, WasCancelled>;
std::string text_of(DownloadError const& error); // "ffmpeg download cancelled"

struct InstalledPair {
    std::filesystem::path ffmpeg, ffprobe;
};

using Progress = std::function<void(double)>; // 0 to 1, on the thread that does the work

[[nodiscard]] std::expected<InstalledPair, DownloadError>
download_and_install(std::filesystem::path const& install_folder, PinnedBuild const& build,
                     Progress const& progress, CancelToken const& cancel);

// The second half: `archives` are the downloaded files, in the order of the build's.
[[nodiscard]] std::expected<InstalledPair, DownloadError>
install_executables(std::filesystem::path const& work_folder, std::span<std::filesystem::path const> archives,
                    PinnedBuild const& build, std::filesystem::path const& install_folder,
                    Progress const& progress, CancelToken const& cancel);

// Removes what attempts that never ended left behind more than an hour ago. One that was stopped between
// setting the old pair aside and moving the new one in holds the only working ffmpeg: that goes back first.
void remove_orphan_work_folders(std::filesystem::path const& install_folder);

} // namespace aiselkwin_core::ffmpeg::download
