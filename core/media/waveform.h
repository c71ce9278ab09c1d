#pragma once

// The sound of a film as a thousand peaks, spread evenly over its length, for the player to draw. ffmpeg
// decodes the sound in the background, below normal priority; nothing is kept between two jobs.

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/base/duration.h"
#include "core/process.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::media::waveform {

constexpr std::size_t peak_count = 1000;
using Peaks = std::vector<float>; // each between 0 and 1

struct NoSound {};
struct TimedOut {};
struct Left {}; // cancelled
using WaveformError = std::variant<process::SystemError, NoSound, TimedOut, Left>;
std::string text_of(WaveformError const& error);

// `track` counts the film's audio streams. Blocks until ffmpeg is over, for at most `limit`.
[[nodiscard]] std::expected<Peaks, WaveformError>
extract(std::filesystem::path const& ffmpeg, std::filesystem::path const& video, std::uint32_t track,
        Duration duration, std::chrono::steady_clock::duration limit, CancelToken const& cancel = {});

// The same for a window. The channel closes without peaks when there are none to be had, which the log
// explains. Whoever no longer wants them sets the flag.
struct WaveformJob {
    Receiver<Peaks> peaks;
    CancelFlag cancel;
};
WaveformJob start(std::filesystem::path ffmpeg, std::filesystem::path video, std::uint32_t track,
                  Duration duration, Wake repaint);

} // namespace aiselkwin_core::media::waveform
