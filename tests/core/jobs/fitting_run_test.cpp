// What a fitted command makes is read back: when its picture is dark.

#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/runner.h"
#include "core/jobs/fitting.h"
#include "core/process.h"
#include "film_folder.h"

namespace aiselkwin_core::jobs::fitting {
namespace {

class FittedFilm : public FilmFolder {
protected:
    FittedFilm() {
        auto const white = aiselkwin_tests::media(
            "white.mp4", {"-f", "lavfi", "-i", "color=white:s=160x120:r=10:d=20", "-f", "lavfi", "-i",
                          "sine=d=20", "-c:v", "libx264", "-c:a", "aac"});
        std::filesystem::copy_file(white, path);
        // Their letters have a dark edge.
        folder.file("words.srt", "1\n00:00:00,000 --> 00:00:09,000\nEarly\n\n"
                                 "2\n00:00:11,000 --> 00:00:12,000\nThere\n\n");
    }

    // For the middle of each second: "." where all is light, "#" where something is dark.
    [[nodiscard]] std::string made(std::string const& arguments) const {
        auto const facts = ffmpeg::probe::probe_media_info("ffprobe", path).value();
        auto const output = folder.path() / "out.mp4";
        auto const command = fitted({.action = {.arguments = arguments}, .output = output}, facts);
        auto const approved = pass_gate(command, path, catalogue());
        if (!approved) return approved.error();
        auto const run = ffmpeg::run::run_job(
            ffmpeg::run::progress_context(*approved, "ffmpeg", facts.duration, true), {}, {});
        if (!run) return ffmpeg::run::text_of(run.error());

        auto const raw = folder.path() / "raw";
        (void)process::run_program("ffmpeg",
                                   {"-v", "error", "-y", "-i", output, "-vf",
                                    "select=not(mod(n-5\\,10)),format=gray", "-vsync", "0", "-f", "rawvideo",
                                    raw},
                                   std::chrono::minutes(1));
        auto const pictures = aiselkwin_tests::read_file(raw);
        constexpr std::size_t size = 160 * 120;
        std::string seen;
        for (std::size_t at = 0; at + size <= pictures.size(); at += size)
            seen += std::ranges::any_of(pictures.substr(at, size), [](unsigned char c) { return c < 100; })
                        ? '#'
                        : '.';
        return seen;
    }

    std::filesystem::path const path = folder.path() / "white.mp4";
};

TEST_F(FittedFilm, ShowsWhatItsFiltersMeant) {
    std::pair<char const*, char const*> const cases[] = {
        {"-ss 10 -t 4 -vf fade=t=out:st=3:d=0.4", "...#"},
        {"-ss 10 -t 4 -vf fade=t=out:st=13:d=0.4", "...#"},
        {R"(-ss 10 -i white.mp4 -t 4 -vf "drawbox=t=fill:c=black:enable='between(t,12,13)'")", "..#."},
        {"-ss 10 -t 4 -vf subtitles=words.srt,fade=t=out:st=3:d=0.4", ".#.#"},
        {"-ss 10 -to 14 -vf fade=t=out:st=13:d=0.4,setpts=PTS*2", "......##"},
    };
    for (auto const& [written, seen] : cases)
        EXPECT_EQ(made(written), seen) << written;
}

} // namespace
} // namespace aiselkwin_core::jobs::fitting
