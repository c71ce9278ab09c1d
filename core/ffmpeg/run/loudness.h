#pragma once

// ffmpeg's "loudnorm" filter does its work far better when it is told how loud the input is. Where a command
// asks for it without saying so, and it is certain which sound the filter will get, that sound is measured
// first.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/ffmpeg/detect.h"
#include "core/ffmpeg/gate.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::run {

// The command's output options with the measurement in them. None when there is nothing to measure or when it
// did not succeed: the command then runs as it is.
std::optional<std::vector<std::string>> loudness_first_pass(std::filesystem::path const& ffmpeg,
                                                            gate::PreparedCommand const& command,
                                                            CancelToken const& cancel, Duration limit);

// Its two halves. Which sound a command hands to a "loudnorm" without a measurement:
enum class MeasuredSound {
    NotCertain,
    OnlyTrack, // the input's one audio track, if it has just one
    FirstTrack,
};
MeasuredSound measured_sound(gate::PreparedCommand const& command);
// The filter's text with the figures in it; none when they are out of the filter's range.
std::optional<std::string> with_measurement(std::string_view loudnorm,
                                            detect::LoudnessFigures const& figures);

} // namespace aiselkwin_core::ffmpeg::run
