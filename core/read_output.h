#pragma once

// Reads what a child program writes while it runs, with a deadline and a token that stops both. Whoever wants
// the whole text of a short run takes process::run_captured, which stands on this.

#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/process.h"

#include <type_traits>

namespace aiselkwin_core::process {

template <class Value> struct Output {
    Value value; // what the reader made of it
    platform::Ending ending;
};

// `read` takes the standard output on a thread of its own and stops when it likes. The child has ended when
// this returns, also at the deadline and when the token asks; Cancelled is then thrown.
template <class Read>
[[nodiscard]] auto read_output(Command command, std::string thread_name,
                               std::chrono::steady_clock::time_point deadline, CancelToken const& cancel,
                               Read read)
    -> std::expected<Output<std::invoke_result_t<Read&, platform::Descriptor const&>>, ProcessRunError> {
    using Value = std::invoke_result_t<Read&, platform::Descriptor const&>;
    command.output = Stream::Pipe;
    auto child = spawn_child(command); // ended and reaped on every way out
    if (!child) return std::unexpected(Spawn{child.error()});
    auto [sender, result] = channel<Value>();
    auto const reader =
        start_thread(std::move(thread_name), [sender = std::move(sender), pipe = std::move(child->output),
                                              read = std::move(read)]() mutable {
            Value value = read(pipe);
            pipe.close(); // the child need not write what nobody reads
            sender.send(std::move(value));
        });
    if (!reader) return std::unexpected(Reader{reader.error().detail});
    // A child may close its output and run on, or leave it open to others when it ends: both must be over.
    auto value = result.receive_until(deadline, cancel);
    if (!value && value.error() == Nothing::Yet) return std::unexpected(TimedOut{});
    if (!value) return std::unexpected(Reader{"the output reader ended without a buffer"});
    auto const ending = child->wait_until(deadline, cancel);
    if (!ending) return std::unexpected(TimedOut{});
    return Output<Value>{.value = *std::move(value), .ending = *ending};
}

} // namespace aiselkwin_core::process
