/*
 * Looks for the local model server, installs it and fetches models, one job at a time. show draws
 * the state and starts or cancels jobs by its buttons; ask starts an installation once that is
 * confirmed. start hands the work to tasks_, whose progress goes into job_->status and whose end
 * goes through finish, which turns it into known_, program_ and outcome_. The drawing methods read
 * just these fields, and job_ is set exactly as long as a job has not been finished.
 */
#include "app/ui/settings/local_server.h"

#include "app/ui/look/progress_bar.h"
#include "app/ui/look/widgets.h"
#include "app/ui/settings/parts.h"
#include "core/addresses.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/providers/error.h"

#include <algorithm>
#include <fmt/format.h>

namespace AiSelkwin::ui::settings {

namespace {

using namespace core::providers::ollama_setup;
using core::i18n::tr;
using core::i18n::tr_args;
using widgets::ButtonKind;

constexpr core::log::Logger logger{"AiSelkwin::ui::settings_view"};
constexpr char const* setting_up = "slk-ollama";

// In millions of bytes: 1,500,000 reads as 1.5 MB.
std::string megabytes(std::uint64_t bytes) {
    return fmt::format("{:.1f} MB", static_cast<double>(bytes) / 1e6);
}

std::optional<float> fraction(std::uint64_t done, std::optional<std::uint64_t> total) {
    // A total that is missing or 0 gives no fraction, which also keeps the division away from
    // zero. The limit below holds the bar at full if more arrives than was announced: 120 of 100
    // gives 1.
    if (total.value_or(0) == 0) return std::nullopt;
    return std::min(1.f, static_cast<float>(static_cast<double>(done) / static_cast<double>(*total)));
}

std::string progress_text(Downloading const& download) {
    // Without a known total only the received amount is shown. With 50 of 200 million bytes the
    // text is "25% (50.0 MB / 200.0 MB)"; the total can be dereferenced there because a fraction
    // exists only when it is set.
    auto const part = fraction(download.received, download.total);
    if (!part) return megabytes(download.received);
    return fmt::format("{:.0f}% ({} / {})", 100 * *part, megabytes(download.received),
                       megabytes(*download.total));
}

} // namespace

std::string LocalServer::text_of_failure(Undone const& undone) {
    return core::match(
        undone.error,
        [](NotEnoughSpace const& e) {
            return tr_args("Ollama.NotEnoughSpace", {megabytes(e.needed), megabytes(e.free)});
        },
        [](ChecksumUnreadable const&) { return std::string(tr("Ollama.ChecksumUnavailable")); },
        [](ChecksumMismatch const&) { return std::string(tr("Ollama.ChecksumRefused")); },
        [](NeedsAdministrator) { return std::string(tr("Ollama.NeedsAdministrator")); },
        [](SilentElsewhere const& e) {
            return core::providers::text_of(core::providers::LocalServerUnreachable{e.origin},
                                            core::i18n::language());
        },
        [&](auto const& error) {
            // Takes all errors without a wording of their own above. The lambda gets the bare
            // error, so it is wrapped into a JobError again for text_of. The job then decides the
            // sentence: an installation first, then a job without a model, which was a mere check,
            // and else the fetching of a model.
            std::string const reason = text_of(JobError(error));
            if (undone.installation) return tr_args("Ollama.InstallFailed", {reason});
            if (undone.model.empty()) return tr_args("Ollama.CheckFailed", {reason});
            return tr_args("Ollama.PullFailed", {undone.model, reason});
        });
}

void LocalServer::open() {
    question_ = {};
    if (known_ == Known::NotInstalled) known_ = Known::NotChecked; // it may be there by now
}

// Can tell only whether the program is there, not whether it answers. It overwrites Running too,
// so whoever knows that the server runs has to set that afterwards.
void LocalServer::look_for_program() {
    program_ = find_ollama();
    known_ = program_ ? Known::Installed : Known::NotInstalled;
}

void LocalServer::start(Wanted wanted, bool install) {
    // One job at a time. A second press in the same frame therefore does nothing.
    if (job_) return;
    OllamaJobRequest request{
        .address = std::move(wanted.address), .model = std::move(wanted.model), .install = {}};
    // Keeps a trimmed copy of the model for the texts, made before the request is moved into the
    // task.
    job_ = Job{.model = std::string(core::text::trim(request.model)), .installation = {}};
    if (install) {
        request.install = plan_();
        // The job and the request hold the same phase, through which cancel and finish_by can ask
        // an installation to stop while the task is at work.
        job_->installation = request.install->phase;
    }
    outcome_.reset();
    tasks_.start<JobStatus>(
        setting_up,
        [request = std::move(request)](core::CancelToken const& token,
                                       core::Sender<JobStatus> const& progress) {
            return set_up_local_server(
                request, [&](JobStatus status) { progress.send(std::move(status)); }, token);
        },
        [this](JobStatus status) { job_->status = std::move(status); },
        [this](std::optional<JobAnswer> answer) { finish(std::move(answer)); });
}

void LocalServer::finish(std::optional<JobAnswer> answer) {
    // The job is taken out before anything else, so that the buttons come back and a new one can
    // start, whichever way this method ends.
    Job const job = *std::exchange(job_, std::nullopt);
    // No answer is normal after a cancellation. Otherwise it is turned into an error, so that the
    // user sees a failure and not just a job that vanished.
    if (!answer && !job.cancelled) answer = std::unexpected(Failed{"the job stopped without an answer"});
    // A cancelled installation may still have changed what is on the machine, so the program is
    // looked for again. Nothing else is reported for it.
    if (!answer && job.installation) look_for_program();
    if (!answer) return;
    if (!*answer) return fail(job, std::move(*answer).error());
    auto& done = **answer;
    logger.info("settings: the local model server was set up (answers: {}, started by this program: {}, "
                "model fetched: {})",
                done.answers, done.serve.has_value(), done.model_pulled);
    // Replaced only by a new one: a job that found the server already running must not drop what
    // an earlier job had started.
    if (done.serve) serve_ = std::move(done.serve);
    // Has to come before Running is set below, because it puts known_ back to Installed or
    // NotInstalled. If the server does not answer, that is what remains.
    look_for_program();
    if (!done.answers) return;
    known_ = Known::Running;
    // The model is named only if this job fetched it; with an empty name show_detail says that the
    // server is ready.
    outcome_ = Ready{done.model_pulled ? job.model : ""};
}

// A server that runs goes on running when a model cannot be fetched, also one that is installed nowhere here.
void LocalServer::fail(Job const& job, JobError error) {
    logger.warn("settings: the local model server could not be set up: {}", text_of(error));
    bool const missing = std::holds_alternative<NotInstalled>(error);
    // Other errors say nothing about the program, so known_ stays as it was, Running included,
    // when fetching a model fails.
    if (job.installation || missing) look_for_program();
    // After the search above, which it overrides: the buttons then offer to check again and not to
    // install.
    if (std::holds_alternative<SilentElsewhere>(error)) known_ = Known::Installed;
    // Who only looked for it reads in the status that it is missing.
    if (job.installation || !missing)
        outcome_ = Undone{std::move(error), job.installation.has_value(), job.model};
}

bool LocalServer::can_cancel() const {
    if (!job_ || job_->cancelled) return false;
    // There are two spans in which a job can be stopped: an installation until its installer has
    // started, and the fetching of a model. A mere check offers no button.
    bool const before_installer = job_->installation && !job_->installation->installer_started();
    return before_installer || std::holds_alternative<Pulling>(job_->status);
}

void LocalServer::cancel() {
    // Relies on can_cancel having said yes: job_ is dereferenced unchecked, and so is the
    // installation unless a model is being fetched.
    bool const pulling = std::holds_alternative<Pulling>(job_->status);
    if (!pulling && !job_->installation->ask_to_cancel()) return; // the installer was quicker
    logger.info("settings: the set-up of the local model server was cancelled by the user");
    // Set before the task is cancelled, so that finish sees it however soon it runs and does not
    // report a failure.
    job_->cancelled = true;
    tasks_.cancel(setting_up);
}

void LocalServer::finish_by(std::chrono::steady_clock::time_point deadline) {
    if (!job_) return;
    // Unlike cancel, this also stops a mere check. An installer that has started is left alone,
    // and the wait below gives it until the deadline.
    if (!job_->installation || job_->installation->ask_to_cancel() ||
        std::holds_alternative<Pulling>(job_->status)) {
        job_->cancelled = true;
        tasks_.cancel(setting_up);
    }
    tasks_.finish_by(deadline);
    // finish empties job_, so one that is still there has not ended.
    if (job_) logger.warn("settings: the installation of the local model server did not end in time");
}

void LocalServer::ask(gui::Ui const& window, Wanted const& wanted) {
    auto const answer = confirm::ask(window, question_, fmt::format("{}?", tr("Ollama.Install")),
                                     tr("Ollama.Install"), tr("FileBrowser.Cancel"));
    if (answer == confirm::Answer::Confirmed) start(wanted, true);
}

void LocalServer::show(gui::Ui& card, Wanted const& wanted) {
    widgets::section_title(card, tr("Ollama.Title"));
    widgets::add_small_widget(card, status_text(), theme::palette_for(card.context()).ink_1);
    // Stands before the details, so a job started by a button shows its progress bar in the same
    // frame.
    show_buttons(row(card, "buttons"), wanted);
    show_detail(card);
}

std::string LocalServer::status_text() const {
    // Every known state returns from the switch, so below it there is a job to describe.
    if (!job_) {
        switch (known_) {
        case Known::NotChecked:
            return std::string(tr("Ollama.NotChecked"));
        case Known::NotInstalled:
            return std::string(tr("Ollama.NotInstalled"));
        case Known::Installed:
            return std::string(tr("Ollama.NotRunning"));
        case Known::Running:
            return std::string(tr("Ollama.Running"));
        }
    }
    return core::match(
        job_->status, [](Checking) { return std::string(tr("Ollama.Checking")); },
        [](Downloading const& download) { return tr_args("Ollama.Downloading", {progress_text(download)}); },
        [](Installing) { return std::string(tr("Ollama.Installing")); },
        [](WaitingForService) { return std::string(tr("Ollama.WaitingForService")); },
        [&](Pulling const& pull) {
            // 30 of 120 gives "25 %". Without a total the status that came with the progress is
            // shown instead.
            auto const part = fraction(pull.completed.value_or(0), pull.total);
            return tr_args("Ollama.PullingProgress",
                           {job_->model, part ? fmt::format("{:.0f} %", 100 * *part) : pull.status});
        });
}

void LocalServer::show_buttons(gui::Ui row, Wanted const& wanted) {
    auto const& palette = theme::palette_for(row.context());
    auto const pressed = [&](std::string_view text, ButtonKind kind) {
        return widgets::relief_button(row, text, kind, 90).clicked;
    };
    // A running job leaves room for no other button: either it can be cancelled, or the row stays
    // empty but for the note during the installer's work.
    if (can_cancel()) {
        if (pressed(tr("Settings.CancelDownload"), ButtonKind::Secondary)) cancel();
        return;
    }
    if (job_) {
        if (std::holds_alternative<Installing>(job_->status))
            widgets::add_small_widget(row, tr("Ollama.NoCancel"), palette.ink_3);
        return;
    }
    if (known_ == Known::NotInstalled && pressed(tr("Ollama.Install"), ButtonKind::Primary)) question_.open();
    // The page for a download by hand is offered only when the last job failed for want of
    // administrator rights. A new job clears outcome_, and the button with it.
    auto const* const refusal = outcome_ ? std::get_if<Undone>(&*outcome_) : nullptr;
    if (refusal && std::holds_alternative<NeedsAdministrator>(refusal->error) &&
        pressed(tr("Ollama.DownloadPage"), ButtonKind::Secondary))
        row.context().ask(gui::OpenLink{std::string(core::addresses::local_server_page)});
    // An empty model makes the job a check, which is also how text_of_failure recognises it.
    // Install and this button exclude each other.
    if (known_ != Known::NotInstalled && pressed(tr("Ollama.Check"), ButtonKind::Secondary))
        start({wanted.address, ""}, false);
    // A model can be fetched only by a server known to run, and a name of nothing but blanks does
    // not count as one.
    if (known_ == Known::Running && !core::text::trim(wanted.model).empty() &&
        pressed(tr("Ollama.PullModel"), ButtonKind::Secondary))
        start(wanted, false);
}

// How far the job is, or else what became of the last one, or else where the server is.
void LocalServer::show_detail(gui::Ui& card) const {
    auto const& palette = theme::palette_for(card.context());
    if (job_) {
        // Placed for every kind of status, so the bar keeps its line while the job goes from one
        // stage to the next. Stages without an amount get a bar with no fraction and the status as
        // its label.
        gui::Rect const line = card.place({card.rest().width(), 18});
        core::match(
            job_->status,
            [&](Downloading const& s) {
                progress_bar::show(card, line, tr("Ollama.DownloadingInstaller"),
                                   fraction(s.received, s.total));
            },
            [&](Pulling const& s) {
                progress_bar::show(card, line, tr("Ollama.Pulling"),
                                   fraction(s.completed.value_or(0), s.total));
            },
            [&](auto const&) { progress_bar::show(card, line, status_text(), {}); });
    } else if (outcome_) {
        core::match(
            *outcome_,
            [&](Ready const& ready) {
                widgets::add_small_widget(card,
                                          ready.model.empty() ? std::string(tr("Ollama.ServiceReady"))
                                                              : tr_args("Ollama.ModelReady", {ready.model}),
                                          palette.success);
            },
            [&](Undone const& undone) {
                widgets::add_small_widget(card, text_of_failure(undone), palette.danger);
            });
    } else if (program_) {
        widgets::add_small_widget(card, core::path_parts::display(*program_), palette.ink_3);
    }
}

} // namespace AiSelkwin::ui::settings
