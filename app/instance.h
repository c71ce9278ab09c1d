#pragma once

// One window for each user. The first copy of the program holds a lock in the data folder and listens on a
// loopback port; a later copy finds the port and a token in instance.port, hands its request over and leaves.

#include "app/platform/loopback.h"
#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/platform/file_lock.h"

#include <atomic>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace AiSelkwin {

struct Show {};
struct Quit {};
struct Open {
    std::filesystem::path video; // absolute
};
using InstanceCommand = std::variant<Show, Quit, Open>;

} // namespace AiSelkwin

namespace AiSelkwin::instance {

namespace core = aiselkwin_core;

struct InstanceError {
    std::string text;
};

struct AnotherCopyRuns {};
struct InstanceLock {
    std::filesystem::path data_folder;
    aiselkwin_core::platform::FileLock lock;
};
using LockFailure = std::variant<AnotherCopyRuns, InstanceError>;

[[nodiscard]] std::expected<InstanceLock, LockFailure> acquire_lock(std::filesystem::path const& data_folder);
aiselkwin_core::platform::FileLock::Probe lock_is_held(std::filesystem::path const& data_folder);

// The first copy's guard. It hears later copies until it stops listening; without a listener it still holds the
// lock.
class InstanceGuard {
public:
    // `wake` is called after each command. The error says why later copies will not be heard.
    InstanceGuard(InstanceLock lock, core::Wake wake);
    ~InstanceGuard();
    InstanceGuard(InstanceGuard const&) = delete;
    InstanceGuard& operator=(InstanceGuard const&) = delete;

    // The window has closed: whoever starts the program now waits for the lock, and opens a window of their own.
    void stop_listening();

    core::Receiver<InstanceCommand> commands;
    std::optional<InstanceError> error;

private:
    [[nodiscard]] std::expected<void, InstanceError> listen(core::Wake wake);
    InstanceLock lock_;
    std::shared_ptr<platform::Listener const> listener_;
    std::shared_ptr<std::atomic<bool>> stop_ = std::make_shared<std::atomic<bool>>(false);
    core::Thread thread_;
};

// One attempt to reach the running copy.
[[nodiscard]] std::expected<void, InstanceError> send_to_running(std::filesystem::path const& data_folder,
                                                                 InstanceCommand const& command);

// The wire format: the token, a space, the command, a line feed. A path travels as the hexadecimal digits of its
// bytes: a name may hold a line feed, and need not be UTF-8.
std::string encode_command(InstanceCommand const& command);
std::optional<InstanceCommand> parse_message(std::string_view message, std::string_view token);

} // namespace AiSelkwin::instance
