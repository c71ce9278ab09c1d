#pragma once

// What the program answers to whoever started it.

#include <string>

namespace AiSelkwin {

enum class ExitCode : int {
    Success = 0,
    NoWindow = 1, // it did not open, or the running copy could not be reached
    BadCommandLine = 2,
    StepFailed = 3, // of a script; or the running copy did not quit in time
    NothingToQuit = 4,
};

void complain(std::string const& text); // one line on the error stream, after the program's name

} // namespace AiSelkwin
