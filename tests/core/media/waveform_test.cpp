/*
 * Checks the peaks drawn as a waveform. extract runs ffmpeg on one audio track and spreads its
 * loudness over the length of the film; start does the same in the background and delivers through
 * a channel. The tests compare peaks with sound of known place and strength, then look at scripts
 * that fail or hang, and last at what reaches the channel and the log.
 */
#include "core/media/waveform.h"
#include "tests/support/log_lines.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace aiselkwin_core::media::waveform {
namespace {

using aiselkwin_tests::media;

// A full tone from one second on, in a second audio track; the first track is silent.
std::filesystem::path late_sound(std::string const& name) {
    // -itsoffset applies to the input after it, so only the tone is moved. It sounds from second 1
    // to second 2 at strength 0.5 on both channels.
    return media(name, {"-f", "lavfi", "-i", "anullsrc=r=48000:d=4", "-itsoffset", "1", "-f", "lavfi", "-i",
                        "aevalsrc=0.5*sin(440*2*PI*t)|0.5*sin(440*2*PI*t):s=48000:d=1", "-map", "0", "-map",
                        "1", "-c:a", "ac3"});
}

// The range includes from but not to, and must not be empty, since the result is dereferenced.
float loudest(Peaks const& peaks, std::size_t from, std::size_t to) {
    return *std::max_element(peaks.begin() + static_cast<std::ptrdiff_t>(from),
                             peaks.begin() + static_cast<std::ptrdiff_t>(to));
}

TEST(Waveform, FollowsTheFilmsTime) {
    for (auto const* name : {"late.mkv", "late.ts"}) { // only the first container tells all of its streams
        auto const peaks = extract("ffmpeg", late_sound(name), 1, seconds(4), std::chrono::minutes(1));
        ASSERT_TRUE(peaks) << text_of(peaks.error());
        ASSERT_EQ(peaks->size(), peak_count);
        // 1000 peaks for 4 seconds are 4 ms each, so the tone fills peaks 250 to 500. The gaps
        // around these edges leave room for what the codec blurs.
        EXPECT_LT(loudest(*peaks, 0, 240), 0.01) << name;
        EXPECT_NEAR(loudest(*peaks, 260, 490), 0.5, 0.05) << name;
        EXPECT_LT(loudest(*peaks, 520, 1000), 0.01) << name;
    }
    auto const silence = extract("ffmpeg", late_sound("late.mkv"), 0, seconds(4), std::chrono::minutes(1));
    ASSERT_TRUE(silence);
    EXPECT_LT(loudest(*silence, 0, 1000), 0.01);
}

TEST(Waveform, EndsWhateverTheFileClaims) {
    // The sound of this file begins in some billion years.
    aiselkwin_tests::TemporaryFolder const folder;
    // extract is given the path of ffmpeg only, so this script has to lie beside it.
    folder.program("ffprobe", R"(echo '{"streams":[{"start_time":"9e17"}],"format":{"start_time":"0"}}')");
    auto const limit = std::chrono::minutes(1);
    auto const loud = folder.program("ffmpeg", R"(printf '\377\177\377\177')");
    // The script does write sound, but it belongs far behind the ten seconds asked for, so each
    // peak stays 0. In milliseconds the start would be 9e20, more than 64 bits hold.
    EXPECT_EQ(extract(loud, "film.mkv", 0, seconds(10), limit), Peaks(peak_count));

    struct {
        std::string ffmpeg;
        std::chrono::milliseconds limit;
        char const* text;
    } const cases[] = {
        {"exit 1", limit, "ffmpeg did not read its sound"},
        {"exec sleep 60", std::chrono::milliseconds(300), "ffmpeg did not answer in time"},
        {"exec >&-; exec sleep 60", std::chrono::milliseconds(300), "ffmpeg did not answer in time"},
    };
    // Each round replaces the ffmpeg script. The last one closes its output at once and lives on,
    // so the end of the output must not be taken for the end of the program.
    for (auto const& c : cases) {
        auto const peaks = extract(folder.program("ffmpeg", c.ffmpeg), "film.mkv", 0, seconds(10), c.limit);
        ASSERT_FALSE(peaks) << c.ffmpeg;
        EXPECT_EQ(text_of(peaks.error()), c.text) << c.ffmpeg;
    }
    EXPECT_EQ(text_of(extract(folder.path() / "none", "film.mkv", 0, seconds(10), limit).error()),
              "No such file or directory");
}

TEST(Waveform, ReachesTheWindowUnlessTheFilmWasLeft) {
    aiselkwin_tests::LogLines log;
    WakeSource const window([] {});
    auto job = start("ffmpeg", aiselkwin_tests::small_film(), 0, seconds(2), window.wake());
    auto const peaks = job.peaks.receive();
    ASSERT_TRUE(peaks);
    EXPECT_GT(loudest(*peaks, 0, peak_count), 0.05);

    auto silent = start("ffmpeg", aiselkwin_tests::silent_film(), 0, seconds(2), {});
    // A failure closes the channel without a value, so the receiver does not wait forever; the
    // reason is found in the log.
    EXPECT_FALSE(silent.peaks.receive());
    EXPECT_THAT(log.take(),
                testing::ElementsAre(testing::EndsWith("has no waveform: ffmpeg did not read its sound")));

    auto left = start("ffmpeg", aiselkwin_tests::small_film(), 0, seconds(2), {});
    // Leaving the film is no failure: the channel ends empty and nothing is logged. The same holds
    // for a film of length zero below.
    left.cancel.request_stop();
    EXPECT_FALSE(left.peaks.receive());
    EXPECT_FALSE(start("ffmpeg", "film.mkv", 0, {}, {}).peaks.receive());
    EXPECT_THAT(log.take(), testing::IsEmpty());
}

} // namespace
} // namespace aiselkwin_core::media::waveform
