#pragma once

// Stopping work that somebody no longer wants. Whoever may stop it holds the CancelFlag, the work holds its
// token. A wait that is cancelled throws Cancelled, so that guards run on the way out; a result that is ready
// wins.

#include <chrono>
#include <functional>
#include <stop_token>

namespace aiselkwin_core {

using CancelFlag = std::stop_source;
using CancelToken = std::stop_token;

// Not an error: nobody is left who wants the result. Only the border of a cancellable function, or the
// wrapper that started the task, catches it.
struct Cancelled {};

inline void throw_if_cancelled(CancelToken const& token) {
    if (token.stop_requested()) throw Cancelled{};
}

// Sleeps, or throws Cancelled as soon as the token asks.
void sleep_for(std::chrono::steady_clock::duration time, CancelToken const& token);

} // namespace aiselkwin_core
