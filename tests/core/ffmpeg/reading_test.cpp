/*
 * Checks what can be told from an ffmpeg command without running it: the stretch of the source it
 * reads, the length of its output, its video encoder, whether the picture is kept and where the
 * output begins in its source. Commands are given as lists of options or as one line that
 * split_arguments takes apart. For lengths and offsets an empty optional means that the answer
 * isn't certain, which is kept apart from zero.
 */
#include "core/ffmpeg/reading.h"

#include "core/ffmpeg/run/arguments.h"
#include "core/ffmpeg/run/expectation.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::reading {
namespace {

TEST(Reading, UnderstandsTimesAsFfmpegDoes) {
    // Up to three fields count as hours, minutes and seconds, so 1:30.5 is 60 + 30.5 = 90.5
    // seconds. The sign is held apart from the amount: -5 is five seconds with the flag set.
    // Infinity and an amount as great as 1e30 give nothing.
    struct {
        char const* text;
        std::optional<Time> time;
    } const cases[] = {
        {"90", Time{seconds(90)}},
        {" 1:30.5 ", Time{milliseconds(90'500)}},
        {"01:00:00.5", Time{milliseconds(3'600'500)}},
        {"1500ms", Time{milliseconds(1500)}},
        {"2500000us", Time{milliseconds(2500)}},
        {"2s", Time{seconds(2)}},
        {"-5", Time{seconds(5), true}},
        {"1:2:3:4", {}},
        {"1::2", {}},
        {"--5", {}},
        {"soon", {}},
        {"inf", {}},
        {"", {}},
        {"1e30", {}},
    };
    for (auto const& c : cases)
        EXPECT_EQ(read_time(c.text), c.time) << c.text;
}

TEST(Reading, TellsWhichStretchACommandReads) {
    // before holds the input's options and options the output's. Their starts add up: 20 + 10 =
    // 30, and -to 15 then leaves 15 - 10 = 5 seconds. -t wins over -to, a later -ss over an
    // earlier one, and a -t without a value is ignored. An end before the start gives 0, not a
    // negative length.
    struct {
        std::vector<std::string> before, options;
        Stretch stretch;
        Duration of_a_minute; // what it leaves of a video that long
    } const cases[] = {
        {{}, {"-an"}, {}, seconds(60)},
        {{}, {"-ss", "10", "-t", "5"}, {seconds(10), seconds(5)}, seconds(5)},
        {{}, {"-ss", "10", "-to", "30"}, {seconds(10), seconds(20)}, seconds(20)},
        {{}, {"-ss", "10", "-to", "8"}, {seconds(10), seconds(0)}, seconds(0)},
        {{}, {"-to", "30", "-t", "2s"}, {seconds(0), seconds(2)}, seconds(2)},
        {{}, {"-ss", "5", "-ss", "12"}, {seconds(12), {}}, seconds(48)},
        {{}, {"-ss", "-5"}, {}, seconds(60)},
        {{}, {"-ss", "00:01:10"}, {seconds(70), {}}, seconds(0)},
        {{}, {"-metadata", "title=x", "-t"}, {}, seconds(60)},
        {{"-ss", "50"}, {"-t", "30"}, {seconds(50), seconds(30)}, seconds(10)},
        {{"-ss", "20"}, {"-ss", "10", "-to", "15"}, {seconds(30), seconds(5)}, seconds(5)},
    };
    for (auto const& c : cases) {
        gate::PreparedCommand const command{.input_options = c.before, .output_options = c.options};
        auto const read = stretch(command);
        EXPECT_EQ(read, c.stretch) << c.options.back();
        // The source caps the length: from 50 seconds on, 10 of the wanted 30 are left, and a
        // start at 70 leaves 0.
        EXPECT_EQ(read.within(seconds(60)), c.of_a_minute) << c.options.back();
        EXPECT_EQ(run::progress_context(command, "ffmpeg", seconds(60), false).expected_length,
                  c.of_a_minute);
        // With the source's length unknown, the expected length is what the options say, which may
        // be nothing.
        EXPECT_EQ(run::progress_context(command, "ffmpeg", {}, false).expected_length, c.stretch.length);
    }
    gate::PreparedCommand const still{.output_options = {"-ss", "5", "-frames:v", "1"},
                                      .output = "still.png"};
    // A single picture counts as 1/25 second, 40 ms, however long the source is.
    EXPECT_EQ(output_length(still, seconds(7200)), milliseconds(40));
}

TEST(Reading, FollowsAFilmOfAMinuteThroughItsFilters) {
    // A length is certain if picture and sound end together or the sound is dropped. PTS/(4/3)
    // gives 60 * 3 / 4 = 45. The two trims keep 3 - 1 = 2 and 60 - 50 = 10 seconds, so their
    // concat has 12. Speeding up the second input under an overlay leaves the film's own 60.
    std::pair<char const*, std::optional<Duration>> const cases[] = {
        {"-vf setpts=PTS/2 -af atempo=2", seconds(30)},
        {"-vf setpts=2/3*(PTS-STARTPTS) -af atempo=1.5", seconds(40)},
        {"-vf setpts=PTS/(4/3) -an", seconds(45)},
        {"-lavfi [0:v]setpts=0.5*PTS[v];[0:a]atempo=2.0[a] -map [v] -map [a]", seconds(30)},
        {"-lavfi [1:v]setpts=PTS/2[i];[0:v][i]overlay", seconds(60)},
        {"-vf trim=end=5 -an", seconds(5)},
        {"-lavfi [0:v]trim=start=1:end=3,setpts=PTS-STARTPTS[a];[0:v]trim=start=50,setpts=PTS-STARTPTS[b];"
         "[a][b]concat=n=2:v=1:a=0[v] -map [v] -an",
         seconds(12)},
        {"-ss 10 -vf setpts=PTS-STARTPTS,hflip", seconds(50)},
        // Its sound goes on, another film follows, or only ffmpeg knows.
        {"-vf setpts=PTS/2", {}},
        {"-lavfi [0:v][1:v]concat[v] -map [v]", {}},
        {"-vf setpts=PTS*random(0) -an", {}},
        {"-vf setpts=N/30/TB -an", {}},
        {"-vf select=eq(n\\,7) -an", {}},
    };
    for (auto const& [written, length] : cases)
        EXPECT_EQ(certain_length({.output_options = run::split_arguments(written).value()}, seconds(60)),
                  length)
            << written;
}

TEST(Reading, FindsTheVideoEncoder) {
    using Options = std::vector<std::string>;
    EXPECT_EQ(video_encoder(Options{"-c:v", "libx264", "-c:a", "aac"}), "libx264");
    // A plain -c covers the video too, and the last option that fits wins, whether the general or
    // the special one comes later.
    EXPECT_EQ(video_encoder(Options{"-c", "copy", "-codec:v:0", "libx265"}), "libx265");
    EXPECT_EQ(video_encoder(Options{"-c:a", "copy"}), std::nullopt);
    EXPECT_TRUE(copies_video(Options{"-vcodec", "libx264", "-c", "copy"}));
    EXPECT_FALSE(copies_video(Options{"-codec:a", "copy"}));
}

TEST(Reading, KnowsWhetherThePictureIsKept) {
    struct {
        std::vector<std::string> options;
        bool kept;
    } const cases[] = {
        {{}, true},
        {{"-map"}, true},
        {{"-vn"}, false},
        {{"-map", "0"}, true},
        {{"-map", "1"}, false},
        {{"-map", "0:a"}, false},
        {{"-map", "0:a", "-map", "0:v?"}, true},
        {{"-map", "1:V:0"}, false},
        {{"-map", "v:0"}, true},
        {{"-map", "0:0"}, false},
        {{"-map", "[v]"}, false},
        {{"-map", "-0:v"}, false},
        {{"-map", "0", "-map", "-0:v:1"}, true}, // but not its cover
        {{"-map", "0:v??"}, false},
        {{"-map", "0:v:0:1"}, false},
        {{"-map", ""}, false},
    };
    for (auto const& c : cases)
        EXPECT_EQ(used_streams(gate::pair_output_options(c.options)).video != Use::None, c.kept)
            << (c.options.empty() ? "" : c.options.back());
}

TEST(Reading, FindsWhereTheOutputBeginsInItsSource) {
    // The starts of input and output add up, 5 + 7 = 12. Filters that change the speed or cut the
    // beginning make the offset uncertain, even in the sound alone, but their names inside a
    // subtitle path must not count. A shift by 9/TB and back cancels out, while one left standing
    // gives nothing. trim=end=5 cuts just the end, so the start holds.
    struct {
        std::vector<std::string> before;
        char const* written;
        std::optional<Duration> offset;
    } const cases[] = {
        {{}, "-c copy", Duration()},
        {{"-ss", "12.5"}, "", milliseconds(12500)},
        {{"-ss", "5"}, "-ss 7", seconds(12)},
        {{}, "-ss 4 -ss 6 -t 1", seconds(6)},
        {{}, "-ss -5", {}},
        {{}, "-vf setpts=PTS/2", {}},
        {{}, "-filter:v:0 scale=640:-2,setpts=PTS/2", {}},
        {{}, "-filter:a atempo=2", {}},
        {{}, "-lavfi [0:v]trim=1:2[v]", {}},
        {{}, "-vf subtitles=/films/fps/loop/trim.srt,fps=30", Duration()},
        {{"-ss", "9"}, "-vf setpts=PTS+9/TB,ass=a.ass,setpts=PTS-9/TB", seconds(9)},
        {{"-ss", "9"}, "-vf fps=25:start_time=0,trim=end=5,hflip", seconds(9)},
        {{"-ss", "9"}, "-vf setpts=PTS+9/TB,ass=a.ass", {}},
    };
    for (auto const& c : cases)
        EXPECT_EQ(source_offset(
                      {.input_options = c.before, .output_options = run::split_arguments(c.written).value()}),
                  c.offset)
            << c.written;
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::reading
