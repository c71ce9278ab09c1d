#pragma once

// From speech to subtitles. There are two engines behind one interface: ffmpeg's whisper filter, where the
// installed ffmpeg has it, and a cloud service that the user agreed to send sound to.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/ffmpeg/run/job.h"
#include "core/subtitles/document.h"
#include "core/whisper_models.h"

#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::whisper {

struct TranscriptionRequest {
    std::filesystem::path media;         // a sound file in a work folder that the caller removes at the end
    ModelStatus model;                   // the cloud needs none
    std::optional<std::string> language; // as spoken: "fr"; none: detected
    std::optional<Duration> duration;    // of the media; without it there is no fraction to tell
};

struct EngineUnavailable {};
struct WasCancelled {};
struct RunFailed {
    ffmpeg::run::RunError reason;
};
struct Failed {
    std::string text;
};
struct NoSubtitles {};
struct Io {
    std::string detail;
};
struct ModelMissing {
    WhisperModel const* model;
};
using TranscriptionError =
    std::variant<EngineUnavailable, WasCancelled, RunFailed, Failed, NoSubtitles, Io, ModelMissing>;
std::string text_of(TranscriptionError const& error);

// Told on the thread that transcribes: how much is done, from 0 to 1, where that is known.
using TranscriptionProgress = std::function<void(std::optional<double>)>;

class Transcriber {
public:
    virtual ~Transcriber() = default;
    [[nodiscard]] virtual std::string_view name() const = 0;
    [[nodiscard]] virtual bool is_available() const = 0;
    // Asked before anything is done for a film that is too long for this engine.
    [[nodiscard]] virtual std::expected<void, TranscriptionError> check_length(Duration) const { return {}; }
    // Blocks until there is a SubRip file beside the media, and gives its path. A cancelled one leaves
    // nothing there and answers WasCancelled: at once, or within two seconds while ffmpeg runs.
    [[nodiscard]] virtual std::expected<std::filesystem::path, TranscriptionError>
    transcribe(TranscriptionRequest const& request, TranscriptionProgress const& progress,
               CancelToken const& token) const = 0;
};

// The models know a hundred languages. With any other code ffmpeg's filter hears nothing and calls it a
// success, so each engine asks first.
[[nodiscard]] std::expected<void, TranscriptionError>
check_language(std::optional<std::string> const& language);

// What every engine ends with: the subtitles as a SubRip file beside the media, if anything was said at all.
[[nodiscard]] std::expected<std::filesystem::path, TranscriptionError>
write_subtitles(subtitles::SubtitleDocument document, std::filesystem::path const& media);

// Moves finished subtitles to their place beside the media: "talk.fr.srt" or, where that is taken,
// "talk.1.fr.srt". Without a language the name says "auto".
[[nodiscard]] std::expected<std::filesystem::path, TranscriptionError>
output_name(std::filesystem::path const& subtitles, std::filesystem::path const& media,
            std::optional<std::string> const& language);

} // namespace aiselkwin_core::whisper
