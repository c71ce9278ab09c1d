#pragma once

// How speech becomes text: the local model and its download, the language, and whether sound may be sent to a
// provider, with its key. The choices are drafts until Save; a download goes on while the settings are closed.

#include "app/ui/settings/key_field.h"
#include "core/runtime.h"
#include "core/settings.h"
#include "core/whisper/install.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::ui::settings {

namespace core = aiselkwin_core;

class TranscriptionTab {
public:
    using Model = core::whisper::WhisperModel;

    TranscriptionTab(KeyField& key, core::Wake wake, std::span<Model const> models = core::whisper::models())
        : key_(&key), models_(models), tasks_(std::move(wake)) {}

    void open(core::settings::Settings const& settings);
    void look_at(std::optional<std::filesystem::path> const& ffmpeg); // whether it can use a speech model
    void take_in() { tasks_.take_in(); }
    void show(gui::Ui& area);
    void write_to(core::settings::Settings& settings) const;
    [[nodiscard]] bool key_unavailable() const { return key_->unavailable(service()); }

private:
    struct Downloading {
        Model const* model;
        double fraction = 0;
    };
    struct Downloaded {
        Model const* model;
    };
    struct DownloadFailed {};
    using DownloadStatus = std::variant<std::monostate, Downloading, Downloaded, DownloadFailed>;

    [[nodiscard]] core::providers::ProviderEntry const& service() const;
    void look_for_models();
    void download();
    void cancel();
    void show_model(gui::Ui row);
    void show_language(gui::Ui row);
    void show_service(gui::Ui row);
    void show_consent(gui::Ui row);
    void show_status(gui::Ui& card) const;

    KeyField* key_;
    std::span<Model const> models_;
    std::filesystem::path folder_;
    std::vector<bool> installed_; // of each model
    std::size_t chosen_ = 0;      // of the models
    std::size_t language_ = 0;
    std::size_t cloud_service_ = 0; // of those that can transcribe
    bool cloud_agreed_ = false;
    bool ffmpeg_listens_ = true; // until it is known that it cannot
    DownloadStatus status_;
    core::runtime::Tasks tasks_;
};

} // namespace AiSelkwin::ui::settings
