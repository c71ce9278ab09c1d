/*
 * Checks what the program tells about a command's card and its result: figures and time spans as
 * text, the offer to encode a copied picture, and the facts read from the file that was made. Most
 * of the tests run a table of cases through the same expectations, so a new case is usually a new
 * row. The command and film values are built by hand; files are made only where a test needs them
 * on disk, and only the last test runs a probe.
 */
#include "app/session/card/texts.h"
#include "app/session/cards/reencode.h"
#include "app/session/cards/result.h"
#include "core/ffmpeg/run/arguments.h"
#include "core/i18n.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace AiSelkwin::session {
namespace {

TEST(CardTexts, WriteMeasurementsInThePeoplesLanguage) {
    struct {
        double value;
        // -0.04 rounds to zero and must lose its minus sign. 0.35 is stored as a double slightly
        // below 0.35, so one decimal gives 0.3 and not 0.4.
        char const *english, *french;
    } const cases[] = {{-23.04, "-23.0", "-23,0"}, {-0.04, "0.0", "0,0"}, {0.35, "0.3", "0,3"}};
    for (auto const& c : cases) {
        EXPECT_EQ(card_texts::decimal_text(c.value), c.english);
        core::i18n::set_language("fr");
        EXPECT_EQ(card_texts::decimal_text(c.value), c.french);
        // The language holds for the whole process. EXPECT_EQ does not leave the loop, so this
        // line is reached even after a mismatch and the next round starts in English again.
        core::i18n::set_language("en");
    }
}

TEST(CardTexts, SayWhatIsLeftOut) {
    using core::seconds;
    // The empty start counts as the beginning of the film, so no gap is listed before 00:00:10.
    std::vector<core::ffmpeg::assemble::Span> const kept{{{}, seconds(10)}, {seconds(20), seconds(30)}};
    EXPECT_EQ(card_texts::span_list_text(card_texts::removed_spans(kept, seconds(60))),
              "00:00:10.000-00:00:20.000, 00:00:30.000-00:01:00.000");
    // With a film of 30 seconds the last kept span reaches the end, and no empty gap from 30 to 30
    // may be listed.
    EXPECT_EQ(card_texts::span_list_text(card_texts::removed_spans(kept, seconds(30))),
              "00:00:10.000-00:00:20.000");
}

TEST(CardTexts, EncodeACopiedPictureAnew) {
    // "-c copy" speaks for all streams, so taking the picture out means naming the others: sound,
    // subtitles and data stay copied. Where the copy names the picture alone, the option just
    // goes. The arguments are split and quoted anew, which is why single quotes come back as
    // double ones and an unclosed quote gives no offer.
    struct {
        char const *written, *changed; // null: there is nothing to offer
    } const cases[] = {
        {"-ss 5 -c copy", "-ss 5 -c:a copy -c:s copy -c:d copy"},
        {"-c:v copy -c:a aac", "-c:a aac"},
        {R"(-vcodec copy -metadata 'title=a "b"')", R"(-metadata "title=a \"b\"")"},
        {"-c copy -tag:v hvc1", nullptr},
        {"-c:v libx264", nullptr},
        {"-c copy 'unclosed", nullptr},
    };
    for (auto const& c : cases)
        EXPECT_EQ(reencoding_arguments(c.written),
                  c.changed ? std::optional<std::string>(c.changed) : std::nullopt)
            << c.written;
    EXPECT_EQ(reencoded_name("clip.mp4"), "clip-reencoded.mp4");
    // A dot at the very start or end begins no extension, so the suffix goes to the end of the
    // name.
    EXPECT_EQ(reencoded_name(".hidden"), ".hidden-reencoded");
    EXPECT_EQ(reencoded_name("name."), "name.-reencoded");
}

TEST(CardResult, IsTheFirstFileOfASeries) {
    aiselkwin_tests::TemporaryFolder const folder;
    // 0007 is made before 0003, so the lowest number has to win and not the order of creation.
    // frame_x.png has no number and must not count as part of the series.
    for (auto const* const name : {"frame_0007.png", "frame_0003.png", "frame_x.png", "100%_2.png"})
        folder.file(name);
    auto const first = [&](char const* name) { return card_result::look_at(folder.path() / name); };
    EXPECT_EQ(first("frame_%04d.png").first_of_series, folder.path() / "frame_0003.png");
    // In a pattern "%%" means one percent sign, so this one matches the file "100%_2.png".
    EXPECT_EQ(first("100%%_%d.png").first_of_series, folder.path() / "100%_2.png");
    EXPECT_FALSE(first("other_%d.png").is_there);
    EXPECT_TRUE(first("frame_x.png").is_there);
    EXPECT_FALSE(first("frame_x.png").first_of_series);
    EXPECT_FALSE(card_result::look_at(folder.path()).is_there);
}

TEST(CardResult, HasALengthWhereTheCommandAloneDecidesIt) {
    using core::Duration, core::seconds;
    namespace gate = core::ffmpeg::gate;
    gate::ExtraInput const song{.options = {}, .source = gate::InputFile{"/v/song.mp3"}, .loop_option = {}};
    gate::ExtraInput const logo{
        .options = {}, .source = gate::InputFile{"/v/logo.png", true}, .loop_option = {}};
    gate::ExtraInput looped = logo;
    looped.loop_option = "-loop";
    // An empty last column means that the command alone does not tell the length. "-ss 50" before
    // the input leaves 10 of 60 seconds, so "-t 30" gives 10. "PTS/2" with "atempo=2" halves 60 to
    // 30. "trim=1:2" gives 2 and not 1, because trim leaves the timestamps as they are and the
    // picture still ends at second 2.
    struct {
        std::vector<std::string> before;
        std::string options;
        std::vector<gate::ExtraInput> inputs;
        std::optional<Duration> asked;
    } const cases[] = {
        {{}, "-c:v libx264 -crf 20 -vf scale=640:-2", {}, seconds(60)},
        {{}, "-ss 10 -t 5 -c copy -avoid_negative_ts make_zero", {}, seconds(5)},
        {{"-ss", "10", "-t", "5"}, "-vf hflip -af volume=2", {}, seconds(5)},
        {{"-ss", "50"}, "-t 30 -c copy", {}, seconds(10)},
        {{}, "-filter_complex [0:v][1:v]overlay=10:10[v] -map [v] -map 0:a", {logo}, seconds(60)},
        {{}, "-vf setpts=PTS/2 -af atempo=2", {}, seconds(30)},
        {{}, "-filter_complex [0:v]trim=1:2[v] -map [v]", {}, seconds(2)},
        {{}, "-vf tpad=stop_duration=3 -af apad=pad_dur=3", {}, {}},
        {{}, "-af adelay=5000", {}, {}},
        {{}, "-map 0:v -map 1:a", {song}, {}}, // a narration may be longer than the film
        {{}, "-map 0:v -map 1:a -t 60", {song}, seconds(60)},
        {{}, "-map 0:v -map 1:a -c copy -shortest", {song}, seconds(60)},
        {{}, "-filter_complex [0:v][1:v]overlay -shortest", {looped}, seconds(60)},
        {{}, "-map 1:a", {song}, {}},
        {{}, "-frames:v 100", {}, {}},
        {{}, "-fs 5M", {}, seconds(60)}, // the end of the film is missing then
        {{"-ss", "10"}, "-copyts -c copy", {}, {}},
    };
    core::ffmpeg::probe::MediaInfo const film{.path = "/v/film.mp4", .duration = seconds(60)};
    for (auto const& c : cases) {
        card_kind::FfmpegCommand ran{.written = {}, .proposed = core::jobs::ProposedCommand()};
        ran.checked = CheckedCommand{{.input = film.path,
                                      .input_options = c.before,
                                      .extra_inputs = c.inputs,
                                      .output_options = core::ffmpeg::run::split_arguments(c.options).value(),
                                      .output = "/v/out.mp4",
                                      .format = {"mp4", "mp4", {}}}};
        EXPECT_EQ(card_result::asked_length(ran, film), c.asked) << c.options;
        // Without the length of the film there is no answer, not even for the rows whose "-t"
        // names one.
        EXPECT_EQ(card_result::asked_length(ran, {.path = film.path}), std::nullopt) << c.options;
        // A copy that begins earlier than asked is longer than the options say, so its length is
        // left open too. The command is built anew in each round, so this does not reach the next
        // row.
        ran.checked->start = CopiedStart::Earlier;
        EXPECT_EQ(card_result::asked_length(ran, film), std::nullopt) << c.options;
    }
}

TEST(CardResult, MissesItsLengthOnlyWherePeopleWouldSaySo) {
    // Small misses are not told: 1 second of 5 passes and 1.1 does not, 3 seconds of 60 pass and
    // 10 do not. At 0.1 frames per second one frame lasts 10 seconds, so 70 instead of 62 is
    // within a single frame. A made length of 0 is not told either.
    struct {
        double made, asked, rate;
        bool told;
    } const cases[] = {{17, 5, 25, true},   {4, 5, 25, false},  {3.9, 5, 25, true},   {62, 60, 25, false},
                       {57, 60, 25, false}, {50, 60, 25, true}, {70, 62, 0.1, false}, {0, 60, 25, false}};
    auto const length = [](double seconds) { return core::Duration::of_seconds(seconds).value(); };
    core::ffmpeg::probe::MediaInfo const film{.duration = core::seconds(60), .resolution = "64x36"};
    for (auto const& c : cases) {
        core::ffmpeg::probe::MediaInfo result{
            .duration = length(c.made), .resolution = "64x36", .frame_rate = c.rate};
        EXPECT_EQ(card_result::missed_length(result, film, length(c.asked)).has_value(), c.told) << c.made;
        result.audio_tracks = {{.index = 1}}; // of another film's sound nobody knows how long it is
        EXPECT_FALSE(card_result::missed_length(result, film, length(c.asked)));
    }
}

TEST(CardResult, HasLostNothingWhenItIsUndoneMeanwhile) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const output = folder.path() / "cut.mp4";
    std::filesystem::copy_file(aiselkwin_tests::small_film(), output);
    core::player::OpenedVideo film;
    film.media.video_codec = "h264";
    // The script runs the real ffprobe and then deletes the file, so the result disappears between
    // its measurement and whatever is looked at next.
    film.ffmpeg.ffprobe = folder.program("ffprobe", "ffprobe \"$@\"; rm -f '" + output.native() + "'");
    auto const found =
        card_result::read_facts(output, std::make_shared<core::player::OpenedVideo const>(film), true, {});
    // No facts at all are as good as facts without a loss; a vanished file must just not be told
    // as a lost picture.
    EXPECT_FALSE(found && found->picture_lost);
    // Shows that the script really ran, without which the test would prove nothing.
    EXPECT_FALSE(std::filesystem::exists(output));
}

} // namespace
} // namespace AiSelkwin::session
