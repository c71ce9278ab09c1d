/*
 * Checks the tools through which a model perceives the video: analyze measures it, look_at
 * captures frames and read_transcript reads subtitles beside it. A call goes through
 * run_perception_tool with a context that describes the video and its ffmpeg, and with a budget
 * that adds up over the calls. The fixture holds both, so a test changes the context before a call
 * and reads the budget after it. Calls within a test depend on their order, since earlier ones use
 * up the budget and leave stored answers. Small scripts take the place of ffmpeg where a test
 * counts its runs or makes it fail.
 */
#include "core/chat/perception.h"
#include "core/chat/perception/answer_cache.h"
#include "core/chat/perception/arguments.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <fmt/format.h>
#include <gmock/gmock.h>

namespace aiselkwin_core::chat::perception {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::TemporaryFolder;
using testing::HasSubstr;
using testing::StartsWith;

// Four seconds in which the picture never changes and the sound stops half way.
fs::path still_film() {
    // The silence from second 2 to 4 and the unchanging picture are what the measuring test
    // expects to find. The tone is about 440 Hz (2764 / 2π). The single quotes keep ffmpeg from
    // reading the commas of the expression as separators between filters.
    return aiselkwin_tests::media("still.mkv", {"-f", "lavfi", "-i", "color=red:s=64x36:r=10:d=4", "-f",
                                                "lavfi", "-i", "aevalsrc='if(lt(t,2),sin(2764*t),0)':d=4"});
}

class Perception : public testing::Test {
protected:
    // Passes the same budget_ each time, so what one call spends is missing for the next one in
    // that test.
    PerceptionAnswer ask(std::string tool, std::string arguments, CancelToken const& token = {}) {
        return run_perception_tool(context_, {"", std::move(tool), std::move(arguments)}, budget_, token);
    }
    // Fills in just the filter names. With the empty list of the fixture the analyses run; a
    // catalog that has entries but lacks the needed filter leads to a refusal.
    static std::shared_ptr<ffmpeg::catalog::Catalog const> catalog(std::vector<std::string> const& filters) {
        ffmpeg::catalog::Catalog catalog;
        for (auto const& name : filters)
            catalog.filters.push_back({.name = name});
        return std::make_shared<ffmpeg::catalog::Catalog const>(std::move(catalog));
    }

    TemporaryFolder folder_;
    // These values describe still_film() and have to change along with it: the duration decides
    // which times are past the end.
    PerceptionContext context_{.video = still_film(),
                               .ffmpeg = "ffmpeg",
                               .duration = seconds(4),
                               .catalog = catalog({}),
                               .has_video = true,
                               .sounds = {0},
                               .accepts_images = true};
    PerceptionBudget budget_;
};

TEST_F(Perception, RefusesWrongArgumentsWithoutACharge) {
    // A start equal to the duration is already past the end, and an end equal to the start is
    // refused as well, so a range is never empty. The limit of six times counts entries, not
    // different ones: seven zeros are too many.
    struct {
        std::string tool, arguments, answer;
    } const cases[] = {
        {"analyze", "[1]", "error: the arguments are not a JSON object"},
        {"analyze", " ", "error: kind must be one of silences, scenes, black, freeze, loudness, crop"},
        {"analyze", R"({"kind": "Scenes"})",
         "error: kind must be one of silences, scenes, black, freeze, loudness, crop"},
        {"analyze", R"({"kind": "black", "start": -1})", "error: start must be a time like 00:01:30"},
        {"analyze", R"({"kind": "black", "start": 1e7})", "error: start must be a time like 00:01:30"},
        {"analyze", R"({"kind": "black", "end": true})", "error: end must be a time like 00:01:30"},
        {"analyze", R"({"kind": "black", "start": "0:04"})",
         "error: start 00:00:04.000 is past the end of the video (00:00:04.000)"},
        {"analyze", R"({"kind": "black", "start": 2, "end": "0:02"})", "error: end must come after start"},
        {"analyze", R"({"kind": "black", "end": 0})", "error: end must come after start"},
        {"analyze", R"({"kind": "black", "threshold": [0.5]})", "error: threshold must be a number"},
        {"look_at", R"({"times": [0, 0, 0, 0, 0, 0, 0]})", "error: at most 6 times per call"},
        {"look_at", R"({"times": "0:01"})", "error: times must be an array of times like [\"00:01:30\"]"},
        {"look_at", R"({"times": [1, "soon"]})", "error: each time must be a time like 00:01:30"},
        {"look_at", R"({"times": [1, 60]})",
         "error: time 00:01:00.000 is past the end of the video (00:00:04.000)"},
        {"look_at", R"({"end": 0})", "error: end must come after start"},
        {"read_transcript", R"({"query": 3})", "error: query must be a string"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(ask(c.tool, c.arguments).text, c.answer) << c.arguments;

    context_.duration = {};
    // Without a known duration there is no end to hold a start against, so it passes.
    EXPECT_EQ(range_text(seconds(2), context_.duration, "start"), std::nullopt);
    EXPECT_EQ(ask("look_at", "{}").text, "error: the video's duration is unknown; give end");
    context_.catalog = catalog({"ebur128"});
    EXPECT_EQ(ask("analyze", R"({"kind": "loudness"})").text,
              "error: the installed ffmpeg has no volumedetect filter");
    // The catalog still lacks volumedetect, yet the answer names the missing audio stream: the
    // streams are checked before the filters.
    context_.sounds.clear();
    context_.has_video = false;
    EXPECT_EQ(ask("analyze", R"({"kind": "loudness"})").text,
              "error: loudness needs an audio stream, and the video has none");
    EXPECT_EQ(ask("analyze", R"({"kind": "crop"})").text,
              "error: crop needs a video stream, and the file has none");
    EXPECT_EQ(budget_.analyses + budget_.images, 0U);
}

// status_notice reads the arguments leniently: what run_perception_tool would refuse still gives a
// notice, with "unknown" for a kind that cannot be read.
TEST_F(Perception, SaysWhatACallWillDo) {
    auto const status = [](std::string tool, std::string arguments) {
        return status_notice({"", std::move(tool), std::move(arguments)});
    };
    EXPECT_EQ(std::get<Analyzing>(status("analyze", R"({"kind": " scenes "})")).kind, "scenes");
    EXPECT_EQ(std::get<Analyzing>(status("analyze", "broken")).kind, "unknown");
    EXPECT_TRUE(std::holds_alternative<ReadingTranscript>(status("read_transcript", "")));
    // Without times the number comes from count, which defaults to 9, also when it is a text. A
    // half is rounded up (3.5 gives 4, 12.5 gives 13) and the result is capped at 16. Given times
    // are counted up to 6, so ten of them give 6.
    struct {
        std::string arguments;
        std::uint64_t images;
    } const looks[] = {{"", 9},
                       {R"({"times": [1, 2]})", 2},
                       {R"({"times": [1, 2, 3, 4, 5, 6, 7, 8, 9, 10]})", 6},
                       {R"({"times": [], "count": 3.5})", 4},
                       {R"({"count": 12.5})", 13},
                       {R"({"count": 1e300})", 16},
                       {R"({"count": "12"})", 9}};
    for (auto const& look : looks)
        EXPECT_EQ(std::get<Looking>(status("look_at", look.arguments)).images, look.images) << look.arguments;
}

TEST_F(Perception, MeasuresStretches) {
    // min_duration may be a text with blanks around the number.
    auto const silences = ask("analyze", R"({"kind": "silences", "min_duration": " 1 "})");
    EXPECT_THAT(silences.text, HasSubstr("00:00:02"));
    // Stops the test here, because the lines below reach into the spans.
    ASSERT_TRUE(silences.spans);
    EXPECT_EQ(silences.spans->video, context_.video);
    ASSERT_EQ(silences.spans->items.size(), 1U);
    // The bounds come from ffmpeg's measurement and may be off by a few hundredths of a second.
    EXPECT_NEAR(silences.spans->items[0].start.seconds(), 2, 0.05);
    EXPECT_NEAR(silences.spans->items[0].end.value().seconds(), 4, 0.05);

    // ffmpeg never sees the end of this one: it lasts as long as what was measured.
    auto const frozen = ask("analyze", R"({"kind": "freeze", "end": 3.5})");
    ASSERT_TRUE(frozen.spans) << frozen.text;
    ASSERT_EQ(frozen.spans->items.size(), 1U);
    EXPECT_EQ(frozen.spans->items[0].end, milliseconds(3500));

    // Loudness describes the sound as a whole, so the answer is text without stretches.
    EXPECT_FALSE(ask("analyze", R"({"kind": "loudness"})").spans);
}

TEST_F(Perception, MeasuresOnceAndAtMostFourTimesATurn) {
    // A copy, because the test changes the write time of the film and other tests use the
    // original.
    context_.video = folder_.path() / "film.mkv";
    fs::copy_file(still_film(), context_.video);
    context_.ffmpeg = folder_.program("endless", "exec sleep 60"); // an answer that is there would win
    CancelFlag stopped;
    // The stop is requested before the call begins, so the test does not wait for the script's
    // sixty seconds.
    stopped.request_stop();
    EXPECT_EQ(ask("analyze", R"({"kind": "black"})", stopped.get_token()).text,
              "error: the analysis was cancelled");

    auto const runs = folder_.path() / "runs";
    // Adds one line to the file for each run and then becomes the real ffmpeg with the same
    // arguments, so the number of lines is the number of runs.
    context_.ffmpeg = folder_.program("ffmpeg", "echo >> '" + runs.string() + "'; exec ffmpeg \"$@\"");
    auto const measure = [&] {
        // Needs a line of its own before the count: the order in which the arguments of pair() are
        // evaluated is not fixed, and the file might be read before the run.
        std::string text = ask("analyze", R"({"kind": "black"})").text;
        return std::pair(std::move(text), std::ranges::count(aiselkwin_tests::read_file(runs), '\n'));
    };
    auto const first = measure();
    EXPECT_EQ(first.second, 1);
    // The text is the same and the count is still 1: the second answer was stored, not measured
    // again.
    EXPECT_EQ(measure(), first);
    // A later write time marks the film as changed, so the stored answer no longer fits and ffmpeg
    // runs a second time.
    fs::last_write_time(context_.video, fs::last_write_time(context_.video) + std::chrono::seconds(1));
    EXPECT_EQ(measure().second, 2);
    // The film has not changed since the last measurement, but a stored answer does not get round
    // a used-up budget.
    EXPECT_EQ(measure().first,
              "error: the analysis budget of this turn is used up; answer with what you have");
}

TEST(AnswerCache, ForgetsWhatWasNotAskedForLongest) {
    AnswerCache cache;
    // The keys differ in nothing but the start of the request, which is enough to make them
    // separate entries.
    auto const key = [](std::uint64_t start) {
        return AnswerKey{.request = {.start = seconds(start)}, .video = "film.mp4", .ffmpeg = "ffmpeg"};
    };
    // Fills the cache to its limit. The dropped count has no meaning here beyond telling the
    // entries apart.
    for (std::uint64_t i = 0; i < AnswerCache::most_entries; ++i)
        cache.store(key(i), {.dropped = i});
    // Finding an entry counts as using it, so key 1 is now the oldest instead of key 0.
    EXPECT_TRUE(cache.find(key(0)));
    cache.store(key(2), {.dropped = 200}); // in the place of the old one
    // The first new key beyond the limit, which pushes out key 1. This holds as long as
    // most_entries is at most 100; otherwise the loop would have stored key 100 already.
    cache.store(key(100), {});
    EXPECT_TRUE(cache.find(key(0)));
    EXPECT_FALSE(cache.find(key(1)));
    EXPECT_EQ(cache.find(key(2)).value().dropped, 200U);
    // Shows that just one entry had to go: had the replacement of key 2 pushed one out as well,
    // key 3 would have been next.
    EXPECT_TRUE(cache.find(key(3)));
}

TEST_F(Perception, LooksAtFrames) {
    // The film lasts four seconds: its end shows the last frame.
    auto const close = ask("look_at", R"({"times": ["0:01.5", 1, 4]})");
    EXPECT_EQ(close.text, "3 frames of the video, in order: 00:00:01.500, 00:00:01.000, 00:00:04.000");
    ASSERT_EQ(close.images.size(), 3U);
    EXPECT_EQ(close.images[1].caption, "00:00:01.000 of " + context_.video.filename().native());
    EXPECT_EQ(close.images[1].picture.media_type, "image/jpeg");
    // A JPEG file starts with the bytes FF D8.
    EXPECT_THAT(close.images[1].picture.data, StartsWith("\xFF\xD8"));

    // With the duration of four seconds, time 60 would be refused before ffmpeg ran.
    context_.duration = {};
    context_.width = 1920;
    // For second 60 the script ends with success but writes nothing, so the missing picture has to
    // be noticed without the help of an exit code. Other calls go to the real ffmpeg.
    context_.ffmpeg =
        folder_.program("ffmpeg", "case \"$*\" in *'-ss 60'*) exit 0;; esac; exec ffmpeg \"$@\"");
    auto const partly = ask("look_at", R"({"times": [1, 60]})");
    EXPECT_EQ(partly.text,
              "1 frame of the video, in order: 00:00:01.000; 768 pixels wide, while the video is 1920\n"
              "not captured: 00:01:00.000: ffmpeg wrote no frame at this position");
    EXPECT_EQ(partly.images.size(), 1U);
    EXPECT_EQ(ask("look_at", R"({"times": [60]})").text,
              "error: no frame captured (00:01:00.000: ffmpeg wrote no frame at this position)");
    // Three frames from the first call and one from the second; the two failed captures at second
    // 60 cost nothing.
    EXPECT_EQ(budget_.images, 4U); // only what the model got to see

    // Five more frames on top of the four are refused as a whole, none is captured. The two asked
    // for below still fit, so that call gets as far as the cancellation.
    EXPECT_EQ(ask("look_at", R"({"times": [0, 1, 2, 3, 0]})").text,
              "error: the analysis budget of this turn is used up; answer with what you have");
    CancelFlag stopped;
    stopped.request_stop();
    EXPECT_EQ(ask("look_at", R"({"times": [1, 2]})", stopped.get_token()).text,
              "error: the capture was cancelled");
}

TEST_F(Perception, LooksAtAContactSheet) {
    // The end of 100 is cut to the film's four seconds. Each tile shows the middle of an equal
    // slice: 4 s / 5 = 0.8 s, so the first is at 0.4 s and the next ones follow 0.8 s apart. Five
    // tiles in three columns leave the last place empty.
    auto const whole = ask("look_at", R"({"times": [], "count": 5, "end": 100})");
    EXPECT_EQ(
        whole.text,
        "a contact sheet of 5 frames from 00:00:00.000 to 00:00:04.000, 3 columns by 2 rows, read left to "
        "right then top to bottom; 1 image:\n"
        "tile 1 (row 1, col 1): 00:00:00.400\n"
        "tile 2 (row 1, col 2): 00:00:01.200\n"
        "tile 3 (row 1, col 3): 00:00:02.000\n"
        "tile 4 (row 2, col 1): 00:00:02.800\n"
        "tile 5 (row 2, col 2): 00:00:03.600");
    ASSERT_EQ(whole.images.size(), 1U);
    EXPECT_THAT(whole.images[0].caption, StartsWith("contact sheet 00:00:00.000 → 00:00:04.000 of "));
    EXPECT_THAT(whole.images[0].picture.data, StartsWith("\xFF\xD8"));
    // Four tiles make two columns by two rows. The slices last one second, so the fourth tile is
    // at 3.5 s.
    EXPECT_THAT(ask("look_at", R"({"count": 4})").text, HasSubstr("tile 4 (row 2, col 2): 00:00:03"));

    context_.ffmpeg = "/none";
    EXPECT_THAT(ask("look_at", "").text, StartsWith("error: "));
    // A sheet costs one image however many tiles it has: two sheets were made, and the failed call
    // was not charged.
    EXPECT_EQ(budget_.images, 2U);
}

TEST_F(Perception, ReadsOnlySubtitlesBesideTheVideo) {
    constexpr std::string_view cue = "1\n00:00:01,000 --> 00:00:02,000\nHello\n";
    context_.video = folder_.file("films/talk.mp4");
    EXPECT_EQ(ask("read_transcript", "").text,
              "error: no subtitle file next to the video; name one with \"file\" or run transcribe first");
    // The video now has a subtitle stream of its own, so the answer tells how to extract it. The
    // number goes into the -map argument, and the output takes the video's name.
    context_.own_text = 1;
    EXPECT_THAT(ask("read_transcript", "").text,
                HasSubstr("-map 0:s:1 -c:s srt and the output \"talk.srt\""));

    // Has the same name as the video but is no valid subtitle file; without a name given, talk.srt
    // is read all the same.
    folder_.file("films/talk.vtt", "no header");
    folder_.file("films/talk.srt", cue);
    folder_.file("films/A.SRT", cue);
    folder_.file("films/.hidden.srt", cue);
    folder_.file("films/.folder/a.srt", cue);
    folder_.file("films/notes.txt", cue);
    folder_.file("outside.srt", cue);
    fs::create_directory(folder_.path() / "films/folder.srt");
    // Exactly 4 MiB, the cue padded with line breaks, is still accepted; the single byte added for
    // larger.srt is too much.
    std::string const largest = std::string(cue) + std::string(4 * 1024 * 1024 - cue.size(), '\n');
    folder_.file("films/large.srt", largest);
    folder_.file("films/larger.srt", largest + "\n");
    struct {
        // The file is pasted into the JSON as it stands, so a name brings its own quotes and null
        // or 5 can be given too. Null counts as not given.
        std::string_view file, answer;
    } const cases[] = {
        {"null", "talk.srt: 1 cues"},
        {"\"A.SRT\"", "A.SRT: 1 cues"},
        {"\"large.srt\"", "large.srt: 1 cues"},
        {"\"larger.srt\"", "error: the subtitle file is larger than 4 MiB"},
        {"\"talk.vtt\"", "error: "},
        {"\"talk.mp4\"", "error: file names the video itself, not a subtitle file"},
        {"\" \"", "error: file is empty"},
        {"5", "error: file must be the name of a subtitle file of the video's folder"},
        {"\"../outside.srt\"", "error: file must be a subtitle file of the video's folder"},
        {"\".hidden.srt\"", "error: file must name a visible file of the video's folder"},
        {"\".folder/a.srt\"", "error: file must name a visible file of the video's folder"},
        {"\"notes.txt\"", "error: file must be a .srt, .vtt, .ass or .ssa file"},
        {"\"folder.srt\"", "error: the subtitle file is not a regular file"},
        {"\"gone.srt\"", "error: the subtitle file could not be read"},
    };
    // Compares the beginning alone, since the cues follow the first line and the reason for the
    // broken talk.vtt is left open.
    for (auto const& c : cases)
        EXPECT_THAT(ask("read_transcript", fmt::format(R"({{"file": {}}})", c.file)).text,
                    StartsWith(c.answer));
    // The search ignores case, and a cue that begins exactly at the start of the range belongs to
    // it.
    EXPECT_THAT(ask("read_transcript", R"({"query": "hello", "start": 1, "end": "0:03"})").text,
                HasSubstr("[00:00:01.000 → 00:00:02.000] Hello"));
}

} // namespace
} // namespace aiselkwin_core::chat::perception
