/*
 * Starts child programs and collects what they print. run_program only builds a command and hands
 * it to run_captured, which lets read_output run the child with read_to_end as its reader, then
 * turns the outcome into a CapturedRun or an error value. spawn_child stands apart from that path
 * and returns the started child itself.
 */
#include "core/process.h"

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/read_output.h"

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
    // Only ETXTBSY is worth another try; any other error goes back at once. With the limit at 100
    // there are at most 101 starts with 100 sleeps of a millisecond between them, and the last
    // error is returned.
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
    // Overrides whatever the caller set.
    command.error = Stream::Null;
    try {
        auto const output =
            read_output(std::move(command), "slk-captured", Clock::now() + timeout, cancel, read_to_end);
        if (!output) return std::unexpected(output.error());
        // A child that ran but failed is still a value here, not an error, so callers have to look
        // at success as well.
        return CapturedRun{.stdout_text = text::with_replacements(output->value),
                           .success = output->ending.success()};
    } catch (Cancelled const&) {
        return std::unexpected(WasCancelled{});
    }
}

std::expected<CapturedRun, ProcessRunError> run_program(std::filesystem::path const& program,
                                                        std::vector<std::string> arguments,
                                                        Clock::duration timeout) {
    return run_captured({.program = program, .arguments = std::move(arguments)}, timeout);
}

} // namespace aiselkwin_core::process
