#pragma once

// How the window starts work that takes a while and may be stopped: a download, a request, a long job of the
// settings pages. Each task has a thread of its own, so it may block; its one result comes back through a
// channel that the window polls once per frame.
//
//   auto task = runtime::spawn_cancellable("update-check", wake, [](CancelToken const& token) { ... });
//   auto const answer = task->result.try_receive(); // Nothing::Closed: cancelled, or ended by an exception

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/base/wake.h"

#include <concepts>
#include <expected>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>

namespace aiselkwin_core::runtime {

// Dropping the handle does not stop the task: its result is then thrown away.
template <class Result> struct CancellableTask {
    Receiver<Result> result; // at most one value, then closed
    CancelFlag cancel;
};

// What the channel of a task carries; work without a result sends an empty value when it is through.
template <class Work>
using ResultOf = std::conditional_t<std::is_void_v<std::invoke_result_t<Work&, CancelToken>>, std::monostate,
                                    std::invoke_result_t<Work&, CancelToken>>;

// Runs `work(token)` on a thread of that name. Every wait of the work takes the token, so cancelling abandons
// the wait at once. A result that is ready wins over a cancellation: whoever cancelled may still receive one.
// Everything that the work owns is released before its channel closes.
template <std::invocable<CancelToken> Work>
[[nodiscard]] std::expected<CancellableTask<ResultOf<Work>>, ThreadError>
spawn_cancellable(std::string thread_name, Wake wake, Work work) {
    using Result = ResultOf<Work>;
    auto [sender, receiver] = channel<Result>(std::move(wake));
    CancelFlag cancel;
    auto body = [sender = std::move(sender), token = cancel.get_token(), work = std::move(work)]() mutable {
        auto const finish = [&]() -> Result {
            auto owned = std::move(work);
            throw_if_cancelled(token);
            if constexpr (std::is_void_v<std::invoke_result_t<Work&, CancelToken>>) {
                owned(token);
                return {};
            } else
                return owned(token);
        };
        sender.send(finish());
    };
    auto started = start_thread(std::move(thread_name), std::move(body));
    if (!started) return std::unexpected(std::move(started).error());
    return CancellableTask<Result>{std::move(receiver), std::move(cancel)};
}

} // namespace aiselkwin_core::runtime
