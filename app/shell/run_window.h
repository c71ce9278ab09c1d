#pragma once

// One life of the window: settings, desktop, application object, and what must be saved when it closes.

#include "app/command_line.h"
#include "app/exit_code.h"
#include "app/instance.h"

#include <chrono>
#include <optional>

namespace AiSelkwin::shell {

struct ProgramStart {
    int& argc; // the desktop's own options are taken out of them
    char** argv;
    std::chrono::steady_clock::time_point at;
};

// Without a lock the window runs unguarded: later copies open a window of their own.
ExitCode run_window(command_line::RunWindow const& wanted, ProgramStart const& start,
                    std::optional<instance::InstanceLock> lock);

} // namespace AiSelkwin::shell
