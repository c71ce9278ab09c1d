#pragma once

// The settings, a page that fills the window. The tabs edit drafts, which the program gets with Save; what
// one sees at once, such as the theme, holds at once. Closing forgets the drafts, and lets what runs go on.

#include "app/ui/settings/general_tab.h"
#include "app/ui/settings/provider_tab.h"
#include "app/ui/settings/transcription_tab.h"
#include "app/ui/settings/updates.h"
#include "core/chat/ui_command.h"

#include <filesystem>
#include <optional>
#include <string>

namespace AiSelkwin::ui::settings {

class SettingsPage {
public:
    using Tab = core::chat::SettingsTab;

    // `provider_address` stands in the place of the providers' own.
    SettingsPage(SettingsStore& store, session::Wishes& wishes, ApiKeys& keys, Updates& updates,
                 core::Wake const& wake, std::optional<std::string> provider_address)
        : store_(&store), keys_(&keys), updates_(&updates), general_(store, wishes), key_(keys),
          provider_(key_, wake, std::move(provider_address)), transcription_(key_, wake) {}

    void know_ffmpeg(std::optional<std::filesystem::path> ffmpeg) { ffmpeg_ = std::move(ffmpeg); }
    void open(Tab tab); // one that is open only changes its tab
    void close();
    [[nodiscard]] bool is_open() const { return open_; }
    void take_in(); // once a frame, also while it is closed
    void show(gui::Ui const& window);
    void finish_by(std::chrono::steady_clock::time_point deadline) { provider_.finish_by(deadline); }

private:
    enum class Saving { NotAskedFor, WrongAddress, UnderWay, KeyRefused, OnlyInMemory, Done };

    void fill();
    void save();
    void follow_saving();
    [[nodiscard]] std::string status() const;
    void show_tab(gui::Ui& area);
    void show_buttons(gui::Ui row);
    void show_questions(gui::Ui const& window);

    SettingsStore* store_;
    ApiKeys* keys_;
    Updates* updates_;
    std::optional<std::filesystem::path> ffmpeg_; // none: not found
    bool open_ = false;
    Tab tab_ = Tab::General;
    Saving saving_ = Saving::NotAskedFor;
    std::string why_no_key_;                      // was saved
    std::optional<core::Receiver<bool>> writing_; // whether the settings are on disk
    bool only_in_memory_ = false;
    GeneralTab general_;
    KeyField key_;
    ProviderTab provider_;
    TranscriptionTab transcription_;
};

} // namespace AiSelkwin::ui::settings
