#include "core/player/pipe_run.h"

#include "core/base/channel.h"
#include "core/base/text.h"
#include "core/base/thread.h"

#include <array>

namespace aiselkwin_core::player::pipe_run {

namespace {

constexpr std::size_t kept_error_bytes = 4096;
constexpr std::chrono::seconds time_to_exit(2); // and as long again for its last words

std::string last_bytes(platform::Descriptor const& from) {
    std::string kept;
    std::array<std::byte, 1024> piece;
    for (;;) {
        auto const count = platform::read_some(from, piece);
        if (!count || *count == 0) return text::with_replacements(kept);
        kept.append(reinterpret_cast<char const*>(piece.data()), *count);
        if (kept.size() > kept_error_bytes) kept.erase(0, kept.size() - kept_error_bytes);
    }
}

std::string text_of(platform::Ending const& ending) {
    if (auto const signal = ending.signal()) return fmt::format("signal: {}", *signal);
    return fmt::format("exit code: {}", ending.exit_code);
}

} // namespace

process::Command command(std::filesystem::path const& ffmpeg, std::vector<std::string> arguments) {
    // Left alone, the C library fetches the memory for each picture anew, in small pages: before the first one
    // shows, that takes longer than decoding. Another C library ignores this.
    constexpr char large_pieces[] = "glibc.malloc.hugetlb=1:glibc.malloc.top_pad=33554432:"
                                    "glibc.malloc.mmap_threshold=33554432";
    return {.program = ffmpeg,
            .arguments = std::move(arguments),
            .environment = {{"GLIBC_TUNABLES", large_pieces}},
            .output = process::Stream::Pipe,
            .error = process::Stream::Pipe};
}

std::string seconds_text(Duration time) {
    return fmt::format("{}.{:06}", time.whole_seconds(), time.subsecond_nanoseconds() / 1000);
}

std::vector<std::string> seek_option(Duration to) {
    if (to.is_zero()) return {};
    return {"-ss", seconds_text(to)};
}

std::optional<std::string> read_to_end(process::Child child, std::string_view what, ReadOutput read,
                                       CancelToken const& stop) {
    auto [sender, error_text] = channel<std::string>();
    // Without this thread ffmpeg still plays; only its words are lost.
    (void)start_thread("slk-pipe-error", [sender = std::move(sender), pipe = std::move(child.error)] {
        sender.send(last_bytes(pipe));
    });
    auto const result = [&] { // whoever stops may touch the child only before it is reaped
        std::stop_callback const on_stop(stop, [&child] { child.end_group(); });
        return read(child.output);
    }();
    throw_if_cancelled(stop);
    if (!result) {
        child.end_and_reap();
        return fmt::format("reading ffmpeg's {} failed: {}", what, result.error().text());
    }
    auto const ending = child.wait_until(std::chrono::steady_clock::now() + time_to_exit, stop);
    if (!ending) {
        child.end_and_reap(); // everything was read: how it would have ended matters to nobody
        return std::nullopt;
    }
    if (ending->success()) return std::nullopt;
    auto const text = error_text.receive_for(time_to_exit, stop);
    auto const words = text ? text::trim(*text) : std::string_view();
    if (words.empty()) return fmt::format("ffmpeg failed: {}", text_of(*ending));
    return fmt::format("ffmpeg failed: {}: {}", text_of(*ending), words);
}

void FailureText::report(log::Logger const& logger, std::string_view pipe, std::string text) {
    logger.warn("{} pipe: {}", pipe, text);
    std::lock_guard const lock(mutex_);
    text_ = std::move(text);
}

std::optional<std::string> FailureText::get() const {
    std::lock_guard const lock(mutex_);
    return text_;
}

} // namespace aiselkwin_core::player::pipe_run
