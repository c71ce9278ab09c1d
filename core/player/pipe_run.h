#pragma once

// What the picture pipe and the sound pipe share: an ffmpeg child whose output is read to its end on the
// thread that watches it, while the last lines of its error output are kept for the case that it fails.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/base/log.h"
#include "core/process.h"

#include <expected>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::player::pipe_run {

process::Command command(std::filesystem::path const& ffmpeg, std::vector<std::string> arguments);
std::string seconds_text(Duration time); // "83.500000", as ffmpeg's -ss takes it
// An input's options. A seek to zero is not the same as none: some containers then begin at a later key frame.
std::vector<std::string> seek_option(Duration to);

// Reads until the end of the output. It throws Cancelled when nobody wants more.
using ReadOutput =
    std::move_only_function<std::expected<void, process::SystemError>(platform::Descriptor const&)>;

// Returns when ffmpeg is over, with what went wrong. `what` names what is read: "pictures". When the token
// asks, ffmpeg is ended at once, so that a blocked read returns too, and Cancelled is thrown.
std::optional<std::string> read_to_end(process::Child child, std::string_view what, ReadOutput read,
                                       CancelToken const& stop);

// The last failure of a pipe, written by its thread and read by the window's.
class FailureText {
public:
    void report(log::Logger const& logger, std::string_view pipe, std::string text);
    [[nodiscard]] std::optional<std::string> get() const;

private:
    mutable std::mutex mutex_;
    std::optional<std::string> text_;
};

} // namespace aiselkwin_core::player::pipe_run
