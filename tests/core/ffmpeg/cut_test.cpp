// What comes out of a cut or a joining is read back: a film whose brightness grows with each second, and whose tone is
// heard in every other one.

#include "../gate/gate_fixture.h"
#include "core/ffmpeg/assemble.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/reversal.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/runner.h"
#include "core/process.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <sys/resource.h>

namespace aiselkwin_core::ffmpeg {
namespace {

namespace fs = std::filesystem;

// Steps of brightness for each second. Over 30 s the value runs from 16 to 16 + 6 * 29 = 190,
// which stays within 8 bits, and a step is wide enough to survive lossy encoding.
constexpr int brightest_step = 6;

// 25 pictures a second; either may begin later than the other. Its key frames lie as far apart as encoders allow.
fs::path counting_film(std::string const& name, double late_picture = 0, double late_sound = 0) {
    // The extension chooses container and encoder. Scene detection, which would add key frames, is
    // switched off by 0 in x264, while mpeg2video needs a threshold that is never reached.
    bool const is_mpeg2 = name.ends_with(".mpg");
    // A late stream is shifted by -itsoffset, and the same delay is added inside its formula, so
    // both streams still follow the film's time. With 0.6 s of delay the picture made at 0.4 is
    // shown at 1.0, and floor(0.4 + 0.6) gives it the brightness of second 1. The sound is
    // multiplied by 0 in even seconds and by 1 in odd ones.
    return aiselkwin_tests::media(
        name,
        {"-itsoffset",
         fmt::to_string(late_picture),
         "-f",
         "lavfi",
         "-i",
         fmt::format("color=s=64x48:r=25:d=30,format=yuv420p,geq=lum='16+{}*floor(T+{})':cb=128:cr=128",
                     brightest_step, late_picture),
         "-itsoffset",
         fmt::to_string(late_sound),
         "-f",
         "lavfi",
         "-i",
         fmt::format("aevalsrc='sin(6000*t)*mod(floor(t+{}),2)':s=48000:d={}", late_sound, 30 - late_sound),
         "-c:v",
         is_mpeg2 ? "mpeg2video" : "libx264",
         "-g",
         "250",
         "-sc_threshold",
         is_mpeg2 ? "1000000000" : "0",
         "-c:a",
         "mp2",
         "-t",
         "30"});
}

// "20-23, tone at 1.0 3.0, in step": the seconds of the film that are seen, and when the tone begins.
std::string seen_and_heard(fs::path const& film) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const decoded = [&](std::vector<std::string> arguments) {
        auto const raw = folder.path() / "raw";
        // The input has to come before the options of the output, which the caller has given. -y
        // lets the second decoding overwrite the raw file of the first.
        arguments.insert(arguments.begin(), {"-v", "error", "-y", "-i", film.native()});
        arguments.push_back(raw);
        (void)process::run_program("ffmpeg", std::move(arguments), std::chrono::minutes(1));
        return aiselkwin_tests::read_file(raw);
    };
    // V, unlike v, leaves out cover pictures. The fps filter starts at zero and fills gaps, so the
    // number of a picture divided by 25 is its time in the result.
    auto const pictures =
        decoded({"-map", "0:V:0", "-vf", "fps=25:start_time=0,scale=2:2,format=yuv420p", "-f", "rawvideo"});
    // A late or broken sound is filled up with silence from zero on, so the number of a sample
    // divided by 8000 is its time.
    auto const sound = decoded(
        {"-map", "0:a:0", "-af", "aresample=8000:async=1:first_pts=0,aformat=s16:8000:mono", "-f", "s16le"});
    std::vector<int> seconds;
    std::vector<double> changes, tones;
    // A picture of 2 by 2 in yuv420p takes six bytes, four of brightness and two of colour; the
    // first byte stands for the whole picture.
    for (std::size_t at = 0; at + 6 <= pictures.size(); at += 6) {
        // Rounds to the nearest step: second 3 is written as 34, and whatever lies from 31 to 36
        // is read as 3.
        int const second =
            (static_cast<unsigned char>(pictures[at]) - 16 + brightest_step / 2) / brightest_step;
        if (!seconds.empty() && second == seconds.back()) continue;
        // A tone begins where the picture goes from an even second to the odd one after it, or
        // where the result opens on an odd one. In 5 6 12 13 28 that happens twice, at 5 and at
        // 13.
        if (second % 2 == 1 && (seconds.empty() || second == seconds.back() + 1))
            changes.push_back(static_cast<double>(at / 6) / 25);
        seconds.push_back(second);
    }
    // Begins as if a silence had passed, so a tone at the very start counts. 800 samples are 0.1
    // s; shorter gaps, such as those where the wave crosses zero, do not begin a new tone.
    int quiet = 800;
    for (std::size_t at = 0; at + 2 <= sound.size(); at += 2) {
        // The second byte of a little-endian sample is its upper half, so more than 20 means
        // roughly a sixth of the full range.
        bool const loud = std::abs(static_cast<signed char>(sound[at + 1])) > 20;
        if (loud && quiet >= 800) tones.push_back(static_cast<double>(at / 2) / 8000);
        quiet = loud ? 0 : quiet + 1;
    }
    auto text = fmt::format("{}", fmt::join(seconds, " "));
    // Both lists must have the same length and differ by less than two pictures, which would be
    // 0.08 s.
    bool const in_step =
        std::ranges::equal(changes, tones, [](double a, double b) { return std::abs(a - b) < 0.07; });
    // The times are added only where sound and picture disagree. A test that expects the bare
    // seconds therefore checks that they are in step as well.
    if (!in_step)
        text +=
            fmt::format("; seen at {:.2f}, heard at {:.2f}", fmt::join(changes, " "), fmt::join(tones, " "));
    return text;
}

// Cuts and joins films the way the program does, through the gate and the runner, and returns what
// can be seen and heard in the result. A refusal or a failed run comes back as its message, so the
// comparison in the test fails and prints the reason.
class Cut : public gate::GateTest {
protected:
    // The film stands in the folder under its own name.
    std::string made(fs::path const& film, std::string const& arguments, std::string const& output,
                     std::span<Duration const> seek = {},
                     std::optional<assemble::Reel> const& reel = {}) const {
        std::error_code there;
        auto const loaded = folder / film.filename();
        // With an error code instead of an exception, a film that an earlier call has already
        // copied there is simply used again.
        fs::copy_file(film, loaded, there);
        auto command =
            gate::build_command(run::split_arguments(arguments).value(), loaded, output, seek, catalogue());
        if (!command) return gate::text_of(command.error());
        // build_command takes no reel, so it is put on the finished command, before the job reads
        // it.
        command->reel = reel;
        auto const result = run::run_job(run::progress_context(*command, "ffmpeg", {}, false), {}, {});
        if (!result) return run::text_of(result.error());
        return seen_and_heard(result->front());
    }
    std::string kept_of(fs::path const& film, std::vector<assemble::Span> const& passages,
                        std::string const& output) const {
        // The film is measured where it was made; only the run uses the copy in the folder. The
        // reel that shaped the command must be the one that the run gets.
        auto const info = probe::probe_media_info("ffprobe", film).value();
        auto const reel = assemble::reel_of(passages, info);
        auto const arguments = assemble::segments_command(passages, reel, info, output).value();
        return made(film, arguments, output, {}, reel);
    }
    std::string joined(fs::path const& first, fs::path const& second, std::string const& output,
                       Duration transition) const {
        std::vector<assemble::AssembleInput> films;
        for (auto const& film : {first, second}) {
            films.push_back(assemble::input_of(probe::probe_media_info("ffprobe", film).value()));
            films.back().picture_length = probe::probe_duration("ffprobe", film);
            films.back().name = film.filename();
            // Compared by path, so a film that is joined to itself counts as loaded both times.
            films.back().is_loaded = film == first;
        }
        std::error_code there;
        // Only the second film is copied here, because made copies the first.
        fs::copy_file(second, folder / second.filename(), there);
        return made(first, assemble::build_command({}, films, output, transition).value().command, output);
    }
    static std::vector<assemble::Span> spans(std::initializer_list<std::pair<int, int>> times) {
        std::vector<assemble::Span> result;
        for (auto const& [start, end] : times)
            result.push_back({milliseconds(start), milliseconds(end)});
        return result;
    }
};

TEST_F(Cut, BeginsWhereItWasAskedTo) {
    // The start is given once apart from the arguments and once as -ss among them, and both must
    // give the same result. From 19.5 on, 3 s end at 22.5, which touches the seconds 19 to 22.
    Duration const seek[] = {milliseconds(19'500)};
    for (std::string const name : {"counting.ts", "counting.mpg", "counting.mkv"}) {
        auto const film = counting_film(name);
        EXPECT_EQ(made(film, "-t 3", name + ".mp4", seek), "19 20 21 22") << name;
        EXPECT_EQ(made(film, "-ss 19.5 -t 3", name + "-2.mp4"), "19 20 21 22") << name;
        if (name.ends_with(".mpg")) continue; // pictures this small share packets, which cannot be copied
        // Copied, the picture begins with a key frame.
        auto const copied = made(film, "-t 3 -c copy", name + ".copied.ts", seek);
        EXPECT_TRUE(copied.contains("20 21 22")) << name << ": " << copied;
    }
}

TEST_F(Cut, KeepsPassagesWhereverTheyLie) {
    // The second passage cuts two seconds in half, so 12 and 13 both appear with half a second
    // each. The result is read across all three passages, which makes a lost or repeated one
    // visible.
    auto const kept = spans({{5000, 7000}, {12'500, 13'500}, {28'000, 29'000}});
    for (std::string const name : {"counting.ts", "counting.mpg", "counting.mkv", "late.ts"}) {
        auto const film = name == "late.ts" ? counting_film(name, 0, 0.6) : counting_film(name);
        EXPECT_EQ(kept_of(film, kept, name + ".mp4"), "5 6 12 13 28") << name;
    }
    // Ten pictures a second make plain when one is missed: in a film that counts time in pictures, and in AVI, which
    // would show those that are stored before their turn two late.
    auto const ten =
        aiselkwin_tests::media("ten.mp4", {"-i", counting_film("counting.mkv"), "-vf", "fps=10", "-c:v",
                                           "libx264", "-video_track_timescale", "10", "-c:a", "copy"});
    // Both passages begin between two pictures, which lie 0.1 s apart: 5.04 falls between those at
    // 5.0 and 5.1.
    EXPECT_EQ(kept_of(ten, spans({{5040, 7000}, {12'540, 14'000}}), "kept.avi"), "5 6 12 13");
    // In an old film the first pictures behind a key frame, here the one at 10 s, lean on those before it. Its clock
    // is a picture late.
    auto const old = aiselkwin_tests::media("counting.avi", {"-i", counting_film("counting.mkv"), "-c:v",
                                                             "mpeg4", "-bf", "2", "-q:v", "2", "-g", "250",
                                                             "-sc_threshold", "1000000000", "-c:a", "copy"});
    // One passage begins at the start and one at the key frame at 10 s. Because the clock is late,
    // the last picture of second 9 still stands at 10.0, hence the 9 in what is expected.
    auto const parts = spans({{0, 2000}, {10'000, 12'000}});
    EXPECT_TRUE(kept_of(old, parts, "old.mp4").starts_with("0 1 9 10 11"));
}

TEST_F(Cut, JoinsFilmsWhoseSoundOrPictureBeginsLate) {
    // In the one film the sound sets in 0.6 s after the picture, in the other the picture after
    // the sound, so the seam has to bridge both kinds of gap.
    auto const late_sound = counting_film("late-sound.ts", 0, 0.6),
               late_picture = counting_film("late-picture.ts", 0.6);
    // Joined once edge to edge and once with a crossfade.
    for (auto const transition : {Duration(), milliseconds(400)}) {
        auto const name = fmt::format("joined{}.mp4", transition.milliseconds());
        auto const result = joined(late_sound, late_picture, name, transition);
        // seen_and_heard adds these words only where sound and picture have drifted apart, so the
        // list of seconds itself need not be known.
        EXPECT_FALSE(result.contains("seen at")) << result;
        EXPECT_EQ(probe::probe_media_info("ffprobe", folder / name)->pixel_format, "yuv420p"); // any player's
    }
}

// A picture each five seconds, a step brighter than the one before, and one key frame.
fs::path slide_show() {
    // One picture in five seconds over 100 s gives 20 of them. N is the number of the picture, so
    // seen_and_heard reads numbers from 0 to 19 here and not seconds.
    return aiselkwin_tests::media(
        "slides.mp4", {"-f", "lavfi", "-i",
                       fmt::format("color=s=64x48:r=1/5:d=100,format=yuv420p,geq=lum='16+{}*N':cb=128:cr=128",
                                   brightest_step),
                       "-f", "lavfi", "-i", "sine=d=100:r=48000", "-c:v", "libx264", "-sc_threshold", "0"});
}

TEST_F(Cut, ShowsThePictureThatStandsWhereAPassageBegins) {
    // As a recording of a screen on which nothing happens between 4.5 and 14 s.
    auto const screen = aiselkwin_tests::media("screen.mp4", {"-i", counting_film("counting.mkv"), "-vf",
                                                              "select='lt(t,4.5)+gte(t,14)'", "-vsync", "vfr",
                                                              "-c:v", "libx264", "-c:a", "copy"});
    // No picture lies within the first passage, so the last one before it, of second 4, has to be
    // shown. It still stands when the second passage begins at 12 and gives way to 14, so 4
    // appears only once in the list.
    auto const of_screen = kept_of(screen, spans({{6000, 8000}, {12'000, 16'000}}), "kept-screen.mp4");
    EXPECT_TRUE(of_screen.starts_with("4 14 15")) << of_screen;
    // Slide 2 stands from 10 to 15 s, slide 18 from 90 to 95 and slide 19 from 95 to 100, so each
    // passage begins in the middle of a slide.
    auto const passages = spans({{12'000, 13'000}, {91'000, 92'000}, {97'000, 98'000}});
    auto const of_slides = kept_of(slide_show(), passages, "kept-slides.mp4");
    EXPECT_TRUE(of_slides.starts_with("2 18 19")) << of_slides;
}

TEST_F(Cut, FadesASlideShowIntoAFilm) {
    auto const result = joined(slide_show(), counting_film("counting.mkv"), "faded.mp4", milliseconds(400));
    // Pictures within the crossfade mix two brightnesses and may be read as any step between them,
    // so only the stretches on either side of it are compared.
    EXPECT_TRUE(result.contains("18 19 ")) << result;
    EXPECT_TRUE(result.contains(" 1 2 3 4 ")) << result;
}

// The pixels that differ from both the one above and the one below: many where two halves of a picture show different
// moments.
std::size_t comb_pixels(fs::path const& film) {
    // Raw pictures carry no size, so these must match the films that are measured; grey takes one
    // byte a pixel.
    constexpr std::size_t width = 320, height = 64;
    aiselkwin_tests::TemporaryFolder const folder;
    auto const raw = folder.path() / "raw";
    (void)process::run_program(
        "ffmpeg", {"-v", "error", "-i", film.native(), "-pix_fmt", "gray", "-f", "rawvideo", raw.native()},
        std::chrono::minutes(1));
    auto const pixels = aiselkwin_tests::read_file(raw);
    // At least 25 pictures must have been decoded, else a broken film would pass as one without
    // combs.
    EXPECT_GE(pixels.size(), width * height * 25) << film;
    // The films show black and white bars, so half of the range tells them apart even after
    // encoding.
    auto const light = [&](std::size_t at) { return static_cast<unsigned char>(pixels[at]) > 128; };
    std::size_t found = 0;
    // Starts one row in and stops one row early, so that the pixels above and below always exist.
    for (std::size_t at = width; at + width < pixels.size(); ++at) {
        auto const row = at / width % height;
        // The first and the last row are left out, because their neighbours in the data belong to
        // another picture.
        bool const is_inner = row > 0 && row + 1 < height;
        found += is_inner && light(at) != light(at - width) && light(at) != light(at + width);
    }
    return found;
}

TEST_F(Cut, LeavesNoLinesOfHalfPictures) {
    // The bars move 8 pixels with each of the 50 pictures a second, and tinterlace weaves two of
    // these into one. The edges in odd and even lines are thus 8 pixels apart, as from an
    // interlaced camera.
    auto const camcorder = aiselkwin_tests::media(
        "camcorder.mp4",
        {"-f", "lavfi", "-i",
         "color=s=320x64:r=50:d=3,format=yuv420p,geq=lum='if(lt(mod(X-8*N,320),160),16,235)':cb=128:cr=128,"
         "tinterlace=interleave_top,fieldorder=tff",
         "-f", "lavfi", "-i", "sine=d=3:r=48000", "-flags", "+ildct+ilme", "-c:v", "libx264", "-crf", "10",
         "-x264opts", "tff=1"});
    // Proves that the source has combs and that they are counted; without this the low numbers
    // below would mean nothing.
    EXPECT_GT(comb_pixels(camcorder), 10'000U);
    (void)kept_of(camcorder, spans({{500, 1000}, {1500, 2500}}), "kept-camcorder.mp4");
    EXPECT_LT(comb_pixels(folder / "kept-camcorder.mp4"), 100U);
    (void)joined(camcorder, camcorder, "joined-camcorder.mp4", {});
    EXPECT_LT(comb_pixels(folder / "joined-camcorder.mp4"), 100U);
}

TEST_F(Cut, JoinsFilmsOfPhonesInFullColours) {
    // A red that HDR writes as a pale 155, where others write 176.
    auto const phone = aiselkwin_tests::media(
        "phone.mov",
        {"-f", "lavfi", "-i", "color=s=64x48:d=1,format=yuv420p10le,geq=lum=500:cb=460:cr=620", "-c:v",
         "libx265", "-color_trc", "arib-std-b67", "-color_primaries", "bt2020", "-colorspace", "bt2020nc"});
    auto const grey = aiselkwin_tests::media("grey.mp4", {"-f", "lavfi", "-i", "color=gray:s=64x48:d=1"});
    // HDR film first, last and on both sides: the result must be converted whichever film leads.
    for (auto const& [first, second] :
         {std::pair(phone, grey), std::pair(grey, phone), std::pair(phone, phone)}) {
        (void)joined(first, second, "phones.mp4", {});
        auto const raw = folder / "raw";
        (void)process::run_program(
            "ffmpeg",
            {"-v", "error", "-i", folder / "phones.mp4", "-vf", "extractplanes=v", "-f", "rawvideo", raw},
            std::chrono::minutes(1));
        auto const reds = aiselkwin_tests::read_file(raw);
        // Compared without a sign, because char may be signed and 176 would then be less than 0.
        auto const strongest =
            std::ranges::max(reds, {}, [](char red) { return static_cast<unsigned char>(red); });
        // With a tolerance of 4 the unconverted 155 fails by a wide margin.
        EXPECT_NEAR(static_cast<unsigned char>(strongest), 176, 4) << first << second;
        // The pixels are converted, so the mark of HDR must be gone too, or a player would convert
        // them again.
        EXPECT_FALSE(probe::probe_media_info("ffprobe", folder / "phones.mp4")->is_hdr);
        // All three pairs write to the same name, so a failed joining could otherwise be judged by
        // the film before it.
        fs::remove(folder / "phones.mp4");
        fs::remove(raw);
    }
}

TEST_F(Cut, KeepsPassagesOfAWindowWithOddSides) {
    // The sides are odd and the colours in full resolution, which yuv420p cannot hold because it
    // stores one colour for two pixels each way.
    auto const window = aiselkwin_tests::media(
        "window.mp4", {"-f", "lavfi", "-i", "color=s=63x47:d=2,format=yuv444p", "-c:v", "libx264"});
    (void)kept_of(window, spans({{500, 1500}}), "kept-window.mp4");
    auto const kept = probe::probe_media_info("ffprobe", folder / "kept-window.mp4");
    ASSERT_TRUE(kept);
    // Each side loses one pixel to become even.
    EXPECT_EQ(kept->resolution, "62x46");
    EXPECT_EQ(kept->pixel_format, "yuv420p");
}

// Between two sounds, in milliseconds.
std::size_t longest_silence(fs::path const& film) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const raw = folder.path() / "raw";
    (void)process::run_program("ffmpeg",
                               {"-v", "error", "-i", film.native(), "-ac", "1", "-ar", "8000", "-f", "u8",
                                "-c:a", "pcm_u8", raw.native()},
                               std::chrono::minutes(1));
    std::size_t longest = 0, silent = 0;
    bool heard = false;
    for (char const sample : aiselkwin_tests::read_file(raw)) {
        // Unsigned samples rest at 128; a distance of up to 3 is taken for noise.
        bool const is_silent = std::abs(static_cast<unsigned char>(sample) - 128) < 4;
        // A silence counts only when a sound comes after it and one came before, so those at the
        // start and the end are ignored.
        if (!is_silent && heard) longest = std::max(longest, silent);
        silent = is_silent ? silent + 1 : 0;
        heard |= !is_silent;
    }
    // At 8000 samples a second, eight make a millisecond.
    return longest / 8;
}

TEST_F(Cut, KeepsEveryVoiceOfARecording) {
    auto const film = aiselkwin_tests::media(
        "voices.mkv", {"-f", "lavfi", "-i", "testsrc=s=64x48:d=9", "-f", "lavfi", "-i", "sine=d=9", "-f",
                       "lavfi", "-i", "sine=400:d=9", "-map", "0", "-map", "1", "-map", "2"});
    // A broadcast announces a language that never comes.
    auto const broadcast = aiselkwin_tests::media(
        "voices.ts", {"-i", film, "-f", "lavfi", "-i", "sine=d=9,aselect=0", "-map", "0:v", "-map", "0:a:0",
                      "-map", "1", "-map", "0:a:1", "-c:a", "mp2"});
    for (auto const& recording : {film, broadcast}) {
        kept_of(recording, spans({{4000, 5000}, {6000, 7000}}), "kept.mp4");
        // Two for both films: the second voice is kept, and the empty track of the broadcast is
        // neither carried over nor allowed to stop the run.
        EXPECT_EQ(probe::probe_media_info("ffprobe", folder / "kept.mp4").value().audio_tracks.size(), 2)
            << recording;
        fs::remove(folder / "kept.mp4");
    }
}

// Of any child so far, in megabytes.
long most_memory() {
    // Linux gives this number in kilobytes, for the largest child that has been waited for. It
    // never falls, so what an earlier run in the same process used counts in every later check.
    rusage used{};
    getrusage(RUSAGE_CHILDREN, &used);
    return used.ru_maxrss / 1024;
}

// Whatever ffmpeg has to wait for, its pictures wait decoded: 800 MB of this film.
TEST_F(Cut, NeverKeepsAFilmInTheMemory) {
    // The sound ends after 3 s and the picture after 30, so whatever waits for sound to go with
    // the pictures would hold them back. 600 pictures of about 1.4 MB each make up the 800 MB, and
    // the limit below lies under that.
    auto const film = aiselkwin_tests::media(
        "short-song.mp4", {"-f", "lavfi", "-i", "color=s=1280x720:r=20:d=30", "-f", "lavfi", "-i", "sine=d=3",
                           "-c:v", "libx264", "-preset", "ultrafast", "-threads", "2"});
    (void)kept_of(film, spans({{0, 6000}, {7000, 15'000}, {16'000, 30'000}}), "kept.mp4");
    EXPECT_LT(most_memory(), 700) << "passages behind the end of the sound";
    (void)joined(film, film, "twice.mp4", {});
    EXPECT_LT(most_memory(), 700) << "the same film once more";
}

TEST_F(Cut, PassagesMeetWithoutASilence) {
    // At 30000/1001 pictures a second the cuts below do not fall on picture borders, so a sound
    // that was cut to whole pictures would leave gaps. The sound is stored uncompressed, which
    // keeps an encoder from adding its own.
    auto const film = aiselkwin_tests::media(
        "tone.mkv", {"-f", "lavfi", "-i", "color=s=64x48:r=30000/1001:d=10", "-f", "lavfi", "-i",
                     "sine=f=500:d=10:r=48000,volume=4", "-c:v", "libx264", "-c:a", "pcm_s16le"});
    (void)kept_of(film, spans({{1003, 2009}, {3011, 4035}, {5017, 5555}, {7000, 8000}}), "kept.mkv");
    EXPECT_LT(longest_silence(folder / "kept.mkv"), 3U);
}

TEST(Reversal, IsRefusedWhereItWouldFillTheMemory) {
    probe::MediaInfo const film{.path = "film.mp4",
                                .duration = seconds(600),
                                .video_codec = "h264",
                                .resolution = "1920x1080",
                                .frame_rate = 25,
                                .audio_tracks = {{.channels = 2, .sample_rate = "48000"}}};
    // -ss before the input shortens what is read, but -t behind it limits only the result: reverse
    // still has to take in everything before it gives the first picture. No refusal comes back as
    // an empty string.
    auto const refusal = [&](std::string const& graph, std::string const& start = "0") {
        return reversal_refusal(
                   {.input_options = {"-ss", start}, .output_options = {"-lavfi", graph, "-t", "5"}}, film,
                   8'000'000'000)
            .value_or("");
    };
    // A picture of 1920 by 1080 in yuv420p takes 3,110,400 bytes, so 51 s at 25 a second are about
    // 4 GB, half of the 8 GB that are given.
    EXPECT_TRUE(refusal("reverse").contains("at most 00:00:51 of this video"));
    // From 560 on, 40 of the 600 s are left, which is below the limit.
    EXPECT_EQ(refusal("reverse", "560"), "");
    EXPECT_EQ(refusal("trim=start=10:end=40,reverse"), "");
    // A bare number is where trim starts, so 590 s remain, unlike with end=2.
    EXPECT_NE(refusal("trim=10,reverse"), "");
    // Each branch counts by itself: the short one does not excuse the whole film in the other. In
    // the next case the label leads from the trim to the reversal, and the film is short there.
    EXPECT_NE(refusal("[0:v]trim=end=2[a];[0:v]reverse[b];[a][b]concat"), "");
    EXPECT_EQ(refusal("[0:v]trim=end=2[a];[a]reverse"), "");
    // The slower clock stretches the times, but the number of pictures that wait stays that of 20
    // s.
    EXPECT_EQ(refusal("trim=end=20,setpts=PTS*9,reverse"), "");
    // Ten minutes of stereo sound are small beside pictures, less than 250 MB even at four bytes a
    // sample.
    EXPECT_EQ(refusal("areverse"), "");
    // The loop filter keeps the repeated pictures too, here far more than fit, and the refusal
    // names the option that repeats without keeping them. The 250 pictures of the next case take
    // under 800 MB.
    EXPECT_TRUE(refusal("loop=loop=1:size=32767:start=0").contains("-stream_loop"));
    EXPECT_EQ(refusal("loop=loop=3:size=250"), "");
    EXPECT_EQ(refusal("hflip"), "");

    // The extra input never ends, so no amount of memory is enough for its reversal, not even the
    // million megabytes given below.
    gate::PreparedCommand again{
        .input = film.path, // which repeats without end
        .extra_inputs = {{.source = gate::InputFile{film.path}, .loop_option = "-stream_loop"}},
        .output_options = {"-map", "1:v", "-vf", "reverse", "-t", "5"}};
    EXPECT_TRUE(reversal_refusal(again, film, 1'000'000'000'000));
    // Index 1 is the value of -map. The same reversal now reads the film itself, whose 15,000
    // pictures take about 47 GB and fit.
    again.output_options[1] = "0:v";
    EXPECT_FALSE(reversal_refusal(again, film, 1'000'000'000'000));
}

} // namespace
} // namespace aiselkwin_core::ffmpeg
