#pragma once

// Takes named files out of a downloaded archive. An archive that holds anything but plain files and folders,
// or a name that could lead out of a folder, is refused as a whole, and what is written stays within a
// budget. The readers are our own, over zlib and liblzma: the ready-made ones hide a NUL in a name or change
// names with the desktop's locale.

#include "core/base/cancel.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::archive {

namespace fs = std::filesystem;

enum class ArchiveKind : std::uint8_t { Zip, TarXz };

struct WantedEntry {
    std::string inner;    // "bin/ffmpeg"
    fs::path destination; // in a folder that exists; a file there is replaced
};

struct Io {
    std::string detail;
};
struct Corrupt {
    std::string detail;
};
struct UnsafeEntry {
    std::string name;
};
struct MissingEntry {
    std::string name;
};
struct DuplicateEntry {
    std::string name;
};
struct TooLarge {
    std::uint64_t cap;
};
struct DictionaryTooLarge {
    std::uint64_t declared, limit;
};
struct WasCancelled {};
using ArchiveError = std::variant<Io, Corrupt, UnsafeEntry, MissingEntry, DuplicateEntry, TooLarge,
                                  DictionaryTooLarge, WasCancelled>;
std::string text_of(ArchiveError const& error); // "corrupt archive: xz: too short"

// Writes at most `cap` bytes in all. `scratch` is a folder for the unpacked tar file of a TarXz. After a
// failure, what was written stays for the caller to remove.
[[nodiscard]] std::expected<void, ArchiveError> extract(fs::path const& archive, ArchiveKind kind,
                                                        std::vector<WantedEntry> const& wanted,
                                                        fs::path const& scratch, std::uint64_t cap,
                                                        CancelToken const& cancel);

// "./bin//ffmpeg" becomes "bin/ffmpeg"; none for a name that could lead out of a folder.
std::optional<std::string> entry_path(std::string_view name);

} // namespace aiselkwin_core::archive
