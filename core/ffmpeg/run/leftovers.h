#pragma once

// What a crash, or a power cut, left of earlier runs: partial files and work folders that nobody finishes.

#include <filesystem>

namespace aiselkwin_core::ffmpeg::run {

// Moves to the trash those in this folder whose process is gone and that are a day old.
void remove_leftovers(std::filesystem::path const& folder);

} // namespace aiselkwin_core::ffmpeg::run
