#pragma once

// From the command line to the exit code: answers what needs no window, hands a video over to the copy that
// already runs, or runs the window itself.

#include "app/exit_code.h"

#include <chrono>

namespace AiSelkwin::start {

// `argc` and `argv` as main() got them: the desktop's own options are read from there.
ExitCode run(int argc, char** argv, std::chrono::steady_clock::time_point started);

} // namespace AiSelkwin::start
