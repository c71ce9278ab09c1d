// The settings page in the whole program, as a person uses it.

#include "core/addresses.h"
#include "core/i18n.h"
#include "core/paths.h"
#include "tests/support/app_bench.h"
#include "tests/support/http_server.h"
#include "tests/support/keyring.h"
#include "tests/support/log_lines.h"
#include "tests/support/provider_server.h"

#include <fstream>
#include <gmock/gmock.h>
#include <thread>

namespace AiSelkwin::ui::settings {
namespace {

namespace core = aiselkwin_core;
namespace fs = std::filesystem;
using core::i18n::tr;
using gui::Key;
using test::AppBench;
using Tab = core::chat::SettingsTab;

// Opens the settings page in the running program, works it by pointer and keyboard, and compares
// what is painted with what ends up in the settings, at a local server or in the keyring. Bench
// adds the usual gestures to AppBench, and Keys puts the session's keyring in place of the bench's
// own key store. Answers from servers and the keyring arrive later, so the tests wait for them
// with until(), while a frame is enough for what the page does by itself. stored() closes the
// program and hands back the saved settings, so it comes after the last gesture.
class Bench : public AppBench {
public:
    // Otherwise the onboarding could come up in place of the page under test.
    Bench() { settings.onboarding_seen = true; }
    // The language belongs to the whole process. A test that leaves it French or Spanish would
    // change what tr() gives to the tests after it.
    ~Bench() { core::i18n::set_language("en"); }
    shell::App& open(Tab tab) {
        start();
        app->open_settings(tab);
        frame();
        return *app;
    }
    // Replaces the content: Ctrl+A selects what is there and the typing goes over it. To add to a
    // field, send Typed by itself.
    void write(std::string_view field, std::string_view text) {
        click(field);
        frame({gui::KeyPressed{Key::A, {.ctrl = true}}});
        frame({gui::Typed(text)});
    }
    // The label alone shows then: the hint in the field is gone.
    bool key_is_there() const {
        // Label and hint have the same wording, so an empty field counts 2 and a filled one 1. A
        // page that does not show the field counts 0 and is not taken for a filled one.
        return std::ranges::count(context.last().texts, tr("Settings.ApiKey"), &gui::PaintedText::text) == 1;
    }
    void key(Key key) { frame({gui::KeyPressed{key}}); }
    // The item can be clicked only after a frame has painted the opened list.
    void choose(std::string_view list, std::string_view item) {
        click(list);
        frame();
        click(item);
        frame();
    }
};

TEST(Settings, OpenFromTheMainPageAndCloseByKeyOrButton) {
    Bench bench;
    bench.start();
    bench.click(tr("Nav.Settings"));
    bench.frame();
    ASSERT_TRUE(bench.shows(tr("Settings.Title")));
    bench.key(Key::Escape);
    bench.frame();
    EXPECT_FALSE(bench.shows(tr("Settings.Title")));
    bench.click(tr("Nav.Settings"));
    bench.frame();
    bench.click(tr("Settings.TabAbout"));
    bench.frame();
    EXPECT_TRUE(bench.shows(tr("About.Rights")));
    bench.click(tr("Settings.Close"));
    bench.frame();
    EXPECT_FALSE(bench.shows(tr("Settings.Title")));
}

TEST(Settings, LanguageThemeAndReopeningHoldAtOnce) {
    Bench bench;
    bench.open(Tab::General);
    bench.choose(tr("Settings.Language"), tr("Language.French"));
    // Spelled out, because the label has to be French now. From here on tr() in this test gives
    // French too, which is how the next clicks still find their buttons.
    EXPECT_TRUE(bench.shows("Langue"));
    bench.click(tr("Settings.ThemeDark"));
    bench.frame();
    EXPECT_TRUE(bench.context.dark());
    bench.click(tr("Settings.ReopenLastVideo"));
    auto const stored = bench.stored();
    EXPECT_EQ(stored.language, "fr");
    EXPECT_EQ(stored.theme, "dark");
    EXPECT_FALSE(stored.reopen_last_video);
}

TEST(Settings, TakeOverTheOlderEditionsOnceMore) {
    Bench bench;
    bench.settings.volume = 30;
    bench.settings.presets = {{"Mine", "-c copy"}};
    bench.settings.onboarding_seen = true;
    auto const folder = core::paths::old_version_folders().front();
    fs::create_directories(folder);
    // Stands for the settings of an older edition. It names a language and a volume but no
    // presets, so the checks below can tell what is taken over from what is kept.
    std::ofstream(folder / "config.json") << R"({"Language": "es", "Volume": 60})";
    bench.open(Tab::General);
    bench.click(tr("Settings.ReimportLegacy"));
    bench.frame();
    ASSERT_TRUE(bench.shows(tr("Settings.ReimportQuestion")));
    // Escape must close the question alone and leave the page behind it open.
    bench.key(Key::Escape);
    bench.frame();
    EXPECT_TRUE(bench.shows(tr("Settings.Title"))) << "the key was for the question";

    bench.click(tr("Settings.ReimportLegacy"));
    bench.frame();
    // Tab moves the focus to the button that agrees, and Enter presses it.
    bench.key(Key::Tab);
    bench.key(Key::Enter);
    bench.frame();
    // The imported language already holds when the message appears, so its Spanish text is asked
    // for by name.
    EXPECT_TRUE(bench.shows(core::i18n::tr(core::i18n::Lang::Es, "Settings.ReimportDone")));
    auto const stored = bench.stored();
    EXPECT_EQ(stored.language, "es");
    // The file's 60 replaces the 30 set above, while the preset and the onboarding mark, which the
    // file does not mention, survive.
    EXPECT_EQ(stored.volume, 60);
    EXPECT_TRUE(stored.onboarding_seen);
    EXPECT_EQ(stored.presets.size(), 1);
    // An old folder left behind would be found by later tests as well.
    fs::remove_all(folder);
}

TEST(Settings, ListTheProvidersModelsAndTestTheConnection) {
    aiselkwin_tests::HttpServer server;
    Bench bench;
    bench.services.provider_address = server.url("/v1");
    bench.open(Tab::Provider);
    // The key is fetched in the background, and the connection test is to run with it in the
    // field.
    bench.until([&] { return bench.key_is_there(); });
    // Each status has a message of its own, so a wait cannot be met by the message of the round
    // before. 500 has no special wording and falls to the general one with the reason filled in.
    struct {
        int status;
        std::string said;
    } const refusals[] = {
        {401, std::string(tr("Settings.InvalidApiKey"))},
        {429, std::string(tr("Settings.ProbeRateLimited"))},
        {500, core::i18n::tr_args("Settings.ProbeFailedBecause", {"the provider failed (HTTP 500)"})}};
    for (auto const& [status, said] : refusals) {
        server.answer("/v1/models", {.status = status});
        bench.click(tr("Settings.TestConnection"));
        bench.until([&] { return bench.shows(said); });
    }
    server.answer("/v1/models", {.body = R"({"data": [{"id": "model-a"}]})"});
    bench.click(tr("Settings.TestConnection"));
    bench.until([&] { return bench.shows(core::i18n::tr_args("Settings.ProbeOk", {"1"})); });
    // The connection test has filled the list as well: model-a can be chosen before Fetch is ever
    // pressed.
    bench.choose(tr("Settings.ModelLabel"), "model-a");
    // Fetch brings a new list, and model-b, which was not in the first one, can then be chosen.
    server.answer("/v1/models", {.body = R"({"data": [{"id": "model-b"}, {"id": "model-a"}]})"});
    bench.click(tr("Settings.Fetch"));
    bench.until([&] { return bench.shows(core::i18n::tr_args("Settings.FoundModels", {"2"})); });
    bench.choose(tr("Settings.ModelLabel"), "model-b");
    bench.click(tr("Settings.Save"));
    EXPECT_EQ(bench.stored().provider_models.at("openai"), "model-b");
}

TEST(Settings, AskNobodyOnceTheyAreClosed) {
    aiselkwin_tests::HttpServer server;
    aiselkwin_tests::Gate gone;
    // The server holds its answer back until the client hangs up, then opens the gate. The lambda
    // has a copy of the gate, and the copies share one state, so the wait below sees it.
    server.script("/v1/models", [gone](auto& exchange) {
        exchange.wait_until_client_leaves();
        gone.open();
    });
    Bench bench;
    bench.services.provider_address = server.url("/v1");
    bench.open(Tab::Provider);
    bench.until([&] { return bench.key_is_there(); });
    bench.click(tr("Settings.Fetch"));
    // The request must be under way before the page closes, or there would be nothing to break
    // off.
    server.wait_for_requests(1);
    auto const closing = std::chrono::steady_clock::now();
    bench.click(tr("Settings.Close"));
    gone.wait();
    // Tells a request broken off by closing from one that merely ran into its own time limit.
    EXPECT_LT(std::chrono::steady_clock::now() - closing, std::chrono::seconds(20)) << "it gave up by itself";
    bench.app->open_settings(Tab::Provider);
    bench.frame();
    EXPECT_FALSE(bench.shows(tr("Settings.FetchingModels")));
}

TEST(Settings, RefuseAnAddressThatLeadsNowhere) {
    Bench bench;
    bench.settings.active_provider = "ollama";
    bench.open(Tab::Provider);
    bench.write(tr("Settings.OllamaUrl"), "localhost:11434");
    bench.click(tr("Settings.Save"));
    bench.frame();
    EXPECT_TRUE(bench.shows(tr("Settings.InvalidUrl")));
    // The complaint goes as soon as the address is mended, before the next Save. The slash at the
    // end is dropped when it is stored.
    bench.write(tr("Settings.OllamaUrl"), "http://localhost:11435/");
    bench.frame();
    EXPECT_FALSE(bench.shows(tr("Settings.InvalidUrl")));
    bench.click(tr("Settings.Save"));
    EXPECT_EQ(bench.stored().ollama_base_url, "http://localhost:11435");
}

TEST(Settings, AreNotHeldUpByAnAddressThatNobodySees) {
    Bench bench;
    bench.settings.active_provider = "ollama";
    bench.settings.ollama_base_url = "http://localhost:11435";
    bench.open(Tab::Provider);
    // With OpenAI chosen this field is out of sight, so its bad content must neither block Save
    // nor be stored: the old address stays.
    bench.write(tr("Settings.OllamaUrl"), "nowhere");
    bench.choose(tr("Settings.ProviderLabel"), "OpenAI");
    bench.click(tr("Settings.Save"));
    auto const stored = bench.stored();
    EXPECT_EQ(stored.active_provider, "openai");
    EXPECT_EQ(stored.ollama_base_url, "http://localhost:11435");
}

TEST(Updates, AreNoTopicWhereNobodyCanBeAsked) {
    Bench bench;
    bench.services.update_service = "";
    bench.open(Tab::About);
    // Shows that the tab has been painted, so the missing button below means something.
    EXPECT_TRUE(bench.shows(tr("About.LicensesSection")));
    EXPECT_FALSE(bench.shows(tr("About.Check")));
}

TEST(Updates, AreOfferedWhereTheUserAskedAndOverTheMainPage) {
    aiselkwin_tests::HttpServer server;
    server.answer("/api/updatecheck", {.status = 500});
    Bench bench;
    bench.services.update_service = server.url("");
    bench.settings.update_dismissed_version = "3.0";
    bench.open(Tab::About);
    bench.click(tr("About.Check"));
    bench.until([&] { return bench.shows(tr("About.CheckFailed")); });

    auto const answer = [&](std::string_view version) {
        // Doubled braces come out of fmt as single ones. The \n is for the JSON reader: in a raw
        // string it stays two characters until the reply is parsed.
        server.answer("/api/updatecheck",
                      {.body = fmt::format(R"({{"latestVersion": "{}", "updateAvailable": true,
                          "blogPageUrl": "{}/news",
                           "changelog": {{"version": "{}", "text": "Faster.\nNicer."}}}})",
                                           version, core::addresses::maker_site, version)});
    };
    auto const check = [&](std::string_view version) {
        answer(version);
        bench.click(tr("About.Check"));
        bench.until([&] { return bench.shows(core::i18n::tr_args("Update.Available", {version})); });
    };
    // 3.0 is the version the user has dismissed. The About tab still announces it, since the user
    // asked there, but the main page keeps quiet.
    check("3.0");
    bench.click(tr("Settings.Close"));
    bench.frame();
    EXPECT_FALSE(bench.shows(core::i18n::tr_args("Update.Available", {"3.0"}))) << "the user ignores it";

    bench.app->open_settings(Tab::About);
    bench.frame();
    // 3.1 is not the dismissed version, so it is offered over the main page too, at first with one
    // line of the notes.
    check("3.1");
    bench.click(tr("Settings.Close"));
    bench.frame();
    EXPECT_TRUE(bench.shows("Faster."));
    bench.click(tr("Update.See"));
    EXPECT_TRUE(bench.asked<gui::OpenLink>());
    bench.click(tr("Update.ShowNotes"));
    bench.frame();
    EXPECT_TRUE(bench.shows("Faster.\nNicer."));
    // Ignoring replaces the 3.0 on record with 3.1 and takes the offer away.
    bench.click(tr("Update.Ignore"));
    bench.frame();
    EXPECT_FALSE(bench.shows(tr("Update.Ignore")));
    auto const stored = bench.stored();
    EXPECT_EQ(stored.update_dismissed_version, "3.1");
    EXPECT_TRUE(stored.update_last_checked);
}

// With the session's own keyring.
class Keys : public Bench {
public:
    Keys() { services.chat.turns.keys = store; }
    ~Keys() {
        // Closes the program first, if it is still there, so that no new saving begins during the
        // clean-up.
        if (app) stored();
        services.chat.turns.keys = nullptr;
        // The services have let go of the store above, so a count over 1 means that a background
        // task still holds it. Deleting before that task is done could leave its key in the
        // keyring for the next test.
        while (store.use_count() > 1) // a key may still be on its way to the keyring
            std::this_thread::yield();
        for (auto const& entry : core::providers::catalog::entries())
            (void)store->delete_key(entry.id);
    }
    // The default reason is the locked keyring, so save_and_wait_for() recognises a failure only
    // when that is the cause.
    bool says(std::string_view status, std::string_view reason = tr("Settings.KeyringLocked")) const {
        return shows(core::i18n::tr_args(status, {reason}));
    }
    void save_and_wait_for(std::string_view status) {
        click(tr("Settings.Save"));
        until([&] { return says(status); });
    }
    std::string stored_key(std::string_view provider) const {
        return std::string(store->get_key(provider).value().value_or(core::SecretText()).view());
    }

    std::shared_ptr<core::secrets::KeyStore const> store = std::make_shared<core::secrets::KeyStore const>(
        std::make_unique<core::secrets::CredentialStoreBackend>());
};

TEST(SettingsKeys, AreKeptForEachProviderAndShownAgain) {
    aiselkwin_tests::ProviderServer server;
    Keys bench;
    bench.services.provider_address = server.provider("openai").base_url;
    bench.open(Tab::Provider);
    // The blanks around a key are cut off: " sk-one " is stored as "sk-one".
    bench.write(tr("Settings.ApiKey"), " sk-one ");
    // The key typed for OpenAI is not saved yet. It must outlast the change of provider, as one
    // Save stores both keys.
    bench.choose(tr("Settings.ProviderLabel"), "Anthropic");
    bench.write(tr("Settings.ApiKey"), "sk-two");
    bench.write(tr("Settings.CustomModelHint"), "some-model");
    bench.save_and_wait_for("Settings.Saved");
    EXPECT_EQ(bench.stored_key("openai"), "sk-one");
    EXPECT_EQ(bench.stored_key("anthropic"), "sk-two");
    EXPECT_EQ(bench.app->settings().active_provider, "anthropic");
    EXPECT_EQ(bench.app->settings().provider_models.at("anthropic"), "some-model");

    // Read back from the keyring: whoever is asked for models gets it.
    bench.click(tr("Settings.Close"));
    bench.frame();
    bench.app->open_settings(Tab::Provider);
    bench.frame();
    bench.choose(tr("Settings.ProviderLabel"), "OpenAI");
    bench.until([&] { return bench.key_is_there(); });
    bench.click(tr("Settings.TestConnection"));
    bench.until([&] { return !server.requests().empty(); });
    ASSERT_FALSE(server.requests().empty());
    EXPECT_EQ(server.requests().front().header("authorization"), "Bearer sk-one");

    // Nothing is left of a single blank once it is trimmed, and saving that deletes the key. The
    // other provider's key is not touched.
    bench.write(tr("Settings.ApiKey"), " ");
    bench.save_and_wait_for("Settings.Saved");
    EXPECT_EQ(bench.stored_key("openai"), "") << "an emptied field takes the key away";
    EXPECT_EQ(bench.stored_key("anthropic"), "sk-two");
}

// The model may choose another one while the user types.
TEST(SettingsKeys, StayWithTheProviderThatTheyAreTypedFor) {
    aiselkwin_tests::ProviderServer server;
    Keys bench;
    ASSERT_TRUE(bench.store->set_key("openai", core::SecretText("sk-old")));
    bench.services.provider_address = server.provider("openai").base_url;
    bench.settings.provider_models["openai"] = "model-1";
    // Takes two answers: the first calls the command, the second closes the turn once the result
    // has gone back to the model. Returns when the setting has changed, though the page is still
    // open.
    auto const choose_anthropic = [&] {
        server.answer(
            {.calls = {{"call-1", "app_command", R"({"command":"set_provider","value":"anthropic"})"}}});
        server.answer({.text = {"Done."}});
        ASSERT_TRUE(bench.app->chat().submit_input("Use Anthropic"));
        bench.until([&] { return bench.app->settings().active_provider == "anthropic"; });
    };
    bench.open(Tab::Provider);
    bench.until([&] { return bench.key_is_there(); });
    bench.write(tr("Settings.ApiKey"), "sk-");
    choose_anthropic();
    // The rest of the key goes into the same field, "sk-" and "new" making "sk-new". It belongs to
    // OpenAI, for whom it was begun, although Anthropic is active by now.
    bench.frame({gui::Typed("new")});
    bench.save_and_wait_for("Settings.Saved");
    EXPECT_EQ(bench.stored_key("openai"), "sk-new");
    EXPECT_EQ(bench.stored_key("anthropic"), "");
    EXPECT_EQ(bench.app->settings().active_provider, "openai") << "as the tab shows it";

    // This tab has a key field for OpenAI as well, but no choice of provider, so saving here
    // leaves the model's choice alone.
    bench.click(tr("Settings.TabTranscription"));
    bench.frame();
    bench.write(tr("Settings.ApiKey"), "sk-newer");
    choose_anthropic();
    bench.save_and_wait_for("Settings.Saved");
    EXPECT_EQ(bench.stored_key("openai"), "sk-newer");
    EXPECT_EQ(bench.app->settings().active_provider, "anthropic") << "this tab says nothing of it";
}

TEST(SettingsKeys, ThatAreNotStoredAreNotForgottenEither) {
    Keys bench;
    bench.open(Tab::Provider);
    bench.write(tr("Settings.ApiKey"), "sk-one");
    {
        // The keyring is locked up to the end of this block.
        aiselkwin_tests::LockedKeyring const locked;
        bench.save_and_wait_for("Settings.KeyNotSaved");
        bench.save_and_wait_for("Settings.KeyNotSaved");
        bench.click(tr("Settings.Close"));
        bench.frame();
        EXPECT_FALSE(bench.says("Settings.KeyNotSaved")) << "it was told";
        bench.app->open_settings(Tab::Provider);
        bench.frame();
        bench.write(tr("Settings.ApiKey"), "sk-two");
        // Both places are read beforehand, because the two clicks go into one frame and nothing is
        // painted between them.
        auto const save = bench.context.last().named(tr("Settings.Save"))->rect.centre();
        auto const close = bench.context.last().named(tr("Settings.Close"))->rect.centre();
        bench.frame({gui::PointerPressed{save}, gui::PointerReleased{save}, // before the keyring can answer
                     gui::PointerPressed{close}, gui::PointerReleased{close}});
        // The page is closed when the refusal arrives, so it has to be told over the main page.
        // Above, where the page had already told it, it was not repeated.
        bench.until([&] { return bench.says("Settings.KeyNotSaved"); });
        bench.app->open_settings(Tab::Provider);
        bench.frame();
        bench.write(tr("Settings.ApiKey"), "sk-three");
        bench.save_and_wait_for("Settings.KeyNotSaved");
    }
    // Nothing is typed again: the key refused in the block is still in the field and is stored
    // now.
    bench.save_and_wait_for("Settings.Saved");
    EXPECT_EQ(bench.stored_key("openai"), "sk-three");
}

TEST(SettingsKeys, ThatNoKeyringTakesAreReported) {
    for (bool const absent : {true, false}) {
        Keys bench;
        // Without any store the key itself is short enough, so the reason can only be the keyring.
        // In the other round the store is there and the 2000 characters are too many for it.
        if (absent) bench.services.chat.turns.keys = nullptr;
        bench.open(Tab::Provider);
        // Which is more than it takes.
        bench.write(tr("Settings.ApiKey"), std::string(absent ? 10 : 2000, 'k'));
        bench.click(tr("Settings.Save"));
        std::string_view const reason =
            absent ? tr("Settings.KeyringLocked") : "a name or the key is too long for this keyring";
        bench.until([&] { return bench.says("Settings.KeyNotSaved", reason); });
    }
}

TEST(SettingsKeys, WaitForAKeyringThatAsksItsOwner) {
    aiselkwin_tests::KeyringDialog dialog;
    Keys bench;
    dialog.answer_next("pw");
    ASSERT_TRUE(bench.store->set_key("openai", core::SecretText("sk-old"), core::secrets::Prompt::Allowed));
    dialog.lock();
    // Meant for the dialog that the Provider tab brings up. The General tab must not use it up, as
    // was_shown() checks.
    dialog.dismiss_next();
    bench.open(Tab::General);
    bench.frame();
    EXPECT_FALSE(dialog.was_shown()) << "nobody looks at a key";
    bench.click(tr("Settings.TabProvider"));
    bench.frame();
    bench.until([&] { return bench.shows(tr("Settings.KeyUnavailable")); });
    EXPECT_TRUE(dialog.was_shown());
    // Saving asks once more, and this dialog needs an answer of its own.
    dialog.dismiss_next();
    bench.write(tr("Settings.ApiKey"), "sk-one");
    bench.save_and_wait_for("Settings.KeyNotSaved");
    dialog.answer_next("pw");
    // A second Save with the right password is enough, as the typed key has stayed in the field.
    bench.save_and_wait_for("Settings.Saved");
    EXPECT_EQ(bench.stored_key("openai"), "sk-one");
}

TEST(SettingsKeys, NeverHoldTheWindowUp) {
    Keys bench;
    // The limit on how long closing waits for a key that is still being saved.
    bench.services.longest_saving = std::chrono::seconds(1);
    aiselkwin_tests::LogLines lines;
    aiselkwin_tests::SilentKeyring const silent; // given up after five seconds
    auto const start = std::chrono::steady_clock::now();
    bench.open(Tab::Provider);
    bench.write(tr("Settings.ApiKey"), "sk-typed");
    bench.click(tr("Settings.Save"));
    bench.frame();
    // Less time than the keyring takes to be given up, so neither opening the page nor saving has
    // waited for it.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    EXPECT_TRUE(bench.shows(tr("Settings.Saving")));
    auto const closing = std::chrono::steady_clock::now();
    bench.stored();
    // Closing does wait, for the full second set above, and then gives the key up with a line in
    // the log.
    EXPECT_GE(std::chrono::steady_clock::now() - closing, std::chrono::seconds(1))
        << "the key may still get there";
    EXPECT_THAT(lines.take(), testing::Contains(testing::HasSubstr("a key was not stored in time")));
}

} // namespace
} // namespace AiSelkwin::ui::settings
