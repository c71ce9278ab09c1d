#include "core/player/tracks.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::player::tracks {
namespace {

TEST(Tracks, ASubtitleFileIsListedOnce) {
    Tracks tracks{.subtitle_tracks = {{"English", EmbeddedText{0}}}, .cues = {std::nullopt}};
    EXPECT_EQ(find_or_add_subtitle_file(tracks, "/films/notes.txt"), std::nullopt);
    EXPECT_EQ(find_or_add_subtitle_file(tracks, "/films/film.fr.srt"), 1u);
    EXPECT_EQ(find_or_add_subtitle_file(tracks, "/films//film.fr.srt"), 1u);
    EXPECT_EQ(find_or_add_subtitle_file(tracks, "/films/Film.fr.srt"), 2u);
    EXPECT_EQ(tracks.subtitle_tracks.at(1).label, "film.fr.srt");
    EXPECT_EQ(tracks.subtitle_tracks.size(), 3u);
    EXPECT_EQ(tracks.cues.size(), 3u);
}

} // namespace
} // namespace aiselkwin_core::player::tracks
