/*
 * Checks what is read from ffprobe's JSON and what comes back when a real ffprobe looks at media
 * files. Some tests feed hand-written JSON through read and read_video, so that a rule can be
 * tried without a file. Others make small files with ffmpeg and put them to the functions that run
 * ffprobe. A single value that is missing or makes no sense leaves its field empty or zero, while
 * an answer without a usable format is an error.
 */
#include "core/ffmpeg/probe.h"

#include "core/base/thread.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::probe {
namespace {

// A failed parse is reported here and an empty MediaInfo returned, so the remaining cases of a
// table still run.
MediaInfo read(std::string_view json) {
    auto info = parse_media_info(json, "/a.mkv");
    EXPECT_TRUE(info) << json;
    return info.value_or(MediaInfo{});
}

// The doubled braces come out single, giving an empty format and one video stream. fields must
// hold at least one member, since a comma stands before it.
MediaInfo read_video(std::string_view fields) {
    return read(fmt::format(R"({{"format": {{}}, "streams": [{{"codec_type": "video", {}}}]}})", fields));
}

TEST(Probe, SaysWhyAnAnswerIsNone) {
    // Valid JSON whose format is absent or no object gives one common reason; text that breaks off
    // gets a different one.
    for (auto const text : {"[]", "{}", R"({"format": "mp4"})"}) {
        auto const info = parse_media_info(text, "a");
        ASSERT_FALSE(info) << text;
        EXPECT_EQ(text_of(info.error()), "no format in ffprobe's JSON") << text;
    }
    auto const broken = parse_media_info("{\"format\"", "a");
    ASSERT_FALSE(broken);
    EXPECT_TRUE(text_of(broken.error()).starts_with("not ffprobe's JSON: "));
}

TEST(Probe, ReadsTheFormat) {
    // Values may come as strings or as numbers. Without a usable duration in the format, the 13.0
    // of the longer stream counts, and the stray 7 among the streams is passed over. Negative
    // values and a duration as great as 1e30 are dropped.
    struct {
        char const* json;
        Duration duration;
        std::optional<std::uint64_t> size;
    } const cases[] = {
        {R"({"format": {"duration": "10.000000", "size": "1234"}})", seconds(10), 1234},
        {R"({"format": {"duration": 10, "size": 1234}})", seconds(10), 1234},
        {R"({"format": {"duration": "N/A", "size": "-5"}, "streams": [{"duration": "12.5"}, 7, {"duration": "13.0"}]})",
         seconds(13),
         {}},
        {R"({"format": {"duration": "-1"}, "streams": "none"})", {}, {}},
        {R"({"format": {"duration": "1e30"}})", {}, {}},
    };
    for (auto const& c : cases) {
        auto const info = read(c.json);
        EXPECT_EQ(info.duration, c.duration) << c.json;
        EXPECT_EQ(info.size, c.size) << c.json;
    }
}

TEST(Probe, ReadsThePictureAsItIsShown) {
    // The width is scaled by the shape of a pixel: 1440 * 4 / 3 = 1920. 1280:1281 would give
    // 853.3, yet 854 has to stay; ratios with a zero or as odd as 1:100 are ignored. A quarter
    // turn swaps the sides. The -90 in the side data holds although a 0 follows, and the rotate
    // tag, which must be a string, serves where the side data is empty.
    struct {
        char const* fields;
        std::uint32_t width, height;
    } const cases[] = {
        {R"("width": 1440, "height": 1080, "sample_aspect_ratio": "4:3")", 1920, 1080},
        {R"("width": 854, "height": 480, "sample_aspect_ratio": "1280:1281")", 854, 480},
        {R"("width": 1440, "height": 1080, "sample_aspect_ratio": "0:1")", 1440, 1080},
        {R"("width": 1440, "height": 1080, "sample_aspect_ratio": "1:0")", 1440, 1080},
        {R"("width": 1440, "height": 1080, "sample_aspect_ratio": "1:100")", 1440, 1080},
        {R"("width": 1920, "height": 1080, "side_data_list": [{}, {"rotation": -90}, {"rotation": 0}])", 1080,
         1920},
        {R"("width": 1920, "height": 1080, "side_data_list": [], "tags": {"rotate": "90"})", 1080, 1920},
        {R"("width": 1920, "height": 1080, "tags": {"rotate": 90.0})", 1920, 1080},
        {R"("width": "wide")", 0, 0},
    };
    for (auto const& c : cases) {
        auto const size = display_size(read_video(c.fields));
        EXPECT_EQ(size.width, c.width) << c.fields;
        EXPECT_EQ(size.height, c.height) << c.fields;
    }
}

TEST(Probe, KnowsPicturesThatAreTakenInHalves) {
    for (auto const order : {"tt", "bb", "tb", "bt"})
        EXPECT_TRUE(read_video(fmt::format(R"("field_order": "{}")", order)).interlaced) << order;
    // DV counts as interlaced even where the order is unknown, which alone is not enough, as the
    // next loop shows.
    EXPECT_TRUE(read_video(R"("codec_name": "dvvideo", "field_order": "unknown")").interlaced);
    for (auto const order : {"progressive", "unknown"})
        EXPECT_FALSE(read_video(fmt::format(R"("field_order": "{}")", order)).interlaced) << order;
}

TEST(Probe, TurnsByTheNearestQuarter) {
    // Half-way angles go up: (45 + 45) / 90 is one quarter, and 315 reaches the fourth, which is 0
    // again. Negative angles count back from 360, so -90 is 270. INT64_MIN comes to 352 once whole
    // turns are taken off, which is nearest to 0; it has no positive counterpart, so code that
    // negates it first would overflow.
    struct {
        std::int64_t degrees;
        int rotation;
    } const cases[] = {{44, 0}, {45, 90}, {315, 0}, {-90, 270}, {-180, 180}, {INT64_MIN, 0}};
    for (auto const& c : cases)
        EXPECT_EQ(read_video(fmt::format(R"("tags": {{"rotate": "{}"}})", c.degrees)).rotation, c.rotation)
            << c.degrees;
}

TEST(Probe, DescribesRealFiles) {
    // The values below describe the small film, so they must change together with it: two seconds
    // of H.264 and AAC, 320x180 at 25 pictures a second.
    auto const film = probe_for_player("ffprobe", aiselkwin_tests::small_film());
    ASSERT_TRUE(film) << text_of(film.error());
    EXPECT_EQ(film->info.path, aiselkwin_tests::small_film());
    EXPECT_EQ(film->info.size, std::filesystem::file_size(aiselkwin_tests::small_film()));
    EXPECT_GT(film->info.bitrate, 1000U);
    EXPECT_EQ(film->info.video_codec, "h264");
    EXPECT_EQ(film->info.resolution, "320x180");
    EXPECT_EQ(film->info.frame_rate, 25);
    EXPECT_EQ(film->picture_end, seconds(2));
    ASSERT_EQ(film->info.audio_tracks.size(), 1U);
    EXPECT_EQ(film->info.audio_tracks.front().codec, "aac");
    EXPECT_TRUE(film->info.audio_tracks.front().sample_rate);
    EXPECT_TRUE(film->info.audio_tracks.front().channels);
    EXPECT_EQ(probe_duration("ffprobe", aiselkwin_tests::small_film()), seconds(2));
}

// Parts of a film keep its clock, Matroska tells lengths in a tag, and a recording that was streamed has none.
TEST(Probe, TellsTheLengthWhereverItStands) {
    auto const film = aiselkwin_tests::small_film().native();
    // With -live the muxer writes no length into the file, so it has to be found in another way.
    auto const streamed = aiselkwin_tests::media("streamed.mkv", {"-i", film, "-c", "copy", "-live", "1"});
    // The offset makes the clock of both parts run from 30 to 32 seconds, so an end taken for a
    // length would give 32 rather than 2.
    struct {
        std::filesystem::path file;
        std::optional<Duration> picture;
    } const cases[] = {
        {aiselkwin_tests::media("part.mp4", {"-i", film, "-c", "copy", "-output_ts_offset", "30"}),
         seconds(2)},
        {aiselkwin_tests::media("part.mkv", {"-i", film, "-c", "copy", "-output_ts_offset", "30"}),
         seconds(2)},
        {streamed, {}},
    };
    for (auto const& c : cases) {
        auto probe = probe_for_player("ffprobe", c.file);
        for (int i = 0; i < 20 && probe && probe->info.duration.is_zero(); ++i)
            probe =
                probe_for_player("ffprobe", c.file); // a busy machine may not find the last packet in time
        ASSERT_TRUE(probe) << c.file;
        EXPECT_NEAR(probe->info.duration.seconds(), 2, 0.05) << c.file;
        EXPECT_NEAR(probe_with_program("ffprobe", c.file, {})->duration.seconds(), 2, 0.05) << c.file;
        // probe_duration has no answer for the streamed file, although the two probes above find
        // its length.
        EXPECT_EQ(probe_duration("ffprobe", c.file).has_value(), c.picture.has_value()) << c.file;
        if (c.picture) {
            EXPECT_NEAR(probe_duration("ffprobe", c.file)->seconds(), 2, 0.05) << c.file;
        }
    }
    // ffmpeg copies mkvmerge's tags, writes the length anew as an end, and leaves the date out.
    for (auto const& [date, length] : {std::pair("\"creation_time\": \"2024\"", 4500), std::pair("", 4000)})
        EXPECT_EQ(read(fmt::format(R"({{"format": {{"tags": {{{}}}}}, "streams": [{{"codec_type": "video",
            "start_time": "0.5", "tags": {{"DURATION": "00:00:04", "_STATISTICS_WRITING_APP": "mkvmerge"}}}}]}})",
                                   date))
                      .duration.milliseconds(),
                  length);
    // What a fragmented MP4 doesn't know.
    auto const fragmented = read(R"({"format": {"duration": "143165.576500"}, "streams": [
        {"codec_type": "video", "duration_ts": 4294967295, "duration": "143165.576500"}]})");
    // 4294967295 is the greatest 32-bit number, and at 30000 ticks a second it makes the very
    // 143165.5765 seconds that the format repeats. Neither may pass for a length of almost 40
    // hours.
    EXPECT_EQ(fragmented.duration, Duration());
}

TEST(Probe, TellsHowManyPicturesASecondHas) {
    // The dots make these floating-point divisions; whole numbers would give 23 and 29.
    constexpr double cinema = 24000. / 1001, television = 30000. / 1001;
    // rate is the average where it can be believed, uneven the steady rate of a film whose
    // pictures come unevenly. 3390/149 is 22.75, too far from 30, so that film is uneven.
    // 72000/2402 is 29.975, near enough to count as exactly 30000/1001. An average of 25 against
    // 50, or 24000/1001 against 60000/1001, is still even. An average of 1000 is no rate, so just
    // the uneven one is given, and it is 60 even where the file says 600.
    struct {
        char const *exact, *average;
        std::optional<double> rate, uneven;
    } const cases[] = {
        {"30/1", "3390/149", 3390. / 149, 30},     // a phone
        {"30/1", "0/0", {}, 30},                   // a browser, which doesn't say
        {"1000/1", "15000/499", 15000. / 499, 60}, // on no grid at all
        {"60/1", "1000/1", {}, 60},                // a live recording: the ticks of its clock
        {"600/1", "1000/1", {}, 60},
        {"25/1", "25/1", 25, {}},
        {"30000/1001", "72000/2402", television, {}}, // one picture is missing
        {"45000/1499", "45000/1499", 45000. / 1499, {}},
        {"50/1", "25/1", 25, {}}, // fields
        {"30000/1001", "24000/1001", cinema, {}},
        {"60000/1001", "24000/1001", cinema, {}}, // pictures that are shown again
    };
    for (auto const& c : cases) {
        auto const info =
            read_video(fmt::format(R"("r_frame_rate": "{}", "avg_frame_rate": "{}")", c.exact, c.average));
        EXPECT_EQ(info.uneven_rate, c.uneven) << c.exact << " " << c.average;
        // This has to come first, since value_or(0) below can't tell a missing rate from 0.
        ASSERT_EQ(info.frame_rate.has_value(), c.rate.has_value()) << c.exact << " " << c.average;
        EXPECT_DOUBLE_EQ(info.frame_rate.value_or(0), c.rate.value_or(0)) << c.exact << " " << c.average;
    }
}

TEST(Probe, FindsNothingInACutFromBehindTheEnd) {
    auto const film = aiselkwin_tests::small_film();
    // The film lasts two seconds. A copy that starts at 50 still leaves a file, but one without
    // packets, which must be told from a good cut.
    auto const cut = [&](std::string const& name, char const* start) {
        return aiselkwin_tests::media(name, {"-ss", start, "-i", film.native(), "-c", "copy"});
    };
    EXPECT_EQ(holds_packet("ffprobe", film), true);
    EXPECT_EQ(holds_packet("ffprobe", cut("cut-within.mp4", "1")), true);
    EXPECT_EQ(holds_packet("ffprobe", cut("cut-behind.mp4", "50")), false);
}

// The colour matrix is what the player needs to show the right red; the cover of a song is no film.
TEST(Probe, TellsFilmsFromPicturesAndSongs) {
    // ffmpeg applies options to the file that follows them, so the input goes in front of the
    // output options that the caller gives.
    auto const test_picture = [](std::vector<std::string> more) {
        more.insert(more.begin(), {"-f", "lavfi", "-i", "testsrc=d=0.2:s=64x48"});
        return more;
    };
    auto const picture = aiselkwin_tests::media("still.png", test_picture({"-frames:v", "1"}));
    auto const photo = aiselkwin_tests::media("photo.jpg", test_picture({"-frames:v", "1"}));
    auto const animation = aiselkwin_tests::media("moving.gif", test_picture({}));
    auto const film = aiselkwin_tests::media(
        "matrix.mp4", test_picture({"-pix_fmt", "yuv420p", "-colorspace", "smpte170m"}));
    // The two maps take the sound of the first input and the still of the second, and attached_pic
    // marks the still as a cover.
    auto const song =
        aiselkwin_tests::media("cover.mp3", {"-i", aiselkwin_tests::small_sound(), "-i", picture, "-map", "0",
                                             "-map", "1", "-c:v", "copy", "-disposition:v", "attached_pic"});
    struct {
        std::filesystem::path file;
        bool video, audio;
    } const cases[] = {{picture, false, false},
                       {photo, false, false},
                       {animation, true, false},
                       {film, true, false},
                       {song, false, true}};
    for (auto const& c : cases) {
        auto const info = probe_media_info("ffprobe", c.file);
        ASSERT_TRUE(info) << c.file;
        EXPECT_EQ(media_kinds(*info).has_video, c.video) << c.file;
        EXPECT_EQ(media_kinds(*info).has_audio, c.audio) << c.file;
        // A still has a resolution though it doesn't count as video, while the cover must not lend
        // its own to the song.
        EXPECT_EQ(info->resolution.has_value(), c.file != song) << c.file;
        if (c.file == film) {
            EXPECT_EQ(info->color_space, "smpte170m");
        }
    }
}

TEST(Probe, FailsWithAReasonAndStopsWhenCancelled) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const text = folder.file("notes.txt", "no film");
    auto const refused = probe_media_info("ffprobe", text);
    ASSERT_FALSE(refused);
    EXPECT_EQ(text_of(refused.error()), "ffprobe answered with a failure");
    // This must run before the script below is written, as both use the same path and here nothing
    // may be there.
    auto const missing = probe_media_info(folder.path() / "ffprobe", text);
    ASSERT_FALSE(missing);
    EXPECT_EQ(text_of(missing.error()), "ffprobe did not answer: could not start: No such file or directory");

    // exec puts sleep in the shell's place, so ending the process leaves no child behind that
    // could hold its output open.
    auto const hanging = folder.file("ffprobe", "#!/bin/sh\nexec sleep 60\n");
    std::filesystem::permissions(hanging, std::filesystem::perms::owner_all);
    CancelFlag flag;
    auto const begun = std::chrono::steady_clock::now();
    // The thread works on a copy of the flag, so copies must share one state for the original's
    // token to see the stop.
    ASSERT_TRUE(start_thread("canceller", [flag]() mutable { flag.request_stop(); }));
    EXPECT_FALSE(probe_with_program(hanging, text, flag.get_token()));
    // Ten seconds are far less than the 60 that the script sleeps, yet leave room for a busy
    // machine.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(10));
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::probe
