/*
 * Replaces the installed ffmpeg pair with one from a pinned build. download_and_install checks the
 * pin, clears old work folders, fetches each archive into a new work folder and hands the files to
 * install_executables. That unpacks them into "out" and exchanges the pairs through Replacement,
 * which holds the earlier files in "old" meanwhile. The installed pair is not set aside until each
 * archive has been unpacked, so a bad download or archive ends the attempt before the exchange.
 * Cancelling arrives as an error value or as a thrown Cancelled, and both become WasCancelled.
 */
#include "core/ffmpeg/download.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/files.h"
#include "core/net/checked_download.h"
#include "core/platform/files.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::download {

namespace {

namespace fs = std::filesystem;
using path_parts::display;

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::download"};
// Handed to each extract call, so it applies to each archive by itself and not to a build of two
// archives together.
constexpr std::uint64_t most_unpacked = 2'147'483'648; // bytes
constexpr std::string_view work_prefix = ".download-";

// A folder that is already there is no error for create_directories, so this also serves for an
// install folder from an earlier installation.
std::expected<void, DownloadError> make_folder(fs::path const& folder) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) return std::unexpected(Install{error.message()});
    return {};
}

// A failed write to disk becomes Install, since to the caller it is a local problem and not one of
// the network.
DownloadError as_download_error(checked_download::CheckedDownloadError const& error) {
    return match(
        error, [](checked_download::Download const& e) -> DownloadError { return Download{e.error}; },
        [](checked_download::TooLarge const& e) -> DownloadError { return TooLarge{e.expected_size}; },
        [](checked_download::Digest const& e) -> DownloadError {
            return Digest{e.computed, e.expected};
        },
        [](checked_download::Write const& e) -> DownloadError { return Install{e.detail}; });
}

// The earlier pair while the new one takes its place. Unless keep() is called, everything is put back.
class Replacement {
public:
    Replacement(fs::path install_folder, fs::path old_folder)
        : install_folder_(std::move(install_folder)), old_folder_(std::move(old_folder)) {}
    // The new files go first because move_no_replace needs the name to be free before the earlier
    // file can return. A failure is logged and the loop carries on, so that one stuck file doesn't
    // keep the other from being put back.
    ~Replacement() {
        for (auto const name : moved_in_) {
            std::error_code error;
            fs::remove(install_folder_ / name, error);
            if (error)
                logger.warn("the new {} could not be removed from {}: {}", name, display(install_folder_),
                            error.message());
        }
        for (auto const name : set_aside_)
            if (auto const back = platform::move_no_replace(old_folder_ / name, install_folder_ / name);
                !back)
                logger.error("the earlier {} could not be put back into {}: {}", name,
                             display(install_folder_), back.error().text());
    }
    Replacement(Replacement const&) = delete;
    Replacement& operator=(Replacement const&) = delete;

    // With nothing under that name there is nothing to restore later, and a directory is left
    // where it is. symlink_status looks at a link itself, so a link whose target is gone is moved
    // aside too instead of blocking move_in.
    std::expected<void, DownloadError> set_aside(std::string_view name) {
        std::error_code error;
        auto const kind = fs::symlink_status(install_folder_ / name, error).type();
        if (kind == fs::file_type::not_found || kind == fs::file_type::directory) return {};
        return moved(install_folder_ / name, old_folder_ / name, name, set_aside_);
    }
    // Expects set_aside to have run for the same name, because the move doesn't replace what is
    // already there.
    std::expected<void, DownloadError> move_in(fs::path const& from, std::string_view name) {
        return moved(from / name, install_folder_ / name, name, moved_in_);
    }
    // With both lists empty the destructor has nothing to undo. The earlier files stay in the old
    // folder and go with the work folder.
    void keep() {
        moved_in_.clear();
        set_aside_.clear();
    }

private:
    static std::expected<void, DownloadError> moved(fs::path const& from, fs::path const& to,
                                                    std::string_view name,
                                                    std::vector<std::string_view>& list) {
        if (auto const done = platform::move_no_replace(from, to); !done)
            return std::unexpected(Install{done.error().text()});
        // Listed only after the move has succeeded: the destructor then undoes just what took
        // place, even when the exchange stops between the two programs.
        list.push_back(name);
        return {};
    }

    fs::path install_folder_, old_folder_;
    // These are views and not copies, so the names must outlive the object.
    std::vector<std::string_view> set_aside_, moved_in_;
};

// Each wanted file lands directly in `out` under its executable name, whatever folders its path in
// the archive has. Replacement can therefore find it by name alone.
std::expected<void, DownloadError> unpack(fs::path const& archive_file, PinnedArchive const& archive,
                                          fs::path const& scratch, fs::path const& out,
                                          CancelToken const& cancel) {
    std::vector<archive::WantedEntry> wanted;
    for (auto const& file : archive.files)
        wanted.push_back({file.path, out / executable_name(file.role)});
    if (auto const done =
            archive::extract(archive_file, archive.kind, wanted, scratch, most_unpacked, cancel);
        !done) {
        // Cancelling is kept apart from the other archive errors so that it is not reported as a
        // broken archive.
        if (std::holds_alternative<archive::WasCancelled>(done.error()))
            return std::unexpected(WasCancelled{});
        return std::unexpected(Archive{done.error()});
    }
    std::error_code error;
    fs::remove(archive_file, error); // its room is needed more than its removal; the work folder goes anyway
    for (auto const& entry : wanted) {
        // Sets the mode explicitly, so that the programs can be run whatever mode extraction gave
        // them. The call also clears an error left by the removal above.
        fs::permissions(entry.destination, fs::perms(0755), error);
        if (error) return std::unexpected(Install{error.message()});
    }
    return {};
}

// ".download-<process>-<nanoseconds since 1970>"; what does not read like that was not left by an attempt
// that still runs.
bool is_orphan(std::string_view name, std::chrono::nanoseconds now) {
    // The caller has checked the prefix. For ".download-4711-1700000000000000000" the parts are
    // process 4711 and the time in nanoseconds.
    auto const parts = text::split_once(name.substr(work_prefix.size()), "-");
    auto const process = parts ? numbers::parse<std::uint32_t>(parts->first) : std::nullopt;
    auto const begun = parts ? numbers::parse<std::int64_t>(parts->second) : std::nullopt;
    // An unreadable name counts as an orphan at once, a readable one after more than an hour. A
    // start that lies in the future gives a negative age and is kept.
    return !process || !begun || now - std::chrono::nanoseconds(*begun) > std::chrono::hours(1);
}

// An attempt that was cut off while it exchanged the pairs has the earlier one in its folder. False when that
// is so and the pair could not be put back.
bool save_earlier_pair(fs::path const& old_folder, fs::path const& install_folder) {
    std::error_code error;
    auto const missing = [&](ExecutableRole role) {
        return !fs::exists(install_folder / executable_name(role), error);
    };
    // If both programs are installed, the exchange was finished or never began, and what lies in
    // the old folder is not needed.
    if (std::ranges::none_of(executable_roles, missing)) return true;
    // One missing program is enough to bring back both. If the attempt stopped after moving in the
    // new ffmpeg but before ffprobe, the earlier ffmpeg replaces the new one, so that the two
    // match again. A program that was never set aside is passed over.
    return std::ranges::all_of(executable_roles, [&](ExecutableRole role) {
        auto const earlier = old_folder / executable_name(role);
        if (!fs::exists(earlier, error)) return true;
        auto const back = platform::move_replacing(earlier, install_folder / executable_name(role));
        if (!back)
            logger.error("the earlier {} could not be put back into {}: {}", executable_name(role),
                         display(install_folder), back.error().text());
        return back.has_value();
    });
}

} // namespace

std::string text_of(DownloadError const& error) {
    return match(
        error, [](InvalidPin const& e) { return "invalid ffmpeg pin: " + e.detail; },
        [](Download const& e) { return "ffmpeg download failed: " + net::client::text_of(e.reason); },
        [](TooLarge const& e) {
            return fmt::format("the ffmpeg archive is larger than its pinned {} bytes", e.pinned);
        },
        [](Digest const& e) {
            return fmt::format("the ffmpeg archive's SHA-256 is {}, not the pinned {}", e.computed, e.pinned);
        },
        [](Archive const& e) { return archive::text_of(e.reason); },
        [](Install const& e) { return "ffmpeg installation failed: " + e.detail; },
        [](WasCancelled) { return std::string("ffmpeg download cancelled"); });
}

std::expected<InstalledPair, DownloadError> download_and_install(fs::path const& install_folder,
                                                                 PinnedBuild const& build,
                                                                 Progress const& progress,
                                                                 CancelToken const& cancel) try {
    // A build whose address redirects to another server needs that server named here.
    auto const client = net::client::build_client({.max_answer_bytes = 536'870'912,
                                                   .connect_timeout = std::chrono::seconds(15),
                                                   .overall_timeout = std::chrono::minutes(30)});
    if (!client) return std::unexpected(Download{client.error()});
    // Checked before the first folder is made, so an unusable pin leaves nothing on disk.
    if (auto const pin = check_pin(build); !pin) return std::unexpected(InvalidPin{pin.error()});
    progress(0);
    TRY(make_folder(install_folder));
    remove_orphan_work_folders(install_folder);
    auto const made = checked_download::make_work_folder(install_folder);
    if (!made) return std::unexpected(Install{made.error().text()});
    files::Temporary const work(*made);

    // Not zero when it is divided by below: check_pin demands each program in an archive and a
    // size above zero for each archive.
    std::uint64_t total = 0;
    for (auto const& archive : build.archives)
        total += archive.size;
    std::uint64_t earlier = 0;
    std::vector<fs::path> files;
    for (auto const& archive : build.archives) {
        files.push_back(work.path() / fmt::format("archive-{}.part", files.size()));
        // Downloads fill the first nine tenths, weighted by size. With archives of 30 and 10
        // bytes, the end of the first reports 0.9 * 30 / 40 = 0.675.
        auto const report = [&](std::uint64_t written) {
            progress(0.9 * (static_cast<double>(earlier + written) / static_cast<double>(total)));
        };
        if (auto const done = checked_download::fetch_verified(*client, archive.address, files.back(),
                                                               archive.size, archive.sha256, report, cancel);
            !done)
            return std::unexpected(as_download_error(done.error()));
        // Added only once the archive is complete, so the next one's reports go on from where this
        // one's ended.
        earlier += archive.size;
    }
    progress(0.9);
    auto installed = TRY(install_executables(work.path(), files, build, install_folder, progress, cancel));
    progress(1);
    return installed;
} catch (Cancelled const&) {
    // As the handler of the whole function, this runs after the locals are destroyed, the work
    // folder's holder among them.
    return std::unexpected(WasCancelled{});
}

std::expected<InstalledPair, DownloadError>
install_executables(fs::path const& work_folder, std::span<fs::path const> archives, PinnedBuild const& build,
                    fs::path const& install_folder, Progress const& progress, CancelToken const& cancel) {
    auto const out = work_folder / "out";
    TRY(make_folder(out));
    // Pairs file and pin by index, so there must not be more files than archives in the build.
    for (std::size_t i = 0; i < archives.size(); ++i)
        TRY(unpack(archives[i], build.archives[i], work_folder, out, cancel));
    progress(0.98);

    // remove_orphan_work_folders looks for the earlier pair under this same name.
    TRY(make_folder(work_folder / "old"));
    // From here until keep(), each early return goes through the destructor and restores the
    // earlier pair.
    Replacement replacement(install_folder, work_folder / "old");
    if (cancel.stop_requested()) return std::unexpected(WasCancelled{});
    for (auto const role : executable_roles)
        TRY(replacement.set_aside(executable_name(role)));
    // The last point at which cancelling is heeded. Once the new files start to move in, only a
    // failed move turns back.
    if (cancel.stop_requested()) return std::unexpected(WasCancelled{});
    for (auto const role : executable_roles)
        TRY(replacement.move_in(out, executable_name(role)));
    replacement.keep();
    logger.info("ffmpeg {} installed in {}", text_of(build.platform), display(install_folder));
    return InstalledPair{install_folder / executable_name(ExecutableRole::Ffmpeg),
                         install_folder / executable_name(ExecutableRole::Ffprobe)};
}

void remove_orphan_work_folders(fs::path const& install_folder) {
    auto const now = std::chrono::system_clock::now().time_since_epoch();
    std::error_code error;
    // Collected first and removed afterwards, so that the folder doesn't change while it is being
    // read.
    std::vector<fs::path> orphans;
    for (auto entry = fs::directory_iterator(install_folder, error);
         !error && entry != fs::directory_iterator(); entry.increment(error))
        if (auto const name = entry->path().filename().native();
            name.starts_with(work_prefix) && is_orphan(name, now))
            orphans.push_back(entry->path());
    for (auto const& orphan : orphans) {
        // If the earlier pair could not go back, its folder stays and a later attempt tries again.
        if (!save_earlier_pair(orphan / "old", install_folder)) continue;
        if (files::discard(orphan)) logger.info("orphan work folder {} removed", display(orphan));
    }
}

} // namespace aiselkwin_core::ffmpeg::download
