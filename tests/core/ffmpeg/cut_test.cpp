// What comes out of a cut or a joining is read back: a film whose brightness grows with each second, and whose tone is
// heard in every other one.

#include "../gate/gate_fixture.h"
#include "core/ffmpeg/assemble.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/reversal.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/runner.h"
#include "core/process.h"

#include <cmath>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg {
namespace {

namespace fs = std::filesystem;

constexpr int brightest_step = 6;

// 25 pictures a second; either may begin later than the other. Its key frames lie as far apart as encoders allow.
fs::path counting_film(std::string const& name, double late_picture = 0, double late_sound = 0) {
    bool const is_mpeg2 = name.ends_with(".mpg");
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
        arguments.insert(arguments.begin(), {"-v", "error", "-y", "-i", film.native()});
        arguments.push_back(raw);
        (void)process::run_program("ffmpeg", std::move(arguments), std::chrono::minutes(1));
        return aiselkwin_tests::read_file(raw);
    };
    auto const pictures =
        decoded({"-map", "0:V:0", "-vf", "fps=25:start_time=0,scale=2:2,format=yuv420p", "-f", "rawvideo"});
    auto const sound = decoded(
        {"-map", "0:a:0", "-af", "aresample=8000:async=1:first_pts=0,aformat=s16:8000:mono", "-f", "s16le"});
    std::vector<int> seconds;
    std::vector<double> changes, tones;
    for (std::size_t at = 0; at + 6 <= pictures.size(); at += 6) {
        int const second =
            (static_cast<unsigned char>(pictures[at]) - 16 + brightest_step / 2) / brightest_step;
        if (!seconds.empty() && second == seconds.back()) continue;
        if (second % 2 == 1 && (seconds.empty() || second == seconds.back() + 1))
            changes.push_back(static_cast<double>(at / 6) / 25);
        seconds.push_back(second);
    }
    int quiet = 800;
    for (std::size_t at = 0; at + 2 <= sound.size(); at += 2) {
        bool const loud = std::abs(static_cast<signed char>(sound[at + 1])) > 20;
        if (loud && quiet >= 800) tones.push_back(static_cast<double>(at / 2) / 8000);
        quiet = loud ? 0 : quiet + 1;
    }
    auto text = fmt::format("{}", fmt::join(seconds, " "));
    bool const in_step =
        std::ranges::equal(changes, tones, [](double a, double b) { return std::abs(a - b) < 0.07; });
    if (!in_step)
        text +=
            fmt::format("; seen at {:.2f}, heard at {:.2f}", fmt::join(changes, " "), fmt::join(tones, " "));
    return text;
}

class Cut : public gate::GateTest {
protected:
    // The film stands in the folder under its own name.
    std::string made(fs::path const& film, std::string const& arguments, std::string const& output,
                     std::span<Duration const> seek = {},
                     std::optional<assemble::Reel> const& reel = {}) const {
        std::error_code there;
        auto const loaded = folder / film.filename();
        fs::copy_file(film, loaded, there);
        auto command =
            gate::build_command(run::split_arguments(arguments).value(), loaded, output, seek, catalogue());
        if (!command) return gate::text_of(command.error());
        command->reel = reel;
        auto const result = run::run_job(run::progress_context(*command, "ffmpeg", {}, false), {}, {});
        if (!result) return run::text_of(result.error());
        return seen_and_heard(result->front());
    }
    static std::vector<assemble::Span> spans(std::initializer_list<std::pair<int, int>> times) {
        std::vector<assemble::Span> result;
        for (auto const& [start, end] : times)
            result.push_back({milliseconds(start), milliseconds(end)});
        return result;
    }
};

TEST_F(Cut, BeginsWhereItWasAskedTo) {
    Duration const seek[] = {milliseconds(19'500)};
    for (std::string const name : {"counting.ts", "counting.mpg", "counting.mkv"}) {
        auto const film = counting_film(name);
        EXPECT_EQ(made(film, "-t 3", name + ".mp4", seek), "19 20 21 22") << name;
        if (name.ends_with(".mpg")) continue; // pictures this small share packets, which cannot be copied
        // Copied, the picture begins with a key frame.
        auto const copied = made(film, "-t 3 -c copy", name + ".copied.ts", seek);
        EXPECT_TRUE(copied.contains("20 21 22")) << name << ": " << copied;
    }
}

TEST_F(Cut, KeepsPassagesWhereverTheyLie) {
    auto const kept = spans({{5000, 7000}, {12'500, 13'500}, {28'000, 29'000}});
    for (std::string const name : {"counting.ts", "counting.mpg", "counting.mkv", "late.ts"}) {
        auto const film = name == "late.ts" ? counting_film(name, 0, 0.6) : counting_film(name);
        auto const clock = probe::probe_media_info("ffprobe", film).value().clock;
        auto const reel = assemble::reel_of(kept, film, clock);
        auto const arguments = assemble::segments_command(kept, reel, true, true, "kept.mp4").value();
        EXPECT_EQ(made(film, arguments, name + ".mp4", {}, reel), "5 6 12 13 28") << name;
    }
    // In an old film the first pictures behind a key frame, here the one at 10 s, lean on those before it. Its clock
    // is a picture late.
    auto const old = aiselkwin_tests::media("counting.avi", {"-i", counting_film("counting.mkv"), "-c:v",
                                                             "mpeg4", "-bf", "2", "-q:v", "2", "-g", "250",
                                                             "-sc_threshold", "1000000000", "-c:a", "copy"});
    auto const parts = spans({{0, 2000}, {10'000, 12'000}});
    auto const reel = assemble::reel_of(parts, old, {});
    auto const arguments = assemble::segments_command(parts, reel, true, true, "kept.mp4").value();
    EXPECT_TRUE(made(old, arguments, "old.mp4", {}, reel).starts_with("0 1 9 10 11"));
}

TEST_F(Cut, JoinsFilmsWhoseSoundOrPictureBeginsLate) {
    auto const input = [&](fs::path const& film, bool is_loaded) {
        std::error_code there;
        fs::copy_file(film, folder / film.filename(), there);
        auto const info = probe::probe_media_info("ffprobe", film).value();
        return assemble::AssembleInput{.name =
                                           is_loaded ? std::nullopt : std::optional(film.filename().native()),
                                       .frame_rate = 25,
                                       .duration = info.duration,
                                       .picture_length = probe::probe_duration("ffprobe", film),
                                       .video_delay = info.video_delay,
                                       .audio_delay = info.audio_tracks.front().delay,
                                       .width = 64,
                                       .height = 48,
                                       .has_video = true,
                                       .has_audio = true};
    };
    auto const late_sound = counting_film("late-sound.ts", 0, 0.6),
               late_picture = counting_film("late-picture.ts", 0.6);
    std::vector<assemble::AssembleInput> const films = {input(late_sound, true), input(late_picture, false)};
    for (auto const transition : {Duration(), milliseconds(400)}) {
        auto const command = assemble::build_command({}, films, "joined.mp4", transition);
        ASSERT_TRUE(command);
        auto const name = fmt::format("joined{}.mp4", transition.milliseconds());
        auto const result = made(late_sound, command->command, name);
        EXPECT_FALSE(result.contains("seen at")) << result;
        EXPECT_EQ(probe::probe_media_info("ffprobe", folder / name)->pixel_format, "yuv420p"); // any player's
    }
}

TEST(Reversal, IsRefusedWhereItWouldFillTheMemory) {
    probe::MediaInfo const film{.path = "film.mp4",
                                .duration = seconds(600),
                                .video_codec = "h264",
                                .resolution = "1920x1080",
                                .frame_rate = 25,
                                .audio_tracks = {{.channels = 2, .sample_rate = "48000"}}};
    auto const refusal = [&](std::string const& graph, std::string const& start = "0") {
        return reversal_refusal(
                   {.input_options = {"-ss", start}, .output_options = {"-lavfi", graph, "-t", "5"}}, film,
                   8'000'000'000)
            .value_or("");
    };
    EXPECT_TRUE(refusal("reverse").contains("at most 00:00:51 of this video"));
    EXPECT_EQ(refusal("reverse", "560"), "");
    EXPECT_EQ(refusal("trim=start=10:end=40,reverse"), "");
    EXPECT_NE(refusal("trim=10,reverse"), "");
    EXPECT_EQ(refusal("areverse"), "");
    EXPECT_EQ(refusal("hflip"), "");
}

} // namespace
} // namespace aiselkwin_core::ffmpeg
