#pragma once

// Downloads a speech model. The settings page and a transcription's card may ask for the same one at the same
// time: it is then downloaded once, and both see its progress and get its outcome.

#include "core/base/cancel.h"
#include "core/net/checked_download.h"
#include "core/whisper_models.h"

#include <expected>
#include <filesystem>
#include <functional>
#include <string>
#include <variant>

namespace aiselkwin_core::whisper {

struct InvalidModel {
    std::string file;
};
struct ModelDownload {
    checked_download::CheckedDownloadError reason;
};
struct ModelInstall {
    std::string detail;
};
using ModelInstallError = std::variant<InvalidModel, ModelDownload, ModelInstall>;
std::string text_of(ModelInstallError const& error);

// Blocks until the folder holds the model, complete and proven to be the right one, and gives its path.
// `progress` hears growing fractions up to 1, on whichever thread downloads. Throws Cancelled when the token
// asks: nothing partial stays, and another caller that waits for the model starts over.
[[nodiscard]] std::expected<std::filesystem::path, ModelInstallError>
install_model(WhisperModel const& model, std::filesystem::path const& folder,
              std::function<void(double)> const& progress, CancelToken const& token);

} // namespace aiselkwin_core::whisper
