#pragma once

// What the program logs while a test runs, as "WARN text". One at a time; the program's own sink is replaced.

#include <memory>
#include <string>
#include <vector>

namespace aiselkwin_tests {

class LogLines {
public:
    LogLines();
    ~LogLines();
    LogLines(LogLines const&) = delete;
    LogLines& operator=(LogLines const&) = delete;
    std::vector<std::string> take(); // those since the last call

private:
    struct State;
    std::shared_ptr<State> state_; // a thread may still log when the test is over
};

} // namespace aiselkwin_tests
