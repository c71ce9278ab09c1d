#include "core/files.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

namespace aiselkwin_core::files {

namespace {

std::expected<platform::Descriptor, IoError> open_file(fs::path const& path, int flags, mode_t mode = 0600) {
    platform::Descriptor file(open(path.c_str(), flags | O_CLOEXEC, mode));
    if (!file) return std::unexpected(platform::SystemError{errno});
    return file;
}

// Processes differ in their id and writes within one process in their number, so no two share a file.
fs::path temporary_sibling(fs::path const& folder, std::string const& name) {
    static std::atomic<std::uint64_t> next = 0;
    return folder / fmt::format("{}.{}.{}.tmp", text::with_replacements(name), getpid(), next++);
}

std::expected<void, IoError> write_and_flush(platform::Descriptor file, std::span<std::byte const> bytes) {
    TRY(platform::write_all(file, bytes));
    if (fsync(file.get()) != 0) return std::unexpected(platform::SystemError{errno});
    return {};
}

template <class Text> std::expected<Text, IoError> read_into(fs::path const& path) {
    auto const file = TRY(open_file(path, O_RDONLY));
    Text content;
    if constexpr (std::same_as<Text, std::string>) { // a long text that grows is copied again and again
        std::error_code error;
        if (auto const size = fs::file_size(path, error); !error) content.reserve(size);
    }
    std::array<std::byte, 65536> piece;
    for (;;) {
        auto const count = platform::read_some(file, piece);
        if (count) content.append(std::string_view(reinterpret_cast<char const*>(piece.data()), *count));
        if (count && *count > 0) continue;
        if constexpr (std::same_as<Text, SecretText>) wipe(piece.data(), piece.size());
        if (!count) return std::unexpected(count.error());
        return content;
    }
}

} // namespace

std::expected<void, IoError> write_atomic(fs::path const& path, std::span<std::byte const> bytes) {
    auto const folder = path_parts::parent(path);
    if (!folder) return std::unexpected(IoError(EINVAL, "no parent folder"));
    auto const name = path_parts::file_name(path);
    if (!name) return std::unexpected(IoError(EINVAL, "no file name"));
    if (!folder->empty()) {
        std::error_code error;
        fs::create_directories(*folder, error);
        if (error) return std::unexpected(platform::SystemError{error.value()});
    }

    auto const temporary = temporary_sibling(*folder, *name);
    auto file = TRY(open_file(temporary, O_WRONLY | O_CREAT | O_EXCL));
    auto written = write_and_flush(std::move(file), bytes);
    if (written)
        if (auto const moved = platform::move_replacing(temporary, *folder / *name); !moved)
            written = std::unexpected(IoError(moved.error()));
    if (!written) unlink(temporary.c_str());
    return written;
}

std::expected<void, IoError> write_atomic(fs::path const& path, std::string_view text) {
    return write_atomic(path, std::as_bytes(std::span(text)));
}

std::expected<void, IoError> create_file(fs::path const& path, std::string_view text) {
    auto file = TRY(open_file(path, O_WRONLY | O_CREAT | O_EXCL, 0666));
    auto written = write_and_flush(std::move(file), std::as_bytes(std::span(text)));
    if (!written) unlink(path.c_str());
    return written;
}

bool is_plain_file(fs::path const& path) {
    std::error_code error;
    return fs::is_regular_file(fs::symlink_status(path, error));
}

std::expected<std::string, IoError> read_file(fs::path const& path) {
    return read_into<std::string>(path);
}

std::expected<SecretText, IoError> read_secret_file(fs::path const& path) {
    return read_into<SecretText>(path);
}

} // namespace aiselkwin_core::files
