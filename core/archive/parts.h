#pragma once

// What the readers of the two kinds of archive share.

#include "core/archive.h"
#include "core/platform/child.h"

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <span>

namespace aiselkwin_core::archive {

template <class T> using Result = std::expected<T, ArchiveError>;

inline std::unexpected<ArchiveError> corrupt(std::string detail) {
    return std::unexpected<ArchiveError>(Corrupt{std::move(detail)});
}
inline std::unexpected<ArchiveError> io_failure(platform::SystemError const& error) {
    return std::unexpected<ArchiveError>(Io{error.text()});
}

// An archive read at any place.
class Input {
public:
    [[nodiscard]] static Result<Input> open(fs::path const& path);
    [[nodiscard]] std::uint64_t size() const { return size_; }
    // 0 bytes: the end.
    [[nodiscard]] Result<std::size_t> read_at(std::uint64_t offset, std::span<std::byte> into) const;
    // All of it, or Corrupt with `when_short`.
    [[nodiscard]] Result<void> read_exact_at(std::uint64_t offset, std::span<std::byte> into,
                                             std::string_view when_short) const;

private:
    platform::Descriptor file_;
    std::uint64_t size_ = 0;
};

// How much may still be written.
struct Budget {
    std::uint64_t cap;
    std::uint64_t remaining = cap;
};

constexpr std::size_t piece_size = 64 * 1024;
using Piece = std::array<std::byte, piece_size>;

// A file that is being written within the budget.
class Output {
public:
    [[nodiscard]] static Result<Output> create(fs::path const& path);
    [[nodiscard]] Result<void> write(std::span<std::byte const> bytes, Budget& budget,
                                     CancelToken const& cancel);
    [[nodiscard]] Result<void> flush();

private:
    platform::Descriptor file_;
};

// Gives the next bytes of an entry, 0 at its end.
using EntryReader = std::function<Result<std::size_t>(std::span<std::byte>)>;
[[nodiscard]] Result<void> write_entry(EntryReader const& read, fs::path const& destination, Budget& budget,
                                       CancelToken const& cancel);

// The wanted entries by their normalised names, with what was found of them.
template <class Place> struct Wanted {
    WantedEntry const* entry;
    std::string name;
    std::optional<Place> found;
};
// The one that has this name; DuplicateEntry when it was found before.
template <class Place>
Result<Wanted<Place>*> match_wanted(std::vector<Wanted<Place>>& wanted, std::string const& name) {
    for (auto& candidate : wanted) {
        if (candidate.name != name) continue;
        if (candidate.found) return std::unexpected<ArchiveError>(DuplicateEntry{name});
        return &candidate;
    }
    return nullptr;
}
template <class Place>
Result<std::vector<Wanted<Place>>> normalised(std::vector<WantedEntry> const& entries) {
    std::vector<Wanted<Place>> wanted;
    for (auto const& entry : entries) {
        auto name = entry_path(entry.inner);
        if (!name || name->empty()) return std::unexpected<ArchiveError>(MissingEntry{entry.inner});
        wanted.push_back({.entry = &entry, .name = *std::move(name), .found = {}});
    }
    return wanted;
}

template <class Number> Number little_endian(std::span<std::byte const> bytes, std::size_t at) {
    Number value = 0;
    for (std::size_t i = 0; i < sizeof(Number); ++i)
        value = static_cast<Number>(value | static_cast<Number>(bytes[at + i]) << (8 * i));
    return value;
}

[[nodiscard]] Result<void> extract_zip(Input const& archive, std::vector<WantedEntry> const& entries,
                                       std::uint64_t cap, CancelToken const& cancel);

// Refuses a damaged container, and a dictionary beyond all reason, before the decoder takes memory for it.
[[nodiscard]] Result<void> check_xz_container(Input const& archive);
[[nodiscard]] Result<void> decode_xz(Input const& archive, fs::path const& destination, std::uint64_t cap,
                                     CancelToken const& cancel);
[[nodiscard]] Result<void> extract_tar(fs::path const& tar, std::vector<WantedEntry> const& entries,
                                       std::uint64_t cap, CancelToken const& cancel);

} // namespace aiselkwin_core::archive
