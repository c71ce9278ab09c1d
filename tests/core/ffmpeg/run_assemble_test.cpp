/*
 * Builds the command texts that join films, fade between them, inset one in another or cut out
 * passages, and checks them in two ways. The fixture tests send a text through the gate, and
 * mostly on to a real ffmpeg run whose output is measured with ffprobe. The tests without the
 * fixture make no files: they compare error texts, kept spans and filter texts with worked values.
 * Length and picture size are predicted from the inputs first, so a wrong prediction and a wrong
 * film show up as separate failures.
 */
#include "core/ffmpeg/assemble.h"

#include "../gate/gate_fixture.h"
#include "core/ffmpeg/assemble/text.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/runner.h"
#include "core/process.h"

#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::assemble {
namespace {

namespace fs = std::filesystem;

// Goes the way of a card: text, gate, runner; measured with ffprobe.
class Assembly : public gate::GateTest {
protected:
    // The space in the first name has to survive the way through the command text, which is split
    // into arguments again on its way to ffmpeg.
    Assembly() {
        fs::copy_file(aiselkwin_tests::silent_film(), folder / "si lent.mp4");
        fs::copy_file(tall(), folder / "tall.mp4");
    }

    // Differs from the fixture's film in shape and rate: upright, 30 frames a second, two seconds
    // long, with sound. Joining the two therefore needs scaling, bars and a change of rate.
    static fs::path tall() {
        return aiselkwin_tests::media("tall.mp4",
                                      {"-f", "lavfi", "-i", "testsrc2=s=90x160:r=30:d=2", "-f", "lavfi", "-i",
                                       "sine=d=2:r=44100", "-c:v", "libx264", "-preset", "ultrafast"});
    }

    // Without a name this describes the fixture's own film and marks it as loaded; with a name it
    // describes that file in the test folder, which must exist already, as value() throws when
    // ffprobe cannot read it. The length of the picture is probed separately from the duration of
    // the whole file.
    AssembleInput input(std::optional<std::string> const& name) const {
        auto const path = name ? folder / *name : video;
        auto input = input_of(probe::probe_media_info("ffprobe", path).value());
        input.name = path.filename();
        input.is_loaded = !name;
        input.picture_length = probe::probe_duration("ffprobe", path);
        return input;
    }

    // What a run gave, in a form that one comparison can check.
    struct Made {
        std::string streams; // "320x180 at 25, 1 sound", or what went wrong
        double seconds = 0;
    };
    // Takes a command text through the gate and the runner and measures the first file that comes
    // out. A refusal or a failed run is returned as the text in streams, with zero seconds, so the
    // comparison in the test prints the reason. The reel is no part of the text and is set on the
    // prepared command after the gate has built it.
    Made make(std::string const& command, std::string const& output,
              std::optional<Reel> const& reel = {}) const {
        auto prepared = build(command, output);
        if (!prepared) return {gate::text_of(prepared.error())};
        prepared->reel = reel;
        auto const run = run::run_job(run::progress_context(*prepared, "ffmpeg", {}, false), {}, {});
        if (!run) return {run::text_of(run.error())};
        auto const info = probe::probe_media_info("ffprobe", run->front()).value();
        // What a file lacks becomes "-" or 0, so a file with sound alone reads "- at 0, 1 sound".
        return {fmt::format("{} at {:.0f}, {} sound", info.resolution.value_or("-"),
                            info.frame_rate.value_or(0), info.audio_tracks.size()),
                info.duration.seconds()};
    }
    static constexpr double padding = 0.1; // that containers and codecs add
};

// Each case checks the predicted duration before ffmpeg runs and the measured one after it.
TEST_F(Assembly, JoinsFadesAndInsets) {
    std::vector<AssembleInput> const three = {input("si lent.mp4"), input({}), input("tall.mp4")};
    std::vector<AssembleInput> const two = {input({}), input("si lent.mp4")};
    fs::copy_file(aiselkwin_tests::media("large.mp4", {"-f", "lavfi", "-i", "testsrc=s=640x360:r=50:d=1"}),
                  folder / "large.mp4");
    auto const large = input("large.mp4");
    // The same film twice under a name that is awkward in a command: an ampersand, or a dash in
    // front that could pass for an option. No file of that name is made here; the input stays
    // marked as loaded, as input({}) made it.
    auto const twice = [&](char const* name) {
        auto film = input({});
        film.name = name;
        return std::vector(2, film);
    };
    PipSettings const mixed{.audio = PipAudio::Mix, .position = PipPosition::TopLeft};
    // The first three inputs last two seconds each: 6 s joined, and 6 - 2 * 0.5 = 5 s with two
    // fades, because each fade lets two films overlap. large.mp4 lasts one second and has no
    // sound, yet its joined films must have a sound stream. The rate is the highest among the
    // inputs: 25 and 50 give 50. An inset runs beside the main film, so two films of 2 s stay 2 s
    // long.
    struct {
        std::optional<PipSettings> pip;
        std::vector<AssembleInput> inputs;
        char const* output;
        std::optional<Duration> transition;
        double length;
        char const* streams;
    } const cases[] = {
        {{}, three, "joined.mp4", {}, 6, "320x180 at 30, 1 sound"},
        {{}, three, "faded.mkv", milliseconds(500), 5, "320x180 at 30, 1 sound"},
        {{}, {three[1], three[2], three[1]}, "sound.mp3", {}, 6, "- at 0, 1 sound"},
        {{}, {three[1], large}, "large-joined.mp4", {}, 3, "640x360 at 50, 1 sound"},
        {{}, {large, three[2]}, "upright.mp4", {}, 3, "90x160 at 50, 1 sound"},
        {{}, {three[1], three[1]}, "twice.mp4", {}, 4, "320x180 at 25, 1 sound"},
        {{}, twice("Mum & Dad.mp4"), "no-argument.mp4", {}, 4, "320x180 at 25, 1 sound"},
        {{}, twice("-5 degrees.mp4"), "no-file.mp4", {}, 4, "320x180 at 25, 1 sound"},
        {mixed, two, "inset.mp4", {}, 2, "320x180 at 25, 1 sound"},
    };
    for (auto const& c : cases) {
        auto const result = build_command(c.pip, c.inputs, c.output, c.transition);
        // gtest evaluates the message only when the check fails, so error() is not called on a
        // result that holds a value.
        ASSERT_TRUE(result) << text_of(result.error());
        EXPECT_NEAR(result->duration.seconds(), c.length, 0.06) << c.output;
        auto const made = make(result->command, c.output);
        EXPECT_EQ(made.streams, c.streams) << result->command;
        EXPECT_NEAR(made.seconds, c.length, padding) << c.output;
    }
}

TEST_F(Assembly, KeepsMomentsWithoutSoundBeforeATransition) {
    // aselect drops the sound between the first and second second, which leaves a gap in the time
    // stamps instead of silence. The commas inside between() are escaped because a bare comma
    // would start the next filter.
    fs::copy_file(aiselkwin_tests::media("paused-sound.mkv",
                                         {"-f", "lavfi", "-i", "testsrc=s=64x48:d=3", "-f", "lavfi", "-i",
                                          "sine=d=3", "-af", "aselect=not(between(t\\,1\\,2))"}),
                  folder / "paused.mkv");
    // 3 s and 2 s with a fade of 0.5 s make 4.5 s. If the gap were closed up instead of kept,
    // about one second less would be heard.
    auto const faded = build_command({}, std::vector{input("paused.mkv"), input("tall.mp4")}, "faded.mkv",
                                     milliseconds(500));
    ASSERT_TRUE(faded) << text_of(faded.error());
    EXPECT_EQ(make(faded->command, "faded.mkv").streams, "64x48 at 30, 1 sound");
    // Such a file holds no times: it is as long as what is heard.
    (void)process::run_program("ffmpeg", {"-v", "error", "-i", folder / "faded.mkv", folder / "heard.wav"},
                               std::chrono::minutes(1));
    auto const heard = probe::probe_media_info("ffprobe", folder / "heard.wav");
    ASSERT_TRUE(heard);
    EXPECT_NEAR(heard->duration.seconds(), 4.5, padding);
}

// The reel made from the spans is needed twice: to write the command and, beside the command, to
// run it.
TEST_F(Assembly, KeepsPassages) {
    // Taking 0-400 ms and 900-1000 ms out of two seconds leaves 400-900 and 1000-2000 ms, that is
    // 500 + 1000 = 1500 ms.
    auto const spans = kept_spans(SegmentsMode::Remove,
                                  std::vector<Span>{{{}, milliseconds(400)}, {milliseconds(900), seconds(1)}},
                                  seconds(2), true, true);
    ASSERT_TRUE(spans);
    EXPECT_EQ(sum_durations(*spans), milliseconds(1500));
    auto const film = probe::probe_media_info("ffprobe", video).value();
    auto const reel = reel_of(*spans, film);
    auto const command = segments_command(*spans, reel, film, "cut.mp4");
    ASSERT_TRUE(command);
    auto const made = make(*command, "cut.mp4", reel);
    EXPECT_EQ(made.streams, "320x180 at 25, 1 sound");
    EXPECT_NEAR(made.seconds, 1.5, padding);
}

// Fifty is the most that may be joined, and the gate has to accept the command for that many. Only
// the path is that of a real film; the other facts are made up, which is enough because nothing is
// run.
TEST_F(Assembly, MayKeepFiftyPassages) {
    probe::MediaInfo const film{.path = video,
                                .duration = seconds(36'000),
                                .video_codec = "h264",
                                .resolution = "1921x1081",
                                .frame_rate = 29,
                                .uneven_rate = 60,
                                .interlaced = true,
                                .audio_tracks = std::vector<probe::MediaTrack>(6, {.codec = "aac"})};
    std::vector<Span> passages;
    // Starts run from 20000 to 20000 + 49 * 300 = 34700 s, so the last passage ends at 34800 s,
    // within the 36000 s of the film. The gaps of 200 s keep the passages apart.
    for (std::uint64_t start = 20'000; passages.size() < 50; start += 300)
        passages.push_back({seconds(start), seconds(start + 100)});
    auto const command = segments_command(passages, reel_of(passages, film), film, "cut.mp4");
    ASSERT_TRUE(command);
    auto const prepared = build(*command, "cut.mp4");
    EXPECT_TRUE(prepared) << gate::text_of(prepared.error());
}

// Each case gives the beginning of the expected error; an empty one means that the command must be
// built.
TEST(AssembleChecks, NameTheFirstProblem) {
    // has_video is set but no sound is, and the case that joins such films into an mp3 relies on
    // it.
    AssembleInput const film{
        .name = "a.mp4", .duration = seconds(10), .width = 640, .height = 360, .has_video = true};
    // A copy of the film under another name with one thing changed, so that a case has one reason
    // to be refused.
    auto const but = [&](auto change) {
        auto input = film;
        input.name = "b.mp4";
        change(input);
        return input;
    };
    auto const quoted = but([](auto& input) { input.name = "b\".mp4"; });
    auto const unknown = but([](auto& input) { input.duration = {}; });
    auto const sound = but([](auto& input) { input.has_video = false; });
    // The limits are tried from both sides: a transition of 10.001 s is too long for films of 10
    // s, one of exactly 10 s is accepted. An unknown duration stops a join but not an inset.
    struct {
        std::vector<AssembleInput> inputs;
        char const* output;
        char const* problem;
        std::optional<PipSettings> pip = {};
        Duration transition = {};
    } const cases[] = {
        {{film}, "o.mp4", "joining videos needs at least two files"},
        {{film, film, film}, "o.txt", "picture-in-picture needs exactly two", PipSettings()},
        {std::vector(11, film), "o.mp4", "11 files: at most 10 may"},
        {{film, film}, "o.png", "the output must be a video or audio"},
        {{film, film}, "o.mp3", "the output must be a video or audio", PipSettings()},
        {{film, quoted}, "o.mp4", "the name of input 2 cannot"},
        {{film, film}, "o.mp3", "input 1 has no audio stream"},
        {{film, film, sound}, "o.mp4", "input 3 has no video stream"},
        {{film, unknown}, "o.mp4", "input 2 has no known duration"},
        {{film, film}, "o.mp4", "the transition is longer", {}, milliseconds(10'001)},
        {{film, film}, "o.mp4", "", {}, seconds(10)},
        {{film, unknown}, "o.mp4", "", PipSettings()},
    };
    for (auto const& c : cases) {
        auto const result = build_command(c.pip, c.inputs, c.output, c.transition);
        // Each text starts with an empty one, so for the cases without a problem it is the next
        // check that decides.
        EXPECT_TRUE((result ? "" : text_of(result.error())).starts_with(c.problem)) << c.problem;
        EXPECT_EQ(result.has_value(), std::string_view(c.problem).empty());
    }
}

// The segments are cut from a film of 60 s; the lambda writes the kept spans in milliseconds, or
// the error in their place.
TEST(AssembleChecks, TimeTheSegments) {
    auto const text = [](SegmentsMode mode, std::vector<std::pair<int, int>> const& ms) {
        std::vector<Span> segments;
        for (auto const& [start, end] : ms)
            segments.push_back({milliseconds(std::uint64_t(start)), milliseconds(std::uint64_t(end))});
        auto const spans = kept_spans(mode, segments, seconds(60), true, true);
        if (!spans) return text_of(spans.error());
        std::string all;
        for (auto const& span : *spans)
            all += fmt::format("{}-{} ", span.start.milliseconds(), span.end.milliseconds());
        return all;
    };
    using enum SegmentsMode;
    // Segments are sorted, and a gap of 1 ms is closed. In the next case a gap of 2 ms stays, and
    // the end at 99 s is cut back to the 60 s of the film.
    EXPECT_EQ(text(Keep, {{20'001, 30'000}, {10'000, 20'000}}), "10000-30000 ");
    EXPECT_EQ(text(Keep, {{10'000, 20'000}, {20'002, 99'000}}), "10000-20000 20002-60000 ");
    // A passage of 39 ms is dropped, one of 100 ms is kept.
    EXPECT_EQ(text(Keep, {{0, 39}, {1000, 1100}}), "1000-1100 ");
    EXPECT_EQ(text(Remove, {{0, 5000}}), "5000-60000 ");
    EXPECT_EQ(text(Remove, {{0, 60'000}}), "the output would be empty or shorter than 0.1 s");
    // Segments are counted in the order given, from 1. An empty one is an error, not something to
    // leave out.
    EXPECT_EQ(text(Keep, {{1, 2}, {5, 5}}), "segment 2 does not end after it starts");
    EXPECT_EQ(text(Keep, {{60'000, 61'000}}),
              "segment 1 starts after the end of the video, which lasts 60.000");
    std::vector<std::pair<int, int>> many;
    // Fifty removed pieces, the first at 1 s and the last ending at 50.1 s, leave 49 passages
    // between them, one before and one after: 51, one too many.
    for (int start = 1000; many.size() < 50; start += 1000)
        many.emplace_back(start, start + 100);
    EXPECT_EQ(text(Remove, many), "51 segments: at most 50 may be joined in one output");
}

TEST(AssembleText, FitsPicturesAndRates) {
    // Rates near the NTSC ones become exact fractions, rates above 60 are held at 60, and a
    // missing or negative one becomes 30.
    struct {
        std::optional<double> rate;
        char const* text;
    } const rates[] = {{25, "25"},
                       {23.976, "24000/1001"},
                       {29.97, "30000/1001"},
                       {59.94, "60000/1001"},
                       {12.5, "12.5"},
                       {100, "60"},
                       {{}, "30"},
                       {-1, "30"},
                       {24, "24"},
                       {30, "30"}};
    for (auto const& [rate, text] : rates)
        EXPECT_EQ(fps_text(rate), text);
    // An upright picture keeps its full height: 1080 * 720 / 1280 = 607.5, made the even width
    // 608. The bars share the rest, (1920 - 608) / 2 = 656 on each side.
    EXPECT_EQ(fit_chain({720, 1280}, {1920, 1080}, "30"),
              "scale=w=608:h=1080,setsar=sar=1,pad=width=1920:height=1080:x=656:y=0:color=black,fps=fps=30,"
              "format=pix_fmts=yuv420p,setpts=PTS-STARTPTS");
    EXPECT_EQ(inset_box({1280, 720}, 480, 1036), (Size{480, 270}));
    // At 480 wide this picture would be 4800 high, so the height limit decides: 1036 * 100 / 1000
    // = 103.6, made 104.
    EXPECT_EQ(inset_box({100, 1000}, 480, 1036), (Size{104, 1036}));
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::assemble
