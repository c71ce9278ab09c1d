#pragma once

// What can be said of a job before and while it runs: how long its output will be, how that and the speed are
// shown, and how fast each encoder was the last time.

#include "core/ffmpeg/progress.h"
#include "core/ffmpeg/run/job.h"

#include <chrono>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::run {

// The job of an approved command. `source` is the length of the loaded video, when known.
PreparedJob progress_context(gate::PreparedCommand command, std::filesystem::path ffmpeg,
                             std::optional<Duration> source, bool replace_confirmed);

std::string progress_text(Eta const& eta); // "×2.0 — 1:05 remaining"

// By encoder, for the whole process and from any thread. Speeds that mean nothing, those of short runs
// among them, are ignored.
void record_speed(std::string_view encoder, double speed, std::chrono::steady_clock::duration took);
std::optional<double> measured_speed(std::string_view encoder);

} // namespace aiselkwin_core::ffmpeg::run
