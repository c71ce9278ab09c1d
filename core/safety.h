#pragma once

// Keeps the language model inside the folders that it may touch. A path that it names is accepted only where
// the disk says that it leads into the loaded video's folder, or into one that the user chose, whatever links
// stand on the way; and never when it is the loaded video itself.

#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::safety {

namespace fs = std::filesystem;

enum class PathRefusal { NoVideo, NotAllowed, LoadedVideo, NoName };
std::string_view text_of(PathRefusal refusal);

enum class Folders { OfTheVideo, AlsoChosen };

// `name` is relative to the video's folder, or absolute. The file need not exist yet. The result is absolute
// with "." and ".." folded away.
[[nodiscard]] std::expected<fs::path, PathRefusal> resolve_in_folder(std::optional<fs::path> const& video,
                                                                     std::string_view name, Folders allowed);

// Folders that the user picked, until the program ends.
[[nodiscard]] std::expected<fs::path, PathRefusal> register_chosen_folder(fs::path const& folder);
std::vector<fs::path> chosen_folders();

// Whether writing to one would change the other: also through links, hard links and letter case where the
// disk ignores it.
bool same_path(fs::path const& a, fs::path const& b);

// Whether the file's beginning is that of a SubRip or WebVTT file, whatever its name says.
bool sniff_subtitle_file(fs::path const& path);
// Reads "00:00:01,000" at the start of the text and gives what follows it.
std::optional<std::string_view> parse_srt_timing(std::string_view text);

} // namespace aiselkwin_core::safety
