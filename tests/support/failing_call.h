#pragma once

// How a rare disk behaves: a system call that fails, for one thread only.

#include <functional>
#include <optional>

namespace aiselkwin_tests {

struct FailingCall {
    long number;                           // SYS_close
    int error;                             // an errno value
    std::optional<unsigned> argument = {}; // fails only when this one, counted from 0, is not zero
};

// Runs the body on a thread of its own, and waits for it.
void with_failing_call(FailingCall const& call, std::function<void()> const& body);

} // namespace aiselkwin_tests
