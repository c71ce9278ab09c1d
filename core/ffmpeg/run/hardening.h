#pragma once

// Turns an approved command into ffmpeg's arguments and adds what keeps ffmpeg from opening anything that was
// not approved: every input is confined to its one file, and the muxer is always named.

#include "core/ffmpeg/gate.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <vector>

namespace aiselkwin_core::ffmpeg::run {

// Everything after the leading arguments that all jobs share, up to and with the output.
std::vector<std::string> harden_args(gate::PreparedCommand const& command,
                                     std::filesystem::path const& output);

// Maps every stream of an input that ffmpeg could make sense of, but no subtitles, data or attachments.
std::array<std::string, 8> map_args(std::uint32_t input);
// Whether the streams of such a file may turn out to be unusable, which its container does not tell.
bool wants_usable_map(std::filesystem::path const& path);
// An output that copies those streams to nowhere, over the given range ("-ss 5 -t 2").
std::vector<std::string> null_copy_output(std::span<std::string const> range);

} // namespace aiselkwin_core::ffmpeg::run
