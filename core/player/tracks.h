#pragma once

// The sound and subtitle tracks of the loaded video: what its menus list, which are chosen, and the cues of
// the subtitles that were shown. They belong to the window's thread.

#include "core/subtitles/document.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::player::tracks {

// Indexes count the video's subtitle streams, from 0.
struct EmbeddedText {
    std::uint32_t index = 0;
};
struct EmbeddedBitmap { // pictures, which only ffmpeg can draw
    std::uint32_t index = 0;
};
struct ExternalFile {
    std::filesystem::path path;
};
using TrackSource = std::variant<EmbeddedText, EmbeddedBitmap, ExternalFile>;

struct SubtitleTrack {
    std::string label;
    TrackSource source;
};
struct AudioTrack {
    std::string label;
    std::uint32_t index = 0; // among the video's sound streams
};

struct Tracks {
    std::optional<std::size_t> selected_subtitle;
    std::vector<AudioTrack> audio_tracks;
    std::vector<SubtitleTrack> subtitle_tracks;
    std::vector<std::optional<std::vector<subtitles::Cue>>>
        cues; // one for each subtitle track; none: not loaded
    std::size_t selected_audio = 0;
};

// The track of a subtitle file, added when the list has none yet. None when the file is no subtitle file.
std::optional<std::size_t> find_or_add_subtitle_file(Tracks& tracks, std::filesystem::path const& file);

} // namespace aiselkwin_core::player::tracks
