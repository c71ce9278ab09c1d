// Each command of the program, given through the palette and by the model.

#include "chat_app.h"

#include "app/ui/help.h"
#include "app/ui/palette/search.h"
#include "app/ui/player/loaded_video.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "tests/support/http_server.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <set>

namespace AiSelkwin::shell {
namespace {

namespace chat = core::chat;
using core::i18n::tr;
using core::i18n::tr_args;
using gui::Key;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Gives the program's commands by two routes, palette keys and scripted model calls, and compares
// what the program then does with what each command says. For the palette, run_entry() picks an
// entry by its place and has_run() looks for its effect in the settings, player, file list or
// conversation. For the model, command() queues the calls on the fake server and outcomes() reads
// back the lines that the conversation got for them. Both effects and lines may come some frames
// later, so tests poll them with until(). The remaining tests try each listed shortcut and the
// activity log.
struct CommandApp : ChatApp {
    // By keys alone, in whatever language.
    void run_entry(std::size_t number) {
        frame({gui::KeyPressed{Key::K, {.ctrl = true}}});
        frame();
        // The keys would go to the player if the palette were not open, so this is checked before
        // they are sent. A failed ASSERT leaves just this method, not the test that called it.
        ASSERT_TRUE(shows(tr("Palette.Keys")));
        // The palette opens with its first entry selected, so the number of presses is the entry's
        // index: 0 sends none and takes the first, 3 moves down to the fourth.
        frame(std::vector<gui::Event>(number, gui::KeyPressed{Key::Down}));
        frame({gui::KeyPressed{Key::Enter}});
        frame();
        ASSERT_FALSE(shows(tr("Palette.Keys")));
    }
    // Whether the command has done what it says.
    bool has_run(chat::UiCommand const& command) {
        auto const& now = app->settings();
        // While a film is being opened there may be none loaded. Answering false keeps the caller
        // waiting and guards the access to the playback below.
        if (!app->player().loaded()) return false;
        auto const& playback = app->player().loaded()->playback.controller();
        // Each kind of command has its own sign of success. One second divides the two seeks:
        // beyond it counts as forward, before it as back. SetModel has no sign here and answers
        // false, so until() could not succeed for a palette entry that gave it.
        return core::match(
            command, [&](chat::SetTheme const& c) { return now.theme == c.value; },
            [&](chat::SetLanguage const& c) {
                return core::i18n::language() == core::i18n::lang_of_code(c.value);
            },
            [&](chat::SetProvider const& c) { return now.active_provider == c.id; },
            [&](chat::OpenFolder const&) { return app->files().folder() == folder.path() / "films"; },
            [&](chat::OpenVideo const&) { return app->player().video() == other_film; },
            [&](chat::RefreshFiles) {
                // The whole list is compared, so the films folder must already be the one shown
                // when the refresh is given; new.mp4 is copied into it just before.
                return app->files().names() == std::vector<std::string>{"new.mp4", "other.mp4"};
            },
            [&](chat::PlayPause) { return playback.wants_to_play(); },
            [&](chat::SeekForward) { return playback.position() > core::seconds(1); },
            [&](chat::SeekBack) { return playback.position() < core::seconds(1); },
            [&](chat::StopPlayback) { return playback.position().is_zero() && !playback.wants_to_play(); },
            [&](chat::OpenSettings) { return shows(tr("Settings.Title")); },
            [&](chat::CloseSettings) { return !shows(tr("Settings.Title")); },
            [&](chat::ClearConversation) { return app->chat().rows().empty(); },
            [&](chat::UndoLast) { return !app->chat().rows().empty(); }, // it says that there is nothing
            [](chat::SetModel const&) { return false; });
    }
    std::vector<std::string> outcomes() {
        std::vector<std::string> texts;
        // Keeps the order of the conversation and passes over the rows of other kinds, such as the
        // question and the model's own text.
        for (auto const& row : app->chat().rows())
            if (row.kind == session::RowKind::ActionNote || row.kind == session::RowKind::ActionFailed)
                texts.push_back(row.text);
        return texts;
    }
    // The model gives these commands in one answer.
    void command(std::vector<std::string> const& commands) {
        aiselkwin_tests::ModelAnswer answer;
        // The number is taken before the call is added, so the ids run call-0, call-1 and so on
        // and differ within one answer.
        for (auto const& one : commands)
            answer.calls.push_back({"call-" + std::to_string(answer.calls.size()), "app_command", one});
        server.answer(std::move(answer));
        // The model is asked again once it has been told the results, so a second answer has to be
        // queued or that request would find none.
        server.answer({.text = {"Done."}});
        ask("Do it");
    }

    // Runs after the constructor of ChatApp, which has by then put the film in place that is
    // copied here. Moving this into the base would break that order.
    fs::path other_film = [this] {
        fs::create_directories(folder.path() / "films");
        fs::copy_file(film, folder.path() / "films/other.mp4");
        return folder.path() / "films/other.mp4";
    }();
};

// Builds the line expected for a success, so that done("set_theme dark") matches the row whatever
// the wording of the translation.
std::string done(std::string_view command) {
    return tr_args("Chat.ActionDone", {"app_command", command});
}

TEST(Commands, ThePaletteRunsEachOfThem) {
    CommandApp bench;
    // Without a row in the conversation, the check for ClearConversation would hold before the
    // command was given.
    bench.open().post_note_for_video(bench.film, "a conversation");
    auto const count = ui::palette::entries().size();
    for (std::size_t i = 0; i < count; i++) {
        auto const entry = ui::palette::entries()[i];
        SCOPED_TRACE(entry.label);
        // The same answer serves whatever question the entry asks: a folder for OpenFolder,
        // otherwise the other film.
        bench.chosen = std::holds_alternative<chat::OpenFolder>(entry.command)
                           ? bench.other_film.parent_path()
                           : bench.other_film;
        if (std::holds_alternative<chat::RefreshFiles>(entry.command))
            fs::copy_file(bench.film, bench.other_film.parent_path() / "new.mp4");
        bench.run_entry(i);
        bench.until([&] { return bench.has_run(entry.command); });
        // An entry can start the opening of a film. The next one must not begin before that is
        // over, since the player's keys and the checks in has_run() need a loaded film.
        bench.until([&] {
            return std::holds_alternative<ui::open_status::Loaded>(bench.app->player().open_status());
        });
    }
    // The language belongs to the process and not to the bench, and an entry of the palette may
    // have changed it. Tests that run later expect to find English.
    core::i18n::set_language("en");
}

TEST(Commands, TheModelHearsWhatBecameOfEach) {
    CommandApp bench;
    bench.open();
    auto const films = bench.other_film.parent_path().string();
    // One answer may do eight things.
    bench.command({R"({"command":"set_theme","value":"dark"})", R"({"command":"set_language","value":"en"})",
                   R"({"command":"set_provider","value":"openai"})",
                   R"({"command":"set_model","value":"model-2"})",
                   R"({"command":"open_folder","value":")" + films + "\"}", R"({"command":"refresh_files"})",
                   R"({"command":"play_pause"})"});
    bench.command({R"({"command":"seek_forward"})", R"({"command":"seek_back"})",
                   R"({"command":"stop_playback"})", R"({"command":"open_settings","value":"about"})",
                   R"({"command":"close_settings"})", R"({"command":"undo_last"})",
                   R"({"command":"open_video","value":"films/other.mp4"})"});
    // Fourteen commands were given, seven in each answer, but undo_last leaves no line of its own
    // among these, which makes 13.
    bench.until([&] { return bench.outcomes().size() == 13; });
    // The order is left open because some commands finish at once and others wait for the disk.
    // The lines show what was done, not what was typed: open_settings comes without its page, and
    // films/other.mp4 has become a full path. It was resolved from the folder of the open film;
    // from the films folder, which the list shows by then, it would have been
    // films/films/other.mp4.
    EXPECT_THAT(bench.outcomes(),
                UnorderedElementsAre(done("set_theme dark"), done("set_language en"),
                                     done("set_provider openai"), done("set_model model-2"),
                                     done("open_folder " + films), done("refresh_files"), done("play_pause"),
                                     done("seek_forward"), done("seek_back"), done("stop_playback"),
                                     done("open_settings"), done("close_settings"),
                                     done("open_video " + bench.other_film.string())));
    EXPECT_TRUE(bench.context.dark());
    EXPECT_EQ(bench.app->player().video(), bench.other_film);
    // The model is stored for the provider that was active when the command was given.
    EXPECT_EQ(bench.stored().provider_models["openai"], "model-2");
}

TEST(Commands, HoldWhenTheOpenSettingsAreSaved) {
    CommandApp bench;
    bench.open();
    // The page is opened before the commands, so it already holds the values openai and model-1.
    bench.app->open_settings(chat::SettingsTab::Provider);
    bench.frame();
    bench.command({R"({"command":"set_provider","value":"anthropic"})",
                   R"({"command":"set_model","value":"model-2"})"});
    bench.until([&] { return bench.outcomes().size() == 2; });
    bench.frame();
    // Saving must not write the page's older values over what the commands set. If it did, openai
    // would be active again and anthropic would lack model-2.
    bench.click(tr("Settings.Save"));
    auto const stored = bench.stored();
    EXPECT_EQ(stored.active_provider, "anthropic");
    EXPECT_EQ(stored.provider_models.at("anthropic"), "model-2");
}

TEST(Commands, TheUserSeesWhyTheConversationStays) {
    // Declared before the bench and so destroyed after it: the server is still there while the
    // program lets go of its connection.
    aiselkwin_tests::HttpServer silent;
    // The handler sends no answer and waits, which keeps the conversation busy until stop() gives
    // up the request.
    silent.script("/chat/completions", [](auto& exchange) { exchange.wait_until_client_leaves(); });
    CommandApp bench;
    // Replaces the address that the constructor of ChatApp has set, and must come before open()
    // starts the program.
    bench.services.provider_address = silent.url("");
    auto& conversation = bench.open();
    auto const entries = ui::palette::entries();
    auto const clears = [](auto const& entry) {
        return std::holds_alternative<chat::ClearConversation>(entry.command);
    };
    // The place in the list is what run_entry() takes as the number of presses.
    auto const place = std::ranges::find_if(entries, clears) - entries.begin();
    conversation.composer.text = "Think about it";
    // Submitted directly, since ask() would wait for an answer that does not come.
    ASSERT_TRUE(conversation.submit_input());
    bench.run_entry(static_cast<std::size_t>(place));
    EXPECT_TRUE(bench.shows(tr("Chat.NotCleared")));
    EXPECT_FALSE(conversation.rows().empty());
    conversation.stop();
    bench.until([&] { return !conversation.hold(); });
}

TEST(Commands, TheModelHearsWhyAVideoDidNotOpen) {
    CommandApp bench;
    // Lies beside the open film, so the model can give it by its bare name. It exists but can't be
    // read as a film.
    bench.folder.file("broken.mp4", "no film");
    bench.open();
    bench.command({R"({"command":"open_video","value":"broken.mp4"})"});
    bench.until([&] { return !bench.outcomes().empty(); });
    EXPECT_THAT(bench.outcomes(),
                ElementsAre(tr_args("Chat.ActionFailed", {"app_command", tr("Player.Unreadable")})));

    bench.later_copy.send(Open{bench.film});
    bench.until_open(bench.film);
    bench.until([&] { return !bench.app->chat().hold(); });
    bench.command({R"({"command":"open_video","value":"films/other.mp4"})"});
    // The command has been given, but its film is still being opened. The user's own choice
    // overtakes it, and the model has to hear that its film did not stay.
    bench.later_copy.send(Open{bench.film}); // before it is there
    bench.until([&] {
        // This failure names open_video, whereas the unreadable file above was reported under
        // app_command.
        return bench.outcomes().back() ==
               tr_args("Chat.ActionFailed", {"open_video", tr("Card.VideoChanged")});
    });
    bench.until_open(bench.film);
}

TEST(Commands, LetTheModelGoOnWithTheFilmThatItOpens) {
    CommandApp bench;
    auto const party = bench.folder.path() / "party.mp4";
    fs::copy_file(bench.film, party);
    auto& conversation = bench.open();
    // The model opens a film and asks for a cut in the same answer. party.mp4 lies beside the
    // first film and gets its card. other.mp4 is in a folder below, where the cut is refused, so
    // the count stays at 1 and the newest card is still the one for party.mp4.
    for (auto const& [film, cards] : {std::pair(party, 1U), std::pair(bench.other_film, 1U)}) {
        bench.server.answer(
            {.calls = {
                 {"call-1", "app_command", R"({"command":"open_video","value":")" + film.native() + "\"}"},
                 {"call-2", "ffmpeg", R"({"output":"cut.mp4","arguments":"-t 1 -c copy"})"}}});
        bench.server.answer({.text = {"Press Run."}});
        bench.ask("Open it and keep its first second");
        bench.until_open(film);
        ASSERT_EQ(conversation.cards().all().size(), cards);
        EXPECT_EQ(conversation.cards().all().back().film->path(), party);
    }
    EXPECT_THAT(bench.outcomes(),
                testing::Contains(tr_args("Chat.ActionFailed", {"ffmpeg", tr("Action.VideoElsewhere")})));
}

TEST(Commands, SaysOnceThatASettingLastsForThisSessionOnly) {
    CommandApp bench;
    // The film is a file, so no settings can be written below it and each attempt to save fails.
    bench.settings_file = bench.film / "config.json"; // there is no such folder
    bench.settings.last_browsed_path = bench.film.parent_path();
    // With folder and film already as they will be after opening, the theme is the first thing
    // that needs saving, and its failure is the first to be told.
    bench.settings.last_video = core::settings::LastVideo{bench.film, 0}; // nothing else is to be stored
    bench.open();
    bench.command({R"({"command":"set_theme","value":"dark"})"});
    bench.until([&] { return !bench.outcomes().empty(); });
    EXPECT_EQ(bench.outcomes().front(),
              done("set_theme dark — " + std::string(tr("Settings.SavedSessionOnly"))));
    bench.frame();
    EXPECT_TRUE(bench.context.dark());
    // The notice has been given as part of the command's line, so it must not appear a second time
    // by itself.
    EXPECT_FALSE(bench.shows(tr("Settings.SavedSessionOnly")));
}

TEST(Shortcuts, WorkIfTheyAreListed) {
    CommandApp bench;
    bench.open();
    // The player has no position when nothing is open; zero then stands in for it.
    auto const position = [&] { return bench.app->player().position().value_or(core::Duration()); };
    auto const plays = [&] { return bench.app->player().loaded()->playback.controller().wants_to_play(); };
    struct Shortcut {
        std::string_view listed;
        gui::KeyPressed key;
        std::function<bool()> works;
    };
    // The order counts, as each row starts from the state that the one before has left. End goes
    // beyond 1 second so that Home has a way back, Period goes to 40 ms so that Comma can return
    // to 0, and markers are set before Escape clears them. Each dialog is closed again before the
    // next key, which it would otherwise take.
    Shortcut const shortcuts[] = {
        {"Help.Play", {Key::Space}, plays},
        {"Help.Play", {Key::Space}, [&] { return !plays(); }},
        {"Help.Start", {Key::End}, [&] { return position() > core::seconds(1); }},
        {"Help.Start", {Key::Home}, [&] { return position().is_zero(); }},
        {"Help.Seek", {Key::Right}, [&] { return position() > core::seconds(1); }},
        {"Help.Seek", {Key::Left}, [&] { return position().is_zero(); }},
        {"Help.SeekFine", {Key::Right, {.shift = true}}, [&] { return position() == core::seconds(1); }},
        {"Help.SeekFine", {Key::Left, {.shift = true}}, [&] { return position().is_zero(); }},
        {"Help.SeekCoarse", {Key::Right, {.ctrl = true}}, [&] { return position() > core::seconds(1); }},
        {"Help.SeekCoarse", {Key::Left, {.ctrl = true}}, [&] { return position().is_zero(); }},
        {"Help.Frame", {Key::Period}, [&] { return position() == core::milliseconds(40); }},
        {"Help.Frame", {Key::Comma}, [&] { return position().is_zero(); }},
        {"Help.Mute", {Key::M}, [&] { return bench.app->settings().volume == 0; }},
        {"Help.Mute", {Key::M}, [&] { return bench.app->settings().volume > 0; }},
        {"Help.Fullscreen", {Key::F}, [&] { return bench.asked<gui::SetFullScreen>(); }},
        {"Help.Markers", {Key::I}, [&] { return bench.app->player().has_markers(); }},
        {"Help.ClearMarkers", {Key::Escape}, [&] { return !bench.app->player().has_markers(); }},
        {"Help.Refresh", {Key::F5}, [&] { return bench.app->files().names().back() == "later.mp4"; }},
        {"Help.Palette", {Key::K, {.ctrl = true}}, [&] { return bench.shows(tr("Palette.Title")); }},
        {"Help.Palette", {Key::Escape}, [&] { return !bench.shows(tr("Palette.Title")); }},
        {"Help.List", {Key::Question}, [&] { return bench.shows(tr("Help.Title")); }},
        {"Help.List", {Key::Escape}, [&] { return !bench.shows(tr("Help.Title")); }},
        {"Help.List", {Key::F1}, [&] { return bench.shows(tr("Help.Title")); }},
        {"Help.List", {Key::Escape}, [&] { return !bench.shows(tr("Help.Title")); }},
        {"Help.Search",
         {Key::F, {.ctrl = true}},
         [&] { return bench.context.last().named(tr("Chat.Search")); }},
    };
    // Sorts behind the other names in the folder, so the row for F5 need look only at the last
    // one.
    bench.folder.file("later.mp4", "");
    // Starts with what the help page lists, and each row tried takes its name out. A name with
    // several rows is gone after the first; erasing it again does nothing.
    std::set<std::string_view> untried(ui::help::shortcuts().begin(), ui::help::shortcuts().end());
    for (auto const& shortcut : shortcuts) {
        SCOPED_TRACE(shortcut.listed);
        untried.erase(shortcut.listed);
        bench.frame({shortcut.key});
        bench.until(shortcut.works);
    }
    // A name left here is promised by the help page but has no row in the table, so a new shortcut
    // needs one.
    EXPECT_THAT(untried, testing::IsEmpty());
}

TEST(ActivityLogPage, ShowsWhatTheCardsDid) {
    ChatApp bench;
    bench.open();
    bench.run_a_cut();
    // The notice comes when the cut is finished, so the log has its entry by the time it is
    // opened.
    bench.until([&] { return bench.shows(tr_args("Toast.Created", {"cut.mp4"})); });
    bench.click(tr("Log.Button"));
    bench.frame();
    EXPECT_TRUE(bench.shows(tr("Log.Title")));
    EXPECT_FALSE(bench.shows(tr_args("Toast.Created", {"cut.mp4"}))) << "the page is above the notices";
    auto const& texts = bench.context.last().texts;
    // The line has a duration in seconds before the file name. That differs from run to run, so
    // only the end is compared.
    EXPECT_TRUE(
        std::ranges::any_of(texts, [](auto const& text) { return text.text.ends_with(" s: cut.mp4"); }));
    // Escape closes the page, and the button that opened it can be seen again.
    bench.frame({gui::KeyPressed{Key::Escape}});
    bench.frame();
    EXPECT_TRUE(bench.shows(tr("Log.Button")));
}

} // namespace
} // namespace AiSelkwin::shell
