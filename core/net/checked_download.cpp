/*
 * Downloads a file straight to its destination while counting and hashing the same pieces that are
 * written. Each piece passes the size check first, then goes to disk, then into the hash, and is
 * reported as progress last. The hash is compared after the answer has ended and the file is
 * flushed, so until success is returned the destination may hold anything, including nothing. A
 * second function makes uniquely named folders for downloads.
 */
#include "core/net/checked_download.h"

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/platform/child.h"
#include "core/sha256.h"

#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

namespace aiselkwin_core::checked_download {

using net::client::ClientError;
using net::client::Reading;

namespace {

std::unexpected<CheckedDownloadError> write_failure(platform::SystemError const& error) {
    return std::unexpected<CheckedDownloadError>(Write{error.text()});
}

} // namespace

std::string text_of(CheckedDownloadError const& error) {
    return match(
        error, [](Download const& e) { return "download failed: " + net::client::text_of(e.error); },
        [](TooLarge const& e) {
            return fmt::format("the file is larger than its expected {} bytes", e.expected_size);
        },
        [](Digest const& e) {
            return fmt::format("the file's SHA-256 is {}, not the expected {}", e.computed, e.expected);
        },
        [](Write const& e) { return "the file could not be written: " + e.detail; });
}

std::expected<void, CheckedDownloadError>
fetch_verified(net::client::HttpClient const& client, std::string_view address, fs::path const& destination,
               std::uint64_t expected_size, std::string_view expected_sha256,
               std::function<void(std::uint64_t)> const& progress, CancelToken const& token) {
    // The destination is emptied before the address is even parsed, so a bad address also costs
    // the file that was there.
    platform::Descriptor const file(
        open(destination.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!file) return write_failure({errno});

    auto const url = net::Url::parse(address);
    if (!url) return std::unexpected(Download{net::client::InvalidUrl{url.error().text}});
    auto answer = client.send({.url = *url}, token);
    if (!answer) return std::unexpected(Download{answer.error()});

    Sha256 digest;
    std::uint64_t written = 0;
    // `take` can merely tell the reader to stop, not why; the reason is kept here and is asked for
    // before the reader's own result.
    std::optional<CheckedDownloadError> own_failure;
    auto const take = [&](std::string_view piece) {
        // `written` never exceeds the expected size, so this subtraction cannot wrap, while a sum
        // might. With 100 bytes expected and 90 written, a piece of 10 passes; one of 11 is
        // refused before any of it reaches the disk.
        if (piece.size() > expected_size - written) {
            own_failure = TooLarge{expected_size};
            return Reading::Stop;
        }
        if (auto const result = platform::write_all(file, std::as_bytes(std::span(piece))); !result) {
            own_failure = Write{result.error().text()};
            return Reading::Stop;
        }
        written += piece.size();
        digest.add(piece);
        progress(written);
        return Reading::GoOn;
    };
    auto const read = net::client::read_answer(*answer, expected_size, take, token);
    if (own_failure) return std::unexpected(*std::move(own_failure));
    if (!read) return std::unexpected(Download{read.error()});

    if (fsync(file.get()) != 0) return write_failure({errno});
    auto computed = digest.finish();
    // A download that ended too early has no check of its own: it fails here, by its different
    // hash. Either case of the hexadecimal digits is accepted.
    if (!text::equal_ignoring_ascii_case(computed, expected_sha256))
        return std::unexpected(Digest{std::move(computed), std::string(expected_sha256)});
    return {};
}

std::expected<fs::path, files::IoError> make_work_folder(fs::path const& base) {
    auto const now = std::chrono::system_clock::now().time_since_epoch();
    // A clock set before 1970 would give a negative number; it counts as zero.
    auto const nanoseconds = std::max<std::int64_t>(0, std::chrono::nanoseconds(now).count());
    auto folder = base / fmt::format(".download-{}-{}", getpid(), nanoseconds);
    // mkdir makes one level, so `base` must exist already, and it fails on a name that is taken,
    // so a folder left by another run is never shared.
    if (mkdir(folder.c_str(), 0700) != 0) return std::unexpected(platform::SystemError{errno});
    return folder;
}

} // namespace aiselkwin_core::checked_download
