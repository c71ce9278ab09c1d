#pragma once

// What can be said of a job before and while it runs: how long its output will be, how that and the speed are
// shown, and how fast each encoder was the last time.

#include "core/ffmpeg/progress.h"
#include "core/ffmpeg/run/job.h"

#include <span>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::run {

// The job of an approved command. `source` is the length of the loaded video, when known.
PreparedJob progress_context(gate::PreparedCommand command, std::filesystem::path ffmpeg,
                             std::optional<Duration> source, bool replace_confirmed);

// Where ffmpeg starts to read the loaded video, whoever asked for it.
std::optional<Duration> input_seek(gate::PreparedCommand const& command);
// What the options "-ss", "-t" and "-to" of an output leave of a length.
std::optional<Duration> output_window(std::optional<Duration> length, std::span<std::string const> options);
// "90.5", "1:30", "1:00:00"; no units.
std::optional<Duration> parse_clock_time(std::string_view text);

std::string progress_text(Eta const& eta); // "×2.0 — 1:05 remaining"

// By encoder, for the whole process and from any thread. Speeds that mean nothing are ignored.
void record_speed(std::string_view encoder, double speed);
std::optional<double> measured_speed(std::string_view encoder);

} // namespace aiselkwin_core::ffmpeg::run
