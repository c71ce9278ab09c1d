#pragma once

// Words a measurement for the model: what was measured and with which numbers, the findings with their time
// codes, and how to go on when the list was cut or the time was up. The text stays within a fixed size.

#include "core/ffmpeg/detect.h"

namespace aiselkwin_core::ffmpeg::detect {

std::string render_answer(AnalysisRequest const& request, AnalysisRun const& run);

} // namespace aiselkwin_core::ffmpeg::detect
