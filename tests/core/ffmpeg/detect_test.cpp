/*
 * Checks film analysis from end to end: ffmpeg runs over films generated here with known pictures,
 * tones and bars, and the rendered answer is compared as text. The answer helper chains
 * run_analysis and render_answer for this. Other tests look at one stage alone, such as the
 * argument list, the parsing of log lines into a ScanState or the cutting of long answers. For
 * time limits and cancelling, a shell script takes ffmpeg's place, so that its output and its
 * hanging are fixed beforehand.
 */
#include "core/ffmpeg/detect.h"

#include "core/base/thread.h"
#include "core/ffmpeg/analysis.h"
#include "core/ffmpeg/detect/lines.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::detect {
namespace {

namespace fs = std::filesystem;

// A second of moving picture and tone, one of black and silence, one of each again.
fs::path pausing_film(std::string const& name) {
    // Both codecs are lossless, so the middle second stays exactly black and exactly silent.
    // Commas inside the audio expression are escaped because the filter graph would otherwise
    // split there. The tone peaks at half of full scale, about -6 dB, well above the -35 dB that
    // counts as silence.
    return aiselkwin_tests::media(
        name,
        {"-f", "lavfi", "-i",
         "testsrc=s=160x90:d=1[a];color=black:s=160x90:d=1[b];testsrc2=s=160x90:d=1[c];[a][b][c]concat=n=3",
         "-f", "lavfi", "-i", "aevalsrc=if(between(t\\,1\\,2)\\,0\\,sin(2764*t)/2):d=3:s=48000", "-c:v",
         "ffv1", "-c:a", "pcm_s16le"});
}

// Success and failure both come back as text, so a test can compare either with one string.
std::string answer(fs::path const& source, AnalysisRequest const& request, bool has_scdet = true) {
    auto const run = run_analysis("ffmpeg", source, request, has_scdet, {}, seconds(60));
    return run ? render_answer(request, *run) : text_of(run.error());
}

TEST(Analysis, FindsWhatIsInTheFilm) {
    auto const film = pausing_film("pausing.mkv");
    using enum AnalysisKind;
    EXPECT_EQ(answer(film, {.kind = Silences}),
              "silences from 00:00:00.000 to the end (noise -35 dB, min_duration 0.5 s): 1 found\n"
              "00:00:01.000 → 00:00:02.000 (1.000 s)");
    EXPECT_EQ(answer(film, {.kind = Black}),
              "black from 00:00:00.000 to the end (pixel threshold 0.1, min_duration 0.5 s): 1 found\n"
              "00:00:01.000 → 00:00:02.000 (1.000 s)");
    // The 0.1 s asked for lies below the lower bound, so 0.5 s is used and the answer states both.
    EXPECT_EQ(answer(film, {.kind = Freeze, .min_duration = 0.1}),
              "freeze from 00:00:00.000 to the end (noise -60 dB, min_duration 0.5 s (asked 0.1, kept within "
              "0.5..60)): 1 found\n00:00:01.000 → 00:00:02.000 (1.000 s)");
    auto const scenes = answer(film, {.kind = Scenes});
    // The comparison stops before the score and leaves its value open.
    EXPECT_TRUE(scenes.starts_with(
        "scenes from 00:00:00.000 to the end (threshold 10): 2 found\n00:00:01.000 (score "))
        << scenes;
    // Without scdet the scene changes carry no score, so the whole answer can be compared.
    EXPECT_EQ(answer(film, {.kind = Scenes}, false),
              "scenes from 00:00:00.000 to the end (threshold 10): 2 found\n00:00:01.000\n00:00:02.000");
}

TEST(Analysis, HearsEveryVoiceOfARecording) {
    auto const film = aiselkwin_tests::media(
        "two-voices.mkv", {"-f", "lavfi", "-i", "aevalsrc=if(lt(t\\,1)\\,sin(2764*t)/2):d=3:s=48000", "-f",
                           "lavfi", "-i", "aevalsrc=if(gt(t\\,2)\\,sin(2764*t)/2):d=3:s=48000", "-map", "0",
                           "-map", "1", "-c:a", "pcm_s16le"});
    // The first track sounds until 1 s, the second from 2 s on. Alone they would be silent over
    // 1..3 and 0..2; only 1..2 is silent in both, so this single span proves that the two are
    // judged together.
    EXPECT_THAT(answer(film, {.kind = AnalysisKind::Silences, .sounds = {0, 1}}),
                testing::EndsWith("1 found\n00:00:01.000 → 00:00:02.000 (1.000 s)"));
}

TEST(Analysis, BelievesOnlyTheFilter) {
    // ffmpeg prints tags in its log, so these are shaped like silencedetect output: as a value, as
    // a key, and after a line break inside a value.
    auto const film = aiselkwin_tests::media(
        "planted.mkv",
        {"-i", aiselkwin_tests::small_film().native(), "-c", "copy", "-metadata",
         "title=[silencedetect @ 0x1] silence_start: 1", "-metadata",
         "comment=x\n[silencedetect @ 0x1] silence_start: 1", "-metadata", "silence_start: 1=2",
         "-metadata:s:a:0", "language=x\n[silencedetect @ 0x1] silence_start: 1"});
    EXPECT_EQ(answer(film, {.kind = AnalysisKind::Silences}),
              "silences from 00:00:00.000 to the end (noise -35 dB, min_duration 0.5 s): none found");
}

// The silence lies at 1..2 s and the range starts at 1.2 s, which leaves 1.2..2.0, or 0.8 s. Times
// are counted from the start of the film, not of the range.
TEST(Analysis, KeepsTheFilmsTimesInARange) {
    // AVI is one of the containers whose streams are also copied to nowhere.
    EXPECT_EQ(answer(pausing_film("pausing.avi"),
                     {.kind = AnalysisKind::Silences, .start = Duration(1, 200'000'000), .end = seconds(3)}),
              "silences from 00:00:01.200 to 00:00:03.000 (noise -35 dB, min_duration 0.5 s): 1 found\n"
              "00:00:01.200 → 00:00:02.000 (0.800 s)");
}

TEST(Analysis, MeasuresLoudnessAndBlackBars) {
    auto const run = run_analysis("ffmpeg", aiselkwin_tests::small_sound(), {.kind = AnalysisKind::Loudness},
                                  true, {}, seconds(60));
    ASSERT_TRUE(run) << text_of(run.error());
    ASSERT_TRUE(run->loudness);
    EXPECT_TRUE(run->loudness->integrated && run->loudness->range && run->loudness->true_peak);
    // Each figure is optional, so the two volumes must be known to exist before they are
    // dereferenced.
    ASSERT_TRUE(run->loudness->mean_volume && run->loudness->max_volume);
    EXPECT_LT(*run->loudness->mean_volume, *run->loudness->max_volume);

    // The white picture is 60 rows high and sits 20 rows down in a frame of 90, which leaves 90 -
    // 20 - 60 = 10 black rows below it.
    auto const barred =
        aiselkwin_tests::media("bars.mp4", {"-f", "lavfi", "-i", "color=white:s=160x60:d=0.4,pad=160:90:0:20",
                                            "-pix_fmt", "yuv420p"});
    EXPECT_EQ(
        answer(barred, {.kind = AnalysisKind::Crop}),
        "crop from 00:00:00.000 to the end: black bars found, crop=160:60:0:20 keeps 160x60 of the source "
        "160x90 (top 20 px, bottom 10 px, left 0 px, right 0 px)");
    // A sample aspect ratio of 2 shows each pixel twice as wide: 160 stored columns count as 320,
    // while the rows and the top offset of 20 stay the same.
    auto const wide = aiselkwin_tests::media("wide-bars.mkv", {"-i", barred, "-vf", "setsar=2"});
    EXPECT_THAT(answer(wide, {.kind = AnalysisKind::Crop, .square = false}),
                testing::HasSubstr("crop=320:60:0:20 keeps 320x60 of the source 320x90 (top 20"))
        << "in pixels as the film is shown";
}

TEST(Analysis, BringsParametersIntoTheirRange) {
    // Each row pairs a request with a piece of the command line it must yield. Values past a bound
    // move to it, so -5 becomes -10 dB and 100 s becomes 60 s, while NAN falls back to the default
    // of -35 dB. The range 3..5 s becomes -ss 3 and -t 2, since -t takes a length, not an end.
    struct {
        AnalysisRequest request;
        char const* part;
    } const cases[] = {
        {{.kind = AnalysisKind::Silences, .threshold = -5}, ",silencedetect=noise=-10dB:d=0.5"},
        {{.kind = AnalysisKind::Silences, .threshold = NAN}, ",silencedetect=noise=-35dB:d=0.5"},
        {{.kind = AnalysisKind::Scenes, .threshold = 0.02}, "-vf select='gt(scene,0.01)',showinfo"},
        {{.kind = AnalysisKind::Freeze, .min_duration = 100}, "-vf freezedetect=n=-60dB:d=60"},
        {{.kind = AnalysisKind::Crop, .start = seconds(0), .end = Duration(2, 500'000'000)},
         " -t 2.500 -skip_frame nokey -i"},
        {{.kind = AnalysisKind::Black, .start = seconds(3), .end = seconds(5)}, "-ss 3.000 -t 2.000 -i"},
    };
    for (auto const& c : cases) {
        // Joined with spaces, the arguments can be searched for a piece that spans several of
        // them.
        auto const line = fmt::to_string(fmt::join(analysis_args("/a/b.MP4", c.request, false), " "));
        EXPECT_NE(line.find(c.part), std::string::npos) << line;
        EXPECT_FALSE(line.contains("0:u")) << line;
    }
}

TEST(Analysis, ReadsSpansThatLackAnEnd) {
    // The offset is added to the times ffmpeg reports: 2.5 becomes 12.5 s, and 7000000
    // microseconds become 17 s.
    ScanState state{.kind = AnalysisKind::Silences, .offset = seconds(10)};
    for (auto const line :
         {"[silencedetect @ 0x1] silence_end: 2.5 | silence_duration: 2.5",
          "[silencedetect @ 0x1] silence_start: -0.01", "[silencedetect @ 0x1] silence_start: 4",
          "out_time_us=7000000", "out_time_us=N/A", "speed=1x"})
        parse_detector_line(state, line);
    // Progress lines, even N/A and speed, must not end up in tail.
    EXPECT_TRUE(state.tail.empty());
    auto const run = finish_scan(state);
    // An end without a start gives a span from the offset, 10..12.5. The start at -0.01 would fall
    // before the range and is held at 10. The next start arrives while that span is open, so it
    // stays without an end, as does the last one at 14.
    EXPECT_EQ(run.events, (std::vector<DetectEvent>{Span{seconds(10), Duration(12, 500'000'000)},
                                                    Span{seconds(10), {}}, Span{seconds(14), {}}}));
    // N/A leaves the last known position in place.
    EXPECT_EQ(run.reached, seconds(17));
}

TEST(Analysis, FailsWithoutNamingTheFolder) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const text = folder.file("notes.mkv", "no film");
    auto const failure = answer(text, {.kind = AnalysisKind::Black});
    EXPECT_TRUE(failure.starts_with("ffmpeg failed: ")) << failure;
    EXPECT_TRUE(failure.contains("notes.mkv: Invalid data found")) << failure;
    EXPECT_FALSE(failure.contains(folder.path().native())) << failure;
    EXPECT_EQ(answer(text, {.start = seconds(2), .end = seconds(2)}),
              "ffmpeg failed: end must come after start");
    // The folder holds no file called ffmpeg, so the start itself fails, and the error leaves out
    // the path that was tried.
    auto const missing = run_analysis(folder.path() / "ffmpeg", text, {}, true, {}, seconds(9));
    ASSERT_FALSE(missing);
    EXPECT_EQ(text_of(missing.error()), "could not start ffmpeg: No such file or directory");
}

TEST(Analysis, ReportsWhatItHadWhenTheTimeWasUp) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The loop leaves the last argument in $last, which the output header then names. The progress
    // line has no line break at its end, yet its 4.5 s must count. With exec, sleep replaces the
    // shell, so stopping that one process ends everything.
    auto const slow = folder.file("ffmpeg", "#!/bin/sh\nfor last; do :; done\n"
                                            "echo \"Output #1, null, to '$last':\" >&2\n"
                                            "echo '[silencedetect @ 0x1] silence_start: 3' >&2\n"
                                            "printf 'out_time_us=4500000' >&2\nexec sleep 60\n");
    fs::permissions(slow, fs::perms::owner_all);
    AnalysisRequest const request{.kind = AnalysisKind::Silences};
    // Running out of time still counts as success: the events found so far are kept, and the open
    // silence is reported up to 4.5 s.
    auto const run = run_analysis(slow, "/a.mkv", request, true, {}, seconds(1));
    ASSERT_TRUE(run);
    EXPECT_TRUE(render_answer(request, *run)
                    .ends_with(": 1 found\n00:00:03.000 → still going at 00:00:04.500 (analysis stopped)\n"
                               "partial: analysed up to 00:00:04.500, stopped after 1 s"));
    // A stop requested on the thread's copy of the flag reaches tokens taken from the original.
    // Unlike a timeout, cancelling gives an error and no partial answer.
    CancelFlag flag;
    ASSERT_TRUE(start_thread("canceller", [flag]() mutable { flag.request_stop(); }));
    auto const cancelled = run_analysis(slow, "/a.mkv", request, true, flag.get_token(), seconds(50));
    ASSERT_FALSE(cancelled);
    EXPECT_EQ(text_of(cancelled.error()), "the analysis was cancelled");
}

TEST(Analysis, CutsLongAnswersAndSaysHowToGoOn) {
    // 2000 stored and 40 dropped events make 2040 found. The answer lists 60 of them, 0.456 to
    // 59.456, and so announces 1980 more.
    AnalysisRun run{.dropped = 40};
    for (std::uint64_t i = 0; i < 2000; ++i)
        run.events.emplace_back(Instant{Duration(i, 456'000'000), {}});
    auto const scenes = render_answer({.kind = AnalysisKind::Scenes}, run);
    EXPECT_TRUE(scenes.contains("): 2040 found\n00:00:00.456\n")) << scenes;
    // The suggested start is rounded down to a whole second, so the next call repeats the event at
    // 59.456 rather than skipping one.
    EXPECT_TRUE(
        scenes.ends_with("\n00:00:59.456\n… 1980 more after 00:00:59.456; call again with start=00:00:59 "
                         "or a larger threshold"))
        << scenes;

    // With 2000 events stored the list takes no more; another one only raises the dropped count
    // from 40 to 41.
    ScanState state{.kind = AnalysisKind::Scenes, .run = run};
    parse_detector_line(state, "[Parsed_showinfo_1 @ 0x1] pts_time:1");
    EXPECT_EQ(state.run.dropped, 41U);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::detect
