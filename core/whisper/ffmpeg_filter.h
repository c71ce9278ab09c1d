#pragma once

// Transcribes on this machine, with ffmpeg's "whisper" filter and a speech model. Few builds of ffmpeg have
// that filter.

#include "core/whisper/transcriber.h"

namespace aiselkwin_core::whisper {

class FfmpegWhisperTranscriber : public Transcriber {
public:
    // `available`: the catalogue of this ffmpeg lists a filter "whisper".
    FfmpegWhisperTranscriber(std::filesystem::path ffmpeg, bool available)
        : ffmpeg_(std::move(ffmpeg)), available_(available) {}
    [[nodiscard]] std::string_view name() const override { return "ffmpeg-whisper"; }
    [[nodiscard]] bool is_available() const override { return available_; }
    [[nodiscard]] std::expected<std::filesystem::path, TranscriptionError>
    transcribe(TranscriptionRequest const& request, TranscriptionProgress const& progress,
               CancelToken const& token) const override;

private:
    std::filesystem::path ffmpeg_;
    bool available_;
};

// A value as it stands in the option of a filter. ffmpeg takes two layers of backslashes off it: one when it
// reads the graph, one when it reads the filter's options.
std::string escape_value(std::string_view value);

} // namespace aiselkwin_core::whisper
