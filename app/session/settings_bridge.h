#pragma once

// The window never writes the settings file. It hands whole snapshots to a thread that writes the newest one
// of a burst, half a second after the last; the window learns of a failure once for each run of failures.

#include "core/base/channel.h"
#include "core/behind_writer.h"
#include "core/settings.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <vector>

namespace AiSelkwin::settings_bridge {

namespace core = aiselkwin_core;
using core::settings::Settings;

// Answers once, true when the snapshot is on disk, and false whatever else becomes of it.
class SaveReply {
public:
    explicit SaveReply(core::Sender<bool> answer) : answer_(std::move(answer)) {}
    SaveReply(SaveReply&&) noexcept = default;
    SaveReply& operator=(SaveReply&& other) noexcept {
        std::swap(answer_, other.answer_);
        return *this;
    }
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
    void stop_writer(std::chrono::steady_clock::time_point deadline) { writer_.stop(deadline); }

    void wake_on_write_failure(); // the window has read that a save failed
    bool take_notice();           // true once: tell the user that changes last for this session only

private:
    struct Snapshot {
        Settings settings;
        std::uint64_t number;
    };
    struct Question { // whether a snapshot, or a newer one, is on disk
        std::uint64_t number;
        SaveReply reply;
    };
    struct State {
        core::Wake wake;
        std::mutex mutex;
        std::vector<Question> questions;
        std::uint64_t unasked = 0; // the newest snapshot that was saved without asking how it went
        bool failed = false;       // the last write, or hand-over
        bool notified = false;     // the user knows of this run of failures
        bool show_notice = false;

        void written(std::uint64_t number, bool on_disk);
        void raise_notice();
    };
    void hand_to_writer(Settings const& snapshot);

    std::filesystem::path file_;
    std::shared_ptr<State> state_;
    std::uint64_t last_number_ = 0;
    core::BehindWriter<std::filesystem::path, Snapshot> writer_;
};

} // namespace AiSelkwin::settings_bridge
