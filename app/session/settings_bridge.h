#pragma once

// The window never writes the settings file. It hands whole snapshots to a thread that writes the newest one
// of a burst, half a second after the last; the window learns of a failure once for each run of failures.

#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/settings.h"

#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>

namespace AiSelkwin::settings_bridge {

namespace core = aiselkwin_core;
using core::settings::Settings;

// Answers once, true when the snapshot is on disk, and false whatever else becomes of it.
class SaveReply {
public:
    explicit SaveReply(core::Sender<bool> answer) : answer_(std::move(answer)) {}
    SaveReply(SaveReply&&) noexcept = default;
    SaveReply& operator=(SaveReply&&) = delete;
    ~SaveReply() { send(false); }
    void send(bool written) {
        answer_.send(written);
        answer_.close();
    }

private:
    core::Sender<bool> answer_;
};

class SettingsBridge {
public:
    // A writer that cannot start leaves a bridge whose every save fails.
    SettingsBridge(std::filesystem::path file, core::Wake wake);

    void save(Settings const& snapshot);
    core::Receiver<bool> send_settings(Settings const& snapshot); // for a caller that must know the outcome
    // The last snapshot is still written, as far as the time allows; nothing is afterwards.
    void stop_writer(std::chrono::steady_clock::time_point deadline);

    void wake_on_write_failure(); // the window has read that a save failed
    bool take_notice();           // true once: tell the user that changes last for this session only

private:
    struct Message {
        Settings snapshot;
        std::optional<SaveReply> reply;
    };
    struct State {
        core::Wake wake;
        std::mutex mutex;
        bool failed = false;   // the last write, or hand-over
        bool notified = false; // the user knows of this run of failures
        bool show_notice = false;

        void set_failed();
        void clear();
        void raise_notice();
    };
    static void write_loop(std::filesystem::path const& file, core::Receiver<Message> messages, State& state);
    bool hand_to_writer(Message message);

    std::shared_ptr<State> state_ = std::make_shared<State>();
    core::Sender<Message> messages_;
    core::Thread writer_;
};

} // namespace AiSelkwin::settings_bridge
