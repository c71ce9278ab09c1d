#pragma once

// The ffmpeg builds that the program may download, one for each platform. Each archive is pinned by its size
// and its SHA-256: nothing else is ever unpacked. A build without digests is not offered.

#include "core/archive.h"
#include "core/ffmpeg/locate.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::download {

enum class Arch : std::uint8_t { X64, Arm64 };
enum class Os : std::uint8_t { Windows, Linux, MacOs };

struct Platform {
    Arch arch;
    Os os;

    bool operator==(Platform const&) const = default;
};
std::string text_of(Platform const& platform); // "linux-x64"
std::optional<Platform> this_platform();       // what the program was built for

struct PinnedFile {
    std::string path; // inside the archive
    ExecutableRole role;
};

struct PinnedArchive {
    std::string address;
    std::string sha256; // lower-case
    std::vector<PinnedFile> files;
    std::uint64_t size = 0; // exactly
    archive::ArchiveKind kind;
};

struct PinnedBuild {
    Platform platform;
    std::vector<PinnedArchive> archives;
};

struct NoPinnedBuild {
    std::optional<Platform> platform;
};
std::string text_of(NoPinnedBuild const& error);

std::span<PinnedBuild const> pinned_builds();
// The row of this platform, if it can be downloaded at all.
[[nodiscard]] std::expected<PinnedBuild, NoPinnedBuild> offered_build();

// Whether a build is pinned as a whole: sizes, digests, and each program once; else the reason.
[[nodiscard]] std::expected<void, std::string> check_pin(PinnedBuild const& build);
bool pin_is_usable(PinnedBuild const& build);

} // namespace aiselkwin_core::ffmpeg::download
