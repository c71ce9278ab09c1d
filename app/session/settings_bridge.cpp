#include "app/session/settings_bridge.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"

#include <vector>

namespace AiSelkwin::settings_bridge {

namespace {

constexpr core::log::Logger logger{"AiSelkwin::settings_bridge"};
constexpr auto pause_before_writing = std::chrono::milliseconds(500);

} // namespace

void SettingsBridge::State::set_failed() {
    std::lock_guard const lock(mutex);
    failed = true;
}

void SettingsBridge::State::clear() {
    std::lock_guard const lock(mutex);
    failed = notified = show_notice = false;
}

void SettingsBridge::State::raise_notice() {
    {
        std::lock_guard const lock(mutex);
        if (!failed || notified) return;
        notified = show_notice = true;
    }
    wake();
}

SettingsBridge::SettingsBridge(std::filesystem::path file, core::Wake wake) {
    state_->wake = std::move(wake);
    auto [sender, receiver] = core::channel<Message>();
    auto thread = core::start_thread(
        "settings-writer", [file = std::move(file), messages = std::move(receiver),
                            state = state_]() mutable { write_loop(file, std::move(messages), *state); });
    if (!thread) {
        logger.warn("settings writer not started ({}): this session's changes are not saved",
                    thread.error().detail);
        return;
    }
    writer_ = *thread;
    messages_ = std::move(sender);
}

void SettingsBridge::stop_writer(std::chrono::steady_clock::time_point deadline) {
    messages_.close();
    if (!writer_.join_for(deadline - std::chrono::steady_clock::now()))
        logger.warn("settings: the writer did not finish in time, left running");
}

void SettingsBridge::write_loop(std::filesystem::path const& file, core::Receiver<Message> messages,
                                State& state) {
    while (auto message = messages.receive()) {
        std::vector<SaveReply> replies;
        bool unanswered = false; // somebody saved without asking how it went
        auto const take = [&](Message& next) {
            if (next.reply)
                replies.push_back(std::move(*next.reply));
            else
                unanswered = true;
        };
        take(*message);
        Settings newest = std::move(message->snapshot);
        while (auto next = messages.receive_for(pause_before_writing)) {
            take(*next);
            newest = std::move(next->snapshot);
        }
        auto const written = core::settings::save(newest, file);
        if (written) {
            state.clear();
        } else {
            logger.warn("settings not written to {} ({})", core::path_parts::display(file),
                        written.error().text());
            state.set_failed();
            if (unanswered) state.raise_notice();
        }
        for (auto& reply : replies)
            reply.send(written.has_value());
    }
}

bool SettingsBridge::hand_to_writer(Message message) {
    if (!messages_) return false;
    if (messages_.send(std::move(message))) return true;
    logger.warn("settings not handed to the writing thread (sending on a closed channel)");
    return false;
}

void SettingsBridge::save(Settings const& snapshot) {
    if (hand_to_writer({.snapshot = snapshot, .reply = std::nullopt})) return;
    state_->set_failed();
    state_->raise_notice();
}

core::Receiver<bool> SettingsBridge::send_settings(Settings const& snapshot) {
    auto [answer, receiver] = core::channel<bool>(state_->wake);
    if (!hand_to_writer({.snapshot = snapshot, .reply = SaveReply(std::move(answer))})) state_->set_failed();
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
