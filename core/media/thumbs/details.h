#pragma once

// What the file browser says about a file besides its name. It is kept beside the file's cached picture.

#include "core/base/duration.h"
#include "core/ffmpeg/probe.h"

#include <filesystem>
#include <optional>
#include <string>

namespace aiselkwin_core::media::thumbs {

struct Details {
    std::optional<std::string> resolution; // "1920x1080"
    std::optional<std::string> video_codec;
    Duration duration; // zero when unknown

    bool operator==(Details const&) const = default;
};
Details details_of(ffmpeg::probe::MediaInfo const& info);
std::string details_summary(Details const& details); // "01:02:05 · 640×480 · h264"; empty without any

// A record that cannot be written is made again another time.
void write_details(std::filesystem::path const& path, Details const& details);
std::optional<Details> read_details(std::filesystem::path const& path); // none unless all of it is sound

} // namespace aiselkwin_core::media::thumbs
