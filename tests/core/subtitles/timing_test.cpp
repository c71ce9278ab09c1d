/*
 * Moves and stretches the times of a parsed WebVTT document, then compares what is written back.
 * Times inside the cue text must follow those of the cue itself.
 */
#include "core/subtitles/timing.h"

#include "core/base/result.h"
#include "core/subtitles/formats.h"

#include <cmath>
#include <cstdint>
#include <gtest/gtest.h>

namespace aiselkwin_core::subtitles::timing {
namespace {

std::string const karaoke =
    "WEBVTT\n\n00:00:03.000 --> 00:00:06.000\n<00:00:03.500><c>one</c> <3 <00:05.000>two\n";

SubtitleDocument karaoke_document() {
    return formats::parse(karaoke, SubtitleFormat::Vtt)->document;
}

TEST(Shift, MovesCuesAndTheTimesInTheirText) {
    auto document = karaoke_document();
    shift(document, 1500);
    EXPECT_EQ(formats::write_text(document), "WEBVTT\n\n00:00:04.500 --> 00:00:07.500\n"
                                             "<00:00:05.000><c>one</c> <3 <00:00:06.500>two\n");
    // The start would land at 4500 - 6000, below zero, so it stops at 0, while the end becomes
    // 7500 - 6000 = 1500.
    shift(document, -6000);
    EXPECT_EQ(document.cues[0].start_ms, 0u);
    EXPECT_EQ(document.cues[0].end_ms, 1500u);

    // INT64_MIN has no positive counterpart, so a shift that simply negated it would overflow.
    shift(document, INT64_MIN);
    EXPECT_EQ(document.cues[0].end_ms, 0u);
}

TEST(FrameRate, StretchesEveryTime) {
    auto document = karaoke_document();
    // Times grow by 25 / 23.976 and are rounded to the nearest millisecond: 5000 becomes 5213.55,
    // written as 5.214.
    ASSERT_TRUE(change_frame_rate(document, 25, 23.976));
    EXPECT_EQ(formats::write_text(document), "WEBVTT\n\n00:00:03.128 --> 00:00:06.256\n"
                                             "<00:00:03.649><c>one</c> <3 <00:00:05.214>two\n");
    for (double const rate : {0.0, -25.0, HUGE_VAL, std::nan("")})
        EXPECT_FALSE(change_frame_rate(document, rate, 25) || change_frame_rate(document, 25, rate)) << rate;
    EXPECT_EQ(text_of(change_frame_rate(document, 25, 0).error()), "frame rates must be positive: 25 -> 0");
}

} // namespace
} // namespace aiselkwin_core::subtitles::timing
