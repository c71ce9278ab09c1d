#pragma once

// Transcribes through a cloud service. The user names it in the settings, and that is the consent: without it
// there is no such engine.

#include "core/providers/catalog.h"
#include "core/secrets.h"
#include "core/settings.h"
#include "core/whisper/transcriber.h"

#include <memory>
#include <span>
#include <string_view>

namespace aiselkwin_core::whisper {

// Who can do it, by the ids of the catalogue. The first one is proposed first.
struct CloudModel {
    std::string_view provider, model;
};
std::span<CloudModel const> cloud_models();

// A provider that the user agreed to send sound to.
struct CloudService {
    providers::ProviderEntry const* provider;
    std::string base_url;
    std::string_view model;
};
// None without a consent, or when the chosen provider cannot transcribe.
std::optional<CloudService> transcription_choice(settings::Settings const& settings);

class CloudTranscriber : public Transcriber {
public:
    // With an ffmpeg the sound is compressed before it is sent: an hour of it then fits one request.
    CloudTranscriber(CloudService service, std::shared_ptr<secrets::KeyStore const> keys,
                     std::optional<std::filesystem::path> ffmpeg)
        : service_(std::move(service)), keys_(std::move(keys)), ffmpeg_(std::move(ffmpeg)) {}
    [[nodiscard]] std::string_view name() const override { return "cloud-api"; }
    [[nodiscard]] bool is_available() const override { return true; }
    [[nodiscard]] std::expected<void, TranscriptionError> check_length(Duration length) const override;
    [[nodiscard]] std::expected<std::filesystem::path, TranscriptionError>
    transcribe(TranscriptionRequest const& request, TranscriptionProgress const& progress,
               CancelToken const& token) const override;

private:
    CloudService service_;
    std::shared_ptr<secrets::KeyStore const> keys_;
    std::optional<std::filesystem::path> ffmpeg_;
};

} // namespace aiselkwin_core::whisper
