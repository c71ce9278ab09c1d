#include "app/shell/app.h"

#include "app/platform/file_manager.h"
#include "app/ui/look/theme.h"
#include "core/base/extensions.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/chat/history_store/files.h"
#include "core/i18n.h"

#include <algorithm>
#include <chrono>
#include <iterator>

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

} // namespace

session::ChatServices chat_services() {
    return {.turns = {.keys = std::make_shared<core::secrets::KeyStore const>(
                          std::make_unique<core::secrets::CredentialStoreBackend>())},
            .history_folder = core::chat::history_store::history_dir()};
}

FirstFilm open_first_film(command_line::RunWindow const& wanted, core::settings::Settings const& settings,
                          gui::Size window) {
    FirstFilm first{.area = ui::usual_player_area(window)};
    core::player::opening::Question question{.video = {}, .ffmpeg_folder = settings.ffmpeg_folder};
    core::Duration from;
    if (wanted.video) {
        question.video = path_parts::absolute(*wanted.video);
    } else if (is_ordinary_run(wanted) && settings.reopen_last_video && settings.last_video) {
        question.video = settings.last_video->path;
        from = core::milliseconds(settings.last_video->position_ms);
    }
    if (!is_playable(question.video)) return first;
    auto const picture = ui::PlayerView::usual_picture_area(first.area);
    first.opening = std::make_shared<core::player::OpeningAhead>(
        std::move(question), from,
        core::player::PixelSize{static_cast<std::uint32_t>(picture.width),
                                static_cast<std::uint32_t>(picture.height)});
    return first;
}

App::App(SettingsBundle bundle, command_line::RunWindow const& wanted, gui::Context& context,
         core::Receiver<InstanceCommand> requests, std::chrono::steady_clock::time_point started,
         AppServices services)
    : context_(context), wake_(context.wake()), settings_(bundle, wake_),
      tell_unusable_settings_(bundle.unusable_at_start), theme_(wanted.theme), desktop_(wake_),
      dialogs_(std::move(services.ask_for_file), wake_),
      markers_(std::make_shared<core::player::markers::MarkersStore>(std::move(services.markers_folder))),
      ffmpeg_(wake_, wishes_), player_(wake_, wishes_, ffmpeg_, markers_), files_(wake_, wishes_),
      keys_(services.chat.turns.keys, wake_), chat_(wake_, with_choices(std::move(services.chat))),
      provider_address_(std::move(services.provider_address)),
      tell_desktop_(std::move(services.tell_desktop)), long_work_(services.long_work),
      longest_saving_(services.longest_saving),
      updates_(settings_, wake_, std::move(services.update_service)),
      settings_page_(settings_, wishes_, keys_, updates_, wake_, provider_address_),
      first_start_(settings_, keys_, wake_, provider_address_), log_(started),
      window_({settings().window_size, settings().window_position, settings().window_position_px},
              bundle.file && !wanted.script && !wanted.exit_after_first_frame),
      video_from_command_line_(wanted.video), instance_requests_(std::move(requests)),
      remembers_video_(bundle.file && is_ordinary_run(wanted)), performance_(performance_mode(), started),
      exit_after_first_frame_(wanted.exit_after_first_frame), later_outcomes_(wake_) {
    if (wanted.script) script_.emplace(wanted.script->scenario, wanted.script->screenshots, context_);
    if (is_ordinary_run(wanted) && settings().reopen_last_video) video_to_reopen_ = settings().last_video;
    first_start_.look_for_keys(is_ordinary_run(wanted));
    if (is_ordinary_run(wanted)) updates_.check_daily();
    files_.show_first_of(core::files::browser_places(settings().last_browsed_path));
    player_.set_volume(settings().volume);
    ffmpeg_.start_locate(core::ffmpeg::locate::search_folders(settings().ffmpeg_folder));
    player_.expect(std::move(services.first_film.opening), services.first_film.area);
    core::i18n::set_language(settings().language);
    open_from_command_line();
    restore_last_video();
}

// The sound card is told to stop as the members go.
App::~App() = default;

void App::frame(gui::Ui& window) {
    core::i18n::set_language(settings().language);
    dialogs_.take_in();
    ffmpeg_.take_in();
    move_files();
    keys_.take_in();
    settings_page_.take_in();
    first_start_.take_in();
    updates_.take_in();
    show_settings_notices();
    open_from_command_line();
    take_instance_requests();
    restore_last_video();
    player_.step(context_);
    move_chat();
    later_outcomes_.take_in();
    choose_theme();
    palette_.take_keys(context_);
    show_page(window);
    run_palette(window);
    handle_dropped_files(window);
    serve_wishes();
    answer_asked_video();
    follow_film();
    remember_last_video(false);
    window_.step(context_);
    run_script();
    performance_.frame_done(context_, player_.pictures_shown());
    if (exit_after_first_frame_) context_.ask(gui::CloseWindow{});
}

void App::run_script() {
    if (!script_) return;
    script_->run_step(
        {.context = context_,
         .player = player_,
         .chat = chat_,
         .wishes = wishes_,
         .browser_names = files_.names(),
         .use_provider = [this](session::ProviderChoice choice) { scripted_provider_ = std::move(choice); },
         .open_settings = [this](core::chat::SettingsTab tab) { open_settings(tab); }});
}

void App::notify(std::string text) {
    toast_.set(std::move(text), context_.now());
    context_.repaint();
}

void App::open_video(ui::OpenRequest request) {
    give_up_asked_video(request.video);
    video_to_reopen_.reset(); // any other wish to open a file wins over the video of the last run
    if (!is_playable(request.video)) return refuse_non_video(request.video);
    remember_last_video(true); // the one that goes, should this one never open
    request.ffmpeg_folder = settings().ffmpeg_folder;
    player_.request_open(std::move(request));
}

void App::refuse_non_video(Path const& path) {
    logger.info("not opened, not a video or audio file: {}", path_parts::display(path));
    player_.unload_video(std::string(tr("Player.NotAVideo")));
}

// What is kept for films goes where they go. The one that is open may be what was moved, or in a folder that was.
void App::follow_moved(session::wish::FileMoved const& moved) {
    if (moved.to) {
        chat_.follow_move(moved.from, *moved.to);
        markers_->follow_move(moved.from, *moved.to);
    } else {
        player_.forget_files(moved.from);
    }
    auto const video = player_.video();
    if (!video || !path_parts::is_inside(*video, moved.from)) return;
    if (!moved.to) return player_.unload_video();
    auto const now = path_parts::after_move(*video, moved.from, *moved.to);
    logger.info("the open video is now {}", path_parts::display(now));
    moved_film_ = now;
    chat_.film_moved(now);
    chat_.cards().film_moved(moved.from, *moved.to);
    player_.film_moved(now);
}

void App::open_from_command_line() {
    if (auto const video = std::exchange(video_from_command_line_, std::nullopt))
        open_video({.video = path_parts::absolute(*video)}); // the next start may be in another folder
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

void App::restore_last_video() {
    if (!handed_over_.empty()) video_to_reopen_.reset(); // they are looked at later in this frame
    auto const last = std::exchange(video_to_reopen_, std::nullopt);
    if (!last) return;
    logger.info("the video of the last close opens again: {}", path_parts::display(last->path));
    open_video({.video = last->path,
                .commands_after_open = {session::transport::Seek{core::milliseconds(last->position_ms)}},
                .tell_if_missing = false});
}

void App::move_files() {
    if (auto const* const ffmpeg = ffmpeg_.location()) files_.use(*ffmpeg);
    files_.take_in();
}

void App::choose_theme() {
    bool dark = desktop_.prefers_dark();
    if (settings().theme == "dark" || settings().theme == "light") dark = settings().theme == "dark";
    if (theme_) dark = *theme_ == command_line::ThemeName::Graphite;
    ui::theme::install_tokens(context_, dark);
}

// One page fills the window. Who comes back to the main one finds the keyboard where they left it, or else writes.
void App::show_page(gui::Ui& window) {
    bool const was_away = std::exchange(away_from_main_page_, true);
    if (settings_page_.is_open()) return settings_page_.show(window); // also over the first start
    if (first_start_.is_open()) return meet_user(window);
    if (log_page_.is_open()) return log_page_.show(window, log_, wishes_);
    away_from_main_page_ = false;
    if (was_away && main_page_focus_) context_.focus(main_page_focus_);
    if (was_away && !main_page_focus_) chat_panel_.go_to_composer();
    show_main_page(window);
    if (!context_.dialog_open()) main_page_focus_ = context_.focused();
    toast_.draw(window);
}

void App::serve_wishes() {
    for (auto const& wish : wishes_.take())
        serve(wish);
}

void App::serve(session::Wish const& wish) {
    using namespace session::wish;
    core::match(
        wish, [&](PickVideo) { pick_video(); },
        [&](OpenVideo const& open) {
            open_video({.video = open.video, .commands_after_open = open.commands});
        },
        [&](PickSubtitle) { pick_subtitle(); }, [&](PickFolder) { pick_folder(); },
        [&](PickFfmpegFolder) { pick_ffmpeg_folder(); },
        [&](KeepFfmpegFolder const& found) {
            settings_.change([&](auto& settings) { settings.ffmpeg_folder = found.folder; });
        },
        [&](KeepVolume volume) {
            settings_.change([&](auto& settings) { settings.volume = volume.percent; });
        },
        [&](RenewSound) { renew_sound(); }, [&](LeavePreview) { player_.leave_preview(); },
        [&](ChooseProvider) { open_settings(core::chat::SettingsTab::Provider); },
        [&](ChooseListener) { open_settings(core::chat::SettingsTab::Transcription); },
        [&](Notify const& notice) { notify(notice.text); },
        [&](DrivePlayer const& drive) { player_.command_film(drive.command); },
        [&](SetVolume volume) {
            player_.set_volume(volume.percent);
            settings_.change([&](auto& settings) { settings.volume = volume.percent; });
        },
        [&](MarkSpans const& found) { mark_spans(found); },
        [&](RunCommand const& given) { run_command(given.command, given.asked_by); },
        [&](ShowPreview const& shown) { player_.show_preview(shown.preview); },
        [&](ShowSubtitle const& made) {
            if (core::player::same_film(made.film.get(), film_.get())) player_.load_subtitle_file(made.file);
        },
        [&](Compare const& wanted) { player_.compare(wanted); },
        [&](OpenFile const& open) {
            if (platform::open_with_program(open.file)) return;
            notify(core::i18n::tr_args("Card.NoProgram", {path_parts::display(open.file.filename())}));
        },
        [&](ShowInFolder const& shown) {
            platform::open_in_explorer(platform::ExplorerMode::Reveal, shown.file);
        },
        [&](PickOutputFolder wanted) { pick_output_folder(wanted.card); },
        [&](KeepPreset const& preset) {
            settings_.change([&](auto& settings) {
                if (!core::settings::upsert_preset(settings, preset.name, preset.command))
                    logger.warn("chat: preset refused");
            });
        },
        [&](RefreshFolder) { files_.refresh_folder(); }, [&](FileMoved const& moved) { follow_moved(moved); },
        [&](Record const& done) { record(done.event); }, [&](WorkEnded const& work) { tell_of_work(work); });
}

// A new film's folder is shown beside it, and is where the next dialog begins. Who has moved the film, or renamed
// its folder, goes on where that was done.
void App::follow_film() {
    auto const film = player_.working_film();
    if (core::player::same_film(film_.get(), film.get())) return;
    film_ = film;
    if (!film_ || !film_->folder) return;
    auto const moved = std::exchange(moved_film_, std::nullopt);
    if (!moved || !path_parts::same(*moved, film_->path())) files_.follow_folder(*film_->folder);
    settings_.change([&](auto& settings) { settings.last_browsed_path = film_->folder; });
}

// A change of video is stored at once, the position of a playing one only now and then, and exactly at the
// end.
void App::remember_last_video(bool at_exit) {
    auto const video = player_.video();
    auto const position = player_.position();
    if (!remembers_video_ || !video || !position) return;
    auto const& stored = settings().last_video;
    core::settings::LastVideo const now{.path = *video, .position_ms = position->milliseconds()};
    bool const same_video = stored && path_parts::same(stored->path, now.path);
    if (same_video && stored->position_ms == now.position_ms) return;
    auto const time = std::chrono::steady_clock::now();
    if (same_video && !at_exit && last_video_stored_at_ &&
        time - *last_video_stored_at_ < between_stored_positions)
        return;
    last_video_stored_at_ = time;
    settings_.change([&](auto& settings) { settings.last_video = now; });
}

void App::on_exit() {
    if (window_.tracked()) {
        auto const& place = window_.place();
        settings_.change([&](auto& settings) {
            settings.window_size = place.size;
            settings.window_position = place.position;
            settings.window_position_px = place.position_px;
        });
    }
    remember_last_video(true);
    // In the order in which one hands what it has made to the next. Who takes long leaves the others their share.
    using Deadline = std::chrono::steady_clock::time_point;
    std::function<void(Deadline)> const savers[] = {
        [&](Deadline deadline) { chat_.cards().finish_by(deadline); },
        [&](Deadline deadline) { chat_.finish_by(deadline); },
        [&](Deadline deadline) { markers_->stop_writer(deadline); },
        [&](Deadline deadline) { files_.finish_by(deadline); },
        [&](Deadline deadline) { settings_.stop_writer(deadline); },
        [&](Deadline deadline) { settings_page_.finish_by(deadline); },
        [&](Deadline deadline) { keys_.finish_by(deadline); },
    };
    auto const deadline = std::chrono::steady_clock::now() + longest_saving_;
    for (auto const& finish : savers)
        finish(std::max(deadline, std::chrono::steady_clock::now() + longest_saving_ / 2));
}

} // namespace AiSelkwin::shell
