#pragma once

// Starts the work of an approved action: one function for each of the four kinds and one for a batch's line, and
// each gives the same handle. A work that cannot start says so in its result.

#include "core/base/wake.h"
#include "core/chat/parsed_action.h"
#include "core/ffmpeg/catalog/slot.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/locate.h"
#include "core/ffmpeg/run/sound.h"
#include "core/jobs/batch.h"
#include "core/jobs/running_work.h"
#include "core/jobs/translation.h"
#include "core/whisper/transcriber.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace aiselkwin_core::jobs {

struct FfmpegRequest {
    std::filesystem::path ffmpeg;
    ffmpeg::gate::PreparedCommand command;
    std::optional<Duration> video_length;  // of the loaded video
    std::optional<Duration> output_length; // where it is known from elsewhere than the command's times
    bool may_replace = false;              // the user agreed that an existing output is replaced
};
RunningWork start_ffmpeg(FfmpegRequest request, Wake wake = {});

// A line of a batch. Its film is looked into only now that its turn has come, and the command is fitted to it.
struct BatchLineRequest {
    ffmpeg::locate::FfmpegLocation ffmpeg;
    std::shared_ptr<ffmpeg::catalog::CatalogSlot> catalogs;
    ProposedCommand command;
    std::filesystem::path video; // the loaded one, for which the command was written
    batch::BatchLine line;       // a runnable one
    bool may_replace = false;
};
RunningWork start_batch_line(BatchLineRequest request, Wake wake = {});

struct TranscriptionRequest {
    std::filesystem::path video;
    std::uint32_t audio_stream = 0; // among the video's: the one that the user hears
    whisper::ModelStatus model;
    std::optional<std::string> language; // none: detected
    std::optional<Duration> video_length;
    std::unique_ptr<ffmpeg::run::SoundExtractor const> extractor;
    std::vector<std::unique_ptr<whisper::Transcriber const>> engines; // the first available one does it
};
// The error is a text for the card: no engine can do it.
[[nodiscard]] std::expected<RunningWork, std::string> start_transcription(TranscriptionRequest request,
                                                                          Wake wake = {});

struct SubtitleEditRequest {
    chat::SubtitleOperation operation;
    std::filesystem::path input;
    std::optional<std::filesystem::path> second_input; // of a merge
    std::optional<std::filesystem::path> output;       // a wish: where it won't do, a name beside the input
};
// `paths` are those found for the action: inputs first, then the output. The error is a text for the card: an input is
// no subtitle file.
[[nodiscard]] std::expected<SubtitleEditRequest, std::string>
subtitle_edit_request(chat::SubtitleEdit const& action, std::vector<std::filesystem::path> const& paths);
RunningWork start_subtitle_edit(SubtitleEditRequest request, Wake wake = {});

struct TranslationRequest {
    chat::translation::TranslationRequest subtitles;
    chat::translation::TranslationProvider provider;
    chat::translation::TranslationTimings timings;
};
RunningWork start_translation(TranslationRequest request, Wake wake = {});

} // namespace aiselkwin_core::jobs
