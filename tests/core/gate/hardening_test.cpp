/*
 * Checks the argument lists that are made from approved commands, partly by looking for single
 * options in them and partly by running ffmpeg on real files. A command goes through the gate
 * first and then through base_args, which adds what the gate leaves to the program, such as the
 * muxer. The last test fills in a command by hand and calls harden_args directly.
 */
#include "core/ffmpeg/run/hardening.h"
#include "core/ffmpeg/run/job.h"
#include "core/process.h"
#include "gate_fixture.h"
#include "tests/support/ffmpeg_reading.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::gate {
namespace {

using Arguments = std::vector<std::string>;

class Hardening : public GateTest {
protected:
    // A refused command throws at value() and fails the test, so a refusal by the gate cannot pass
    // for a result of the hardening.
    Arguments arguments_of(std::string_view arguments, std::string_view output = "out.mp4") const {
        auto const command = build(arguments, output).value();
        return run::base_args(command, command.output);
    }
    // False means that ffmpeg could not be run to its end within 100 seconds or ended without
    // success. Since a refusal throws, a test that expects false shows that ffmpeg itself
    // declined.
    bool runs(std::string_view arguments, std::string_view output) const {
        auto const ended =
            process::run_program("ffmpeg", arguments_of(arguments, output), std::chrono::seconds(100));
        return ended && ended->success;
    }
};

// What ffmpeg takes for options, values and outputs is what the gate took for them.
TEST_F(Hardening, LeavesNothingThatFfmpegReadsOtherwise) {
    file("logo.png");
    char const* const commands[] = {
        "-ss 1 -i film.mp4 -t 5 -c:v libx264 -crf 23 -preset fast -an -movflags +faststart",
        "-i logo.png -filter_complex [0:v][1:v]overlay=10:10[v] -map [v] -map 0:a? -c:a copy -shortest",
        "-loop 1 -t 3 -i logo.png -f lavfi -i anullsrc=r=44100:cl=stereo -map 1 -map 2 -disposition:v "
        "default -shortest",
        "-vn -b:a 128k -ar 44100 -metadata title=-y -metadata:s:a:0 language=eng -map_metadata -1 -fps_mode "
        "cfr",
        "-ss -5 -to 10 -vsync 0 -r 30000:1001 -s hd720 -aspect 16:9 -threads 0 -tag:v hvc1 -bsf:v "
        "h264_mp4toannexb",
    };
    std::filesystem::remove(video); // ffmpeg reads the command and goes no further
    for (auto const* const written : commands) {
        auto const command = build(written);
        ASSERT_TRUE(command) << written << ": " << text_of(command.error());
        std::vector<aiselkwin_tests::OptionReading> expected;
        // An option without a value is read by ffmpeg as if it were set to 1, so the expected list
        // says the same.
        for (auto const& option : pair_output_options(command->output_options))
            expected.push_back({std::string(option.name), std::string(option.value.value_or("1"))});
        // The muxer and the output come last in the list, after the options that were written.
        expected.push_back({"-f", "mp4"});
        expected.push_back({command->output.native(), ""});

        auto const readings =
            aiselkwin_tests::read_options_as_ffmpeg(run::base_args(*command, command->output));
        // std::equal below walks as many readings as are expected and would run past the start of
        // a shorter list.
        ASSERT_GE(readings.size(), expected.size()) << written;
        // Compared from the end, because the options added in front and those of the inputs are
        // not part of the expectation.
        EXPECT_TRUE(std::equal(expected.rbegin(), expected.rend(), readings.rbegin())) << written;
        // One -i for the loaded video and one for each further input: no value was taken for an
        // input, and no input for a value.
        EXPECT_EQ(std::ranges::count(readings, "-i", &aiselkwin_tests::OptionReading::written),
                  static_cast<std::ptrdiff_t>(1 + command->extra_inputs.size()));
    }
}

// The order matters: the first run makes still_01.png, which the second reads, and the last one
// repeats a command whose output exists by then. Most runs are cut to 0.2 seconds to keep the test
// short.
TEST_F(Hardening, RunsWhatTheGateApproved) {
    file("clip.srt", "1\n00:00:00,000 --> 00:00:02,000\nHello\n");
    ASSERT_TRUE(runs("-ss 1 -i film.mp4 -t 0.2 -vf scale=64:-2", "still_%02d.png"));
    EXPECT_TRUE(std::filesystem::exists(folder / "still_01.png"));
    EXPECT_TRUE(
        runs("-loop 1 -t 0.2 -i still_01.png -f lavfi -i color=s=64x36:d=0.2 -map 1 -map 2 -c:v mpeg4",
             "two.mkv"));
    EXPECT_TRUE(runs("-vf subtitles=clip.srt,scale=64:-2 -c:v mpeg4 -t 0.2 -an", "titled.mkv"));
    EXPECT_TRUE(runs("-c copy -segment_time 1", "part_%03d.mkv"));
    EXPECT_TRUE(std::filesystem::exists(folder / "part_001.mkv"));
    EXPECT_TRUE(runs("-c copy", "film.ts"));
    // The same command has just succeeded, so the only thing that has changed is that film.ts
    // exists.
    EXPECT_FALSE(runs("-c copy", "film.ts")) << "an existing file was replaced";
}

TEST_F(Hardening, WritesAPictureIntoAFolderWhoseNameLooksLikeAPattern) {
    // Read as a counter, a%db becomes a1b for the first picture. That folder exists, so a picture
    // that went astray would be written there without an error.
    auto const other = temporary.path() / "a1b", wanted = temporary.path() / "a%db";
    std::filesystem::create_directory(other);
    std::filesystem::create_directory(wanted);
    // The command is built for a name in the film's folder, and the real output path is handed to
    // base_args separately. A failed run gives an empty text.
    auto const write = [&](std::string_view options, std::filesystem::path const& output) {
        auto const ended = process::run_program(
            "ffmpeg", run::base_args(build(options, "still.png").value(), output), std::chrono::seconds(100));
        return ended && ended->success ? aiselkwin_tests::read_file(output) : "";
    };
    auto const picture = write("-ss 1", wanted / "still.png");
    // This has to come before the second picture, which is written into that very folder.
    EXPECT_TRUE(std::filesystem::is_empty(other));
    // Without this, two failed runs would count as equal pictures.
    EXPECT_FALSE(picture.empty());
    EXPECT_EQ(picture, write("-ss 1 -frames:v 1", other / "still.png")); // and not the film's last one
}

// A playlist that calls itself a film would have ffmpeg open whatever it lists.
TEST_F(Hardening, OpensNoPlaylist) {
    // The film lies one folder above the loaded video, where the gate allows no input. Only the
    // playlist in list.mkv leads there, while list.mp4 names a permitted neighbour and must fail
    // all the same.
    std::filesystem::copy_file(aiselkwin_tests::small_film(), temporary.path() / "secret.mp4");
    file("list.mp4", "ffconcat version 1.0\nfile film.mp4\n");
    file("list.mkv", "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n../secret.mp4\n#EXT-X-ENDLIST\n");
    EXPECT_FALSE(runs("-i list.mp4 -map 1 -c copy", "stolen.mp4"));
    EXPECT_FALSE(runs("-i list.mkv -map 1 -c copy", "stolen.mkv"));
}

// Three hours of them take a minute.
TEST_F(Hardening, ReadsNothingThatTheOutputDrops) {
    // Ten seconds before the wanted start are still read: 02:59:50 becomes a seek to 02:59:40, and
    // -itsoffset adds the skipped time back so that the output's own -ss still fits. With 60
    // seconds before the film and 30 after it, the seek is 60 + 30 - 10 = 80 seconds and the
    // offset is the additional 20. A start at 8 seconds leaves nothing to skip, and -copyts rules
    // the change out.
    std::pair<char const*, Arguments> const cases[] = {
        {"-ss 02:59:50 -t 5", {"-ss", "02:59:40.000", "-itsoffset", "02:59:40.000"}},
        {"-ss 60 -i film.mp4 -ss 30 -t 5", {"-ss", "00:01:20.000", "-itsoffset", "00:00:20.000"}},
        {"-ss 8 -t 5", {}},
        {"-ss 02:59:50 -copyts -t 5", {}},
    };
    for (auto const& [written, sought] : cases) {
        auto const arguments = arguments_of(written);
        auto const found = std::ranges::search(arguments, sought);
        EXPECT_EQ(found.size(), sought.size()) << written;
        // An empty sequence is found in any list, so for the last two cases this count is the real
        // check.
        EXPECT_EQ(std::ranges::count(arguments, "-itsoffset"), sought.empty() ? 0 : 1) << written;
    }
}

// A film of ten minutes that is cut by a filter would last for ten minutes all the same.
TEST_F(Hardening, LeavesOutChaptersThatHaveMoved) {
    std::filesystem::copy_file(video, folder / "other.mp4");
    file("song.mp3");
    // An empty text means that the option is not added, and -1 leaves the chapters out. They go
    // when a filter cuts the film or changes its speed, or when its picture comes from elsewhere
    // or is put behind another film. A -map_chapters that was written keeps the last word.
    std::pair<char const*, std::string_view> const cases[] = {
        {"-c copy", ""},
        {"-ss 1 -t 1 -vf hflip", ""},
        {"-i song.mp3 -map 0:v -map 1:a", ""},
        {"-vf trim=start=1,setpts=PTS-STARTPTS -af atrim=start=1,asetpts=PTS-STARTPTS", "-1"},
        {"-vf trim=end=1 -af atrim=end=1", "-1"},
        {"-vf trim=end=1 -t 1", ""}, // ffmpeg ends them, too
        {"-vf setpts=PTS/2 -af atempo=2", "-1"},
        {"-vf setpts=PTS/2 -af atempo=2 -map_chapters 0", "0"},
        {"-i other.mp4 -map 1:v -map 0:a", "-1"},
        {"-vf setpts=PTS-STARTPTS -af asetpts=PTS-STARTPTS", ""},
        {"-i other.mp4 -lavfi [1:v]setpts=PTS+5/TB[b];[0:v][b]overlay[v] -map [v]", ""},
        {"-i other.mp4 -lavfi [1:v][0:v]concat[v] -map [v]", "-1"},
    };
    for (auto const& [written, chosen] : cases) {
        auto const arguments = arguments_of(written);
        // Searched from the end because the last one counts. In a reversed range the index -1 is
        // the argument after it in the list, which is its value.
        auto const chosen_last = std::ranges::find(arguments.rbegin(), arguments.rend(), "-map_chapters");
        EXPECT_EQ(chosen_last == arguments.rend() ? "" : chosen_last[-1], chosen) << written;
    }
}

// A further output is added when only the picture or only the sound of a .ts or .avi is copied,
// and it repeats -ss and -t so that it covers the same range. Copying both kinds, encoding, or a
// Matroska source needs none. What -map 0:2 picks cannot be told from the arguments, so it counts
// as one kind.
TEST_F(Hardening, KeepsFfmpegReadingWhenOneKindOfStreamIsCopied) {
    struct {
        char const* video;
        char const* options;
        Arguments range;
        bool added;
    } const cases[] = {
        {"clip.ts", "-an -c:v copy", {}, true},
        {"clip.avi", "-ss 10 -t 5 -vn -c:a copy", {"-ss", "10", "-t", "5"}, true},
        {"clip.ts", "-c copy", {}, false},
        {"clip.ts", "-map 0:v -map 0:a? -c copy", {}, false},
        {"clip.ts", "-map -0:a -c copy", {}, true},
        {"clip.ts", "-map [v] -map 1:a -map 0:v -c copy", {}, true},
        {"clip.ts", "-map 0:2 -c copy", {}, true},
        {"clip.ts", "-map 0:s -c copy", {}, false},
        {"clip.ts", "-an -c copy -c:v libx264", {}, false},
        {"clip.MKV", "-an -c:v copy", {}, false},
    };
    for (auto const& c : cases) {
        // Filled in without the gate, so neither the folder /v nor the film has to exist.
        PreparedCommand command;
        command.input = std::filesystem::path("/v") / c.video;
        command.output_options = run::split_arguments(c.options).value();
        command.format = {"mp4", "mp4", allow::formats::CounterMode::Parts};
        auto const arguments = run::harden_args(command, "/v/out.mp4");
        // Whatever follows the first output belongs to the added one, and nothing may follow if
        // none is expected.
        auto const after_output = std::ranges::find(arguments, "/v/out.mp4") + 1;
        EXPECT_EQ(Arguments(after_output, arguments.end()),
                  c.added ? run::null_copy_output(c.range) : Arguments())
            << c.video << " " << c.options;
    }
    // Names at the edge, with nothing before the dot or nothing after it, get the same answer.
    EXPECT_TRUE(run::wants_usable_map(".mkv"));
    EXPECT_TRUE(run::wants_usable_map("a."));
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::gate
