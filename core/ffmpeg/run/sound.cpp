#include "core/ffmpeg/run/sound.h"

#include "core/ffmpeg/run/runner.h"

#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::run {

namespace {

class FfmpegSoundExtractor : public SoundExtractor {
public:
    explicit FfmpegSoundExtractor(std::filesystem::path ffmpeg) : ffmpeg_(std::move(ffmpeg)) {}

    std::expected<void, RunError> extract_wav(SoundSource const& source, std::filesystem::path const& output,
                                              std::optional<Duration> expected_length,
                                              std::function<void(std::optional<double>)> const& progress,
                                              CancelToken const& cancel) const override {
        // Where the sound begins after the picture, silence keeps the words at their time.
        // The mark behind the stream leaves it to ffmpeg to say that a film has no sound at all.
        PlainJob const sound{source.file,
                             {"-map", fmt::format("0:a:{}?", source.audio_stream), "-af",
                              "aresample=async=1:first_pts=0", "-ac", "1", "-ar", "16000", "-c:a",
                              "pcm_s16le", "-f", "wav"}};
        auto const written =
            run_job({.command = sound,
                     .ffmpeg = ffmpeg_,
                     .output = output,
                     .expected_length = expected_length,
                     .replace_confirmed = true},
                    {.progress = [&](ProgressUpdate const& update) { progress(update.fraction); }}, cancel);
        if (!written) return std::unexpected(written.error());
        return {};
    }

private:
    std::filesystem::path ffmpeg_;
};

} // namespace

std::unique_ptr<SoundExtractor> extract_wav_for_transcription(std::filesystem::path ffmpeg) {
    return std::make_unique<FfmpegSoundExtractor>(std::move(ffmpeg));
}

} // namespace aiselkwin_core::ffmpeg::run
