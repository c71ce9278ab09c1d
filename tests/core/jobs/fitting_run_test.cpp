// Commands as models write them, run as they were fitted to their film; what comes out is read back.

#include "film_folder.h"

#include "core/base/text.h"
#include "core/ffmpeg/run/arguments.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/runner.h"
#include "core/jobs/fitting.h"
#include "core/process.h"

#include <algorithm>
#include <fmt/format.h>
#include <fstream>

namespace aiselkwin_core::jobs {
namespace {

namespace fs = std::filesystem;
namespace probe = ffmpeg::probe;
namespace run = ffmpeg::run;

// Ten seconds of picture and sound, with a key frame at each fourth.
fs::path film_with_few_key_frames() {
    // At 25 pictures a second "-g 100" sets a key frame at 0, 4 and 8 s, and "-sc_threshold 0"
    // keeps the encoder from adding others at a change of scene. A cut at 7.5 s therefore has to
    // be copied from 4 s on. The sound has two channels, so that it can be told from the song's
    // one.
    return aiselkwin_tests::media("few-key-frames.mp4",
                                  {"-f", "lavfi", "-i", "testsrc=s=64x48:r=25:d=10", "-f", "lavfi", "-i",
                                   "sine=d=10:r=48000", "-c:v", "libx264", "-g", "100", "-sc_threshold", "0",
                                   "-c:a", "aac", "-ac", "2", "-shortest"});
}

// Runs a command the whole way: the source is probed, the arguments are fitted to it, the gate
// turns them into a command, ffmpeg runs it, and ffprobe or seen_in() looks at the file that comes
// out. So a test here judges the result and not the wording of the command.
class FittedRun : public FilmFolder {
protected:
    // Two seconds, and one channel, unlike the film.
    void add_song() const {
        fs::copy_file(aiselkwin_tests::media("song.wav", {"-f", "lavfi", "-i", "sine=d=2"}),
                      folder.path() / "song.wav");
    }
    // What ffprobe says of the result. The source stands in the folder as "film".
    probe::MediaInfo made(fs::path const& source, std::string const& arguments,
                          std::string const& output) const {
        // Only the extension follows the source, so a Matroska source is "film.mkv", and that is
        // how the arguments must name it.
        auto const loaded = folder.path() / fs::path("film").replace_extension(source.extension());
        // The base class has already put a film.mp4 there, and a test may call this several times;
        // without overwriting, the copy would throw.
        fs::copy_file(source, loaded, fs::copy_options::overwrite_existing);
        auto const info = probe::probe_media_info("ffprobe", loaded).value();
        // begun_in_time() works on what fitted() returns, and both need what was probed of this
        // very source.
        auto const fitting = fitting::begun_in_time(
            fitting::fitted({.action = {.arguments = arguments}, .output = folder.path() / output}, info),
            info, "ffmpeg");
        auto const command = pass_gate(fitting, loaded, catalogue());
        EXPECT_TRUE(command) << arguments << ": " << command.error().reason;
        // There is nothing to run after a refusal. The empty answer lets the caller's own
        // expectations go on.
        if (!command) return {};
        auto const result = run::run_job(run::progress_context(*command, "ffmpeg", {}, true), {}, {});
        EXPECT_TRUE(result) << arguments << ": " << run::text_of(result.error());
        // A result that can't be read counts as an empty MediaInfo, so that the caller's
        // comparison fails instead of the test breaking off.
        return probe::probe_media_info("ffprobe", folder.path() / output).value_or(probe::MediaInfo());
    }
};

// For the middle of each second: "." where all is light, "#" where something is dark.
std::string seen_in(fs::path const& film) {
    aiselkwin_tests::TemporaryFolder const folder;
    // At ten pictures a second counted from zero, those with the numbers 5, 15, 25 and so on are
    // kept, which stand at 0.5, 1.5 and 2.5 s. "fps" repeats a picture as long as it stands, so a
    // pause in the film has its signs as well.
    auto const raw = folder.path() / "raw";
    (void)process::run_program("ffmpeg",
                               {"-v", "error", "-i", film, "-vf",
                                "fps=10:start_time=0,select=not(mod(n-5\\,10)),scale=160:120,format=gray",
                                "-vsync", "0", "-f", "rawvideo", raw},
                               std::chrono::minutes(1));
    auto const pictures = aiselkwin_tests::read_file(raw);
    // Must agree with the scale and the format above: gray has one byte per pixel, so one picture
    // is 19'200 bytes.
    constexpr std::size_t size = 160 * 120;
    std::string seen;
    // A rest shorter than a picture is left out, and an empty file gives an empty text. One dark
    // pixel is enough for "#". The bytes are taken as unsigned char, since a signed one would make
    // white negative and thus dark.
    for (std::size_t at = 0; at + size <= pictures.size(); at += size)
        seen += std::ranges::any_of(pictures.substr(at, size), [](unsigned char c) { return c < 100; }) ? '#'
                                                                                                        : '.';
    return seen;
}

TEST_F(FittedRun, ShowsWhatItsFiltersMeant) {
    // All white, so whatever is dark in the result was put there by a filter.
    auto const white =
        aiselkwin_tests::media("white.mp4", {"-f", "lavfi", "-i", "color=white:s=160x120:r=10:d=20", "-f",
                                             "lavfi", "-i", "sine=d=20", "-c:v", "libx264", "-c:a", "aac"});
    // Their letters have a dark edge.
    folder.file("words.srt", "1\n00:00:00,000 --> 00:00:09,000\nEarly\n\n"
                             "2\n00:00:11,000 --> 00:00:12,000\nThere\n\n");
    // The part begins at 10 s, so a fade at 3 s of the part and one at 13 s of the film are the
    // same: done at 3.4 s, it is seen at 3.5 s as the fourth sign. "There" stands from 11 to 12 s,
    // the part's second second; "Early" would show up if the subtitles went by the part's clock.
    // In the last row the dark begins at 3.2 s, and at half the speed that is 6.4 s, so the signs
    // for 6.5 and 7.5 s are dark.
    std::pair<char const*, char const*> const cases[] = {
        {"-ss 10 -t 4 -vf fade=t=out:st=3:d=0.4", "...#"},
        {"-ss 10 -t 4 -vf fade=t=out:st=13:d=0.4", "...#"},
        {R"(-ss 10 -i film.mp4 -t 4 -vf "drawbox=t=fill:c=black:enable='between(t,12,13)'")", "..#."},
        {"-ss 10 -t 4 -vf subtitles=words.srt,fade=t=out:st=3:d=0.4", ".#.#"},
        {"-ss 10 -to 14 -vf fade=t=out:st=13:d=0.2,setpts=PTS*2", "......##"},
    };
    for (auto const& [written, seen] : cases) {
        (void)made(white, written, "out.mp4");
        EXPECT_EQ(seen_in(folder.path() / "out.mp4"), seen) << written;
    }
}

// The cuts at 7.5 s lie between the key frames at 4 and 8 s: a copied picture brings 3.5 s along
// that must not count. The song lasts 2 s, and "-shortest" must not cut the film of 10 s down to
// it.
TEST_F(FittedRun, LastsAsLongAsWasAskedFor) {
    struct {
        char const *written, *output;
        double seconds;
    } const cases[] = {
        {"-ss 7.5 -i film.mp4 -t 2 -c copy -avoid_negative_ts make_zero", "cut.mp4", 2},
        {"-ss 7.5 -i film.mp4 -t 2 -vn -c:a copy -avoid_negative_ts make_zero", "sound.m4a", 2},
        {"-ss 7.5 -i film.mp4 -t 2 -vn -c:a copy", "sound.mka", 2},
        {"-ss 7.5 -i film.mp4 -t 2 -vf hflip -c:a copy", "flipped.mkv", 2},
        {"-i song.wav -map 0:v -map 1:a -c:v copy -shortest", "song.mp4", 10},
        {"-i song.wav -af [in]volume=2[out] -shortest", "louder.mp4", 10},
        // A part from behind the film's end.
        {"-lavfi [0:v]trim=end=2,fps=25[a];[0:v]trim=start=12,fps=25[b];[a][b]concat -an", "joined.mp4", 2},
    };
    // Once, ahead of the loop: a second copy under the same name would throw.
    add_song();
    for (auto const& c : cases)
        EXPECT_NEAR(made(film_with_few_key_frames(), c.written, c.output).duration.seconds(), c.seconds, 0.15)
            << c.written;
}

TEST_F(FittedRun, KeepsAFasterPictureBesideItsSound) {
    // Each picture that is late makes the film as much longer.
    auto const faster = made(film_with_few_key_frames(), "-an -vf setpts=PTS/2", "faster.mp4");
    // Half of 10 s. The tolerance is below the 0.04 s of a single picture, so one picture too many
    // is noticed.
    EXPECT_NEAR(faster.duration.seconds(), 5, 0.02);
}

TEST_F(FittedRun, KeepsMomentsWithoutSound) {
    // Matroska keeps the times of the sound, so the gap from 2 to 4 s is still in the file. WAV
    // keeps none: were the gap not filled with silence, the result would last 4 s instead of 6.
    auto const recording = aiselkwin_tests::media(
        "paused.mkv", {"-f", "lavfi", "-i", "sine=d=6", "-af", "aselect=not(between(t\\,2\\,4))"});
    for (auto const* const written : {"-af loudnorm", "-af atempo=1", "-af adelay=0,volume=2"})
        EXPECT_NEAR(made(recording, written, "sound.wav").duration.seconds(), 6, 0.15) << written;
}

TEST_F(FittedRun, PlaysTheSongThatIsAdded) {
    add_song();
    auto const tracks = made(film_with_few_key_frames(), "-i song.wav -c:v copy", "song.mp4").audio_tracks;
    // Stops the test here if there is no track, as the next line takes the first one.
    ASSERT_EQ(tracks.size(), 1U);
    EXPECT_EQ(tracks[0].channels, 1U);
}

TEST_F(FittedRun, KeepsSubtitlesInTheirPlace) {
    add_song();
    auto const words = folder.path() / "words.srt";
    // The stream is a temporary, so the file is written and closed at the end of this statement,
    // before ffmpeg reads it.
    std::ofstream(words) << "1\n00:00:01,000 --> 00:00:05,000\nStill there\n";
    auto const talk = aiselkwin_tests::media("talk.mkv", {"-i", film_with_few_key_frames(), "-i", words});
    // The subtitles must survive a song being added, although the arguments say nothing of them.
    EXPECT_EQ(made(talk, "-i song.wav", "song.mkv").subtitle_tracks.size(), 1U);
    // One that begins before the part would have all else wait for as long.
    EXPECT_NEAR(made(talk, "-ss 3 -i film.mkv -t 5", "part.mkv").duration.seconds(), 5, 0.15);
    // What is copied from another film begins at its own first picture.
    fs::copy_file(film_with_few_key_frames(), folder.path() / "other.mp4");
    auto const dubbed =
        made(talk, "-ss 3 -i film.mkv -i other.mp4 -map 1:v -map 0:a -c:v copy", "dubbed.mkv");
    EXPECT_TRUE(dubbed.video_codec);
}

// The first is under way where the part begins. In Matroska the picture begins at the key frame before.
TEST_F(FittedRun, CopiesSubtitlesInTime) {
    auto const words = folder.path() / "words.srt";
    std::ofstream(words) << "1\n00:00:01,000 --> 00:00:06,500\nStill there\n\n"
                            "2\n00:00:07,000 --> 00:00:08,000\nNext\n";
    auto const talk = aiselkwin_tests::media(
        "subtitled.mp4", {"-i", film_with_few_key_frames(), "-i", words, "-c:s", "mov_text"});
    // The part begins at 6 s, so the subtitle at 7 s comes after 1 s in MP4. In Matroska the file
    // begins with the key frame at 4 s, and it comes after 3 s. It has to be number 1 in both,
    // which means that the one already under way at 6 s isn't carried over. The text stops within
    // the milliseconds to allow for up to 99 of them.
    for (auto const& [output, next] :
         {std::pair("part.mp4", "1\n00:00:01,0"), {"part.mkv", "1\n00:00:03,0"}}) {
        EXPECT_LT(made(talk, "-ss 6 -t 3 -map 0 -c copy", output).video_delay.seconds(), 0.1) << output;
        auto const read =
            process::run_program("ffmpeg", {"-v", "error", "-i", folder.path() / output, "-f", "srt", "-"},
                                 std::chrono::minutes(1));
        EXPECT_TRUE(read && read->stdout_text.starts_with(next)) << output << ": " << read->stdout_text;
    }
}

TEST_F(FittedRun, CopiesAFilmWithACamerasClock) {
    // In a MOV the timecode becomes a data track of its own, which Matroska doesn't take; with
    // "-map 0" the copy would fail if that track weren't left out.
    auto const taken = aiselkwin_tests::media(
        "clock.mov", {"-i", film_with_few_key_frames(), "-c", "copy", "-timecode", "01:00:00:00"});
    EXPECT_TRUE(made(taken, "-map 0 -c copy", "copied.mkv").video_codec);
}

// A crossfade lasts until its offset plus the length of the second film: 4 + 1 = 5 s for the loop.
// Three films of 10 s overlap twice by 1 s, hence the offsets 9 and 18 and the 28 s. The plain
// join makes 2 + 2 s.
TEST_F(FittedRun, FadesBetweenPassagesAndEnds) {
    std::pair<char const*, double> const cases[] = {
        // A loop without a jump: the later passage comes first.
        {"[0:v]trim=1:6,setpts=PTS-STARTPTS[a];[0:v]trim=0:1,setpts=PTS-STARTPTS[b];"
         "[a][b]xfade=duration=1:offset=4",
         5},
        {"[0:v]trim=4:6,setpts=PTS-STARTPTS,fps=25[a];[0:v]trim=0:2,setpts=PTS-STARTPTS,fps=25[b];"
         "[a][b]concat",
         4},
        {"[0:v][1:v]xfade=duration=1:offset=9[a];[a][2:v]xfade=duration=1:offset=18", 28},
    };
    fs::copy_file(film_with_few_key_frames(), folder.path() / "b.mp4");
    for (auto const& [graph, seconds] : cases) {
        // Only the graph for 28 s reads the inputs 1 and 2; the others take all their passages
        // from the film.
        auto const inputs = seconds > 10 ? "-i b.mp4 -i b.mp4 " : "";
        auto const faded = made(film_with_few_key_frames(),
                                fmt::format("{}-an -filter_complex \"{}\"", inputs, graph), "faded.mp4");
        EXPECT_NEAR(faded.duration.seconds(), seconds, 0.1) << graph;
    }
}

TEST_F(FittedRun, JoinsFilmsOfACameraWithWidePixels) {
    auto const wide = aiselkwin_tests::media(
        "wide.mp4", {"-f", "lavfi", "-i", "testsrc=s=64x48:d=2,setsar=4/3", "-c:v", "libx264"});
    fs::copy_file(wide, folder.path() / "next.mp4");
    auto const joined =
        made(wide, "-i next.mp4 -filter_complex \"[0:v]drawbox=w=9:h=9[a];[a][1:v]concat\"", "joined.mp4");
    // 64 pixels, each 4/3 as wide as high, make 85.3 square ones, and the next lower even number
    // is 84.
    EXPECT_EQ(joined.resolution, "84x48");
    EXPECT_NEAR(joined.duration.seconds(), 4, 0.1);
}

TEST_F(FittedRun, EvensTheLoudnessAtARateThatPlayersTake) {
    auto const old = aiselkwin_tests::media("old-phone.mp4", {"-f", "lavfi", "-i", "testsrc=s=64x48:d=2",
                                                              "-f", "lavfi", "-i", "sine=r=8000:d=2"});
    add_song();
    // "loudnorm" puts out 192'000 samples a second, far more than the 8'000 that came in, so the
    // rate has to be set back to 48'000 behind it, for the film's sound as for an added song.
    for (auto const* const written : {"-af volume=2,loudnorm", "-i song.wav -lavfi [1:a]loudnorm"}) {
        auto const louder = made(old, written, "louder.mp4");
        ASSERT_EQ(louder.audio_tracks.size(), 1U) << written;
        EXPECT_EQ(louder.audio_tracks[0].sample_rate, "48000") << written;
    }
}

TEST_F(FittedRun, EncodesAWindowWithOddSides) {
    // With 4:2:0, two by two pixels share one colour, so both sides must be even: 63x47 loses one
    // column and one row. The command that asks for yuv420p by itself needs it just as much.
    auto const window = aiselkwin_tests::media(
        "window.mp4", {"-f", "lavfi", "-i", "testsrc=s=63x47:d=1,format=yuv444p", "-c:v", "libx264"});
    for (auto const* const written : {"-c:v libx264", "-vf hflip -pix_fmt yuv420p"}) {
        auto const result = made(window, written, "even.mp4");
        EXPECT_EQ(result.resolution, "62x46") << written;
        EXPECT_EQ(result.pixel_format, "yuv420p") << written;
    }
}

TEST_F(FittedRun, GivesEachPartOfARecordingItsOwnSound) {
    // No picture comes between 2 and 24 s. Parts can only be split at a key frame, so the first
    // would last until 24 s if the pause weren't filled with repeated pictures.
    auto const slides = aiselkwin_tests::media(
        "slides.mp4", {"-f", "lavfi", "-i", "testsrc=s=64x48:r=25:d=30", "-f", "lavfi", "-i", "sine=d=30",
                       "-vf", "select=lt(t\\,2)+gt(t\\,24)", "-vsync", "vfr", "-c:v", "libx264"});
    (void)made(slides, "-segment_time 4 -g 25", "part_%03d.mp4");
    // The name that was handed to made() is a pattern and no file, so its answer is dropped and
    // the first part is probed by its real name.
    auto const first = probe::probe_media_info("ffprobe", folder.path() / "part_000.mp4");
    ASSERT_TRUE(first);
    EXPECT_NEAR(first->duration.seconds(), 4, 0.1);
}

TEST_F(FittedRun, ShowsThePictureThatStandsWhereAPartBegins) {
    // Nothing happens on this screen between 4 and 14 s; then it becomes white. Matroska's header doesn't tell.
    constexpr auto made_of =
        "-f lavfi -i color=black:s=64x48:r=25:d=10 -f lavfi -i color=white:s=64x48:r=25:d=9 "
        "-f lavfi -i sine=d=23 -map [v] -map 2 -vsync vfr -c:v libx264 -c:a aac -filter_complex "
        "\"[0][1]concat,select='lt(t,4)+gte(t,10)',setpts='PTS+gte(T,10)*4/TB'[v]\"";
    // White begins at 14 s. From 6 to 18 s that makes eight dark seconds and four light ones, from
    // 13 s one dark and two light. From 11 to 16 s there are three dark and two light, and
    // "reverse" turns them around. In the row with the fades, the last second is looked at when
    // the picture is only half faded, which still counts as light. The last row shows 4 dark
    // seconds at half the speed.
    std::pair<char const*, char const*> const cases[] = {
        {"-ss 6 -to 18", "########...."},
        {"-ss 6 -i film.mp4 -t 12 -c:a copy", "########...."},
        {"-ss 6 -t 12 -vf fade=t=in:d=1,fade=t=out:st=11:d=1", "########...."},
        {"-ss 6 -t 12 -r 10", "########...."},
        {"-ss 13 -t 3", "#.."},
        {"-ss 11 -t 5 -vf reverse -af areverse", "..###"},
        {"-ss 6 -t 4 -lavfi [0:v]setpts=2*(PTS-STARTPTS)[v] -map [v]", "########"},
    };
    for (std::string const name : {"screen.mp4", "screen.mkv"}) {
        // Made from the same arguments in both containers, because one of them doesn't tell of the
        // pause in its header.
        auto const screen = aiselkwin_tests::media(name, run::split_arguments(made_of).value());
        for (auto [written, seen] : cases) {
            // made() keeps the source's extension, so a command that names the film has to follow
            // it.
            auto const arguments =
                text::replace_all(written, "film.mp4", "film" + fs::path(name).extension().native());
            (void)made(screen, arguments, "part.mp4");
            EXPECT_EQ(seen_in(folder.path() / "part.mp4"), seen) << name << ": " << written;
        }
    }
}

} // namespace
} // namespace aiselkwin_core::jobs
