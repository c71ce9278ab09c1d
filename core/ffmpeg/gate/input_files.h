#pragma once

// From a file name that a model wrote to a path that ffmpeg may open. Every path that comes out is absolute,
// so that ffmpeg reads neither an option nor a protocol in it.

#include "core/ffmpeg/gate/refusal.h"

#include <expected>
#include <filesystem>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::gate {

// Takes "file:" away and refuses every other protocol; "C:" is none.
[[nodiscard]] std::expected<std::string, Refusal> strip_file_scheme(std::string_view text);

// The same for a file that is to be read: one that stands in the video's folder under exactly this name is
// meant, whatever ffmpeg would make of "Talk: part 1.mp4".
[[nodiscard]] std::expected<std::string, Refusal> input_name(std::filesystem::path const& video,
                                                             std::string_view text);

// A file of the video's own folder, or the loaded video. `named_by` is the option or the filter's parameter
// that named it.
[[nodiscard]] std::expected<std::filesystem::path, Refusal>
resolve_input(std::filesystem::path const& video, std::string const& name, std::string_view named_by);

} // namespace aiselkwin_core::ffmpeg::gate
