#pragma once

// The sound of a video as the speech engines read it: one channel, 16 kHz, WAV. Whoever transcribes is handed
// the extractor and knows nothing of ffmpeg.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/ffmpeg/run/job.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

namespace aiselkwin_core::ffmpeg::run {

struct SoundSource {
    std::filesystem::path file;
    std::uint32_t audio_stream = 0; // among its audio streams
};

class SoundExtractor {
public:
    virtual ~SoundExtractor() = default;
    // Replaces an earlier file at `output`. Progress is told on the calling thread, as a fraction when the
    // expected length is known.
    [[nodiscard]] virtual std::expected<void, RunError>
    extract_wav(SoundSource const& source, std::filesystem::path const& output,
                std::optional<Duration> expected_length,
                std::function<void(std::optional<double>)> const& progress,
                CancelToken const& cancel) const = 0;
};

std::unique_ptr<SoundExtractor> extract_wav_for_transcription(std::filesystem::path ffmpeg);

} // namespace aiselkwin_core::ffmpeg::run
