#pragma once

// One run of ffmpeg that leaves one finished picture in the cache folder, or nothing.

#include "core/base/cancel.h"
#include "core/process.h"

#include <chrono>
#include <expected>
#include <filesystem>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::media::thumbs {

struct FfmpegFailed {}; // by the film's own fault
struct KilledBySignal {};
struct TimedOut {};
using PictureError = std::variant<process::SystemError, FfmpegFailed, KilledBySignal, TimedOut>;
std::string text_of(PictureError const& error);

struct PictureRun {
    std::filesystem::path ffmpeg;
    std::vector<std::string> input_options;
    std::filesystem::path video;
    std::string filter; // gets pictures with square pixels
    std::chrono::steady_clock::duration limit;
    bool background = false; // below normal priority
};

// Writes a PNG to `picture`, replacing an older one. Throws Cancelled when the token asks.
[[nodiscard]] std::expected<void, PictureError> make_picture(PictureRun const& run,
                                                             std::filesystem::path const& picture,
                                                             std::string const& key,
                                                             CancelToken const& cancel);

} // namespace aiselkwin_core::media::thumbs
