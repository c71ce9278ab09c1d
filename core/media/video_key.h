#pragma once

// How the stores that keep something for each video name their files: after a hash of the video's path, so
// that any path makes a valid name.

#include <filesystem>
#include <string>
#include <string_view>

namespace aiselkwin_core::chat::history_store {

// The path with its links resolved, as text; as it was given when the disk does not know it.
std::string video_key(std::filesystem::path const& video);
std::filesystem::path file_name_for(std::filesystem::path const& folder, std::string_view key);

// The older desktop edition still reads its own folder: nothing is ever written there.
bool is_old_version_folder(std::filesystem::path const& folder);

} // namespace aiselkwin_core::chat::history_store
