#pragma once

// The application object: everything the window shows and does hangs off it, and it belongs to the window's
// thread. A frame is one ordered list of small steps: answers are taken in, a page is drawn, and what the
// page asked for is served. New behaviour is a new step at its place in that list.

#include "app/command_line.h"
#include "app/instance.h"
#include "app/platform/audio.h"
#include "app/platform/colour_scheme.h"
#include "app/platform/notify.h"
#include "app/script/script.h"
#include "app/session/chat_view.h"
#include "app/session/ffmpeg.h"
#include "app/session/settings_store.h"
#include "app/session/wish.h"
#include "app/shell/dialogs.h"
#include "app/shell/performance.h"
#include "app/shell/window_place.h"
#include "app/ui/activity_log/log_page.h"
#include "app/ui/chat/chat_panel.h"
#include "app/ui/files/files_view.h"
#include "app/ui/look/toast.h"
#include "app/ui/main_window.h"
#include "app/ui/palette/palette.h"
#include "app/ui/player/player_view.h"
#include "app/ui/settings/first_start.h"
#include "app/ui/settings/page.h"
#include "app/ui/settings/updates.h"
#include "core/addresses.h"
#include "core/runtime.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace AiSelkwin::shell {

namespace core = aiselkwin_core;

session::ChatServices chat_services(); // with the desktop's keyring and the user's own folders

// The film with which the program starts, if any: it may open while there is no window yet.
struct FirstFilm {
    std::shared_ptr<core::player::OpeningAhead> opening{};
    gui::Rect area{}; // of the player
};
FirstFilm open_first_film(command_line::RunWindow const& wanted, core::settings::Settings const& settings,
                          gui::Size window);

// What the application needs of the desktop and the disk; tests hand in their own.
struct AppServices {
    AskForFile ask_for_file = platform::dialogs::ask;
    std::optional<std::filesystem::path> markers_folder = core::player::markers::markers_dir();
    session::ChatServices chat = chat_services();
    std::optional<std::string> provider_address{}; // in the place of the provider's own
    std::string update_service{core::addresses::update_service};
    std::function<void(std::string const& title, std::string const& text)> tell_desktop =
        platform::notify::show;
    std::chrono::seconds long_work{30}; // whose end tell_of_work() tells people who look at another window
    std::chrono::seconds longest_saving{2}; // at the exit
    FirstFilm first_film{};
};

class App {
public:
    App(SettingsBundle bundle, command_line::RunWindow const& wanted, gui::Context& context,
        core::Receiver<InstanceCommand> requests, std::chrono::steady_clock::time_point started,
        AppServices services = {});
    ~App();
    App(App const&) = delete;
    App& operator=(App const&) = delete;

    void frame(gui::Ui& window);
    void know_graphics_card(std::string name) { graphics_card_ = std::move(name); } // that draws the window
    void open_settings(core::chat::SettingsTab tab);
    void on_exit(); // saves what has to outlive the run; every wait in it has a deadline

    [[nodiscard]] script::Outcome const* script_outcome() const {
        return script_ ? &script_->outcome() : nullptr;
    }
    [[nodiscard]] core::settings::Settings const& settings() const { return settings_.now(); }
    [[nodiscard]] ui::PlayerView const& player() const { return player_; }
    [[nodiscard]] ui::files::FilesView const& files() const { return files_; }
    [[nodiscard]] session::ChatView& chat() { return chat_; }

private:
    using Path = std::filesystem::path;

    // The steps, in their order. Those without a condition run in every frame.
    void show_settings_notices();
    void open_from_command_line();
    void take_instance_requests();
    void restore_last_video();
    void move_files();
    void move_chat();
    void choose_theme();
    void show_page(gui::Ui& window);
    void show_main_page(gui::Ui& window);
    void meet_user(gui::Ui& window);
    void run_palette(gui::Ui const& window);
    void handle_dropped_files(gui::Ui& window);
    void serve_wishes();
    void answer_asked_video();
    void follow_film();
    void remember_last_video(bool at_exit);
    void run_script();

    session::ChatServices with_choices(session::ChatServices services) const;
    [[nodiscard]] session::Choices choices() const; // as the settings have them now
    [[nodiscard]] std::vector<ui::chat::ReadyText> ready_texts() const;
    void serve(session::Wish const& wish);
    void open_video(ui::OpenRequest request);
    void refuse_non_video(Path const& path);
    void follow_moved(session::wish::FileMoved const& moved);
    void pick_video();
    void pick_subtitle();
    void pick_folder();
    void pick_ffmpeg_folder();
    void pick_output_folder(core::jobs::CardId card);
    void renew_sound();
    void mark_spans(session::wish::MarkSpans const& found);
    void tell_of_work(session::wish::WorkEnded const& work);
    void record(session::ActivityEvent const& event);
    void notify(std::string text);

    // The program's commands. Who gave one in the conversation hears what became of it; the user sees it.
    using Asker = std::optional<session::RowId>;
    void run_command(core::chat::UiCommand const& command, Asker asked_by);
    bool tell(Asker asked_by, std::string_view name, core::chat::ActionOutcome const& outcome);
    void change_setting(core::chat::UiCommand const& command, Asker asked_by,
                        std::function<void(core::settings::Settings&)> const& alter);
    void tell_if_readable(Path const& folder, core::chat::UiCommand const& command, Asker asked_by);
    void open_asked_video(Path const& video, Asker asked_by);
    void finish_asked_video(core::chat::ActionOutcome const& outcome);
    void give_up_asked_video(Path const& next);

    gui::Context& context_;
    core::Wake wake_;
    SettingsStore settings_;
    bool tell_unusable_settings_;
    std::optional<command_line::ThemeName> theme_;
    platform::ColourScheme desktop_;
    Dialogs dialogs_;

    session::Wishes wishes_; // of all views
    std::shared_ptr<core::player::markers::MarkersStore> markers_;
    session::Ffmpeg ffmpeg_;
    ui::PlayerView player_;
    ui::files::FilesView files_;
    ui::settings::ApiKeys keys_;
    session::ChatView chat_;
    std::optional<std::string> provider_address_;
    std::function<void(std::string const&, std::string const&)> tell_desktop_;
    std::chrono::seconds long_work_, longest_saving_;
    ui::MainWindow main_window_;
    ui::chat::ChatPanel chat_panel_;
    ui::settings::Updates updates_;
    ui::settings::SettingsPage settings_page_;
    ui::settings::FirstStart first_start_;
    ui::activity_log::ActivityLog log_;
    ui::activity_log::LogPage log_page_;
    ui::palette::Palette palette_;
    ui::toast::Toast toast_;
    bool away_from_main_page_ = false;
    gui::Id main_page_focus_{};
    WindowKeeper window_;
    std::optional<platform::audio::SoundOutput> sound_;

    // On their way to the player: from the command line, from later copies, from the last run.
    std::optional<Path> video_from_command_line_;
    core::Receiver<InstanceCommand> instance_requests_;
    std::vector<Path> handed_over_;
    std::optional<core::settings::LastVideo> video_to_reopen_;

    struct AskedVideo { // by the model, which waits until it is there
        Path path;
        std::vector<session::RowId> asked_by{};
    };
    std::optional<AskedVideo> asked_video_;

    std::shared_ptr<core::player::OpenedVideo const> film_; // that the user works on
    std::optional<Path> moved_film_; // by the user, and about to open again where it is now
    bool remembers_video_;
    std::optional<std::chrono::steady_clock::time_point> last_video_stored_at_;

    std::optional<script::Script> script_;
    std::optional<session::ProviderChoice> scripted_provider_; // in place of the settings'
    std::string graphics_card_;
    Performance performance_;
    bool exit_after_first_frame_;
    core::runtime::Tasks later_outcomes_; // of commands; the last member: its end comes first
};

} // namespace AiSelkwin::shell
