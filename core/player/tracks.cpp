#include "core/player/tracks.h"

#include "core/base/path_parts.h"
#include "core/subtitles/transcript.h"

#include <algorithm>

namespace aiselkwin_core::player::tracks {

std::optional<std::size_t> find_or_add_subtitle_file(Tracks& tracks, std::filesystem::path const& file) {
    if (!subtitles::transcript::subtitle_kind(file)) return std::nullopt;
    auto const found = std::ranges::find_if(tracks.subtitle_tracks, [&](SubtitleTrack const& track) {
        auto const* const external = std::get_if<ExternalFile>(&track.source);
        return external && path_parts::same(external->path, file);
    });
    auto const index = static_cast<std::size_t>(found - tracks.subtitle_tracks.begin());
    if (found == tracks.subtitle_tracks.end()) {
        tracks.subtitle_tracks.push_back({path_parts::display(file.filename()), ExternalFile{file}});
        tracks.cues.emplace_back();
    }
    return index;
}

} // namespace aiselkwin_core::player::tracks
