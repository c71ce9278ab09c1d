#pragma once

// When an ffmpeg command fails, the model is asked for a better one, a limited number of times. It is told
// what ffmpeg said, but not where the user's files lie.

#include "core/ffmpeg/run/job.h"
#include "core/jobs/work.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::jobs::retry {

struct RunRefused { // before ffmpeg was started
    std::string reason;
};
using RunFailure = std::variant<RunRefused, RunFailed>;

// How often a command was tried again, and how often it may be.
struct Attempts {
    std::uint8_t made = 0;
    std::uint8_t limit = 0;
};

struct NoRetry {};
struct Retry {
    std::string text; // for the model
    Attempts attempts;
};
struct GaveUp {
    std::uint8_t limit;
};
using RetryDecision = std::variant<NoRetry, Retry, GaveUp>;

// `command` is the ffmpeg command as the model wrote it; `folder` is the loaded video's.
RetryDecision next_retry(Attempts attempts, RunFailure const& failure, std::string_view command,
                         std::optional<std::filesystem::path> const& folder);
bool asks_again(std::string_view text); // whether it is such a text for the model
std::string gave_up_notice(std::uint8_t limit);

// What an ffmpeg failure means to people: a text of the interface.
std::string_view failure_text(std::span<std::string const> error_lines);
std::string failure_text(ffmpeg::run::RunError const& error); // for where there are no Details

} // namespace aiselkwin_core::jobs::retry
