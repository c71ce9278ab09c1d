#pragma once

// What is found out about a result after its run. Everything here blocks and belongs on a worker thread; the
// results may lie on a slow disk.

#include "app/session/card.h"
#include "core/base/cancel.h"

#include <filesystem>
#include <optional>

namespace AiSelkwin::session::card_result {

// Whether the file is there, and for a name such as "frame_%04d.png", which is the first of its files.
struct Look {
    bool is_there = false;
    std::optional<std::filesystem::path> first_of_series{};
};
Look look_at(std::filesystem::path const& output);

// None when ffprobe cannot read it. A picture counts as lost where one was expected.
std::optional<card_phase::OutputFacts> read_facts(std::filesystem::path const& output, Film const& film,
                                                  bool picture_expected, core::CancelToken const& cancel);
// How long a result has to be. None where more than the command's times decides that, so that any length may be right.
std::optional<core::Duration> asked_length(card_kind::FfmpegCommand const& ran,
                                           core::ffmpeg::probe::MediaInfo const& film);
// What was asked for, where the result is so much longer or shorter that people should hear of it.
std::optional<core::Duration> missed_length(core::ffmpeg::probe::MediaInfo const& result,
                                            core::ffmpeg::probe::MediaInfo const& film,
                                            std::optional<core::Duration> asked);

// None unless both figures that people are shown could be measured.
std::optional<core::ffmpeg::detect::LoudnessFigures>
measure_loudness(std::filesystem::path const& output, Film const& film, core::CancelToken const& cancel);

// None for a file without cues, or that cannot be read.
std::optional<core::subtitles::transcript::SubtitleQa>
check_readability(std::filesystem::path const& subtitles);

// "clip-reencoded.mp4", or with a number where that is taken. None when the folder does not answer in time.
std::optional<std::string> free_name(std::filesystem::path const& folder, std::string const& name,
                                     std::chrono::steady_clock::duration limit,
                                     core::CancelToken const& cancel);

} // namespace AiSelkwin::session::card_result
