/*
 * Runs a work on its own thread and gives its owner a handle that is asked for news. start_work()
 * ties the two together by a channel for messages and a cancel flag; wait_until() reads the
 * channel until a result is there, and poll() is the same without waiting. Commands, progress and
 * the result arrive through that one channel, and the result ends the reading. Dropping or
 * overwriting a handle asks an unfinished work to stop.
 */
#include "core/jobs/running_work.h"

#include "core/base/log.h"
#include "core/base/result.h"
#include "core/base/thread.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <utility>

namespace aiselkwin_core::jobs {

namespace {

constexpr log::Logger logger{"aiselkwin_core::jobs::running_work"};
// The warning in end() spells this number out.
constexpr auto time_to_stop = std::chrono::seconds(2);

} // namespace

std::optional<double> fraction_of(Progress const& progress) {
    return match(
        progress, [](std::monostate) { return std::optional<double>(); },
        [](TranslationProgress const& lines) {
            // A total of 0 would mean dividing by zero, so there is no fraction yet. 3 of 4 lines
            // give 0.75, and more lines than the total stay at 1.
            if (lines.total == 0) return std::optional<double>();
            return std::optional(
                std::min(1.0, static_cast<double>(lines.done) / static_cast<double>(lines.total)));
        },
        [](auto const& update) { return update.fraction; });
}

// Only the address of the kind is kept, so the kind has to outlive this object.
RunningWork::RunningWork(WorkKind const& kind, Receive receive, CancelFlag cancel, Look look)
    : kind_(&kind), receive_(std::move(receive)), cancel_(std::move(cancel)), look_(std::move(look)) {}

RunningWork& RunningWork::operator=(RunningWork&& other) noexcept {
    if (this == &other) return *this;
    // The work held so far is ended before its members are overwritten, which can block if its
    // kind is awaited. In the move constructor there is none, and this returns at once.
    end();
    kind_ = other.kind_;
    receive_ = std::move(other.receive_);
    // A moved-from optional would still hold a value, and the destructor of the other object would
    // then act on a work it no longer owns.
    cancel_ = std::exchange(other.cancel_, std::nullopt);
    progress_ = std::move(other.progress_);
    look_ = std::move(other.look_);
    on_command_ = std::exchange(other.on_command_, nullptr);
    result_ = std::move(other.result_);
    return *this;
}

RunningWork::~RunningWork() {
    end();
}

void RunningWork::end() {
    on_command_ = nullptr; // whoever listened may be gone
    // Polling first takes in a result that is already waiting, so a finished work is neither
    // cancelled nor waited for. It can also deliver a command, which is why the listener is
    // removed before.
    if (!cancel_ || poll()) return;
    cancel();
    if (kind_->awaited && !wait_until(std::chrono::steady_clock::now() + time_to_stop))
        logger.warn("chat: a cancelled work of the kind {} did not end within 2s", kind_->name);
}

void RunningWork::take_in(WorkMessage message) {
    match(
        std::move(message),
        [&](Command&& command) {
            // Without a listener the command is dropped, not kept for a later one.
            if (on_command_) on_command_(std::move(command.arguments));
        },
        [&](WorkResult&& result) { result_ = std::move(result); },
        [&](auto&& progress) { progress_ = progress; });
}

WorkResult const* RunningWork::poll() {
    // The default deadline is the clock's epoch, which has long passed, so nothing is waited for.
    return wait_until({});
}

WorkResult const* RunningWork::wait_until(Deadline deadline) {
    // Takes in all that has come, so progress() shows the newest state. Once there is a result,
    // the channel is not read again.
    while (!result_) {
        auto message = receive_(deadline);
        if (message) {
            take_in(*std::move(message));
        } else if (message.error() == Nothing::Yet) {
            return nullptr;
        } else {
            logger.warn("chat: the {} thread ended without an answer", kind_->name);
            // The channel closed without a result. One is made up here so that the owner sees an
            // end; whether a stop was requested decides between cancelled and lost.
            auto const key = cancel_->stop_requested() ? kind_->cancelled_key : kind_->lost_key;
            result_ = failed_result(*kind_, std::string(i18n::tr(key)));
        }
    }
    // Points into this object, so it must not be used after the object is moved or destroyed.
    return &*result_;
}

Progress RunningWork::progress() const {
    // A record of the work's own takes precedence over progress sent through the channel.
    return look_ ? look_() : progress_;
}

void RunningWork::cancel() {
    if (cancel_) cancel_->request_stop();
}

WorkResult failed_result(WorkKind const& kind, std::string text) {
    return {.outcome = WorkResult::Outcome::Failed, .text = std::move(text), .kind = kind.name};
}

WorkResult created_result(WorkKind const& kind, std::filesystem::path output,
                          std::vector<std::string> const& details) {
    WorkResult result{
        .outcome = WorkResult::Outcome::Done, .text = {}, .kind = kind.name, .output = std::move(output)};
    if (!details.empty()) result.detail = fmt::to_string(fmt::join(details, " · "));
    return result;
}

RunningWork start_work(WorkKind const& kind, std::string thread, std::string_view not_started_key, Wake wake,
                       WorkBody body) {
    auto [sender, receiver] = channel<WorkMessage>(std::move(wake));
    // The thread gets a token of this flag, and the handle keeps the flag itself. A stop takes
    // effect only when the body looks at its token.
    CancelFlag cancel;
    auto const started = start_thread(std::move(thread),
                                      [sender, token = cancel.get_token(), body = std::move(body)]() mutable {
                                          // All that the work owns is gone before its channel closes.
                                          std::exchange(body, nullptr)(sender, token);
                                      });
    // Sent before the sender is closed, so a thread that could not start shows up as an ordinary
    // failed result at the next poll().
    if (!started) sender.send(failed_result(kind, i18n::tr_args(not_started_key, {started.error().detail})));
    sender.close();
    auto receive = [messages = std::move(receiver)](RunningWork::Deadline deadline) mutable {
        return messages.receive_until(deadline);
    };
    return {kind, std::move(receive), std::move(cancel)};
}

} // namespace aiselkwin_core::jobs
