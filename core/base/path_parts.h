#pragma once

// Paths compared and taken apart by their components. std::filesystem finds "/a/b/" and "/a/./b" different
// from "/a/b" and gives "clip." the extension "."; here they are equal, and names follow one rule everywhere.
// Nothing here touches the disk. A path stays a path: display() makes text of it only to be shown.

#include <filesystem>
#include <optional>
#include <string>

namespace aiselkwin_core::path_parts {

namespace fs = std::filesystem;

// Repeated separators and "." count for nothing; ".." and letter case do.
bool same(fs::path const& a, fs::path const& b);
bool is_inside(fs::path const& path, fs::path const& folder); // also when they are the same
// "." and ".." folded away without asking the disk; ".." above the root stays at the root.
fs::path folded(fs::path const& path);
// Where a file is once `from`, which is it or a folder around it, has become `to`; others stay.
fs::path after_move(fs::path const& file, fs::path const& from, fs::path const& to);

// Seen from the folder in which the program runs; unchanged when that folder is gone, or the path empty.
fs::path absolute(fs::path const& path);

// The last component, as raw bytes; none for "/", "" and a path that ends in "..".
std::optional<std::string> file_name(fs::path const& path);
// "film.fr.srt" is "film.fr" and "srt"; ".hidden" has no extension; "clip." has an empty one.
std::optional<std::string> stem(fs::path const& path);
std::optional<std::string> extension(fs::path const& path);
std::string lower_extension(fs::path const& path); // Unicode lower case; "" without one
// Replaces the extension, or adds it; an empty one is taken away with its dot.
fs::path with_extension(fs::path const& path, std::string_view extension);
fs::path with_file_name(fs::path const& path, std::string_view name);
// The path without its last component; none for "/" and "".
std::optional<fs::path> parent(fs::path const& path);

std::string display(fs::path const& path); // valid UTF-8, for people only

} // namespace aiselkwin_core::path_parts
