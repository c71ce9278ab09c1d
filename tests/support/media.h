#pragma once

// Small films, sounds and pictures, made by the real ffmpeg when a test first asks for them and kept until
// the test program ends.

#include <filesystem>
#include <string>
#include <vector>

namespace aiselkwin_tests {

// Runs "ffmpeg <arguments> <name>" and gives the same file whenever the same is asked for. What another test calls
// the same but makes differently is another file, in a folder of its own. Tests only read it: copy it to change it.
// Ends the test program when ffmpeg fails, since nothing after it would mean anything.
std::filesystem::path media(std::string const& name, std::vector<std::string> const& arguments);

// The arguments of several inputs and outputs, one after the other.
std::vector<std::string> joined(std::initializer_list<std::vector<std::string>> lists);

// 320x180, 25 pictures a second, two seconds, H.264 with a key frame every second, a 440 Hz tone in AAC.
std::filesystem::path small_film();
std::filesystem::path silent_film(); // the same without its sound
std::filesystem::path small_sound(); // two seconds of the tone, WAV, 48 kHz stereo

} // namespace aiselkwin_tests
