/*
 * Runs the window from the loaded settings to the exit code. run_window builds the services,
 * desktop application, window, instance guard and App in an order that their references and wakes
 * depend on, then stays in the event loop until it ends. The window's drawing callback reaches the
 * App through a pointer that is set after both exist. When the loop ends, listening to other
 * copies stops, the App does its closing work, and a script's outcome decides the exit code.
 */
#include "app/shell/run_window.h"

#include "app/gui/application.h"
#include "app/gui/window.h"
#include "app/platform/ending.h"
#include "app/shell/app.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/legacy/settings.h"
#include "core/media/png.h"
#include "core/paths.h"
#include "gui_assets_files.h"

#include <fmt/format.h>

namespace AiSelkwin::shell {

namespace {

constexpr core::log::Logger logger{"AiSelkwin"};
constexpr core::log::Logger app_logger{"AiSelkwin::app"};

constexpr gui::Size first_size{1093, 614};
constexpr gui::Size smallest_size{900, 560};

// An empty `file` in the result means that there is no place to save to: either no settings path
// is known, or the file there is unusable and still in its place.
SettingsBundle load_settings() {
    auto const file = core::settings::settings_file_path();
    if (!file) return {.settings = core::settings::default_settings(), .file = std::nullopt};
    auto const older_folders = core::paths::old_version_folders();
    // The import comes before the ordinary load, and when it yields settings, the load is skipped.
    if (auto imported = core::legacy::import_on_first_start(*file, older_folders))
        return {.settings = std::move(*imported), .file = file};
    auto [settings, outcome] = core::settings::load(*file);
    auto const* const aside = std::get_if<core::settings::SetAside>(&outcome);
    // With `kept_as` set the unusable file lies under another name, so its old path may be written
    // again. Without it a save would overwrite what the user still has there, and the path is
    // withheld.
    if (!aside || aside->kept_as) return {.settings = std::move(settings), .file = file};
    app_logger.warn(
        "settings {} could not be used nor set aside: defaults in memory, nothing saved during this session",
        core::path_parts::display(*file));
    return {.settings = std::move(settings), .file = std::nullopt, .unusable_at_start = true};
}

// A picture that cannot be decoded costs only the icon; the window opens without it.
std::optional<gui::Picture> icon() {
    auto decoded = core::media::png::decode(gui_assets::icon_128_png());
    if (!decoded) return std::nullopt;
    return gui::Picture{decoded->width, decoded->height, std::move(decoded->rgba)};
}

// Size and position are restored independently: settings that hold only a size give that size and
// leave the position unset. Without `restore_place` the size is the fixed first one.
gui::WindowOptions options_for(core::settings::Settings const& settings, bool restore_place) {
    gui::WindowOptions options{.title = std::string(core::i18n::tr("App.Title")),
                               .size = first_size,
                               .smallest = smallest_size,
                               .icon = icon()};
    if (!restore_place) return options;
    if (auto const& size = settings.window_size)
        options.size = {static_cast<float>(size->width), static_cast<float>(size->height)};
    if (auto const& position = settings.window_position)
        options.position = gui::Point{static_cast<float>(position->x), static_cast<float>(position->y)};
    return options;
}

// For whoever reads a log about a slow window.
std::string description_of(std::string const& graphics_card) {
    // The driver's text is cut to 80 characters before it goes into the log and to the App.
    auto const name = core::text::first_characters(graphics_card, 80);
    if (name.empty()) return "not probed";
    bool const software = name.starts_with("llvmpipe") || name.starts_with("softpipe");
    return software ? fmt::format("software rendering ({})", name) : std::string(name);
}

// Serves two failures: the application object gets it as its handler, and run_window calls it when
// the window cannot be shown.
ExitCode no_window(std::string const& reason) {
    logger.error("the window could not run ({})", reason);
    complain(fmt::format("the window could not open ({})", reason));
    return ExitCode::NoWindow;
}

// An outcome that is still NotSet counts as a failure, since the window closed before the script
// came to its end. Both failures go to the log and to complain().
ExitCode exit_code_of(script::Outcome const& outcome) {
    auto const failed = [](std::string const& text) {
        logger.error("scripted step failed ({})", text);
        complain(text);
        return ExitCode::StepFailed;
    };
    return core::match(
        outcome, [](script::Success) { return ExitCode::Success; },
        [&](script::NotSet) { return failed("the window closed before the script ran every step"); },
        [&](script::Failure const& failure) { return failed(failure.text); });
}

} // namespace

ExitCode run_window(command_line::RunWindow const& wanted, ProgramStart const& start,
                    std::optional<instance::InstanceLock> lock) {
    SettingsBundle bundle = load_settings();
    // Scripted and first-frame runs get the fixed size, so that their result does not depend on
    // where the user last left the window.
    bool const restore_place = !wanted.script && !wanted.exit_after_first_frame;
    gui::WindowOptions options = options_for(bundle.settings, restore_place);

    gui::Application::set_environment();
    AppServices services;
    // Needs the settings and the final window size, and runs before the desktop application and
    // the window are built.
    services.first_film = open_first_film(wanted, bundle.settings, options.size);

    gui::Application application(start.argc, start.argv, "AiSelkwin", no_window);
    gui::Context context;
    App* shown_app = nullptr; // the window comes first: whoever is handed a wake before it would wake nobody
    // The callback follows `shown_app` without a check, so no frame may be drawn before the
    // pointer is set below.
    gui::Window window(context, std::move(options), [&](gui::Ui& ui) { shown_app->frame(ui); });
    std::optional<instance::InstanceGuard> guard;
    core::Receiver<InstanceCommand> requests;
    if (lock) {
        guard.emplace(std::move(*lock), context.wake());
        if (guard->error) logger.warn("second copies will not be heard ({})", guard->error->text);
        // Without a lock `requests` stays as it was built, and the App still gets a receiver.
        requests = std::move(guard->commands);
    }
    // An optional, so that the App can be destroyed early when the display is lost, while this
    // function has not returned.
    std::optional<App> app(std::in_place, std::move(bundle), wanted, context, std::move(requests), start.at,
                           std::move(services));
    shown_app = &*app;
    platform::ending::on_signal(window.closer());
    // Declared after `app`, which its handler refers to, and so destroyed before it.
    platform::ending::LostDisplay const lost_display([&app] {
        app->on_exit();
        app.reset(); // and with it the previews' files
    });
    if (auto const shown = window.show(); !shown) return no_window(gui::to_text(shown.error()));
    auto const graphics_card = description_of(window.graphics_card());
    logger.info("window: GPU {}", graphics_card);
    app->know_graphics_card(graphics_card);
    application.run();
    // No more requests are taken from other copies once the closing work begins.
    if (guard) guard->stop_listening();
    app->on_exit();
    // A run without a script outcome ends in success.
    return app->script_outcome() ? exit_code_of(*app->script_outcome()) : ExitCode::Success;
}

} // namespace AiSelkwin::shell
