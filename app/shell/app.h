#pragma once

// The application object: everything the window shows and does hangs off it, and it belongs to the window's
// thread. A frame is one ordered list of small steps: answers are taken in, a page is drawn, and what the
// page asked for is served. New behaviour is a new step at its place in that list.

#include "app/command_line.h"
#include "app/instance.h"
#include "app/platform/audio.h"
#include "app/platform/colour_scheme.h"
#include "app/platform/dialogs.h"
#include "app/script/script.h"
#include "app/settings_bridge.h"
#include "app/shell/performance.h"
#include "app/shell/toast.h"
#include "app/shell/window_place.h"
#include "app/ui/main_window.h"
#include "app/ui/player/player_view.h"
#include "core/settings.h"

#include <filesystem>
#include <optional>
#include <vector>

namespace AiSelkwin::shell {

namespace core = aiselkwin_core;

// The settings as the start found them.
struct SettingsBundle {
    core::settings::Settings settings;
    std::optional<std::filesystem::path> file; // none: nothing is saved in this run
    bool unusable_at_start = false;            // and could not be set aside either
};

class App {
public:
    App(SettingsBundle bundle, command_line::RunWindow const& wanted, gui::Context& context,
        core::Receiver<InstanceCommand> requests, std::chrono::steady_clock::time_point started);
    ~App();
    App(App const&) = delete;
    App& operator=(App const&) = delete;

    void frame(gui::Ui& window);
    void on_exit(); // saves what has to outlive the run; every wait in it has a deadline

    [[nodiscard]] script::Outcome const* script_outcome() const {
        return script_ ? &script_->outcome() : nullptr;
    }

private:
    using Path = std::filesystem::path;

    // The steps, in their order. Those without a condition run in every frame.
    void show_settings_notices();
    void take_ffmpeg_folder();
    void take_open_check();
    void open_from_command_line();
    void take_instance_requests();
    void take_chosen_video();
    void restore_last_video();
    void take_chosen_subtitle();
    void renew_sound();
    void choose_theme();
    void show_page(gui::Ui& window);
    void take_player_notices();
    void handle_dropped_files(gui::Ui& window);
    void store_changes();
    void remember_last_video(bool at_exit);
    void start_dialogs();

    void check_file_to_open(Path const& path);
    void open_checked_video(Path const& path, std::vector<ui::TransportCommand> commands = {});
    void refuse_non_video(Path const& path);
    void save_settings();

    gui::Context& context_;
    core::Wake wake_;
    core::settings::Settings settings_;
    std::optional<settings_bridge::SettingsBridge> bridge_; // none: nothing is saved in this run
    bool tell_unusable_settings_;
    std::optional<command_line::ThemeName> theme_;
    platform::ColourScheme desktop_;

    ui::PlayerView player_;
    ui::MainWindow main_window_;
    Toast toast_;
    WindowKeeper window_;
    std::optional<platform::audio::SoundOutput> sound_;

    // On their way to the player: from the command line, from later copies, from the last run.
    std::optional<Path> video_from_command_line_;
    core::Receiver<InstanceCommand> instance_requests_;
    std::vector<Path> handed_over_;
    std::optional<core::settings::LastVideo> video_to_reopen_;

    // Is the file there? Asked off the window's thread.
    struct FileCheck {
        Path path;
        std::vector<ui::TransportCommand> commands;
        core::Receiver<bool> answer;
    };
    FileCheck start_file_check(char const* thread, Path const& path,
                               std::vector<ui::TransportCommand> commands);
    static std::optional<bool> answer_of(FileCheck& check);
    std::optional<FileCheck> open_check_;
    std::optional<FileCheck> restore_check_;

    using Dialog = std::optional<core::Receiver<platform::dialogs::Choice>>;
    static std::optional<Path> chosen(Dialog& dialog); // drops the dialog once it has answered
    Dialog video_dialog_, subtitle_dialog_, ffmpeg_dialog_;

    std::optional<Path> folder_to_remember_; // of the video that is being opened
    bool remembers_video_;
    std::optional<gui::Instant> last_video_stored_at_;

    std::optional<script::Script> script_;
    Performance performance_;
    bool exit_after_first_frame_;
};

} // namespace AiSelkwin::shell
