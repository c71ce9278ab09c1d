/*
 * Reads files whole, and writes them so that the final name never stands for half the content.
 * write_atomic() and create_file() share write_whole(), which fills a temporary sibling, syncs it
 * and moves it into place; they hand it different modes and moves, one replacing and one refusing
 * to. Both readers share read_into(), where the type of text decides how the content is treated.
 * The checks look at a path itself and not behind a link, and Temporary relies on discard() for
 * its removal.
 */
#include "core/files.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

namespace aiselkwin_core::files {

namespace {

constexpr log::Logger logger{"aiselkwin_core::files"};

std::expected<platform::Descriptor, IoError> open_file(fs::path const& path, int flags, mode_t mode = 0) {
    platform::Descriptor file(open(path.c_str(), flags | O_CLOEXEC, mode));
    if (!file) return std::unexpected(platform::SystemError{errno});
    return file;
}

// A link stands for the file that it leads to, also when that is not there yet.
std::expected<fs::path, IoError> behind_links(fs::path path) {
    // Links that lead in a circle end here with ELOOP.
    constexpr int most_links = 40;
    for (int link = 0; link < most_links; ++link) {
        std::error_code error;
        auto const target = fs::read_symlink(path, error);
        // Reading fails for what is no link and for what does not exist; both end the chain, so a
        // missing target can still be written.
        if (error) return path;
        // A relative target counts from the link's folder: "/a/l" leading to "b/c" gives "/a/b/c".
        // An absolute one replaces the whole path.
        path = path.parent_path() / target;
    }
    return std::unexpected(platform::SystemError{ELOOP});
}

// Writes the whole content, waits until it is on the disk, and only then gives the file its name.
std::expected<void, IoError> write_whole(fs::path const& temporary, mode_t mode,
                                         std::span<std::byte const> bytes, fs::path const& path,
                                         decltype(platform::move_replacing)& move) {
    // A lambda, so that an early return by TRY leaves only this step and the cleanup below still
    // runs.
    auto const write = [&]() -> std::expected<void, IoError> {
        auto const file = TRY(open_file(temporary, O_WRONLY | O_CREAT | O_EXCL, mode));
        TRY(platform::write_all(file, bytes));
        // Must come before the move: after a crash the final name could otherwise stand for a file
        // whose content never reached the disk.
        if (fsync(file.get()) != 0) return std::unexpected(platform::SystemError{errno});
        TRY(move(temporary, path));
        return {};
    };
    auto const written = write();
    if (!written) unlink(temporary.c_str());
    return written;
}

template <class Text> std::expected<Text, IoError> read_into(fs::path const& path) {
    auto const file = TRY(open_file(path, O_RDONLY));
    Text content;
    if constexpr (std::same_as<Text, std::string>) { // a long text that grows is copied again and again
        std::error_code error;
        // Only a hint: the loop reads until nothing more comes, whatever the size was.
        if (auto const size = fs::file_size(path, error); !error) content.reserve(size);
    }
    std::array<std::byte, 65536> piece;
    for (;;) {
        auto const count = platform::read_some(file, piece);
        if (count) content.append(std::string_view(reinterpret_cast<char const*>(piece.data()), *count));
        if (count && *count > 0) continue;
        // Reached at the end of the file and after an error alike, so the buffer is wiped before
        // either return.
        if constexpr (std::same_as<Text, SecretText>) wipe(piece.data(), piece.size());
        if (!count) return std::unexpected(count.error());
        return content;
    }
}

} // namespace

fs::path temporary_sibling(fs::path const& folder, std::string_view name) {
    // The counter keeps threads apart, the process number keeps programs apart. Together with dots
    // and ending they take at most 36 bytes, which fits beside the 200 of the name.
    static std::atomic<std::uint64_t> next = 0;
    constexpr std::size_t longest = 200;                    // of the 255 bytes that a name may have
    std::string const text = text::with_replacements(name); // makes it longer, so it comes first
    for (;;) {
        auto path = folder / fmt::format("{}.{}.{}.tmp", text::first_bytes(text, longest), getpid(), next++);
        std::error_code error;
        // A link that leads nowhere counts as taken too. If the state cannot be told, the path is
        // returned and opening it reports the error, instead of the loop going on forever.
        if (!fs::exists(fs::symlink_status(path, error))) return path;
    }
}

// The temporary file lies in the folder of the file behind the links, not beside the link, because
// a rename works only within one file system.
std::expected<void, IoError> write_atomic(fs::path const& path, std::span<std::byte const> bytes) {
    auto const target = TRY(behind_links(path));
    auto const folder = path_parts::parent(target);
    if (!folder) return std::unexpected(IoError(EINVAL, "no parent folder"));
    auto const name = path_parts::file_name(target);
    if (!name) return std::unexpected(IoError(EINVAL, "no file name"));
    // A bare name has an empty parent, the current folder, and there is nothing to make.
    if (!folder->empty()) {
        std::error_code error;
        fs::create_directories(*folder, error);
        if (error) return std::unexpected(platform::SystemError{error.value()});
    }
    return write_whole(temporary_sibling(*folder, *name), 0600, bytes, *folder / *name,
                       platform::move_replacing);
}

std::expected<void, IoError> write_atomic(fs::path const& path, std::string_view text) {
    return write_atomic(path, std::as_bytes(std::span(text)));
}

// Unlike write_atomic(), this follows no link and makes no folders. Mode 0666 is narrowed by the
// user's umask, and the dot in front hides the temporary file.
std::expected<void, IoError> create_file(fs::path const& path, std::string_view text) {
    auto const name = path_parts::file_name(path);
    if (!name) return std::unexpected(IoError(EINVAL, "no file name"));
    TRY(write_whole(temporary_sibling(path.parent_path(), "." + *name), 0666, std::as_bytes(std::span(text)),
                    path, platform::move_no_replace));
    platform::flush_name(path);
    return {};
}

bool is_plain_file(fs::path const& path) {
    std::error_code error;
    return fs::is_regular_file(fs::symlink_status(path, error));
}

bool is_own_folder(fs::path const& path) {
    struct stat facts {};
    // lstat() describes a link itself, which then fails as no folder. Mode 0755 passes, 0775 does
    // not, and a path that is missing gives false.
    return lstat(path.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) && facts.st_uid == geteuid() &&
           (facts.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

bool discard(fs::path const& path) {
    std::error_code error;
    // A path that does not exist is no error and gives true; of a link only the link goes.
    fs::remove_all(path, error);
    if (error) logger.warn("{} could not be removed: {}", path_parts::display(path), error.message());
    return !error;
}

Temporary::~Temporary() {
    // The path is empty after a move, so only the last owner removes anything.
    if (!path_.empty()) discard(path_);
}

std::expected<std::string, IoError> read_file(fs::path const& path) {
    return read_into<std::string>(path);
}

std::expected<SecretText, IoError> read_secret_file(fs::path const& path) {
    return read_into<SecretText>(path);
}

} // namespace aiselkwin_core::files
