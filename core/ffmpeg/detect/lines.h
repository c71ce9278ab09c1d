#pragma once

// Reads what ffmpeg's analysis filters write on its error output, line by line.

#include "core/ffmpeg/detect.h"

#include <deque>

namespace aiselkwin_core::ffmpeg::detect {

// What was found so far.
struct ScanState {
    AnalysisKind kind = AnalysisKind::Silences;
    Duration offset; // ffmpeg counts from where it began to read
    // The name of the null output. ffmpeg prints what a film says of itself before it names the output, and nothing of
    // it afterwards: until then a film could plant findings.
    std::string output;
    AnalysisRun run;
    LoudnessFigures loudness;
    std::optional<Duration> open_span; // began and has not ended
    bool summary_seen = false;
    std::deque<std::string> tail; // the last lines that meant nothing: an error message, if ffmpeg fails
};

void parse_detector_line(ScanState& state, std::string_view line);
// Takes the result out; a span that is still open is in it without an end.
AnalysisRun finish_scan(ScanState state);

} // namespace aiselkwin_core::ffmpeg::detect
