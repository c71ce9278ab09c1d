#pragma once

// To play something backwards, or to repeat it, ffmpeg keeps all of it in memory, unpacked: half a minute of a large film
// fills a machine and takes the desktop with it.

#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/probe.h"

#include <cstdint>
#include <optional>
#include <string>

namespace aiselkwin_core::ffmpeg {

// Why a command that does so may not run, for the user and the model; none when half of `memory`, in
// bytes, suffices.
std::optional<std::string> reversal_refusal(gate::PreparedCommand const& command,
                                            probe::MediaInfo const& film, std::uint64_t memory);

} // namespace aiselkwin_core::ffmpeg
