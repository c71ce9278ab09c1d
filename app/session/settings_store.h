#pragma once

// The one owner of the settings while the program runs. Whoever wants something else changes them through
// here, and the change is saved; everybody reads the same record.

#include "app/session/settings_bridge.h"
#include "core/settings.h"

#include <chrono>
#include <filesystem>
#include <optional>
#include <utility>

namespace AiSelkwin {

// The settings as the start found them.
struct SettingsBundle {
    aiselkwin_core::settings::Settings settings;
    std::optional<std::filesystem::path> file; // none: nothing is saved in this run
    bool unusable_at_start = false;            // and could not be set aside either
};

class SettingsStore {
public:
    using Settings = aiselkwin_core::settings::Settings;

    SettingsStore(SettingsBundle bundle, aiselkwin_core::Wake wake) : settings_(std::move(bundle.settings)) {
        file_ = bundle.file;
        if (bundle.file) bridge_.emplace(*std::move(bundle.file), std::move(wake));
    }

    [[nodiscard]] Settings const& now() const { return settings_; }
    // None: nothing is kept.
    [[nodiscard]] std::optional<std::filesystem::path> const& file() const { return file_; }

    // `alter(settings)`; nothing is saved when it leaves them as they were.
    template <class Alter> void change(Alter const& alter) {
        Settings changed = settings_;
        alter(changed);
        if (changed == settings_) return;
        settings_ = std::move(changed);
        if (bridge_) bridge_->save(settings_);
    }
    // For a caller that must know whether the change, if there is one, is on disk. None: nothing is kept.
    template <class Alter>
    [[nodiscard]] std::optional<aiselkwin_core::Receiver<bool>> change_and_tell(Alter const& alter) {
        alter(settings_);
        return bridge_ ? std::optional(bridge_->send_settings(settings_)) : std::nullopt;
    }

    // Whoever was told that a change is not on disk has the user told, too.
    void tell_failure() {
        if (bridge_) bridge_->wake_on_write_failure();
    }
    // True once for each run of failures: tell the user that changes last for this session only.
    [[nodiscard]] bool take_notice() { return bridge_ && bridge_->take_notice(); }
    void stop_writer(std::chrono::steady_clock::time_point deadline) { // the end of the program
        if (bridge_) bridge_->stop_writer(deadline);
    }

private:
    Settings settings_;
    std::optional<std::filesystem::path> file_;
    std::optional<settings_bridge::SettingsBridge> bridge_;
};

} // namespace AiSelkwin
