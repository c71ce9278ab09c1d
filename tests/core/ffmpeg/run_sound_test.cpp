/*
 * Checks the sound side of an ffmpeg run in three steps: deciding from the options whether
 * loudness can be measured beforehand, writing the figures into the loudnorm filter, and
 * extracting a WAV for transcription. The first two work on options and strings alone. The last
 * runs ffmpeg on small films and reads the result back with ffprobe, so both programs must be
 * installed.
 */
#include "core/ffmpeg/run/sound.h"

#include "core/ffmpeg/detect.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/run/loudness.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::run {
namespace {

// A measurement only helps if it hears exactly what loudnorm will hear. Filters before loudnorm
// can be repeated for it, so aresample in front is accepted, while one behind it is not. With a
// second input and no -map, ffmpeg picks the sound itself, hence NotCertain; 0:a:0 names one track
// and settles it as FirstTrack, even with that input.
TEST(Loudness, IsMeasuredOnlyWhereTheSoundIsCertain) {
    using enum MeasuredSound;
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
        {{"-af", "aresample=async=1,loudnorm"}, OnlyTrack},
        {{"-af", "loudnorm", "-vf", "hflip"}, NotCertain},
        {{"-filter:a:1", "loudnorm"}, NotCertain},
        {{"-metadata", "title=loudnorm"}, NotCertain},
        {{"-filter_complex", "[0:a]loudnorm[a]", "-map", "[a]", "-map", "0:v"}, FirstTrack},
        {{"-filter_complex", "[1:a]loudnorm[a]", "-map", "[a]", "-map", "0:v"}, NotCertain},
    };
    for (auto const& c : cases) {
        gate::PreparedCommand command{.output_options = c.options};
        // A default-constructed input is enough, as the row only needs the command to have more
        // than one.
        if (c.extra_input) command.extra_inputs.emplace_back();
        EXPECT_EQ(measured_sound(command), c.expected) << c.options[1] << " " << c.options.back();
    }
}

TEST(Loudness, IsWrittenIntoTheFilter) {
    detect::LoudnessFigures const figures{.integrated = -23.456, .range = 6.5, .true_peak = -4};
    // The figures hold no threshold; the expected one lies 10 below the integrated loudness:
    // -23.456 - 10 = -33.456, written as -33.46. Both are rounded to two decimals only at the end.
    constexpr char measured[] = "measured_I=-23.46:measured_TP=-4:measured_LRA=6.5:measured_thresh=-33.46";
    struct {
        std::string graph, expected;
    } const cases[] = {
        {"loudnorm", std::string("loudnorm=") + measured + ":linear=true"},
        {"loudnorm=", std::string("loudnorm=") + measured + ":linear=true"},
        {"aresample=async=1,loudnorm",
         std::string("aresample=async=1,loudnorm=") + measured + ":linear=true"},
        {"[0:a]loudnorm,aformat=sample_rates=44100[a]",
         std::string("[0:a]loudnorm=") + measured + ":linear=true,aformat=sample_rates=44100[a]"},
        {"loudnorm=print_format=json:I=-23:measured_TP=4:linear=false",
         std::string("loudnorm=I=-23:linear=false:") + measured},
        {"loudnorm=enable='1,amovie=other.wav,loudnorm'",
         std::string("loudnorm=enable='1,amovie=other.wav,loudnorm':") + measured + ":linear=true"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(with_measurement(c.graph, figures), c.expected);
    // With a quote left open there is no telling where the filter ends, so no graph comes back.
    EXPECT_EQ(with_measurement("loudnorm=enable='1", figures), std::nullopt);
    // With loudnorm's default targets of -24 LUFS, a peak of -2 and a range of 7, sound at -30
    // needs 6 dB more. A peak of -5 would then reach +1, above the limit, and a range of 9 is
    // wider than the target, so neither can be done with one steady gain.
    for (auto const& useless : {detect::LoudnessFigures{.integrated = -92, .range = 1, .true_peak = 0},
                                detect::LoudnessFigures{.integrated = -20, .range = 1, .true_peak = 120},
                                detect::LoudnessFigures{.integrated = -20, .true_peak = 0},
                                // It can't be turned up as a whole, or has loud and quiet parts.
                                detect::LoudnessFigures{.integrated = -30, .range = 1, .true_peak = -5},
                                detect::LoudnessFigures{.integrated = -30, .range = 9, .true_peak = -20}})
        EXPECT_EQ(with_measurement("loudnorm", useless), std::nullopt);
}

TEST(SoundExtraction, WritesWhatSpeechEnginesRead) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The earlier content shows that a failed extraction leaves an existing file alone, so the
    // failing film has to come first.
    auto const wav = folder.file("audio.wav", "earlier");
    auto const extractor = extract_wav_for_transcription("ffmpeg");
    std::optional<double> last;
    // Gives an empty string on success and the error text otherwise. The callback overwrites last,
    // which therefore holds the final fraction reported.
    auto const extract = [&](std::filesystem::path const& film, std::uint32_t stream = 0) {
        auto const done = extractor->extract_wav({film, stream}, wav, seconds(2),
                                                 [&](auto fraction) { last = fraction; }, {});
        return done ? "" : text_of(done.error());
    };
    EXPECT_TRUE(extract(aiselkwin_tests::silent_film()).starts_with("ffmpeg exited with code 1 ("));
    EXPECT_EQ(aiselkwin_tests::read_file(wav), "earlier");
    EXPECT_EQ(extract(aiselkwin_tests::small_film()), "");
    EXPECT_EQ(last, 1.0);
    auto const info = probe::probe_media_info("ffprobe", wav);
    ASSERT_TRUE(info && info->audio_tracks.size() == 1);
    EXPECT_EQ(info->audio_tracks[0].codec, "pcm_s16le");
    EXPECT_EQ(info->audio_tracks[0].channels, 1U);
    EXPECT_EQ(info->audio_tracks[0].sample_rate, "16000");
    EXPECT_NEAR(info->duration.seconds(), 2, 0.1);

    auto const film = aiselkwin_tests::small_film().native();
    // The sound starts half a second after the picture. The WAV must last 0.5 + 2 = 2.5 s, with
    // the gap kept, or every time in a transcript would be early.
    EXPECT_EQ(extract(aiselkwin_tests::media("late.mkv", {"-i", film, "-itsoffset", "0.5", "-i", film, "-map",
                                                          "0:v", "-map", "1:a", "-c", "copy"})),
              "");
    EXPECT_NEAR(probe::probe_media_info("ffprobe", wav)->duration.seconds(), 2.5, 0.1);

    // Here -t 1 limits only the second input, so the film has a sound track of 2 s and then one of
    // 1 s. The length tells which was taken, and that the stream number counts sound tracks, not
    // all streams.
    auto const dubbed = aiselkwin_tests::media(
        "dubbed.mkv", {"-i", film, "-t", "1", "-i", film, "-map", "0", "-map", "1:a", "-c", "copy"});
    EXPECT_EQ(extract(dubbed, 1), "");
    EXPECT_NEAR(probe::probe_media_info("ffprobe", wav)->duration.seconds(), 1, 0.1);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::run
