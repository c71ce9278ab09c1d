/*
 * Lets a test start, drive and close the whole application, with file dialogs answered from a
 * field. Settings and the wanted window are filled in before start(), which builds the application
 * from them and draws a first frame. After that the test works through the frames of the inherited
 * screen, and stored() ends the run and reads the settings back from disk. The functions that use
 * the application expect start() to have been called.
 */
#pragma once

// The application object in a window without a desktop, with a settings file and folders of its own.

#include "app/shell/app.h"
#include "tests/support/live_screen.h"
#include "tests/support/one_key.h"
#include "tests/support/temporary_folder.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <utility>
#include <vector>

namespace AiSelkwin::test {

namespace core = aiselkwin_core;
namespace fs = std::filesystem;
using aiselkwin_tests::TemporaryFolder;
using platform::dialogs::Choice;
using shell::App;
using shell::AppServices;

class AppBench : public LiveScreen {
public:
    TemporaryFolder folder;
    fs::path settings_file = folder.path() / "config.json";
    core::settings::Settings settings = core::settings::default_settings();
    command_line::RunWindow wanted;
    std::vector<platform::dialogs::Question> questions;
    std::optional<fs::path> chosen; // what the user answers to every dialog
    core::Sender<InstanceCommand> later_copy;
    // A question is noted and answered before the dialog function returns, so the receiver it
    // hands back already holds the answer. The answer is read from the bench at that moment, so a
    // test can change it between two dialogs. Because the function keeps a pointer to this bench,
    // the bench must stay where it is.
    AppServices services{.ask_for_file =
                             [this](platform::dialogs::Question const& question, core::Wake wake) {
                                 questions.push_back(question);
                                 auto [answer, answers] = core::channel<Choice>(std::move(wake));
                                 answer.send(chosen);
                                 return std::move(answers);
                             },
                         .markers_folder = folder.path() / "markers",
                         .chat = {.turns = {.keys = aiselkwin_tests::one_key("key-1")},
                                  .history_folder = folder.path() / "conversations"},
                         .longest_saving = std::chrono::seconds(60)}; // the machine may be busy

    // After stored() the application is gone, and it must not be told to exit a second time.
    ~AppBench() {
        if (app) app->on_exit();
    }

    App& start(bool unusable = false) {
        // Set before the application exists, so that SDL picks its dummy driver and needs no sound
        // device.
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        auto [sender, receiver] = core::channel<InstanceCommand>(context.wake());
        later_copy = std::move(sender);
        SettingsBundle bundle{.settings = settings,
                              .file = unusable ? std::nullopt : std::optional(settings_file),
                              .unusable_at_start = unusable};
        app.emplace(std::move(bundle), wanted, context, std::move(receiver), std::chrono::steady_clock::now(),
                    services);
        draw = [this](gui::Ui& ui) { app->frame(ui); };
        frame();
        return *app;
    }
    void until_open(fs::path const& video) {
        until([&] {
            return app->player().video() == video &&
                   std::holds_alternative<ui::open_status::Loaded>(app->player().open_status());
        });
    }
    // Closes the program, and reads what it left.
    core::settings::Settings stored() {
        // The file is read only after the application has exited and been destroyed, so whatever
        // either step writes is included.
        app->on_exit();
        app.reset();
        return core::settings::load(settings_file).first;
    }
    void drop(std::vector<fs::path> files) { frame({gui::FilesDropped{.files = std::move(files)}}); }

    // Declared last and so destroyed first, while the folder, services and settings it was started
    // with still exist.
    std::optional<App> app;
};

} // namespace AiSelkwin::test
