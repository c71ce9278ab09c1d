#pragma once

// The videos of a folder, as the model is told of them: which there are, and in which order things happened.

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace aiselkwin_core::media {

struct FolderVideo {
    using Time = std::chrono::system_clock::time_point;
    std::string name;
    std::optional<Time> taken{}; // as the camera wrote it into the film, where no copy or download changes it
    std::optional<Time> changed{};
};

// As the file browser lists them; of a long list, those around the film come first. Blocks for as long as the disk
// needs.
std::vector<FolderVideo> videos_around(std::filesystem::path const& film);

} // namespace aiselkwin_core::media
