#include "app/shell/app.h"

#include "app/shell/dropped_files.h"
#include "app/ui/look/theme.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/thread.h"
#include "core/i18n.h"
#include "core/media/extensions.h"
#include "core/player/markers.h"

namespace AiSelkwin::shell {

namespace {

namespace fs = std::filesystem;
namespace path_parts = core::path_parts;
using core::i18n::tr;
using core::media::MediaKind;
using core::media::extensions::kind_of_extension;

constexpr core::log::Logger logger{"AiSelkwin::app"};
constexpr auto between_stored_positions = std::chrono::seconds(20);

bool is_ordinary_run(command_line::RunWindow const& wanted) {
    return !wanted.script && !wanted.exit_after_first_frame &&
           std::holds_alternative<MeasureNothing>(performance_mode());
}

bool is_playable(fs::path const& path) {
    auto const kind = kind_of_extension(path);
    return kind == MediaKind::Video || kind == MediaKind::Audio;
}

bool is_file(fs::path const& path) {
    std::error_code error;
    auto const type = fs::status(path, error).type();
    return !error && type != fs::file_type::not_found && type != fs::file_type::directory;
}

} // namespace

App::App(SettingsBundle bundle, command_line::RunWindow const& wanted, gui::Context& context,
         core::Receiver<InstanceCommand> requests, std::chrono::steady_clock::time_point started)
    : context_(context), wake_(context.wake()), settings_(std::move(bundle.settings)),
      tell_unusable_settings_(bundle.unusable_at_start), theme_(wanted.theme), desktop_(wake_),
      player_(wake_, core::player::markers::markers_dir()),
      window_({settings_.window_size, settings_.window_position, settings_.window_position_px},
              bundle.file && !wanted.script && !wanted.exit_after_first_frame),
      video_from_command_line_(wanted.video), instance_requests_(std::move(requests)),
      remembers_video_(bundle.file && is_ordinary_run(wanted)), performance_(performance_mode(), started),
      exit_after_first_frame_(wanted.exit_after_first_frame) {
    core::i18n::set_language(settings_.language);
    if (bundle.file) bridge_.emplace(*bundle.file, wake_);
    if (wanted.script) script_.emplace(wanted.script->scenario, wanted.script->screenshots, context_);
    if (is_ordinary_run(wanted) && settings_.reopen_last_video) video_to_reopen_ = settings_.last_video;
    player_.set_volume(settings_.volume);
    player_.ffmpeg_setup.start_locate(core::ffmpeg::locate::search_folders(settings_.ffmpeg_folder));
}

// The settings' last snapshot is written, and the sound card told to stop, as the members go.
App::~App() = default;

void App::frame(gui::Ui& window) {
    show_settings_notices();
    take_ffmpeg_folder();
    take_open_check();
    open_from_command_line();
    take_instance_requests();
    take_chosen_video();
    restore_last_video();
    take_chosen_subtitle();
    renew_sound();
    choose_theme();
    show_page(window);
    take_player_notices();
    toast_.draw(window);
    handle_dropped_files(window);
    store_changes();
    start_dialogs();
    window_.step(context_);
    if (script_) script_->run_step(context_, player_);
    performance_.frame_done(context_, player_.pictures_shown());
    if (exit_after_first_frame_) context_.ask(gui::CloseWindow{});
}

void App::show_settings_notices() {
    if (!toast_.free(context_.now())) return;
    if (std::exchange(tell_unusable_settings_, false))
        toast_.set(std::string(tr("Settings.UnusableAtStart")), context_.now());
    else if (bridge_ && bridge_->take_notice())
        toast_.set(std::string(tr("Settings.SavedSessionOnly")), context_.now());
}

std::optional<fs::path> App::chosen(Dialog& dialog) {
    if (!dialog) return std::nullopt;
    auto const choice = dialog->try_receive();
    if (!choice && choice.error() == core::Nothing::Yet) return std::nullopt;
    dialog.reset();
    return choice.value_or(std::nullopt);
}

void App::take_ffmpeg_folder() {
    if (auto const folder = chosen(ffmpeg_dialog_)) {
        core::ffmpeg::locate::FfmpegSearch search;
        search.settings_folder = *folder;
        player_.ffmpeg_setup.start_locate(std::move(search), folder,
                                          std::string(tr("FfmpegSetup.NotInFolder")));
    }
}

// Opening a file: a refusal by its kind, a look whether it is there, and then the player's own opening.

void App::check_file_to_open(Path const& path) {
    video_to_reopen_.reset(); // any other wish to open a file wins over the video of the last run
    restore_check_.reset();
    open_check_.reset();
    if (!is_playable(path)) return refuse_non_video(path);
    player_.expect_video(path);
    open_check_ = start_file_check("slk-open-check", path, {});
}

App::FileCheck App::start_file_check(char const* thread, Path const& path,
                                     std::vector<ui::TransportCommand> commands) {
    auto [sender, receiver] = core::channel<bool>(wake_);
    auto const started = core::start_thread(thread, [path, sender] { sender.send(is_file(path)); });
    if (!started) {
        logger.warn("the file to open could not be checked on a thread ({}), checked on the window's thread",
                    started.error().detail);
        sender.send(is_file(path));
    }
    return {.path = path, .commands = std::move(commands), .answer = std::move(receiver)};
}

// None while the check runs. One whose thread ended without an answer counts as a "no": the user waits for a
// result.
std::optional<bool> App::answer_of(FileCheck& check) {
    auto const there = check.answer.try_receive();
    if (there) return *there;
    return there.error() == core::Nothing::Yet ? std::nullopt : std::optional(false);
}

void App::take_open_check() {
    auto const there = open_check_ ? answer_of(*open_check_) : std::nullopt;
    if (!there) return;
    auto const check = std::exchange(open_check_, std::nullopt);
    if (*there)
        open_checked_video(check->path, check->commands);
    else
        refuse_non_video(check->path);
}

void App::open_checked_video(Path const& path, std::vector<ui::TransportCommand> commands) {
    folder_to_remember_ = path_parts::parent(path);
    player_.request_open({.video = path,
                          .ffmpeg_folder = settings_.ffmpeg_folder,
                          .commands_after_open = std::move(commands)});
}

void App::refuse_non_video(Path const& path) {
    logger.info("not opened, not a video or audio file: {}", path_parts::display(path));
    folder_to_remember_.reset();
    player_.unload_video(std::string(tr("Player.NotAVideo")));
}

void App::open_from_command_line() {
    if (auto const video = std::exchange(video_from_command_line_, std::nullopt))
        check_file_to_open(path_parts::absolute(*video)); // the next start may be in another folder
}

void App::take_instance_requests() {
    auto const come_forward = [&] {
        context_.ask(gui::ShowWindow{});
        context_.ask(gui::RequestAttention{});
    };
    while (auto const request = instance_requests_.try_receive())
        core::match(
            *request, [&](Show) { come_forward(); },
            [&](Quit) {
                logger.info("another copy asked this one to quit");
                context_.ask(gui::CloseWindow{});
            },
            [&](Open const& open) {
                come_forward();
                handed_over_.push_back(open.video);
            });
}

void App::take_chosen_video() {
    if (auto const video = chosen(video_dialog_)) check_file_to_open(*video);
}

void App::restore_last_video() {
    if (!handed_over_.empty()) { // they are looked at later in this frame
        video_to_reopen_.reset();
        restore_check_.reset();
    }
    auto const gone = [](Path const& path) {
        logger.info("the video of the last close is gone, the window opens empty: {}",
                    path_parts::display(path));
    };
    if (auto const last = std::exchange(video_to_reopen_, std::nullopt)) {
        if (!is_playable(last->path)) return gone(last->path);
        restore_check_ = start_file_check("slk-restore", last->path,
                                          {ui::transport::Seek{core::milliseconds(last->position_ms)}});
    }
    auto const there = restore_check_ ? answer_of(*restore_check_) : std::nullopt;
    if (!there) return;
    auto const check = std::exchange(restore_check_, std::nullopt);
    if (!*there) return gone(check->path);
    logger.info("the video of the last close opens again: {}", path_parts::display(check->path));
    open_checked_video(check->path, check->commands);
}

void App::take_chosen_subtitle() {
    auto const file = chosen(subtitle_dialog_);
    if (!file || player_.load_subtitle_file(*file) || !player_.loaded()) return;
    toast_.set(std::string(tr("Player.SubtitleUnsupported")), context_.now());
}

// A lost device is replaced by the one that is the default now. The old one may take its time to close.
void App::renew_sound() {
    if (!std::exchange(player_.requests.sound_wanted, false)) return;
    core::Receiver<platform::audio::Closed> closed;
    if (sound_) {
        logger.info("the sound output is lost or absent: opening a new one");
        auto [signal, receiver] = core::channel<platform::audio::Closed>();
        closed = std::move(receiver);
        auto const old = std::make_shared<std::optional<platform::audio::SoundOutput>>(std::move(sound_));
        auto const thread =
            core::start_thread("slk-sound-close", [old, signal = std::move(signal)] { old->reset(); });
        if (!thread)
            logger.warn("no thread to close the old sound output ({}): closing it on the window's thread",
                        thread.error().detail);
    }
    sound_.reset();
    sound_.emplace(wake_, std::move(closed));
    player_.await_sound(std::move(sound_->link));
}

void App::choose_theme() {
    bool dark = desktop_.prefers_dark();
    if (settings_.theme == "dark" || settings_.theme == "light") dark = settings_.theme == "dark";
    if (theme_) dark = *theme_ == command_line::ThemeName::Graphite;
    ui::theme::install_tokens(context_, dark);
}

void App::show_page(gui::Ui& window) {
    main_window_.show(window, player_);
    if (!context_.hovering_files().empty()) ui::show_drop_veil(window);
}

void App::take_player_notices() {
    if (auto notice = std::exchange(player_.requests.marker_notice, std::nullopt))
        toast_.set(std::move(*notice), context_.now());
}

void App::handle_dropped_files(gui::Ui& window) {
    auto paths = std::exchange(handed_over_, {});
    window.take<gui::FilesDropped>([&](gui::FilesDropped const& dropped) {
        std::ranges::copy_if(dropped.files, std::back_inserter(paths),
                             [](Path const& path) { return !path.empty(); });
        return true;
    });
    if (paths.empty()) return;
    DropSort const sort = sort_dropped(paths, player_.video());
    if (sort.to_open) {
        check_file_to_open(*sort.to_open);
    } else if (player_.loaded()) {
        for (auto const* const group : {&sort.companions, &sort.elsewhere})
            for (auto const& path : *group)
                if (kind_of_extension(path) == MediaKind::Subtitle) player_.load_subtitle_file(path);
    } else if (!sort.needs_video.empty()) {
        player_.unload_video(std::string(tr("Player.NotAVideo")));
    }
    if (auto summary = drop_summary(sort)) {
        logger.info("drop: {}", *summary);
        toast_.set(std::move(*summary), context_.now());
    }
}

void App::save_settings() {
    if (bridge_) bridge_->save(settings_);
}

void App::store_changes() {
    auto const status = player_.open_status();
    if (folder_to_remember_ && !std::holds_alternative<ui::open_status::Opening>(status)) {
        auto const folder = std::exchange(folder_to_remember_, std::nullopt);
        if (std::holds_alternative<ui::open_status::Loaded>(status)) {
            settings_.last_browsed_path = folder;
            save_settings();
        }
    }
    if (auto const volume = std::exchange(player_.requests.volume_to_store, std::nullopt);
        volume && *volume != settings_.volume) {
        settings_.volume = *volume;
        save_settings();
    }
    remember_last_video(false);
    if (auto const folder = std::exchange(player_.ffmpeg_setup.folder_to_save, std::nullopt)) {
        settings_.ffmpeg_folder = folder;
        save_settings();
    }
}

// A change of video is stored at once, the position of a playing one only now and then, and exactly at the
// end.
void App::remember_last_video(bool at_exit) {
    auto const video = player_.video();
    auto const position = player_.position();
    if (!remembers_video_ || !video || !position) return;
    auto const& stored = settings_.last_video;
    core::settings::LastVideo const now{.path = *video, .position_ms = position->milliseconds()};
    bool const same_video = stored && path_parts::same(stored->path, now.path);
    if (same_video && stored->position_ms == now.position_ms) return;
    auto const time = std::chrono::steady_clock::now();
    if (same_video && !at_exit && last_video_stored_at_ &&
        time - *last_video_stored_at_ < between_stored_positions)
        return;
    settings_.last_video = now;
    last_video_stored_at_ = time;
    save_settings();
}

void App::start_dialogs() {
    using platform::dialogs::FileFilter;
    using platform::dialogs::Question;
    auto const ask = [&](Dialog& dialog, bool& wanted, auto const& question) {
        if (std::exchange(wanted, false) && !dialog) dialog = platform::dialogs::ask(question(), wake_);
    };
    ask(ffmpeg_dialog_, player_.ffmpeg_setup.choose_folder_requested,
        [] { return Question{.title = std::string(tr("FfmpegSetup.PickTitle"))}; });
    ask(video_dialog_, player_.requests.open_requested, [&] {
        FileFilter videos{.name = std::string(tr("Player.Videos")), .extensions = {}};
        for (auto const& row : core::media::extensions::table())
            if (row.kind == MediaKind::Video) videos.extensions.emplace_back(row.extension);
        return Question{.title = std::string(tr("Player.PickTitle")),
                        .filter = std::move(videos),
                        .start = settings_.last_browsed_path};
    });
    ask(subtitle_dialog_, player_.requests.subtitle_pick_requested, [&] {
        auto const video = player_.video();
        return Question{.title = std::string(tr("Player.SubtitlePickTitle")),
                        .filter =
                            FileFilter{std::string(tr("Player.Subtitles")), {"srt", "vtt", "ass", "ssa"}},
                        .start = video ? path_parts::parent(*video) : std::nullopt};
    });
}

void App::on_exit() {
    if (window_.tracked()) {
        auto const& place = window_.place();
        WindowPlace const stored{settings_.window_size, settings_.window_position,
                                 settings_.window_position_px};
        if (place != stored) {
            settings_.window_size = place.size;
            settings_.window_position = place.position;
            settings_.window_position_px = place.position_px;
            save_settings();
        }
    }
    remember_last_video(true);
}

} // namespace AiSelkwin::shell
