#pragma once

// What a checked ffmpeg command will cost: how big the output, how long the work, and whether the disk has
// room for it.

#include "core/base/duration.h"
#include "core/ffmpeg/gate.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

namespace aiselkwin_core::jobs::estimate {

enum class SpeedClass : std::uint8_t {
    Instant, // the video is copied, or there is none
    Fast,    // a hardware encoder that works here
    Slow,
};
SpeedClass speed_class(ffmpeg::gate::PreparedCommand const& command,
                       std::span<std::string const> fast_encoders);

struct Source {
    Duration length;
    std::optional<std::uint64_t> size;    // bytes
    std::optional<std::uint64_t> bitrate; // of the whole file, bits per second
    std::size_t sounds = 1;               // tracks
};
struct Estimate {
    std::optional<std::uint64_t> size; // none: it depends on the content
    Duration work_time;
};
// `length` is the output's, where the program knows it from elsewhere than the command's times.
Estimate estimate_action(ffmpeg::gate::PreparedCommand const& command, Source const& source, SpeedClass speed,
                         std::optional<Duration> length = {});

std::string work_time_text(Duration time);  // "< 1 s", "45 s", "1 min 5 s", "2 h 3 min"
std::string size_text(std::uint64_t bytes); // "512 KB", "1.5 MB"

// On the disk that holds the path, for this user; none when the system does not say.
std::optional<std::uint64_t> free_space(std::filesystem::path const& folder);
// None when the output fits, or when one of the figures is not known.
std::optional<std::string> not_enough_space_text(Estimate const& estimate, std::optional<std::uint64_t> free,
                                                 std::filesystem::path const& folder);

} // namespace aiselkwin_core::jobs::estimate
