#pragma once

// A build of ffmpeg to be downloaded: two scripts that give a version and do nothing else.

#include "core/ffmpeg/download/pins.h"

#include <string>

namespace aiselkwin_tests {

std::string const& packed_ffmpeg(); // the archive; its version is "new"
aiselkwin_core::ffmpeg::download::PinnedBuild pinned_ffmpeg(std::string const& address);

} // namespace aiselkwin_tests
