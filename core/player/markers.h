#pragma once

// The start and end markers that a user sets on a video. They survive a restart in one small file for each
// video, named after its storage key. Where one lands, and that the end stays behind the start, is the player view's
// business: set_marker() in app/ui/player/player_view/commands.cpp.

#include "core/base/duration.h"
#include "core/behind_writer.h"
#include "core/files.h"

#include <chrono>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>

namespace aiselkwin_core::player::markers {

struct Markers {
    std::optional<Duration> start;
    std::optional<Duration> end;

    bool operator==(Markers const&) const = default;
};

std::optional<std::filesystem::path> markers_dir(); // none without a data folder

// A file that cannot be used is logged and counts as no markers.
Markers read_markers_file(std::filesystem::path const& folder, std::string const& key);
[[nodiscard]] std::expected<void, files::IoError>
write_markers_file(std::filesystem::path const& folder, std::string const& key, Markers const& markers);

// Keeps them without making anyone wait for the disk. Without a folder they last until the program ends.
class MarkersStore {
public:
    explicit MarkersStore(std::optional<std::filesystem::path> folder);

    // Looks at the disk: not for the window's thread.
    [[nodiscard]] Markers read(std::string const& key) const;
    void write(std::string const& key, Markers const& markers) { writer_.write(key, markers); }
    // A film was moved, or a folder with films: their markers go with them.
    void follow_move(std::filesystem::path from, std::filesystem::path to);
    // What was set is still written, as far as the time allows; nothing is afterwards.
    void stop_writer(std::chrono::steady_clock::time_point deadline) { writer_.stop(deadline); }

private:
    std::optional<std::filesystem::path> folder_;
    BehindWriter<std::string, Markers> writer_;
};

} // namespace aiselkwin_core::player::markers
