#pragma once

// Brings the local model server to answer: installs it when the user agreed to that, starts it when it is
// silent, and has it fetch a model. The settings page runs this as a task and shows what it reports:
//
//   OllamaJobRequest const request{.address = address, .model = "llama3.2", .install = installer_source()};
//   tasks.start<OllamaSetupStatus>("ollama", [request](auto const& token, auto const& progress) {
//       return set_up_local_server(request, [&](auto status) { progress.send(std::move(status)); }, token);
//   }, show_status, take_outcome);

#include "core/base/cancel.h"
#include "core/process.h"

#include <atomic>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::providers::ollama_setup {

std::optional<std::filesystem::path> find_ollama(); // the server's program, if it is installed

// An installation can be given up until the publisher's installer runs: half of one is worse than none. The
// page and the job share the phase through copies, and of a cancel and the installer's start the first wins.
class InstallPhase {
public:
    // False when it is too late. Otherwise the installer never starts, and the task is to be cancelled.
    [[nodiscard]] bool ask_to_cancel() const { return move_on(Phase::CancelAsked); }
    [[nodiscard]] bool start_installer() const { return move_on(Phase::InstallerStarted); }
    [[nodiscard]] bool installer_started() const { return *phase_ == Phase::InstallerStarted; }

private:
    enum class Phase : std::uint8_t { Cancellable, CancelAsked, InstallerStarted };
    [[nodiscard]] bool move_on(Phase next) const;
    std::shared_ptr<std::atomic<Phase>> phase_ = std::make_shared<std::atomic<Phase>>(Phase::Cancellable);
};

// Where the publisher's install script comes from. It runs only if the published list has its SHA-256.
struct InstallPlan {
    std::string script_address;
    std::string checksum_list_address;
    std::vector<std::string> redirect_hosts;
    InstallPhase phase;
};
InstallPlan installer_source();

struct OllamaJobRequest {
    std::string address;                // of the server, as the settings have it
    std::string model;                  // to be fetched; empty: none
    std::optional<InstallPlan> install; // only after the user agreed
};

struct Checking {};
struct Downloading { // the installer
    std::uint64_t received;
    std::optional<std::uint64_t> total;
};
struct Installing {};
struct WaitingForService {};
struct Pulling { // the model
    std::string status;
    std::optional<std::uint64_t> completed, total;
};
using OllamaSetupStatus = std::variant<Checking, Downloading, Installing, WaitingForService, Pulling>;
using StatusSink = std::function<void(OllamaSetupStatus)>; // called on the thread of the job

using ServeHandle = process::Child; // the server runs until this is destroyed

struct OllamaJobOutcome {
    std::optional<ServeHandle> serve; // when this job started the server
    bool answers = false;
    bool model_pulled = false;
};

struct NotEnoughSpace {
    std::uint64_t needed, free;
};
struct ChecksumUnreadable {
    std::string detail;
};
struct ChecksumMismatch {
    std::string computed, published;
};
struct NeedsAdministrator {};
struct NotInstalled {};  // the server is silent, and there is no program to start
struct SilentElsewhere { // on another machine, where nothing can be started
    std::string origin;
};
struct Failed {
    std::string detail;
};
using OllamaJobError = std::variant<NotEnoughSpace, ChecksumUnreadable, ChecksumMismatch, NeedsAdministrator,
                                    NotInstalled, SilentElsewhere, Failed>;
std::string text_of(OllamaJobError const& error);

// A silent server is started, if its address is this machine's. Blocks until the server answers, or has been silent for half a minute, and until the model is there.
[[nodiscard]] std::expected<OllamaJobOutcome, OllamaJobError>
set_up_local_server(OllamaJobRequest const& request, StatusSink const& report, CancelToken const& token);

} // namespace aiselkwin_core::providers::ollama_setup
