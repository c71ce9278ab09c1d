/*
 * Holds the pictures that a VideoPipe delivers against the ones that a position in a film calls
 * for. Films are made with pictures whose brightness is their number, so the first byte of a frame
 * tells which picture it is. A pipe is either started at its position, or started ahead with
 * stand_by or start_unseen and then told by go what is wanted; both ways must give the same
 * numbers. Where failures matter, a shell script takes the place of ffmpeg. failure_text is asked
 * once wait_for_next has run dry.
 */
#include "core/player/opened_video.h"
#include "core/player/video_pipe.h"
#include "test_player.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <set>

namespace aiselkwin_core::player {
namespace {

using aiselkwin_tests::joined;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

// Without a look into the film: start and frame rate keep their defaults unless the caller sets
// them. 64x36 makes a yuv420p picture of 3456 bytes, on which the script tests count.
VideoPipeRequest request_for(std::filesystem::path ffmpeg, std::filesystem::path source) {
    return {.ffmpeg = std::move(ffmpeg), .source = std::move(source), .width = 64, .height = 36};
}

// As the player does it.
VideoPipeRequest request_for(std::filesystem::path const& film) {
    // A failed probe is reported, and the empty MediaInfo merely lets the function return.
    auto const info = ffmpeg::probe::probe_media_info("ffprobe", film);
    EXPECT_TRUE(info) << film;
    auto request = pictures_of(info.value_or(ffmpeg::probe::MediaInfo{}), "ffmpeg");
    // Replaces the size taken from the film, so that films of any size give small pictures.
    request.width = 64;
    request.height = 36;
    return request;
}

std::string command_line(VideoPipeRequest const& request, PictureFormat format) {
    return fmt::format("{}", fmt::join(video_pipe::build_command(request, format), " "));
}

// The numbers of the first pictures, which a timed film tells by their brightness.
std::vector<int> numbers_of(std::expected<VideoPipe, ThreadError> pipe, int count) {
    // Takes the pipe over, so that ffmpeg's run ends with this function even when it had more
    // pictures to give.
    EXPECT_TRUE(pipe);
    std::vector<int> numbers;
    // The first byte is the luma of the top left pixel, and 16 is the brightness of picture 0.
    // Numbers start again after 200 pictures: picture 240 reads as 40. The result is shorter than
    // count when the film ends first.
    while (std::ssize(numbers) < count)
        if (auto const frame = pipe->wait_for_next())
            numbers.push_back(std::to_integer<int>(frame->pixels.bytes()[0]) - 16);
        else
            break;
    return numbers;
}
// The rate is the caller's and not probed, so a test decides on which grid of times the pictures
// are laid.
std::vector<int> first_pictures(std::filesystem::path const& film, Duration start, FrameRate rate,
                                int count) {
    auto request = request_for("ffmpeg", film);
    request.start = start;
    request.frame_rate = rate;
    return numbers_of(VideoPipe::start(request, PictureFormat::Yuv420p), count);
}

TEST(VideoPipe, AsksFfmpegForWhatThePlayerShows) {
    auto request = request_for("ffmpeg", "talk.mp4");
    // 83.5 seconds must appear as the seek position unchanged, and the relative name as an
    // absolute path, hence the slash after -i.
    request.start = milliseconds(83'500);
    request.frame_rate = {30000, 1001};
    EXPECT_THAT(command_line(request, PictureFormat::Yuv420p),
                AllOf(HasSubstr(" -threads 5 -noaccurate_seek -ss 83.500000 -i /"),
                      HasSubstr("talk.mp4 -an -sn -vf "),
                      EndsWith(",scale=64x36:out_range=tv -f rawvideo -pix_fmt yuv420p pipe:1")));
    // Here ffmpeg gets a second output besides the pictures. It copies the streams other than
    // subtitles, data and attachments to nowhere, without decoding them.
    request.source = "clip.avi";
    EXPECT_THAT(command_line(request, PictureFormat::Rgba),
                EndsWith(" -s 64x36 -f rawvideo -pix_fmt rgba pipe:1 "
                         "-map 0:u -map -0:s -map -0:d -map -0:t -c copy -f null -"));

    request.source = "talk.mkv";
    request.overlay_subtitle = 1;
    // The seek goes to 2.5, ten seconds ahead of the start, so the subtitles have to be moved back
    // by those ten seconds and half a picture: 1001/30000/2 is 0.016683.
    request.start = milliseconds(12'500);
    EXPECT_THAT(command_line(request, PictureFormat::Yuv420p),
                AllOf(HasSubstr(" -noaccurate_seek -ss 2.500000 -i /"),
                      HasSubstr(" -filter_complex [1:s:1]setpts=PTS-10.016683/TB[s];")));
    // So near the beginning there are no ten seconds to go back, and the shift is 0.2 + 0.016683.
    // Subtitles stamped before 0.45 are put just before zero, so that they are there from the
    // first picture on.
    request.start = milliseconds(200);
    EXPECT_THAT(command_line(request, PictureFormat::Rgba),
                HasSubstr("setpts=if(lt(T\\,0.450000)\\,-0.001000/TB\\,PTS-0.216683/TB)[s]"));
}

// Whatever the container's index is worth, and however much later than the sound the pictures begin.
TEST(VideoPipe, BeginsWithThePictureOfItsPosition) {
    using aiselkwin_tests::timed_picture;
    std::vector<std::string> const sound{"-f", "lavfi", "-i", "sine=duration=8"};
    // At 25 pictures a second, -g 50 puts key frames at most two seconds apart, so most of the
    // places below lie between two of them.
    std::vector<std::string> const h264{"-c:v", "libx264", "-preset", "ultrafast", "-qp", "0", "-g", "50"};
    std::vector<std::string> const mpeg4{"-c:v", "mpeg4", "-q:v", "1", "-g", "50", "-bf", "2"};
    std::vector<std::string> const mpeg2{"-c:v", "mpeg2video", "-q:v", "1", "-g", "50", "-bf", "2"};
    struct {
        char const* name;
        std::vector<std::string> const& codec;
    } const films[] = {{"seek.mp4", h264},  {"seek.mkv", h264},  {"seek.ts", h264},  {"seek.m2ts", h264},
                       {"seek.mpg", mpeg2}, {"seek.avi", mpeg4}, {"seek.flv", h264}, {"seek.wmv", mpeg4}};
    for (auto const& [name, codec] : films) {
        auto const film = aiselkwin_tests::media(name, joined({timed_picture("null", 8), sound, codec}));
        for (int const picture : {0, 1, 20, 50, 59, 180}) {
            // A picture lasts 40 ms, so picture 59 is asked for at 2360 ms.
            auto const start = milliseconds(static_cast<std::uint64_t>(picture) * 40);
            auto const seen = first_pictures(film, start, {25, 1}, 3);
            ASSERT_EQ(seen.size(), 3) << name << picture;
            // The first two may be off by one, but the third has to follow the second exactly:
            // from there on nothing is repeated or left out.
            EXPECT_LE(std::abs(seen[0] - picture), 1) << name;
            EXPECT_LE(std::abs(seen[1] - picture - 1), 1) << name;
            EXPECT_EQ(seen[2], seen[1] + 1) << name << picture;
        }
    }
}

// Where the window draws rarely, the picture would fall further and further behind the sound.
TEST(VideoPipe, LeavesOutPicturesThatComeTooLate) {
    auto const film = aiselkwin_tests::media(
        "eight.mp4", joined({aiselkwin_tests::timed_picture("null", 8), {"-c:v", "libx264", "-qp", "1"}}));
    // Six seconds lie within the film of eight, sixty far behind its end. In the second case all
    // pictures are too late.
    for (auto const place : {seconds(6), seconds(60)}) {
        auto pipe = VideoPipe::start(request_for(film), PictureFormat::Yuv420p);
        ASSERT_TRUE(pipe && pipe->wait_for_next());
        // The first picture has been taken by now, so the pipe is running and may hold some
        // decoded ones, which are still delivered.
        pipe->skip_to(place);
        std::vector<Duration> times;
        while (auto const frame = pipe->wait_for_next())
            times.push_back(frame->pts);
        EXPECT_LE(std::ranges::count_if(times, [](Duration time) { return time < seconds(6); }), 10)
            << "those that waited already";
        // 200 pictures of 40 ms: the last, number 199, begins at 7960 ms.
        EXPECT_EQ(times.back(), milliseconds(7960)) << "the last is always shown";
    }
}

// Seeks lead to the same pictures whether ffmpeg had been started before or not.
TEST(VideoPipe, StandsByForItsPosition) {
    using aiselkwin_tests::timed_picture;
    std::vector<std::string> const sound{"-f", "lavfi", "-i", "sine=duration=8"};
    std::vector<std::string> const codec{"-c:v", "libx264", "-qp", "0", "-g", "50", "-bf", "3"};
    aiselkwin_tests::TemporaryFolder const folder;
    for (auto const* const name : {"waits.mp4", "waits.mkv"}) {
        auto const made = aiselkwin_tests::media(name, joined({timed_picture("null", 8), sound, codec}));
        auto const probe = ffmpeg::probe::probe_for_player("ffprobe", made);
        ASSERT_TRUE(probe && probe->is_plain) << name;
        // A quote, blanks and a percent sign in the name would break the pipe if the path were
        // pasted unquoted into a script or a pattern.
        auto const film = folder.path() / ("it's 100% " + std::string(name));
        std::filesystem::copy_file(made, film);
        for (int const picture : {0, 1, 20, 59, 180}) {
            auto const start = milliseconds(static_cast<std::uint64_t>(picture) * 40);
            auto request = request_for("ffmpeg", film);
            // ffmpeg is started before the position is known; only go tells it.
            auto pipe = VideoPipe::stand_by(request);
            ASSERT_TRUE(pipe);
            request.start = start;
            pipe->go(request);
            // The right side starts a pipe directly at the position and is the measure for the one
            // that stood by.
            EXPECT_EQ(numbers_of(std::move(pipe), 3), first_pictures(film, start, {25, 1}, 3))
                << name << picture;
        }
    }
}

// The pictures come before anybody has asked how large they are, how many a second and how they lie.
TEST(VideoPipe, BeginsWithAFilmThatNobodyHasLookedInto) {
    using aiselkwin_tests::timed_picture;
    std::vector<std::string> const codec{"-c:v", "libx264", "-qp", "0", "-g", "50"};
    // Each film departs in one way from what could be assumed unseen: its rate, the shape of its
    // pixels, or its turn by 90 degrees.
    struct {
        char const* name;
        std::string filter;
        std::vector<std::string> turned{};
    } const films[] = {{"as-usual.mp4", "null"},
                       {"cinema-rate.mkv", "setpts=N*1001/24000/TB,fps=24000/1001"},
                       {"wide-points.mkv", "setsar=16/15"},
                       {"phone.mp4", "null", {"-metadata:s:v", "rotate=90"}}};
    PixelSize const room{.width = 321, .height = 200};
    for (auto const& [name, filter, turned] : films) {
        auto const film = aiselkwin_tests::media(name, joined({timed_picture(filter, 4), codec, turned}));
        auto const info = ffmpeg::probe::probe_media_info("ffprobe", film);
        ASSERT_TRUE(info);
        auto const shape = ffmpeg::probe::display_size(*info);
        // The path leads nowhere, so if go fell back on a new ffmpeg, no picture would come and
        // the count of three below would fail.
        auto wanted = pictures_of(*info, "/no/ffmpeg"); // for whoever would decode anew
        // The beginning, and a place behind the first 50 pictures, after which a second key frame
        // is due.
        for (std::uint64_t const first : {0, 60}) {
            wanted.start = milliseconds(video_frame::start_of(first, wanted.frame_rate).milliseconds());
            // The early pipe knows only the room. The size worked out here from the probed shape
            // has to agree with what it made of that room by itself.
            auto const size = video_pipe::size_within(room, {shape.width, shape.height});
            wanted.width = size.width;
            wanted.height = size.height;
            auto early =
                VideoPipe::start_unseen({.ffmpeg = "ffmpeg", .source = film, .start = wanted.start}, room);
            ASSERT_TRUE(early);
            early->go(wanted);
            auto const seen = numbers_of(std::move(early), 3);
            // The two sides differ in size, which does no harm: a picture has one brightness all
            // over, so its first byte is the same.
            EXPECT_EQ(seen, first_pictures(film, wanted.start, wanted.frame_rate, 3)) << name << first;
            EXPECT_EQ(seen.size(), 3) << name << first;
        }
    }
    // Now the size asked for is not the one that fits the room, and the pictures must come in the
    // size that go was given.
    auto other = request_for("ffmpeg", aiselkwin_tests::small_film());
    auto early = VideoPipe::start_unseen(other, room);
    ASSERT_TRUE(early);
    early->go(other);
    auto const picture = early->wait_for_next();
    ASSERT_TRUE(picture);
    // Yuv420p has a full plane of luma and two of a quarter: 2304 + 576 + 576 = 3456 bytes.
    EXPECT_EQ(picture->pixels.bytes().size(), 64 * 36 * 3 / 2);
}

TEST(VideoPipe, FindsAKeyFrameThatIsFarAway) {
    // Without -g, x264 sets key frames 250 pictures apart. Picture 240 is thus decoded from 0, 260
    // from 250, and 490 again from 250, almost ten seconds back.
    auto const film = aiselkwin_tests::media(
        "rare-keys.ts", joined({aiselkwin_tests::timed_picture("null", 22),
                                {"-c:v", "libx264", "-preset", "ultrafast", "-qp", "0"}}));
    for (int const picture : {240, 260, 490})
        EXPECT_EQ(first_pictures(film, milliseconds(static_cast<std::uint64_t>(picture) * 40), {25, 1}, 1),
                  std::vector{picture % 200});
}

TEST(VideoPipe, ShowsEachPictureOnce) {
    std::vector<std::string> const sound{"-f", "lavfi", "-i", "sine=duration=4"};
    // About 96 pictures in four seconds, so 16+N stays within a byte without starting again. Ffv1
    // loses nothing, and the numbers can be compared exactly.
    auto const film = aiselkwin_tests::media(
        "cinema.mkv", joined({{"-f", "lavfi", "-i",
                               "color=s=64x36:r=24000/1001:d=4,format=yuv420p,geq=lum=16+N:cb=128:cr=128"},
                              sound,
                              {"-c:v", "ffv1", "-c:a", "aac"}}));
    // At 24000/1001 a rounded rate would sooner or later show a picture twice or skip one, which
    // breaks the run of numbers.
    auto const seen = numbers_of(VideoPipe::start(request_for(film), PictureFormat::Yuv420p), 90);
    for (std::size_t i = 0; i < seen.size(); ++i)
        EXPECT_EQ(seen[i], i);
}

// Also where it began long before and ends with a key frame, which ffmpeg finds by the time at which it is decoded, or
// where the rate is that of a camera whose clock is a little off.
TEST(VideoPipe, SeeksToThePictureThatPlayingShowsThere) {
    using aiselkwin_tests::timed_picture;
    // The first three films have gaps in which a picture stands: the first two between pictures 29
    // and 111, the third from 60 to 66. The fourth moves each picture by up to 30 ms, and the last
    // runs at 45000/1499, about 30.02 a second.
    struct {
        char const* name;
        std::string filter;
    } const films[] = {{"stands.mp4", "select=lt(n\\,30)*not(mod(n\\,3))+gt(n\\,110)"},
                       {"stands.mkv", "select=lt(n\\,30)+gt(n\\,110)"},
                       {"stands-briefly.mp4", "select=lt(n\\,60)+gt(n\\,66)"},
                       {"on-no-grid.mp4", "setpts=PTS+mod(N*7\\,11)*0.003/TB"},
                       {"slow-clock.mp4", "setpts=N*1499/45000/TB"}};
    // The forced key frame at 4.44 seconds falls on picture 111, the first after the long gap.
    // Passthrough keeps ffmpeg from filling the gaps while the film is made.
    std::vector<std::string> const codec{"-vsync",
                                         "passthrough",
                                         "-video_track_timescale",
                                         "90000",
                                         "-c:v",
                                         "libx264",
                                         "-qp",
                                         "1",
                                         "-bf",
                                         "2",
                                         "-sc_threshold",
                                         "0",
                                         "-g",
                                         "60",
                                         "-force_key_frames",
                                         "4.44"};
    for (auto const& [name, filter] : films) {
        auto const film =
            aiselkwin_tests::media(name, joined({timed_picture("settb=1/90000," + filter, 6), codec}));
        auto request = request_for(film);
        // What plain playing shows from the start is the measure for all seeks below. 1000 is more
        // than the film has, so it is read to its end.
        auto const played = numbers_of(VideoPipe::start(request, PictureFormat::Yuv420p), 1000);
        // stands.mp4 keeps only 49 of its 150 pictures, so this many come only if a standing
        // picture is repeated. The places below reach up to element 130, which therefore has to
        // exist.
        ASSERT_GT(played.size(), 130) << name;
        // These are places in the played sequence, not numbers of pictures. 59 to 61 lie around
        // the second key frame that -g 60 asks for.
        for (std::size_t const place : {1, 31, 59, 60, 61, 100, 127}) {
            request.start = milliseconds(video_frame::start_of(place, request.frame_rate).milliseconds());
            std::vector const there(&played[place], &played[place + 3]);
            EXPECT_EQ(numbers_of(VideoPipe::start(request, PictureFormat::Yuv420p), 3), there)
                << name << place;
            // The same three pictures must come from a pipe that was started ahead.
            auto early = VideoPipe::stand_by(request);
            ASSERT_TRUE(early);
            early->go(request);
            EXPECT_EQ(numbers_of(std::move(early), 3), there) << name << place;
        }
    }
}

// Its container may not say for how long.
TEST(VideoPipe, ShowsTheLastPicture) {
    // Of 25 pictures the even ones stay, so the last is number 24, which nothing follows to tell
    // how long it lasts.
    auto const film = aiselkwin_tests::media(
        "short-end.flv", joined({aiselkwin_tests::timed_picture("select=not(mod(n\\,2))", 1),
                                 {"-vsync", "passthrough", "-c:v", "flv1", "-q:v", "1"}}));
    auto const seen = numbers_of(VideoPipe::start(request_for(film), PictureFormat::Yuv420p), 1000);
    ASSERT_FALSE(seen.empty());
    EXPECT_EQ(seen.back(), 24);
}

// Phones, screen recordings and calls: none of their pictures may share its place with another.
TEST(VideoPipe, ShowsEachPictureOfAnUnevenFilm) {
    // The filter drops the pictures for which n * 7 % 11 is 3, that is 2, 13, 24 and so on to 90:
    // nine of 100, so 91 remain.
    auto const film = aiselkwin_tests::media(
        "uneven.mp4", joined({aiselkwin_tests::timed_picture("select=mod(n*7\\,11)-3", 4),
                              {"-vsync", "passthrough", "-c:v", "libx264", "-qp", "0"}}));
    auto const info = ffmpeg::probe::probe_media_info("ffprobe", film);
    ASSERT_TRUE(info);
    // 91 pictures in four seconds average 22.75, while neighbours are often only 40 ms apart. On a
    // grid of that average two pictures would fall on one place and one would be lost, so
    // pictures_of has to choose a finer one.
    EXPECT_LT(info->frame_rate, 23);
    // On the finer grid some pictures are shown twice. The set counts each number once.
    auto const seen = first_pictures(film, {}, pictures_of(*info, "ffmpeg").frame_rate, 100);
    EXPECT_EQ(std::set(seen.begin(), seen.end()).size(), 91);
}

TEST(VideoPipe, TellsWhyThereIsNoPicture) {
    auto request = request_for("ffmpeg", aiselkwin_tests::small_film());
    // Yuv420p halves the chroma planes in both directions, so an odd width cannot be had; rgba has
    // no such limit.
    request.width = 641;
    // Gives the reason only if the pipe started and brought no picture. No value can thus also
    // mean that a picture came, as it does for rgba.
    auto const why = [](VideoPipeRequest const& wanted, PictureFormat format) {
        auto pipe = VideoPipe::start(wanted, format);
        return pipe && !pipe->wait_for_next() ? pipe->failure_text() : std::nullopt;
    };
    EXPECT_EQ(why(request, PictureFormat::Yuv420p), "no yuv420p picture of 641x36 pixels");
    EXPECT_EQ(why(request, PictureFormat::Rgba), std::nullopt);
    // A program that is not there does not fail start itself; it shows as a pipe without pictures
    // whose text tells why.
    EXPECT_THAT(why(request_for("/no/ffmpeg", "film.mp4"), PictureFormat::Rgba).value_or(""),
                testing::StartsWith("ffmpeg could not start: "));

    aiselkwin_tests::TemporaryFolder const folder;
    // At 3456 bytes a picture, 8640 bytes are two and a half: the half is dropped and is no
    // failure. Pictures that came before a failure still count, and the error output is trimmed
    // before it joins the message.
    struct {
        std::string script;
        int pictures;
        std::optional<std::string> failure;
    } const cases[] = {
        {"head -c 8640 /dev/zero", 2, std::nullopt}, // two pictures and a half
        {"head -c 3456 /dev/zero; echo ' Invalid data ' >&2; exit 1", 1,
         "ffmpeg failed: exit code: 1: Invalid data"},
        {"exit 7", 0, "ffmpeg failed: exit code: 7"},
        {"kill -SEGV $$", 0, "ffmpeg failed: signal: 11"},
        {"exec >&-; exec sleep 60", 0, std::nullopt}, // ended when it lingers
    };
    for (auto const& c : cases) {
        // The script becomes the program that the pipe runs. It ignores the arguments it is given.
        auto const script = folder.file("ffmpeg", "#!/bin/sh\n" + c.script + "\n");
        std::filesystem::permissions(script, std::filesystem::perms::owner_all);
        auto pipe = VideoPipe::start(request_for(script, "film.mp4"), PictureFormat::Yuv420p);
        ASSERT_TRUE(pipe) << pipe.error().detail;
        // Only when the pictures have run out is it settled how the program ended, so the text is
        // asked for after the loop.
        int pictures = 0;
        while (pipe->wait_for_next())
            ++pictures;
        EXPECT_EQ(pictures, c.pictures) << c.script;
        EXPECT_EQ(pipe->failure_text(), c.failure) << c.script;
    }
}

TEST(VideoPipe, StopsWhileNobodyTakesItsPictures) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The script leaves its process id beside itself and then writes without end, so it can only
    // be stopped from outside.
    auto const script = folder.file("ffmpeg", "#!/bin/sh\necho $$ >\"$0.id\"\ncat /dev/zero\n");
    std::filesystem::permissions(script, std::filesystem::perms::owner_all);
    {
        auto pipe = VideoPipe::start(request_for(script, "film.mp4"), PictureFormat::Yuv420p);
        ASSERT_TRUE(pipe);
        // A picture has come, so the script is past the line that writes its id, and the file can
        // be read below.
        ASSERT_TRUE(pipe->wait_for_next());
    }
    auto const id = aiselkwin_tests::read_file(script.native() + ".id");
    // Waits until the process has left /proc, which on Linux takes more than its end: it must also
    // have been waited for. The test would hang here if the pipe left it running when it was
    // destroyed.
    while (std::filesystem::exists("/proc/" + id.substr(0, id.find('\n'))))
        std::this_thread::yield();
}

TEST(VideoFrame, TurnsItsPlanesIntoTheFilmsColours) {
    // What ffmpeg makes of one colour in each matrix comes out as that colour again.
    for (auto const& [matrix, name] :
         {std::pair(ColourMatrix::Bt601, "bt601"), std::pair(ColourMatrix::Bt709, "bt709")}) {
        // One flat colour, converted with the matrix under test. Full chroma and ffv1 keep further
        // losses out, so what remains is the rounding to eight bits.
        auto const film = aiselkwin_tests::media(
            fmt::format("{}.mkv", name),
            {"-f", "lavfi", "-i", "color=c=0xD03010:s=64x36:d=0.2,format=gbrp", "-vf",
             fmt::format("scale=out_color_matrix={}:out_range=tv,format=yuv444p", name), "-c:v", "ffv1"});
        auto pipe = VideoPipe::start(request_for("ffmpeg", film), PictureFormat::Yuv420p);
        ASSERT_TRUE(pipe);
        auto const frame = pipe->wait_for_next();
        ASSERT_TRUE(frame);
        auto const planes = video_frame::planes_of(*frame);
        ASSERT_TRUE(planes);
        int const expected[] = {0xD0, 0x30, 0x10};
        // A row gives one colour channel: three factors for the planes and, in its last place, an
        // offset. Planes count from 0 to 1, hence the division by 255 and the multiplication
        // afterwards.
        auto const rows = video_frame::colour_rows(matrix);
        for (std::size_t channel = 0; channel < 3; ++channel) {
            float value = rows[channel][3];
            for (std::size_t plane = 0; plane < 3; ++plane)
                value += rows[channel][plane] *
                         static_cast<float>(std::to_integer<int>((*planes)[plane].bytes[0])) / 255;
            EXPECT_NEAR(value * 255, expected[channel], 2) << name << channel;
        }
    }
    // A known name decides, whatever the height. With an unknown name or none the height does: 718
    // lines still give Bt601, 720 give Bt709.
    EXPECT_EQ(video_frame::matrix_of("smpte170m", 1080), ColourMatrix::Bt601);
    EXPECT_EQ(video_frame::matrix_of("bt709", 360), ColourMatrix::Bt709);
    EXPECT_EQ(video_frame::matrix_of("unknown", 718), ColourMatrix::Bt601);
    EXPECT_EQ(video_frame::matrix_of(std::nullopt, 720), ColourMatrix::Bt709);
}

} // namespace
} // namespace aiselkwin_core::player
