#pragma once

// Child programs as the rest of the core uses them: started so that they end with the program, and run to
// their end with their output captured, a deadline and a flag that stops them. Long ffmpeg jobs with progress
// have their own runner.

#include "core/base/cancel.h"
#include "core/platform/child.h"

#include <chrono>
#include <expected>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::process {

using platform::Child;
using platform::Command;
using platform::Stream;
using platform::SystemError;

// Starts the command. A program file that is just being written ("text file busy") is tried again for a tenth
// of a second.
[[nodiscard]] std::expected<Child, SystemError> spawn_child(Command const& command);

// What a run printed on its standard output, broken UTF-8 replaced, and whether its exit code was 0.
struct CapturedRun {
    std::string stdout_text;
    bool success = false;
};

struct Spawn {
    SystemError error;
};
struct TimedOut {};
struct WasCancelled {};
struct Reader {
    std::string detail;
};
using ProcessRunError = std::variant<Spawn, TimedOut, WasCancelled, Reader>;
std::string text_of(ProcessRunError const& error); // "did not answer in time"

// Standard output is captured, standard error discarded. At the deadline, or when the token asks, the child
// is ended before this returns.
[[nodiscard]] std::expected<CapturedRun, ProcessRunError>
run_captured(Command command, std::chrono::steady_clock::duration timeout, CancelToken const& cancel = {});
[[nodiscard]] std::expected<CapturedRun, ProcessRunError>
run_program(std::filesystem::path const& program, std::vector<std::string> arguments,
            std::chrono::steady_clock::duration timeout);

} // namespace aiselkwin_core::process
