#pragma once

// Finds a folder whose ffmpeg and ffprobe both start and say who they are. Each call searches afresh, since
// the user may install or remove them while the program runs; only calls at the same time share a search. It
// blocks, so it belongs on a worker thread.

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg {

enum class ExecutableRole { Ffmpeg, Ffprobe };
inline constexpr std::array executable_roles{ExecutableRole::Ffmpeg, ExecutableRole::Ffprobe};
std::string_view role_name(ExecutableRole role);       // "ffprobe", in commands and messages
std::string_view executable_name(ExecutableRole role); // its file name on this system

// Tells one build of an executable from the next: what was learnt of it holds as long as this stays equal.
struct BinaryKey {
    std::filesystem::path path; // all links resolved
    std::uint64_t size = 0;
    std::uint64_t modified = 0; // nanoseconds since 1970

    bool operator==(BinaryKey const&) const = default;
};
// None when the file cannot be read or its time lies before 1970.
std::optional<BinaryKey> binary_key(std::filesystem::path const& executable);

namespace locate {

// Folders in the order in which they are tried.
struct FfmpegSearch {
    std::optional<std::filesystem::path> settings_folder;
    std::vector<std::filesystem::path> extra_folders;
    std::optional<std::filesystem::path> installed_folder; // where the program's own download goes
    std::vector<std::filesystem::path> path_folders;

    bool operator==(FfmpegSearch const&) const = default;
};

struct FfmpegLocation {
    std::filesystem::path ffmpeg;
    std::filesystem::path ffprobe;
    std::string version; // "7.1", "N-118000-g1234abcd"
};

struct LocateError {
    std::size_t tried = 0; // folders, each counted once
};
std::string text_of(LocateError const& error);

// The folder from the settings, the installed one and the absolute ones in PATH.
FfmpegSearch search_folders(std::optional<std::filesystem::path> settings_folder = {},
                            std::vector<std::filesystem::path> extra_folders = {});
[[nodiscard]] std::expected<FfmpegLocation, LocateError> find_ffmpeg(FfmpegSearch const& search);
// What it will most likely settle on, told at once since nothing is started: the version is not known yet.
std::optional<FfmpegLocation> likely_location(FfmpegSearch const& search);

// The version word of the banner that `-version` prints; none when this is not the program of that name.
std::optional<std::string> read_version(std::filesystem::path const& executable, std::string_view name,
                                        std::chrono::steady_clock::duration limit);

} // namespace locate
} // namespace aiselkwin_core::ffmpeg
