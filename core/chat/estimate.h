#pragma once

// What an ffmpeg command will cost, judged from its arguments.

#include <string_view>

namespace aiselkwin_core::chat::estimate {

// "-c", "-vcodec", "-c:v:0" and their like: the value after it names the video encoder.
bool is_video_codec_option(std::string_view option);

} // namespace aiselkwin_core::chat::estimate
