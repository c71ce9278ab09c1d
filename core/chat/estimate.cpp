/*
 * Recognises ffmpeg's video codec options by exact spelling or by prefix.
 */
#include "core/chat/estimate.h"

namespace aiselkwin_core::chat::estimate {

bool is_video_codec_option(std::string_view option) {
    // A bare "-c" covers video streams too; "-c:v:0" matches by its prefix, "-c:a" not at all.
    return option == "-c" || option == "-codec" || option == "-vcodec" || option.starts_with("-c:v") ||
           option.starts_with("-codec:v");
}

} // namespace aiselkwin_core::chat::estimate
