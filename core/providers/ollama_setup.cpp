/*
 * Takes the local server from whatever state it is in to one that answers and has the wanted
 * model. The steps run in a fixed order on the caller's thread: check the address, install if a
 * plan was given, look for a running server, start one if this machine is silent, then pull the
 * model. Each step can end the job with an error value. A started server's handle travels in the
 * outcome, so the caller decides how long it lives.
 */
#include "core/providers/ollama_setup.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/net/client.h"
#include "core/paths.h"
#include "core/providers/base_address.h"
#include "core/providers/ollama_setup/install.h"
#include "core/providers/ollama_setup/pull.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>

namespace aiselkwin_core::providers::ollama_setup {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

constexpr log::Logger logger{"aiselkwin_core::providers::ollama_setup"};

// The order is the preference: the program's own folders come first, then the system-wide places,
// then the home folder.
std::vector<fs::path> candidates() {
    std::vector<fs::path> programs;
    for (auto const& folder : paths::program_folders())
        programs.push_back(folder / "ollama");
    programs.insert(programs.end(), {"/usr/local/bin/ollama", "/usr/bin/ollama", "/snap/bin/ollama"});
    if (auto const home = paths::home_folder()) programs.push_back(*home / ".local/bin/ollama");
    return programs;
}

struct WaitLimits {
    std::chrono::milliseconds overall, pause, attempt;
};
// The first look is short, as a running server answers quickly. If each attempt fails at once,
// they start at 0, 150, 300 and so on up to 1350 ms, where another pause would reach the limit of
// 1500.
constexpr WaitLimits first_look{1500ms, 150ms, 600ms};
constexpr WaitLimits after_start{30s, 500ms, 2s};

// A success status is not enough: the body must arrive too. Every kind of failure is just false
// here, as the caller will ask again.
bool answers(net::client::HttpClient const& client, net::Url const& root, std::chrono::milliseconds limit,
             CancelToken const& token) {
    auto answer = client.send({.url = root, .overall_timeout = limit}, token);
    return answer && answer->success() && net::client::read_text(*answer, token);
}

bool wait_for_service(net::client::HttpClient const& client, net::Url const& root, WaitLimits limits,
                      CancelToken const& token) {
    auto const deadline = std::chrono::steady_clock::now() + limits.overall;
    while (!answers(client, root, limits.attempt, token)) {
        // Asks at least once, and gives up as soon as a pause would reach the deadline instead of
        // sleeping for nothing. The last attempt may overrun the deadline by up to its own limit.
        if (std::chrono::steady_clock::now() + limits.pause >= deadline) return false;
        sleep_for(limits.pause, token);
    }
    return true;
}

// Where the address means this machine: "0.0.0.0" is what servers for a whole network are told to listen at.
bool is_here(net::Url const& address) {
    return net::client::is_loopback(address) || address.host == "0.0.0.0";
}

std::expected<ServeHandle, OllamaJobError> start_server() {
    auto const program = find_ollama();
    if (!program) return std::unexpected(NotInstalled{});
    auto child = process::spawn_child({.program = *program,
                                       .arguments = {"serve"},
                                       .output = process::Stream::Null,
                                       .error = process::Stream::Null});
    if (!child) return std::unexpected(Failed{child.error().text()});
    return *std::move(child);
}

// The script of the publisher also fails when it could do all but add a link or a service.
std::expected<void, OllamaJobError> install_or_find(InstallPlan const& plan, StatusSink const& report,
                                                    CancelToken const& token) {
    // Only the lack of rights is forgiven, and only if the program can be found afterwards. Other
    // failures are returned even when an older program is there.
    auto installed = install(plan, report, token);
    if (installed || !std::holds_alternative<NeedsAdministrator>(installed.error())) return installed;
    auto const program = find_ollama();
    if (!program) return installed;
    logger.info("ollama: installed in {}, without the rights to add its link", path_parts::display(*program));
    return {};
}

} // namespace

std::optional<fs::path> find_ollama() {
    for (auto& program : candidates()) {
        // With an error code, a folder that cannot be read counts as one without the program
        // instead of throwing.
        std::error_code error;
        if (fs::is_regular_file(program, error)) return std::move(program);
    }
    return std::nullopt;
}

bool InstallPhase::move_on(Phase next) const {
    auto found = Phase::Cancellable;
    // A failed exchange leaves the current phase in found. Asking again for the phase already
    // reached is therefore true, while CancelAsked after InstallerStarted is false. The strong
    // form matters: a spurious failure would leave Cancellable in found and be taken for a
    // refusal.
    return phase_->compare_exchange_strong(found, next) || found == next;
}

std::string text_of(OllamaJobError const& error) {
    return match(
        error,
        [](NotEnoughSpace const& e) {
            return fmt::format("the file takes {} bytes, the disk has {} free", e.needed, e.free);
        },
        [](ChecksumUnreadable const& e) { return "the published checksum could not be read: " + e.detail; },
        [](ChecksumMismatch const& e) {
            return fmt::format("the file's SHA-256 is {}, not the published {}", e.computed, e.published);
        },
        [](NeedsAdministrator) { return std::string("the installation needs administrator rights"); },
        [](NotInstalled) { return std::string("Ollama is not installed"); },
        [](SilentElsewhere const& e) { return providers::text_of(LocalServerUnreachable{e.origin}); },
        [](Failed const& e) { return e.detail; });
}

std::expected<OllamaJobOutcome, OllamaJobError>
set_up_local_server(OllamaJobRequest const& request, StatusSink const& report, CancelToken const& token) {
    auto const base = parse_base_url(request.address);
    if (!base) return std::unexpected(Failed{text_of(base.error())});
    auto const root = net::Url::parse(*base + "/");
    if (!root) return std::unexpected(Failed{root.error().text});
    auto const client = net::client::shared_client();
    if (!client) return std::unexpected(Failed{net::client::text_of(client.error())});

    if (request.install) TRY(install_or_find(*request.install, report, token));
    OllamaJobOutcome outcome;
    // Comes after the installation, so a server that is already up by then is used and no second
    // one is started.
    outcome.answers = wait_for_service(*client, *root, first_look, token);
    if (!outcome.answers) {
        // A program started here could not make another machine answer, so the job ends before it
        // tries.
        if (!is_here(*root)) return std::unexpected(SilentElsewhere{root->origin()});
        report(WaitingForService{});
        outcome.serve = TRY(start_server());
        outcome.answers = wait_for_service(*client, *root, after_start, token);
    }
    // A server that stays silent after its start is no error: the outcome goes back with answers
    // false and the handle in it, so callers must look at answers. A blank model name skips the
    // pull.
    if (!outcome.answers || text::trim(request.model).empty()) return outcome;
    auto const pulled = pull_model(*base, request.model, report, token);
    // The outcome is dropped on this path, and a server that this job started goes with it.
    if (!pulled) return std::unexpected(Failed{providers::text_of(pulled.error())});
    outcome.model_pulled = true;
    return outcome;
}

} // namespace aiselkwin_core::providers::ollama_setup
