/*
 * Numbers each snapshot of the settings, hands it to the writer's thread and carries the result
 * back. save and send_settings draw a number under the lock and note who waits for it, and only
 * then does hand_to_writer pass the snapshot on. The thread reports to State::written, which
 * settles that number and the lower ones. The bridge and the thread's callback share one State,
 * whose mutex guards the questions and the failure flags.
 */
#include "app/session/settings_bridge.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace AiSelkwin::settings_bridge {

namespace {

constexpr core::log::Logger logger{"AiSelkwin::settings_bridge"};
constexpr auto pause_before_writing = std::chrono::milliseconds(500);

} // namespace

// Those who asked are answered outside the lock: an answer wakes the window.
void SettingsBridge::State::written(std::uint64_t number, bool on_disk) {
    std::vector<Question> answered;
    bool unanswered = false;
    {
        std::lock_guard const lock(mutex);
        // Only the newest snapshot of a burst is written, so its result must also settle the older
        // ones. With questions 5, 7 and 8, a result for 7 answers 5 and 7 and leaves 8 waiting.
        auto const later = std::ranges::partition(
            questions, [&](Question const& question) { return question.number <= number; });
        std::move(questions.begin(), later.begin(), std::back_inserter(answered));
        questions.erase(questions.begin(), later.begin());
        // Numbers start at 1, so 0 means that no unasked save is waiting.
        unanswered = unasked != 0 && unasked <= number;
        if (unanswered) unasked = 0;
        failed = !on_disk;
        // A success ends the run of failures: a notice not yet taken is withdrawn, and the next
        // failure may raise one again.
        if (on_disk) notified = show_notice = false;
    }
    // After the block, since raise_notice locks the same mutex. If only askers waited, it is left
    // to them to call wake_on_write_failure.
    if (!on_disk && unanswered) raise_notice();
    for (auto& question : answered)
        question.reply.send(on_disk);
}

void SettingsBridge::State::raise_notice() {
    {
        std::lock_guard const lock(mutex);
        if (!failed || notified) return;
        notified = show_notice = true;
    }
    wake();
}

SettingsBridge::SettingsBridge(std::filesystem::path file, core::Wake wake)
    : file_(std::move(file)), state_(std::make_shared<State>()),
      writer_(
          "settings-writer",
          [state = state_](std::filesystem::path const& path, Snapshot const& snapshot) {
              auto const written = core::settings::save(snapshot.settings, path);
              if (!written)
                  logger.warn("settings not written to {} ({})", core::path_parts::display(path),
                              written.error().text());
              state->written(snapshot.number, written.has_value());
              return written.has_value();
          },
          pause_before_writing) {
    // The callback can use wake only once a snapshot has been handed over, which cannot happen
    // before the constructor ends.
    state_->wake = std::move(wake);
}

void SettingsBridge::hand_to_writer(Settings const& snapshot) {
    auto const number = last_number_;
    // A refused snapshot never reaches the callback, so its failure is reported here, on the
    // caller's thread.
    if (!writer_.write(file_, {.settings = snapshot, .number = number})) state_->written(number, false);
}

void SettingsBridge::save(Settings const& snapshot) {
    {
        std::lock_guard const lock(state_->mutex);
        state_->unasked = ++last_number_;
    }
    hand_to_writer(snapshot);
}

core::Receiver<bool> SettingsBridge::send_settings(Settings const& snapshot) {
    auto [answer, receiver] = core::channel<bool>(state_->wake);
    {
        std::lock_guard const lock(state_->mutex);
        // Listed before the hand-over, or the result could come while nobody is noted as waiting
        // for it.
        state_->questions.push_back({.number = ++last_number_, .reply = SaveReply(std::move(answer))});
    }
    hand_to_writer(snapshot);
    return std::move(receiver);
}

void SettingsBridge::wake_on_write_failure() {
    state_->raise_notice();
}

bool SettingsBridge::take_notice() {
    std::lock_guard const lock(state_->mutex);
    return std::exchange(state_->show_notice, false);
}

} // namespace AiSelkwin::settings_bridge
