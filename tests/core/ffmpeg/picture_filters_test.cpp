#include "core/ffmpeg/picture_filters.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg {
namespace {

TEST(PictureFilters, MendOnlyWhatAFilmNeeds) {
    struct {
        probe::MediaInfo film;
        char const* filters;
    } const cases[] = {
        {{.resolution = "1920x1080", .frame_rate = 25}, ""},
        {{}, ""},
        {{.resolution = "720x576", .frame_rate = 25, .interlaced = true}, "yadif=deint=interlaced"},
        {{.resolution = "1280x720", .frame_rate = 21.4, .uneven_rate = 30}, "fps=source_fps"},
        {{.resolution = "1280x720", .frame_rate = 7.4, .uneven_rate = 60}, "fps=60"},
        {{.resolution = "853x480"}, "crop=trunc(iw/2)*2:trunc(ih/2)*2"},
        {{.resolution = "854x481", .frame_rate = 21.4, .uneven_rate = 30, .interlaced = true},
         "yadif=deint=interlaced fps=source_fps crop=trunc(iw/2)*2:trunc(ih/2)*2"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(fmt::to_string(fmt::join(picture_filters(c.film), " ")), c.filters);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg
