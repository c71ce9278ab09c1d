#pragma once

// How ffmpeg and ffprobe are told to open a file of the user's. Left alone they go by its content: a playlist
// that bears the name "film.mp4" would have them read media in other folders, and a '%' in a folder's name
// makes a series out of one picture. Every command that opens such a file takes its input from here.

#include "core/ffmpeg/assemble.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg {

// All arguments of one input, up to and with "-i" and the file's absolute path; ffprobe takes them too.
// `options` are the input's own: {"-ss", "5"}.
std::vector<std::string> confined_input(std::filesystem::path const& file,
                                        std::vector<std::string> const& options = {});

// The same for one still picture that is read as its extension says, whatever its content.
std::vector<std::string> confined_picture(std::filesystem::path const& file,
                                          std::vector<std::string> const& options = {});

// For an ffmpeg that starts before anybody knows what it will read, and from where. The answer goes to its
// standard input, which is then closed. Only for films that ffprobe has called "mov" or "matroska": the answer is
// a list that ffmpeg follows, and the film must not be another one. None when a list cannot hold the name.
std::vector<std::string> input_to_come(std::vector<std::string> const& options);
std::optional<std::string> input_that_came(std::filesystem::path const& file, std::string_view from_second);

// Parts of a film that follow each other as one input, and as one more for each of its sounds. The path must not hold a
// line break.
std::vector<std::string> confined_reel(std::filesystem::path const& film, assemble::Reel const& reel);

} // namespace aiselkwin_core::ffmpeg
