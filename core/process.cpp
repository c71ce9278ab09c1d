#include "core/process.h"

#include "core/base/channel.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/thread.h"

#include <array>
#include <cerrno>
#include <fmt/format.h>

namespace aiselkwin_core::process {

namespace {

using Clock = std::chrono::steady_clock;

constexpr int most_busy_retries = 100;

std::string read_to_end(platform::Descriptor const& from) {
    std::string all;
    std::array<std::byte, 65536> piece;
    for (;;) {
        auto const count = platform::read_some(from, piece);
        if (!count || *count == 0) return all; // what came before a read error counts
        all.append(reinterpret_cast<char const*>(piece.data()), *count);
    }
}

} // namespace

std::expected<Child, SystemError> spawn_child(Command const& command) {
    for (int retry = 0;; ++retry) {
        auto child = platform::start(command);
        if (child || child.error().code != ETXTBSY || retry == most_busy_retries) return child;
        sleep_for(std::chrono::milliseconds(1), {});
    }
}

std::string text_of(ProcessRunError const& error) {
    return match(
        error, [](Spawn const& e) { return fmt::format("could not start: {}", e.error.text()); },
        [](TimedOut) { return std::string("did not answer in time"); },
        [](WasCancelled) { return std::string("was cancelled"); },
        [](Reader const& e) { return fmt::format("could not be read: {}", e.detail); });
}

std::expected<CapturedRun, ProcessRunError> run_captured(Command command, Clock::duration timeout,
                                                         CancelToken const& cancel) {
    auto const deadline = Clock::now() + timeout;
    command.output = Stream::Pipe;
    command.error = Stream::Null;
    auto child = spawn_child(command);
    if (!child) return std::unexpected(Spawn{child.error()});

    auto [sender, output] = channel<std::string>();
    auto const reader =
        start_thread("slk-captured", [sender = std::move(sender), pipe = std::move(child->output)] {
            sender.send(read_to_end(pipe));
        });
    if (!reader) return std::unexpected(Reader{reader.error().detail});
    try {
        // The child may close its output and run on, or leave it open to others when it ends: both must be
        // over.
        auto text = output.receive_until(deadline, cancel);
        if (!text) {
            child->end_and_reap();
            if (text.error() == Nothing::Yet) return std::unexpected(TimedOut{});
            return std::unexpected(Reader{"the output reader ended without a buffer"});
        }
        if (auto const ending = child->wait_until(deadline, cancel))
            return CapturedRun{.stdout_text = text::with_replacements(*text), .success = ending->success()};
        child->end_and_reap();
        return std::unexpected(TimedOut{});
    } catch (Cancelled const&) {
        child->end_and_reap();
        return std::unexpected(WasCancelled{});
    }
}

std::expected<CapturedRun, ProcessRunError> run_program(std::filesystem::path const& program,
                                                        std::vector<std::string> arguments,
                                                        Clock::duration timeout) {
    return run_captured({.program = program, .arguments = std::move(arguments)}, timeout);
}

} // namespace aiselkwin_core::process
