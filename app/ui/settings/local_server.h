#pragma once

// The card of the local model server: whether it is there and answers, and how to install it, start it and
// have it fetch a model. The work goes on while the settings are closed.

#include "app/gui/ui.h"
#include "app/ui/look/confirm.h"
#include "core/providers/ollama_setup.h"
#include "core/runtime.h"

#include <functional>
#include <optional>
#include <string>
#include <variant>

namespace AiSelkwin::ui::settings {

namespace core = aiselkwin_core;

class LocalServer {
public:
    using InstallPlan = core::providers::ollama_setup::InstallPlan;

    explicit LocalServer(core::Wake wake,
                         std::function<InstallPlan()> plan = core::providers::ollama_setup::installer_source)
        : plan_(std::move(plan)), tasks_(std::move(wake)) {}

    // What the user has chosen so far. The model is to be fetched; empty: there is none.
    struct Wanted {
        std::string address, model;
    };
    void open();
    void take_in() { tasks_.take_in(); }
    void show(gui::Ui& card, Wanted const& wanted);
    void ask(gui::Ui const& window, Wanted const& wanted); // before it installs anything
    [[nodiscard]] bool asking() const { return question_.shown; }
    // For the end of the run: an installer that runs is waited for, all else is given up.
    void finish_by(std::chrono::steady_clock::time_point deadline);

private:
    using JobError = core::providers::ollama_setup::OllamaJobError;
    using JobOutcome = core::providers::ollama_setup::OllamaJobOutcome;
    using JobStatus = core::providers::ollama_setup::OllamaSetupStatus;
    using JobAnswer = std::expected<JobOutcome, JobError>;
    struct Job {
        std::string model;
        std::optional<core::providers::ollama_setup::InstallPhase> installation;
        JobStatus status{};
        bool cancelled = false;
    };
    struct Ready {
        std::string model; // that was fetched; empty: none
    };
    struct Undone {
        JobError error;
        bool installation;
        std::string model; // that was to be fetched; empty: none
    };
    enum class Known { NotChecked, NotInstalled, Installed, Running };

    void start(Wanted wanted, bool install);
    void finish(std::optional<JobAnswer> answer);
    void look_for_program();
    void fail(Job const& job, JobError error);
    static std::string text_of_failure(Undone const& undone);
    [[nodiscard]] bool can_cancel() const;
    void cancel();
    void show_buttons(gui::Ui row, Wanted const& wanted);
    void show_detail(gui::Ui& card) const;
    [[nodiscard]] std::string status_text() const;

    std::function<InstallPlan()> plan_;
    Known known_ = Known::NotChecked;
    std::optional<std::filesystem::path> program_;
    std::optional<Job> job_;
    std::optional<std::variant<Ready, Undone>> outcome_;              // of the last job
    std::optional<core::providers::ollama_setup::ServeHandle> serve_; // the server, if it was started here
    confirm::ConfirmState question_;
    core::runtime::Tasks tasks_;
};

} // namespace AiSelkwin::ui::settings
