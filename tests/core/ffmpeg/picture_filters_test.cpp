/*
 * Checks which ffmpeg filters a film gets from its probed facts, and the frame rate used for
 * joining it. Both come from the same MediaInfo and must agree: where fps is given a number, the
 * joining rate is that number.
 */
#include "core/ffmpeg/picture_filters.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg {
namespace {

TEST(PictureFilters, MendOnlyWhatAFilmNeeds) {
    // The filters keep one order: deinterlace, even out the rate, crop. The crop makes odd sides
    // even, 853 to 852 and 481 to 480. A rate of 0.2 or an uneven one of 8 is not used for
    // joining; 25 takes its place.
    struct {
        probe::MediaInfo film;
        char const* filters;
        std::optional<double> rate; // where it is joined
    } const cases[] = {
        {{.resolution = "1920x1080", .frame_rate = 25}, "", 25},
        {{.resolution = "1920x1080", .frame_rate = 0.2}, "", 25},
        {{}, "", {}},
        {{.resolution = "720x576", .frame_rate = 25, .interlaced = true}, "yadif=deint=interlaced", 25},
        {{.resolution = "1280x720", .frame_rate = 21.4, .uneven_rate = 30}, "fps=source_fps", 30},
        {{.resolution = "1280x720", .frame_rate = 7.4, .uneven_rate = 60}, "fps=60", 60},
        {{.resolution = "1280x720", .frame_rate = 7.4, .uneven_rate = 8}, "fps=25", 25},
        {{.resolution = "1280x720", .uneven_rate = 60}, "fps=60", 60},
        {{.resolution = "1280x720", .frame_rate = 90, .uneven_rate = 90}, "fps=90", 90},
        {{.resolution = "853x480"}, "crop=trunc(iw/2)*2:trunc(ih/2)*2", {}},
        {{.resolution = "854x481", .frame_rate = 21.4, .uneven_rate = 30, .interlaced = true},
         "yadif=deint=interlaced fps=source_fps crop=trunc(iw/2)*2:trunc(ih/2)*2",
         30},
    };
    for (auto const& c : cases) {
        EXPECT_EQ(fmt::to_string(fmt::join(picture_filters(c.film), " ")), c.filters);
        EXPECT_EQ(joining_rate(c.film), c.rate) << c.filters;
    }
}

} // namespace
} // namespace aiselkwin_core::ffmpeg
