#pragma once

// File names as a model writes them, before anything is resolved: text that may hold a protocol, a pattern or
// separators of another system. A '\' counts as a separator here, so that no name shows the gate one
// extension and a program that reads it as a path another.

#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::gate {

std::string_view file_name_part(std::string_view path);
std::optional<std::string> lowercase_extension(std::string_view path); // none for ".mp4" and "clip."
std::string shown_extension(std::string_view path);                    // as a refusal names it
bool is_image_extension(std::string_view path);                        // one still picture
// Whether ffmpeg would read a '%' of the name as the beginning of a number. Any other is an ordinary character.
bool begins_counter(std::string_view file_name);
// Whether the name holds exactly one "%03d" and no other '%'.
bool has_image_counter(std::string_view file_name);

} // namespace aiselkwin_core::ffmpeg::gate
