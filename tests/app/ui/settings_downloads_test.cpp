// What is downloaded for the user: a speech model, the local model server and ffmpeg, from publishers that
// the test plays.

#include "app/ui/look/theme.h"
#include "app/ui/settings/ffmpeg_setup.h"
#include "app/ui/settings/local_server.h"
#include "app/ui/settings/transcription_tab.h"
#include "core/i18n.h"
#include "core/paths.h"
#include "core/sha256.h"
#include "tests/support/ffmpeg_build.h"
#include "tests/support/http_server.h"
#include "tests/support/live_screen.h"
#include "tests/support/temporary_folder.h"

#include <fstream>

namespace AiSelkwin::ui::settings {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::Exchange;
using aiselkwin_tests::HttpServer;
using core::i18n::tr;
using core::i18n::tr_args;

std::string sum_of(std::string_view text) {
    core::Sha256 hash;
    hash.add(text);
    return hash.finish();
}

// Offers one speech model from a server of its own. The members build on each other in the order
// they are declared: the content gives the sum, the server gives the address, both go into the
// model, and the tab takes the model and the key field.
struct SpeechModels : testing::Test {
    SpeechModels() {
        screen.draw = [this](gui::Ui& ui) {
            theme::install_tokens(ui.context(), false);
            tab.take_in();
            tab.show(ui);
        };
        core::settings::Settings settings;
        settings.whisper_folder = folder.path();
        settings.active_provider = "anthropic"; // which cannot transcribe
        tab.open(settings);
        screen.frame();
    }
    std::string content = std::string(200'000, 'm');
    HttpServer server;
    aiselkwin_tests::TemporaryFolder folder;
    std::string sum = sum_of(content);
    std::string address = server.url("/model");
    // Size and sum are those of the content above, so a download passes only if the server sends
    // exactly that.
    core::whisper::WhisperModel const models[1] = {{"base", "ggml-base.bin", content.size(), sum, address}};
    test::LiveScreen screen;
    ApiKeys keys{nullptr, screen.context.wake()};
    KeyField key{keys};
    TranscriptionTab tab{key, screen.context.wake(), models};
};

TEST_F(SpeechModels, AreDownloadedWithAProgressThatCanBeCancelled) {
    // Holds back the second half of the answer, so the progress stays at 100,000 of 200,000 bytes,
    // which is 50 percent, until the test has seen it.
    aiselkwin_tests::Gate half;
    server.script("/model", [this, half](Exchange& exchange) {
        exchange.begin(200, {{"content-length", std::to_string(content.size())}});
        exchange.send(content.substr(0, 100'000));
        exchange.wait_for(half);
        exchange.send(content.substr(100'000));
    });
    screen.click(tr("Settings.Download"));
    screen.until([&] { return screen.shows("base 50 %"); });
    screen.click(tr("Settings.CancelDownload"));
    screen.frame();
    screen.frame();
    EXPECT_TRUE(screen.shows(fmt::format("base: {}", tr("Settings.ModelAbsent"))));

    // Opened before the second download, whose answer would otherwise stop halfway as well.
    half.open();
    screen.click(tr("Settings.Download"));
    screen.until([&] { return screen.shows(tr_args("Settings.Downloaded", {"base"})); });
    EXPECT_EQ(fs::file_size(folder.path() / "ggml-base.bin"), content.size());
}

TEST_F(SpeechModels, ThatAreNotWhatTheyShouldBeAreNotKept) {
    // The length is right, so it is left to the checksum to tell the difference.
    server.answer("/model", {.body = std::string(content.size(), 'x')});
    screen.click(tr("Settings.Download"));
    screen.until([&] { return screen.shows(tr("Settings.DownloadFailed")); });
    // An empty folder also means that no partial file stays behind.
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST_F(SpeechModels, AreSaidToBeOfNoUseToAnFfmpegWithoutTheFilter) {
    auto const line = tr("Settings.ModelsOfNoUse");
    auto const below = [&] {
        return screen.context.last().named(tr("Settings.TranscribeLanguage"))->rect.top;
    };
    float const was = below();
    // Makes a shell program that stands in for ffmpeg: a call with -filters runs the given
    // command, and other calls go on to the real one.
    auto const lists = [&](std::string_view name, std::string_view filters) {
        return folder.program(
            name, fmt::format(R"(case "$*" in *-filters*) {};; *) exec ffmpeg "$@";; esac)", filters));
    };
    // The first program drops the lines that name whisper and the second adds one, so the outcome
    // does not depend on what the installed ffmpeg can do.
    tab.look_at(lists("plain", R"(ffmpeg "$@" | grep -v whisper)"));
    screen.until([&] { return screen.shows(line); });
    // The control below keeps its place when the line appears, so its room must be there
    // beforehand.
    EXPECT_EQ(below(), was) << "nothing moves under the pointer";
    tab.look_at(lists("listens", R"(ffmpeg "$@"; echo " ... whisper A->A Recognise speech")"));
    screen.until([&] { return !screen.shows(line); });
}

// Whatever answers the conversation: the sound goes to the service that the user names.
TEST_F(SpeechModels, AreNotNeededWhereTheUserAllowsACloudService) {
    auto const consent = [](std::string_view name) { return tr_args("Settings.CloudConsent", {name}); };
    // Writes the tab into fresh settings, so the answer is what would be saved now.
    auto const allowed = [&] {
        core::settings::Settings settings;
        tab.write_to(settings);
        return settings.cloud_transcribe_provider;
    };
    EXPECT_EQ(allowed(), std::nullopt);
    screen.click(consent("Groq"));
    EXPECT_EQ(allowed(), "groq");
    screen.click(tr("Settings.CloudService"));
    screen.frame();
    screen.click("OpenAI");
    screen.frame();
    // Consent belongs to one service. Choosing another drops it until the user agrees again.
    EXPECT_EQ(allowed(), std::nullopt) << "nobody agreed to this one";
    screen.click(consent("OpenAI"));
    EXPECT_EQ(allowed(), "openai");

    core::settings::Settings stored;
    // The spaces around a stored name are cut off when it is read.
    stored.cloud_transcribe_provider = " openai ";
    tab.open(stored);
    EXPECT_EQ(allowed(), "openai");
    // Without a stored consent, the provider of the conversation only decides which service is
    // suggested. Nothing is allowed by that alone.
    stored.cloud_transcribe_provider.reset();
    stored.active_provider = "openai";
    tab.open(stored);
    screen.frame();
    EXPECT_TRUE(screen.shows(consent("OpenAI"))) << "the user has its key";
    EXPECT_EQ(allowed(), std::nullopt);
}

// It installs a server that notes that it was started.
constexpr std::string_view installer = R"(
mkdir -p "$HOME/.local/bin"
printf '#!/bin/sh\ntouch "$HOME/serving"\nexec sleep 600\n' >"$HOME/.local/bin/ollama"
chmod +x "$HOME/.local/bin/ollama"
)";

// Plays both the publisher of the install script and the model server. The script installs a
// program that leaves a file named serving when it is started, and the server answers with success
// only once that file exists, so it seems to come up through the installation.
struct LocalServerCard : testing::Test {
    void SetUp() override {
        // What an earlier test installed has to go first, or the check below would take it for a
        // server of the machine and skip the test.
        fs::remove(home / ".local/bin/ollama");
        fs::remove(home / "serving");
        if (core::providers::ollama_setup::find_ollama())
            GTEST_SKIP() << "this machine has a local model server of its own";
        publish(installer);
        server.script("/", [this](Exchange& exchange) {
            exchange.answer({.status = fs::exists(home / "serving") ? 200 : 503});
        });
        server.answer("/api/pull", {.body = R"({"status":"success"})"});
        screen.draw = [this](gui::Ui& ui) {
            theme::install_tokens(ui.context(), false);
            card.take_in();
            gui::Ui area = ui.child(ui.rest(), "card");
            card.show(area, wanted);
            card.ask(ui, wanted);
        };
        screen.frame();
    }
    // Script and checksum list are replaced together, so that they match. The list has the form of
    // sha256sum: the sum, two spaces and the file name.
    void publish(std::string_view script) {
        publisher.answer("/install.sh", {.body = std::string(script)});
        publisher.answer("/sums", {.body = sum_of(script) + "  ./install.sh\n"});
    }
    // Goes through the card as a user does: check, see that nothing is installed, ask for the
    // installation and confirm it.
    void install() {
        card.open();
        screen.frame();
        screen.click(tr("Ollama.Check"));
        screen.until([&] { return screen.shows(tr("Ollama.NotInstalled")); });
        for (auto const& text : screen.context.last().texts)
            EXPECT_FALSE(text.text.contains("failed")) << text.text; // nobody wanted more than to know
        screen.click(tr("Ollama.Install"));
        // Draws the question that the click brought up, so that Tab and Enter can reach and press
        // a button in it.
        screen.frame();
        screen.frame({gui::KeyPressed{gui::Key::Tab}});
        screen.frame({gui::KeyPressed{gui::Key::Enter}});
    }
    fs::path home = core::paths::home_folder().value();
    HttpServer publisher, server;
    test::LiveScreen screen;
    // Read again in each frame, so a test can change the model while the card is in use.
    LocalServer::Wanted wanted{server.url(), "llama3.2"};
    LocalServer card{screen.context.wake(), [this] {
                         return LocalServer::InstallPlan{.script_address = publisher.url("/install.sh"),
                                                         .checksum_list_address = publisher.url("/sums"),
                                                         .redirect_hosts = {},
                                                         .phase = {}};
                     }};
};

TEST_F(LocalServerCard, InstallsStartsAndFillsTheServer) {
    install();
    // One confirmation leads through the whole chain: the script is fetched and checked, the
    // program is started, and the model is pulled once the server answers.
    screen.until([&] { return screen.shows(tr_args("Ollama.ModelReady", {"llama3.2"})); });
    EXPECT_TRUE(screen.shows(tr("Ollama.Running")));
    wanted.model = "gpt-4o"; // what was chosen since is not what was fetched
    screen.frame();
    EXPECT_TRUE(screen.shows(tr_args("Ollama.ModelReady", {"llama3.2"})));
}

TEST_F(LocalServerCard, SaysWhyNothingWasInstalled) {
    // The list now names the sum of another text, so the script is refused before it runs and no
    // program appears.
    publisher.answer("/sums", {.body = sum_of("something else") + "  ./install.sh\n"});
    install();
    screen.until([&] { return screen.shows(tr("Ollama.ChecksumRefused")); });
    EXPECT_FALSE(fs::exists(home / ".local/bin/ollama"));
    // This time the sum fits and the script runs, but it fails. What it wrote to its error output
    // decides which text is shown.
    publish("echo 'sudo: a password is required' >&2; exit 1");
    install();
    screen.until([&] { return screen.shows(tr("Ollama.NeedsAdministrator")); });
    screen.click(tr("Ollama.DownloadPage"));
    EXPECT_TRUE(screen.asked<gui::OpenLink>());
}

// In a container, or on another machine.
TEST_F(LocalServerCard, SaysWhyAServerWithoutAProgramHereHasNoModel) {
    // The server answers from the start although no program is installed here, so the card finds
    // it ready and offers the model without an installation.
    server.answer("/", {});
    server.answer("/api/pull", {.body = R"({"error":"pull model manifest: file does not exist"})"});
    screen.click(tr("Ollama.Check"));
    screen.until([&] { return screen.shows(tr("Ollama.ServiceReady")); });
    screen.click(tr("Ollama.PullModel"));
    // The server's long message is shown as a short reason.
    screen.until([&] { return screen.shows(tr_args("Ollama.PullFailed", {"llama3.2", "model not found"})); });
    EXPECT_TRUE(screen.shows(tr("Ollama.Running")));
    // The button is back after the failure, so the user can try again.
    EXPECT_TRUE(screen.shows(tr("Ollama.PullModel")));
}

TEST_F(LocalServerCard, CanBeCancelledUntilTheInstallerRuns) {
    // Sends one of the 100 bytes it announced and then waits for the client to leave, so the
    // download cannot end by itself and must be cancelled.
    publisher.script("/install.sh", [](Exchange& exchange) {
        exchange.begin(200, {{"content-length", "100"}});
        exchange.send("#");
        exchange.wait_until_client_leaves();
    });
    install();
    screen.until([&] { return screen.shows(tr("Settings.CancelDownload")); });
    screen.click(tr("Settings.CancelDownload"));
    screen.until([&] { return screen.shows(tr("Ollama.NotInstalled")); });

    // As long as the tests.
    publish("touch $HOME/installing; while [ -e $HOME/installing ]; do sleep 0.1; done");
    install();
    // The installer is running by now and ends only when its file is gone, so there is nothing
    // left to cancel.
    screen.until([&] { return screen.shows(tr("Ollama.NoCancel")); });
    EXPECT_FALSE(screen.shows(tr("Settings.CancelDownload")));
    auto const now = std::chrono::steady_clock::now();
    card.finish_by(now + std::chrono::milliseconds(300));
    // With the installer still at work, the call has to use up its 300 milliseconds before it
    // returns.
    EXPECT_GE(std::chrono::steady_clock::now() - now, std::chrono::milliseconds(300));
}

// Serves a packed ffmpeg build and shows the setup panel for it. The installed copy lies in the
// data folder, which outlasts a test, so it is removed before and after each one.
class FfmpegPanel : public testing::Test {
protected:
    FfmpegPanel() {
        server.answer("/build", {.body = aiselkwin_tests::packed_ffmpeg()});
        fs::remove_all(*core::paths::data_folder() / "ffmpeg");
        screen.draw = [this](gui::Ui& ui) {
            theme::install_tokens(ui.context(), false);
            setup.take_in();
            show_ffmpeg_setup(ui, setup, wishes);
        };
    }
    ~FfmpegPanel() { fs::remove_all(*core::paths::data_folder() / "ffmpeg"); }
    // Starts a search in the given folder. A failure text, if there is one, is passed along for
    // the panel to show.
    void search(fs::path const& where, std::optional<std::string> failure = {}) {
        setup.start_locate({.settings_folder = where}, {}, std::move(failure));
    }

    HttpServer server;
    std::optional<std::string> address = server.url("/build"); // none: there is no build for this system
    test::LiveScreen screen;
    session::Wishes wishes;
    // The callback reads the address each time it is asked, so a test can withdraw the build or
    // bring it back while the panel is in use.
    session::Ffmpeg setup{
        screen.context.wake(), wishes,
        [this]() -> std::expected<session::Ffmpeg::PinnedBuild, core::ffmpeg::download::NoPinnedBuild> {
            if (!address) return std::unexpected(core::ffmpeg::download::NoPinnedBuild{});
            return aiselkwin_tests::pinned_ffmpeg(*address);
        }};
};

TEST_F(FfmpegPanel, DownloadsItselfOnceAndFindsWhatItInstalled) {
    search("/nowhere");
    // Nothing is clicked: the search that found nothing starts the download, and the build is
    // located after it was installed.
    screen.until([&] { return setup.location(); });
    EXPECT_EQ(setup.location()->version, "new");
}

TEST_F(FfmpegPanel, LeavesACancelledDownloadToTheUser) {
    // Begins an answer and never ends it, so the download lasts until the user cancels.
    server.script("/build", [](Exchange& exchange) {
        exchange.begin();
        exchange.wait_until_client_leaves();
    });
    search("/nowhere");
    screen.until([&] { return screen.shows(tr("FfmpegSetup.Cancel")); });
    screen.click(tr("FfmpegSetup.Cancel"));
    screen.until([&] { return screen.shows(tr("FfmpegSetup.Download")); });
    screen.frame();
    // The extra frame gives the panel a chance to start again by itself, which it must not do
    // after a cancel.
    EXPECT_FALSE(setup.downloaded());
    server.answer("/build", {.status = 404});
    screen.click(tr("FfmpegSetup.Download"));
    screen.until([&] { return screen.shows(tr("FfmpegSetup.DownloadFailed")); });
    EXPECT_FALSE(setup.location());
}

TEST_F(FfmpegPanel, SaysWhereThereIsNothingToDownloadOrToFind) {
    // Without a build for this system the panel says so and offers no download.
    address.reset();
    search("/nowhere");
    screen.until([&] { return screen.shows(tr("FfmpegSetup.NoBuild")); });
    EXPECT_FALSE(screen.shows(tr("FfmpegSetup.Download")));
    search("/nowhere", "not there");
    screen.until([&] { return screen.shows("not there"); });
    // A build is available again, but the search came with a failure text, so no download starts
    // by itself.
    address = server.url("/build");
    screen.frame();
    EXPECT_FALSE(setup.downloaded()) << "the user looks after it";
    screen.click(tr("FfmpegSetup.ChooseFolder"));
    // This is the first time the test takes the wishes, so choosing a folder is the single one
    // made since the start.
    EXPECT_EQ(wishes.take().size(), 1);
}

} // namespace
} // namespace AiSelkwin::ui::settings
