/*
 * Checks the guesses of a command's result size and working time, and the short texts that show
 * them. Sizes come from plain tables: each row becomes a PreparedCommand, is estimated against a
 * Source and compared with the bytes expected. Working times go through speed_class first and then
 * depend on speeds recorded earlier in the same process, so the order of the statements in that
 * test matters. An empty optional stands for "cannot be told" in what goes in and in what comes
 * out.
 */
#include "core/jobs/estimate.h"

#include "core/ffmpeg/run/expectation.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::jobs::estimate {
namespace {

using Options = std::vector<std::string>;

// A copied part takes its share of the file: 20 of 100 s make 20'000'000 of 100'000'000 bytes, and
// "-to 200" is held to the film's end, which leaves 90 s. An encoded file is bits per second times
// seconds by 8: (2'000'000 + 128'000) * 100 / 8 = 26'600'000. Each further sound adds 128'000 bits
// per second, so three of them give 29'800'000.
TEST(Estimate, KnowsTheSizeOnlyWhereItCan) {
    struct {
        Options options;
        // Empty where no size may be claimed, as with "-crf" alone, whose bit rate depends on the
        // picture.
        std::optional<std::uint64_t> size;
        char const* output = "out.mp4";
        Source source = {.length = seconds(100), .size = 100'000'000};
    } const cases[] = {
        {{"-c:v", "copy", "-ss", "10", "-t", "20"}, 20'000'000},
        {{"-c", "copy", "-ss", "10", "-to", "200"}, 90'000'000},
        {{"-c", "copy"}, 12'500'000, "out.mkv", {.length = seconds(100), .bitrate = 1'000'000}},
        {{"-c", "copy"}, {}, "out.mkv", {.length = seconds(100)}},
        {{"-c", "copy"}, {}, "out.mkv", {.size = 5}},
        {{"-c", "copy"}, {}, "out.m4a"},
        {{"-c:v", "libx264", "-crf", "23"}, {}},
        {{"-c:v", "libx264", "-crf", "23", "-b:v", "2M"}, 26'600'000}, // and a usual sound
        {{"-crf", "23", "-b:a", "128k"}, {}},
        {{"-vf", "hflip", "-b:a", "128k"}, {}}, // the picture weighs most, and nobody can tell how much
        {{"-c:v", "libx264", "-b:v", "2M", "-b:a", "128k"}, 26'600'000},
        {{"-b:v", "2m"}, {}},
        {{"-c:v", "libvpx-vp9", "-crf", "34", "-b:v", "0", "-b:a", "128k"}, {}},
        {{"-vn", "-b:a", "192k"}, 2'400'000},
        {{"-b:a", "192k"}, 2'400'000, "out.mp3"},
        {{"-b:v", "1M", "-b:v", "2M", "-b:a", "192k", "-an"}, 25'000'000},
        {{"-b:v", "2M", "-map", "0:v", "-map", "0:a", "-map", "1:a"}, 28'200'000},
        {{"-b:v", "2M", "-map", "0"}, 29'800'000, "out.mkv", {.length = seconds(100), .sounds = 3}},
        {{"-filter_complex", "[0:v]hflip[v]", "-map", "[v]", "-b:v", "2M"}, 25'000'000},
        {{"-c", "copy", "-map", "0:a:0"}, {}}, // nobody knows how much of the film its sound is
        {{"-c", "copy", "-map", "1:v"}, {}},
        {{"-filter_complex", "[0:v][1:v]concat[v]", "-map", "[v]", "-b:v", "2M"}, {}},
    };
    for (auto const& c : cases) {
        ffmpeg::gate::PreparedCommand const command{.output_options = c.options, .output = c.output};
        // The message takes the last option, so a row with no options at all could not be
        // reported.
        EXPECT_EQ(estimate_action(command, c.source, SpeedClass::Slow).size, c.size)
            << c.options.back() << " " << c.output;
    }
}

TEST(Estimate, LearnsFromEarlierRuns) {
    Source const source{.length = seconds(60)};
    std::vector<std::string> const hardware{"h264_nvenc"};
    // Without a length the whole 60 s of the source count; a length that is given takes their
    // place, as the row with 10 s shows.
    auto const work = [&](Options options, std::optional<Duration> length = {}) {
        ffmpeg::gate::PreparedCommand const command{.output_options = std::move(options),
                                                    .output = "out.mp4"};
        return estimate_action(command, source, speed_class(command, hardware), length).work_time;
    };
    EXPECT_EQ(work({"-c", "copy"}), seconds(1));
    EXPECT_EQ(work({"-vn"}), seconds(1));
    EXPECT_EQ(work({"-c:v", "h264_nvenc"}), seconds(60));
    static int runs = 0; // a speed is remembered until the process ends
    // A repeated run in the same process needs a name that has no speed yet, or the first guess of
    // 60 s would already be 30 s or less.
    auto const slow = fmt::format("slow_{}", ++runs);
    EXPECT_EQ(work({"-c:v", slow}), seconds(60));
    EXPECT_EQ(work({"-c:v", slow}, seconds(10)), seconds(10));
    // Twice as fast as playing: 60 s of film take 30 s.
    ffmpeg::run::record_speed(slow, 2, std::chrono::minutes(1));
    EXPECT_EQ(work({"-c:v", slow}), seconds(30));
    // A thousandfold speed would leave 0.06 s, but no guess goes below one second.
    ffmpeg::run::record_speed(slow, 1000, std::chrono::minutes(1));
    EXPECT_EQ(work({"-c:v", slow}), seconds(1));

    ffmpeg::run::record_speed("libx264", 3, std::chrono::minutes(1));
    EXPECT_EQ(work({"-vf", "hflip"}), seconds(20)); // ffmpeg takes it by itself
}

TEST(Estimate, IsShownInFewWords) {
    // Seconds are dropped once there are hours: 3659 s is 59 s past the hour and still reads "1
    // h".
    std::pair<std::uint64_t, char const*> const times[] = {{0, "< 1 s"},       {59, "59 s"},  {60, "1 min"},
                                                           {61, "1 min 1 s"},  {3600, "1 h"}, {3659, "1 h"},
                                                           {3660, "1 h 1 min"}};
    for (auto const& [time, text] : times)
        EXPECT_EQ(work_time_text(seconds(time)), text);
    // Units are powers of 1024. Kilobytes are cut off, not rounded, or 1'048'575 would read 1024
    // KB, and 512 bytes still count as one.
    std::pair<std::uint64_t, char const*> const sizes[] = {
        {512, "1 KB"}, {1'048'575, "1023 KB"}, {1'572'864, "1.5 MB"}, {1'073'741'824, "1.0 GB"}};
    for (auto const& [size, text] : sizes)
        EXPECT_EQ(size_text(size), text);

    // Exactly as much as is needed is enough, and an unknown size or unknown free space gives no
    // warning. Of the folder only the last name is told.
    Estimate const thousand{.size = 1000};
    EXPECT_EQ(not_enough_space_text(thousand, 1000, "/a"), std::nullopt);
    EXPECT_EQ(not_enough_space_text(thousand, {}, "/a"), std::nullopt);
    EXPECT_EQ(not_enough_space_text({}, 1, "/a"), std::nullopt);
    EXPECT_EQ(not_enough_space_text(thousand, 999, "/home/ann/Videos"),
              "Not enough space: about 1 KB are needed and 1 KB are free in Videos.");
}

} // namespace
} // namespace aiselkwin_core::jobs::estimate
