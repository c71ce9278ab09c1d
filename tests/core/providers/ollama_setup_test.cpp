/*
 * Sets up a local model server from start to end: it downloads an installer and its checksum list
 * from one HTTP server, runs the script as a real process, waits until a second HTTP server
 * answers and pulls a model from it. The installed program is a small shell script that writes the
 * file "serving", and the second server answers 503 until that file exists, so "the service is up"
 * depends on a process that really runs. The fixture records each status as text and lets a test
 * act from within the status callback. Cancellation comes by two ways, the stop flag and the
 * install phase, and tests put both at chosen moments.
 */
#include "core/providers/ollama_setup.h"

#include "core/base/result.h"
#include "core/paths.h"
#include "core/providers/ollama_setup/install.h"
#include "core/providers/ollama_setup/private_folder.h"
#include "core/sha256.h"
#include "tests/support/http_server.h"
#include "tests/support/temporary_folder.h"

#include <csignal>
#include <cstdlib>
#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::providers::ollama_setup {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::Exchange;
using aiselkwin_tests::HttpServer;
using testing::ElementsAre;
using testing::HasSubstr;

std::string sum_of(std::string_view text) {
    Sha256 hash;
    hash.add(text);
    return hash.finish();
}

// Numbers that are absent are written as 0, so "success 0/0" stands for a line without any.
std::string name_of(OllamaSetupStatus const& status) {
    return match(
        status, [](Checking) { return std::string("checking"); },
        [](Downloading const& s) { return fmt::format("downloaded {}/{}", s.received, s.total.value_or(0)); },
        [](Installing) { return std::string("installing"); },
        [](WaitingForService) { return std::string("waiting"); },
        [](Pulling const& s) {
            return fmt::format("{} {}/{}", s.status, s.completed.value_or(0), s.total.value_or(0));
        });
}

// It installs a server that notes its process and then runs until it is ended.
constexpr std::string_view installer = R"(
touch "$HOME/installed"
mkdir -p "$HOME/.local/bin"
printf '#!/bin/sh\necho $$ >"$HOME/starting"\nmv "$HOME/starting" "$HOME/serving"\nexec sleep 600\n' \
    >"$HOME/.local/bin/ollama"
chmod +x "$HOME/.local/bin/ollama"
)";

// The home folder outlives a single test, so what one run installed has to be cleared before the
// next one begins.
class LocalServer : public testing::Test {
protected:
    void SetUp() override {
        fs::remove(home / ".local/bin/ollama");
        fs::remove(home / "installed");
        fs::remove(home / "serving");
        fs::create_directories(temporary);
        // Temporary folders land inside the home folder, where a test can check that an
        // installation leaves nothing behind.
        setenv("TMPDIR", temporary.c_str(), 1);
        // Asked only after the script's own ollama was removed, so a hit belongs to the machine
        // and the installation would not be what is tested.
        if (find_ollama()) GTEST_SKIP() << "this machine has a local model server of its own";
        publish(installer, sum_of(installer) + "  ./install.sh\n");
        // The file is looked up at each request, so removing it later makes the server fall silent
        // again.
        server.script("/", [this](Exchange& exchange) {
            exchange.answer({.status = fs::exists(home / "serving") ? 200 : 503});
        });
        // The lines also cover what has to be tolerated: a count of -1, an error that is null, and
        // a last line without a line break.
        server.answer("/api/pull", {.body = "{\"status\":\"pulling\",\"completed\":5,\"total\":10}\n"
                                            "{\"status\":\"verifying\",\"completed\":-1,\"error\":null}\n"
                                            "{\"status\":\"success\"}"});
    }
    // Replaces whatever either path did before, including a script that stalls, so it has to be
    // called before a test puts a script of its own on one of them.
    void publish(std::string_view script, std::string list) {
        publisher.answer("/install.sh", {.body = std::string(script)});
        publisher.answer("/sums", {.body = std::move(list)});
    }
    // The plan's phase stays linked to the fixture's: a test can ask after the run whether the
    // installer started, or ask it to cancel during the run.
    OllamaJobRequest request() const {
        return {.address = server.url(),
                .model = "llama3.2",
                .install = InstallPlan{.script_address = publisher.url("/install.sh"),
                                       .checksum_list_address = publisher.url("/sums"),
                                       .redirect_hosts = {},
                                       .phase = phase}};
    }
    std::expected<OllamaJobOutcome, OllamaJobError> set_up(OllamaJobRequest const& wanted) {
        return set_up_local_server(
            wanted,
            [this](OllamaSetupStatus const& status) {
                // Recorded before the hook runs, so the hook is given the status that has just
                // come in.
                seen.push_back(name_of(status));
                if (on_status) on_status(seen.back());
            },
            cancel.get_token());
    }
    bool installed() const { return fs::exists(home / "installed"); }

    fs::path home = paths::home_folder().value();
    fs::path temporary = home / "temporary";
    HttpServer publisher, server;
    InstallPhase phase;
    // Copies share one stop request. Assigning {} begins a new one and leaves earlier copies with
    // the old, which is how an attempt gets a flag that was not stopped yet.
    CancelFlag cancel;
    std::vector<std::string> seen;
    std::function<void(std::string const&)> on_status;
};

TEST_F(LocalServer, IsInstalledStartedAndFilled) {
    auto outcome = set_up(request());
    ASSERT_TRUE(outcome) << text_of(outcome.error());
    EXPECT_TRUE(outcome->answers && outcome->model_pulled && phase.installer_started());
    auto const size = std::to_string(installer.size());
    // The order is part of the check. The count of -1 in the second line is taken as no count,
    // hence "verifying 0/0".
    EXPECT_THAT(seen, ElementsAre("downloaded " + size + "/" + size, "installing", "waiting", "pulling 5/10",
                                  "verifying 0/0", "success 0/0"));
    EXPECT_EQ(server.requests().back().body, R"({"model":"llama3.2","stream":true})");

    // It runs as long as its handle, and a second look finds it running.
    auto const again = set_up({.address = server.url(), .model = {}, .install = {}});
    ASSERT_TRUE(again);
    EXPECT_TRUE(again->answers && !again->serve && !again->model_pulled);
    // The started script writes its own process id and then becomes sleep through exec, which
    // keeps the id. It writes to another name and renames the file, so "serving" is never seen
    // half written.
    auto const process = std::stoi(aiselkwin_tests::read_file(home / "serving"));
    // Signal 0 is not delivered; the call only tells whether the process exists.
    EXPECT_EQ(kill(process, 0), 0);
    outcome->serve.reset();
    // Releasing the handle has to end the process and also collect it, since a process that ended
    // but was not waited for would still be found.
    EXPECT_EQ(kill(process, 0), -1);
    EXPECT_TRUE(fs::is_empty(temporary));
}

TEST_F(LocalServer, IsInstalledOnlyByThePublishedScript) {
    // Each case breaks one link of the chain: a script with another sum, a list that names only
    // another file, a list one byte above 65536, and a script one byte above 4 MiB (4194305
    // against 4194304).
    struct {
        std::string script, list, error;
    } const cases[] = {
        {"touch $HOME/installed", sum_of(installer) + "  install.sh",
         "the file's SHA-256 is " + sum_of("touch $HOME/installed") + ", not the published " +
             sum_of(installer)},
        {std::string(installer), sum_of(installer) + "  other.sh",
         "the published checksum could not be read: the list gives no SHA-256 for install.sh"},
        {std::string(installer), std::string(65537, ' '),
         "the published checksum could not be read: the answer is larger than 65536 bytes"},
        {std::string(4 * 1024 * 1024 + 1, '#'), sum_of(installer) + "  install.sh",
         "the download failed: the answer is larger than 4194304 bytes"},
    };
    for (auto const& c : cases) {
        publish(c.script, c.list);
        auto const outcome = set_up(request());
        ASSERT_FALSE(outcome);
        EXPECT_EQ(text_of(outcome.error()), c.error);
        // One phase serves all cases because the installer must not start in any of them.
        EXPECT_FALSE(installed() || phase.installer_started());
    }
}

TEST_F(LocalServer, LeavesNoFolderOfAnInterruptedInstallation) {
    // Two folders lie side by side: one with a lock file that nobody holds, and one whose
    // PrivateFolder object is still alive. Only the first may go.
    auto const interrupted = temporary / "slkw-ollama-abcdef";
    fs::create_directories(interrupted);
    std::ofstream(interrupted / "lock");
    auto const running = PrivateFolder::make(temporary);
    ASSERT_TRUE(running);
    remove_interrupted_installs(temporary);
    EXPECT_FALSE(fs::exists(interrupted));
    EXPECT_TRUE(fs::exists(running->path()));
}

TEST_F(LocalServer, MayBeReleasedAnewDuringTheDownload) {
    // The first list carries the sum of another script, so the set-up can succeed only by asking
    // for the list a second time after the mismatch. The second list also marks the name with "*".
    publisher.answer_in_turn(
        "/sums", {{.body = sum_of("old") + "  install.sh"}, {.body = sum_of(installer) + " *install.sh"}});
    EXPECT_TRUE(set_up(request()));
    EXPECT_TRUE(installed());
}

TEST_F(LocalServer, TellsWhyItsInstallerFailed) {
    // Written to standard error, in the words of sudo without a terminal; this message is turned
    // into a failure of its own kind instead of being quoted.
    std::string const refused = "echo sudo: a terminal is required to read the password >&2; exit 1";
    // The reason is the last line that is not blank: "Downloading" before it and the empty line
    // after it are both passed over.
    struct {
        std::string script, error;
    } const cases[] = {
        {refused, "the installation needs administrator rights"},
        {"echo Downloading; printf 'ERROR: no such processor\\n\\n'; exit 3",
         "the installer failed: ERROR: no such processor"},
    };
    for (auto const& c : cases) {
        publish(c.script, sum_of(c.script) + "  install.sh");
        // The phase of the case before has already seen its installer start, so each attempt gets
        // a new one.
        phase = {};
        auto const outcome = set_up(request());
        ASSERT_FALSE(outcome);
        EXPECT_EQ(text_of(outcome.error()), c.error);
    }
    // All but a link was done.
    auto const script = std::string(installer) + refused;
    publish(script, sum_of(script) + "  install.sh");
    phase = {};
    // The script ends with status 1, but ollama is in place by then, and that counts more than the
    // exit status.
    EXPECT_TRUE(set_up(request()));
}

TEST_F(LocalServer, CanBeGivenUpUntilTheInstallerRuns) {
    // Cancellation arrives as an exception, apart from the errors in the returned value; a run
    // that returns at all, even with an error, counts as not cancelled.
    auto const is_cancelled = [&] {
        try {
            (void)set_up(request());
            return false;
        } catch (Cancelled const&) {
            return true;
        }
    };
    // With a flag of its own: the script may still be at it when the next attempt begins.
    auto const stop_here = [this] {
        return [flag = cancel](Exchange& exchange) {
            flag.request_stop();
            // The request is held open, so the set-up can get away from it only by giving up and
            // not by receiving an answer.
            exchange.wait_until_client_leaves();
        };
    };
    publisher.script("/sums", stop_here());
    EXPECT_TRUE(is_cancelled());

    cancel = {};
    publish(installer, sum_of(installer) + "  install.sh");
    // After publish, which has just put the list back in order: this time the run gets past the
    // list and stalls at the script.
    publisher.script("/install.sh", stop_here());
    EXPECT_TRUE(is_cancelled());

    cancel = {};
    publish(installer, sum_of(installer) + "  install.sh");
    // Here the stop flag is untouched. The phase alone accepts the request, since the installer
    // has not started, and that ends the run.
    on_status = [&](std::string const&) { EXPECT_TRUE(phase.ask_to_cancel()); };
    EXPECT_TRUE(is_cancelled());
    EXPECT_FALSE(installed());

    // The old phase has already accepted a request to cancel.
    phase = {};
    on_status = [&](std::string const& status) {
        if (status != "installing") return;
        // Once the installer runs, the phase refuses; from then on only the stop flag ends the
        // job.
        EXPECT_FALSE(phase.ask_to_cancel());
        cancel.request_stop(); // the program ends: the installer goes on
    };
    EXPECT_TRUE(is_cancelled());
    // The job was reported as cancelled, yet the file that the script creates is there.
    EXPECT_TRUE(installed());
}

TEST_F(LocalServer, IsEndedWhenTheJobThatStartedItIsCancelled) {
    server.script("/", [this, flag = cancel](Exchange& exchange) {
        // The stop is asked for only once the process exists, and the answer is still 503, so the
        // job is caught while it waits for the service.
        if (fs::exists(home / "serving")) flag.request_stop();
        exchange.answer({.status = 503});
    });
    EXPECT_THROW((void)set_up(request()), Cancelled);
    EXPECT_EQ(kill(std::stoi(aiselkwin_tests::read_file(home / "serving")), 0), -1);

    // Now the server answers at once, so nothing is installed or started and the cancellation
    // falls into the pull.
    server.answer("/", {});
    server.script("/api/pull", [](Exchange& exchange) {
        exchange.begin();
        exchange.send("{\"status\":\"pulling\"}\n");
        // The stream stays open after its first line. That line triggers on_status, which asks for
        // the stop, and only the stop can end the job.
        exchange.wait_until_client_leaves();
    });
    cancel = {};
    on_status = [&](std::string const&) { cancel.request_stop(); };
    EXPECT_THROW((void)set_up({.address = server.url(), .model = "llama3.2", .install = {}}), Cancelled);
}

TEST_F(LocalServer, TellsWhyItHasNoModel) {
    server.answer("/", {});
    // A stream that ends without "success" is an error even though no line reported one. Ollama's
    // message about a missing file becomes "model not found", and "../x" is refused before a
    // request is sent.
    struct {
        std::string model, answer, error;
    } const cases[] = {
        {"x", R"({"status":"pulling manifest"})",
         "unreadable answer: the download's stream ended before its success"},
        {"x", R"({"error":"pull model manifest: file does not exist"})", "model not found"},
        {"x", "<html>\n", "unreadable answer: an unreadable NDJSON stream"},
        {"../x", "", "request not sent: a model name that could change the server's path"},
    };
    for (auto const& c : cases) {
        server.answer("/api/pull", {.body = c.answer});
        auto const outcome = set_up({.address = server.url(), .model = c.model, .install = {}});
        ASSERT_FALSE(outcome);
        EXPECT_EQ(text_of(outcome.error()), c.error);
    }
    // An answer of 404 does not count as a running server, and without an install plan the set-up
    // has nothing else to try.
    server.answer("/", {.status = 404});
    auto const missing = set_up({.address = server.url(), .model = {}, .install = {}});
    EXPECT_EQ(text_of(missing.error()), "Ollama is not installed");
}

TEST_F(LocalServer, IsNotStartedInThePlaceOfAnotherMachines) {
    ASSERT_TRUE(set_up(request()));
    // ollama remains installed while the server falls silent again, so a start would be possible
    // and would leave this file anew.
    fs::remove(home / "serving");
    auto const port = server.url().substr(server.url().rfind(':'));
    // The address leads to the same port of this machine, but in its IPv4-mapped IPv6 form, which
    // the set-up does not take as local.
    auto const outcome = set_up({.address = "http://[::ffff:127.0.0.1]" + port, .model = {}, .install = {}});
    ASSERT_FALSE(outcome);
    EXPECT_TRUE(std::holds_alternative<SilentElsewhere>(outcome.error()));
    EXPECT_FALSE(fs::exists(home / "serving"));
}

TEST(ChecksumList, GivesOnlyASumThatIsBeyondDoubt) {
    std::string const sum(64, 'a'), upper(64, 'A'), other(64, 'b');
    // Hex digits match in either case and the result is in lower case, whereas the file name's
    // case counts. A "*" or "./" before the name is skipped, and the same sum twice is fine. Two
    // different sums give none, and so does a line for the file with only 63 digits, even when a
    // good line follows.
    struct {
        std::string list;
        bool found;
    } const cases[] = {
        {sum + "  install.sh", true},
        {other + "  x.zip\r\n" + upper + " *./install.sh\r\n", true},
        {sum + "  install.sh\n" + upper + "  install.sh", true},
        {sum + "  install.sh\n" + other + "  install.sh", false},
        {sum.substr(1) + "  install.sh\n" + sum + "  install.sh", false},
        {sum + "  Install.sh", false},
    };
    for (auto const& c : cases)
        EXPECT_EQ(find_sum_in_list(c.list, "install.sh"), c.found ? std::optional(sum) : std::nullopt)
            << c.list;
}

} // namespace
} // namespace aiselkwin_core::providers::ollama_setup
