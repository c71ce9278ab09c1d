#pragma once

// The start and end markers that a user sets on a video. They survive a restart in one small file for each
// video. The order of the two is the player's business.

#include "core/base/duration.h"
#include "core/files.h"

#include <expected>
#include <filesystem>
#include <optional>

namespace aiselkwin_core::player::markers {

struct Markers {
    std::optional<Duration> start;
    std::optional<Duration> end;

    bool operator==(Markers const&) const = default;
};

std::optional<std::filesystem::path> markers_dir(); // none without a data folder

// A file that cannot be used is logged and counts as no markers.
Markers read_markers_file(std::filesystem::path const& store, std::filesystem::path const& video);
[[nodiscard]] std::expected<void, files::IoError> write_markers_file(std::filesystem::path const& store,
                                                                     std::filesystem::path const& video,
                                                                     Markers const& markers);

} // namespace aiselkwin_core::player::markers
