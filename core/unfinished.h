#pragma once

// What the program writes has another name until it is whole, and that name tells which process is at work on it:
// "film.part-4120-0.mp4". So anyone who looks into a folder can tell what is not there for people yet, and what a
// crash, or a power cut, left behind.

#include <filesystem>
#include <string_view>

namespace aiselkwin_core::unfinished {

// By this program or another copy of it.
bool is_being_written(std::string_view name,
                      std::filesystem::file_type kind = std::filesystem::file_type::regular);
// Its process is gone. The name is no proof: people may call a film of theirs so.
bool is_left_behind(std::string_view name, std::filesystem::file_type kind);

} // namespace aiselkwin_core::unfinished
