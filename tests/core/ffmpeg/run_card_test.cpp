/*
 * Runs commands as a card does and checks the messages that come back: progress, changed arguments
 * and one result. Further tests cover the measuring pass for loudnorm: when the measured sound is
 * sure to be the one that is filtered, and how the figures get into the filter text. The last one
 * extracts sound for transcription. The runs use real ffmpeg, and the files are probed or analysed
 * afterwards; the tests of the filter rules work on values alone.
 */
#include "core/ffmpeg/run/card.h"

#include "core/base/result.h"
#include "core/ffmpeg/detect.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/loudness.h"
#include "core/ffmpeg/run/sound.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::run {
namespace {

namespace fs = std::filesystem;

// Makes by hand what the gate would hand over, so these tests do not depend on its rules. The
// ending of the output must be a known format, else value() throws.
gate::PreparedCommand approved(fs::path const& input, std::vector<std::string> options,
                               fs::path const& output) {
    return {.input = input,
            .output_options = std::move(options),
            .output = output,
            .format = allow::formats::output_format(output.native()).value()};
}

// The messages of one run, sorted by kind. The arguments stay empty unless the run sent a changed
// command.
struct Told {
    std::vector<ProgressUpdate> progress;
    std::vector<std::string> arguments;
    jobs::WorkResult result{};
};

// Runs the command to its end and reads the messages afterwards. try_receive does not wait, and
// the loop ends at the first empty answer, so this counts on everything having been sent before
// run_card_command returns.
Told run_card(gate::PreparedCommand const& command, CancelToken const& cancel = {}) {
    auto [sender, messages] = channel<jobs::WorkMessage>();
    run_card_command(progress_context(command, "ffmpeg", seconds(2), false), sender, cancel);
    Told told;
    while (auto message = messages.try_receive())
        match(
            *message, [&](ProgressUpdate const& update) { told.progress.push_back(update); },
            [&](jobs::Command const& sent) { told.arguments = sent.arguments; },
            [&](jobs::WorkResult const& result) { told.result = result; });
    return told;
}

// The four runs share one output path and their order matters: the file of the first is what the
// second refuses to replace, and it is removed so that the third gets as far as being cancelled.
TEST(CardRun, TellsTheCardHowItWent) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const output = folder.path() / "small.mp4";
    auto const command = approved(aiselkwin_tests::small_film(), {"-vf", "scale=160:90"}, output);
    auto const done = run_card(command);
    EXPECT_EQ(done.result.outcome, jobs::WorkResult::Outcome::Done);
    EXPECT_EQ(done.result.text, "created: small.mp4");
    EXPECT_EQ(done.result.output, output);
    // No changed command was sent, unlike in the loudness test below.
    EXPECT_TRUE(done.arguments.empty());
    ASSERT_FALSE(done.progress.empty());
    EXPECT_TRUE(done.progress.back().ended);

    auto const again = run_card(command);
    EXPECT_EQ(again.result.text, "the output file already exists and was not replaced");
    CancelFlag flag;
    // The stop is requested before the run starts, so the outcome does not depend on how fast
    // ffmpeg is.
    flag.request_stop();
    fs::remove(output);
    auto const cancelled = run_card(command, flag.get_token());
    EXPECT_EQ(cancelled.result.text, "cancelled: ffmpeg was stopped and its partial file removed");
    ASSERT_TRUE(cancelled.result.ffmpeg_failure);
    EXPECT_TRUE(std::holds_alternative<jobs::RunCancelled>(*cancelled.result.ffmpeg_failure));

    // Text under the name of a film makes ffmpeg itself fail, which must bring its error lines
    // along and leave no output.
    auto const failed = run_card(approved(folder.file("notes.mp4", "no film"), {}, output));
    EXPECT_EQ(failed.result.outcome, jobs::WorkResult::Outcome::Failed);
    ASSERT_TRUE(failed.result.ffmpeg_failure);
    EXPECT_FALSE(std::get<jobs::RunFailed>(*failed.result.ffmpeg_failure).error_lines.empty());
    EXPECT_FALSE(fs::exists(output));
}

TEST(CardRun, MeasuresLoudnessBeforeItIsNormalised) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The fixed seed gives the same quiet noise each time, six seconds of it, far below the target
    // of -23.
    auto const quiet = aiselkwin_tests::media(
        "quiet.mka", {"-f", "lavfi", "-i", "anoisesrc=a=0.02:d=6:seed=1", "-c:a", "pcm_s16le"});
    auto const output = folder.path() / "louder.wav";
    auto const run =
        run_card(approved(quiet, {"-af", "loudnorm=I=-23:print_format=json", "-ar", "48000"}, output));
    ASSERT_EQ(run.result.text, "created: louder.wav");
    // The iterator points at the option, so graph[1] is its value, the filter text. It must now
    // carry the figures of the measuring pass, behind the target the user chose.
    auto const graph = std::ranges::find(run.arguments, "-af");
    ASSERT_NE(graph, run.arguments.end());
    EXPECT_TRUE(graph[1].starts_with("loudnorm=I=-23:measured_I=-")) << graph[1];

    // An independent measurement of the finished file shows that the target was met, not just
    // written into the command.
    auto const heard = detect::run_analysis("ffmpeg", output, {.kind = detect::AnalysisKind::Loudness}, true,
                                            {}, seconds(30));
    ASSERT_TRUE(heard && heard->loudness && heard->loudness->integrated);
    EXPECT_NEAR(*heard->loudness->integrated, -23, 0.3);
}

TEST(Loudness, IsMeasuredOnlyWhereTheSoundIsCertain) {
    using enum MeasuredSound;
    // Without -map ffmpeg chooses the sound among all inputs, so a second input makes the choice
    // uncertain. "0:a" takes each sound track of the first input and "0:a:0" the first alone,
    // hence OnlyTrack and FirstTrack. Further filters, figures that are there already, or loudnorm
    // as mere text in a title rule measuring out.
    struct {
        std::vector<std::string> options;
        MeasuredSound expected;
        bool extra_input = false;
    } const cases[] = {
        {{"-af", "loudnorm"}, OnlyTrack},
        {{"-af", "loudnorm"}, NotCertain, true},
        {{"-af", "loudnorm", "-map", "0:a:0"}, FirstTrack, true},
        {{"-af", "loudnorm", "-map", "0:v", "-map", "0:a"}, OnlyTrack},
        {{"-af", "loudnorm", "-map", "0:a?"}, NotCertain},
        {{"-af", "loudnorm", "-map", "0:a:1"}, NotCertain},
        {{"-af", "loudnorm", "-map", "1:a"}, NotCertain},
        {{"-af", "loudnorm", "-map", "0:v"}, NotCertain},
        {{"-af", "loudnorm", "-map", "0"}, NotCertain},
        {{"-af", "loudnorm", "-an"}, NotCertain},
        {{"-af", "loudnorm=measured_I=-20"}, NotCertain},
        {{"-af", "loudnorm,aresample=48000"}, NotCertain},
        {{"-af", "loudnorm", "-vf", "hflip"}, NotCertain},
        {{"-filter:a:1", "loudnorm"}, NotCertain},
        {{"-metadata", "title=loudnorm"}, NotCertain},
        {{"-filter_complex", "[0:a]loudnorm[a]", "-map", "[a]", "-map", "0:v"}, FirstTrack},
        {{"-filter_complex", "[1:a]loudnorm[a]", "-map", "[a]", "-map", "0:v"}, NotCertain},
    };
    for (auto const& c : cases) {
        gate::PreparedCommand command{.output_options = c.options};
        // An empty entry will do: the expected answers turn on there being a second input, not on
        // what it is.
        if (c.extra_input) command.extra_inputs.emplace_back();
        EXPECT_EQ(measured_sound(command), c.expected) << c.options[1] << " " << c.options.back();
    }
}

// The figures go inside the loudnorm options, before a closing label such as [a]. Old measured
// values and print_format are dropped, a linear given by the user stays, and commas within quotes
// do not end the filter.
TEST(Loudness, IsWrittenIntoTheFilter) {
    detect::LoudnessFigures const figures{.integrated = -23.456, .range = 7.5, .true_peak = -1};
    // Figures are rounded to two places: -23.456 becomes -23.46. The threshold is not among the
    // figures given; it is taken as 10 below the integrated loudness, -33.456, written as -33.46.
    constexpr char measured[] = "measured_I=-23.46:measured_TP=-1:measured_LRA=7.5:measured_thresh=-33.46";
    struct {
        std::string graph, expected;
    } const cases[] = {
        {"loudnorm", std::string("loudnorm=") + measured + ":linear=true"},
        {"loudnorm=", std::string("loudnorm=") + measured + ":linear=true"},
        {"[0:a]loudnorm[a]", std::string("[0:a]loudnorm=") + measured + ":linear=true[a]"},
        {"loudnorm=print_format=json:I=-23:measured_TP=4:linear=false",
         std::string("loudnorm=I=-23:linear=false:") + measured},
        {"loudnorm=enable='1,amovie=other.wav,loudnorm'",
         std::string("loudnorm=enable='1,amovie=other.wav,loudnorm':") + measured + ":linear=true"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(with_measurement(c.graph, figures), c.expected);
    // With the quote left open there is no telling where the filter ends, so nothing is written.
    EXPECT_EQ(with_measurement("loudnorm=enable='1", figures), std::nullopt);
    // -92 would give a threshold of -102, and loudnorm takes none below -99; a peak of 120 is
    // above its limit of 99; the third has no range at all.
    for (auto const& useless : {detect::LoudnessFigures{.integrated = -92, .range = 1, .true_peak = 0},
                                detect::LoudnessFigures{.integrated = -20, .range = 1, .true_peak = 120},
                                detect::LoudnessFigures{.integrated = -20, .true_peak = 0}})
        EXPECT_EQ(with_measurement("loudnorm", useless), std::nullopt);
}

// The failing film comes first, to show that an earlier file outlives a failed extraction. The
// second film then replaces it.
TEST(SoundExtraction, WritesWhatSpeechEnginesRead) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const wav = folder.file("audio.wav", "earlier");
    auto const extractor = extract_wav_for_transcription("ffmpeg");
    std::optional<double> last;
    auto const extract = [&](fs::path const& film) {
        auto const done =
            extractor->extract_wav(film, wav, seconds(2), [&](auto fraction) { last = fraction; }, {});
        return done ? "" : done.error();
    };
    EXPECT_TRUE(extract(aiselkwin_tests::silent_film()).starts_with("ffmpeg exited with code 1 ("));
    EXPECT_EQ(aiselkwin_tests::read_file(wav), "earlier");
    EXPECT_EQ(extract(aiselkwin_tests::small_film()), "");
    // The last fraction reported must be the whole, not some value shortly before the end.
    EXPECT_EQ(last, 1.0);
    auto const info = probe::probe_media_info("ffprobe", wav);
    ASSERT_TRUE(info && info->audio_tracks.size() == 1);
    // Checked on the file itself: 16-bit samples, one channel, 16000 a second.
    EXPECT_EQ(info->audio_tracks[0].codec, "pcm_s16le");
    EXPECT_EQ(info->audio_tracks[0].channels, 1U);
    EXPECT_EQ(info->audio_tracks[0].sample_rate, "16000");
    EXPECT_NEAR(info->duration.seconds(), 2, 0.1);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::run
