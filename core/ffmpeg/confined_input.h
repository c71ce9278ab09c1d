#pragma once

// How ffmpeg and ffprobe are told to open a file of the user's. Left alone they go by its content: a playlist
// that bears the name "film.mp4" would have them read media in other folders, and a '%' in a folder's name
// makes a series out of one picture. Every command that opens such a file takes its input from here.

#include "core/ffmpeg/assemble.h"

#include <filesystem>
#include <string>
#include <vector>

namespace aiselkwin_core::ffmpeg {

// All arguments of one input, up to and with "-i" and the file's absolute path; ffprobe takes them too.
// `options` are the input's own: {"-ss", "5"}.
std::vector<std::string> confined_input(std::filesystem::path const& file,
                                        std::vector<std::string> const& options = {});

// The same for one still picture that is read as its extension says, whatever its content.
std::vector<std::string> confined_picture(std::filesystem::path const& file,
                                          std::vector<std::string> const& options = {});

// Parts of a film that follow each other as one input. The path must not hold a line break.
std::vector<std::string> confined_reel(std::filesystem::path const& film, assemble::Reel const& reel);

} // namespace aiselkwin_core::ffmpeg
