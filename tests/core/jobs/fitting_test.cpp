#include "core/jobs/fitting.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::jobs::fitting {
namespace {

using Film = ffmpeg::probe::MediaInfo;

struct Case {
    std::string written, output;
    std::string runs; // none: as it is written
    Film film{};
};

void expect_fitted(std::span<Case const> cases) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const path = folder.file("film.mp4");
    for (auto const& c : cases) {
        auto film = c.film;
        film.path = path;
        auto const command = fitted({.action = {.arguments = c.written}, .output = c.output}, film);
        EXPECT_EQ(command_text(command, path),
                  "ffmpeg " + (c.runs.empty() ? "-i film.mp4 " + c.written : c.runs) + " " + c.output)
            << c.written;
        EXPECT_EQ(command_text(fitted(command, film), path), command_text(command, path))
            << "the second time";
    }
}

TEST(Fitting, KeepsWhatIsWritten) {
    Case const cases[] = {
        {"-vf 'hflip", "out.mp4"},
        {"-i film.mp4 -an", "out.mp4", "-i film.mp4 -an"},
        {"-ss 1:10 -i film.mp4 -an", "out.mp4", "-ss 00:01:10.000 -i film.mp4 -an"},
        {"-loop 1 -i logo.png -t 5", "out.mp4"},
        {"-sseof -10 -i film.mp4", "out.mp4"}, // is refused, rather than read beside the film
        // The film once more, as an input of its own.
        {"-i film.mp4 -i film.mp4 -an", "out.mp4", "-i film.mp4 -i film.mp4 -an"},
        {"-ss 3 -i film.mp4 -itsoffset 1 -i film.mp4 -an", "out.mp4",
         "-ss 00:00:03.000 -i film.mp4 -itsoffset 1 -i film.mp4 -an"},
    };
    expect_fitted(cases);
}

// Else "-t 5" would end an input that nobody takes anything from, and the whole film come out.
TEST(Fitting, LeavesItToTheGateWhichInputIsMeant) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const film = folder.file("film.mp4");
    for (std::string const written :
         {"-t 5 -i film.mp4 -c copy", "-itsoffset -0.5 -i film.mp4 -map 0:v -map 1:a -c copy"})
        EXPECT_EQ(
            fitted({.action = {.arguments = written}, .output = "out.mp4"}, {.path = film}).action.arguments,
            written);
}

TEST(Fitting, ReadsACopiedCutFromItsStart) {
    Case const cases[] = {
        {"-ss 10 -to 20.5 -c copy", "cut.mp4", "-ss 00:00:10.000 -i film.mp4 -t 00:00:10.500 -c copy"},
        {"-i film.mp4 -t 5 -ss 1:10 -c:v copy -metadata 'title=A cut'", "cut.mkv",
         R"(-ss 00:01:10.000 -i film.mp4 -t 5 -c:v copy -metadata "title=A cut")"},
        {"-i {input_file} -ss 10 -t 5 -to 20 -c copy", "cut.mp4",
         "-ss 00:00:10.000 -i film.mp4 -t 5 -c copy"},
        {"-ss 10 -i film.mp4 -ss 2 -t 5 -c copy", "cut.mp4", "-ss 00:00:12.000 -i film.mp4 -t 5 -c copy"},
        // There is nothing to seek, yet ffmpeg would drop the pictures before the second key frame.
        {"-i music.mp3 -ss 00:00:00 -to 2 -c copy", "cut.mp4",
         "-i film.mp4 -i music.mp3 -t 00:00:02.000 -c copy"},
        // As they are: encoded, without a picture, or with times that would mean others.
        {"-ss 10 -t 5", "cut.mp4"},
        {"-ss 10 -t 5 -c copy", "cut.m4a"},
        {"-ss 10 -t 5 -vn -c copy", "cut.mkv"},
        {"-i music.mp3 -ss 10 -t 5 -c copy", "cut.mp4"},
        {"-ss -5 -t 5 -c copy", "cut.mp4"},
    };
    expect_fitted(cases);
}

TEST(Fitting, SeeksWhereTheFiltersTimesAreThoseThatWereMeant) {
    Case const cases[] = {
        // On the part's clock.
        {"-ss 60 -t 5 -af afade=t=out:st=4:d=1", "part.mp4",
         "-ss 00:01:00.000 -i film.mp4 -t 5 -af afade=t=out:st=4:d=1"},
        {"-i logo.png -ss 60 -to 65 -lavfi [0][1]overlay,fade=t=out:st=4:d=1", "part.mp4",
         "-ss 00:01:00.000 -i film.mp4 -i logo.png -t 00:00:05.000 -lavfi [0][1]overlay,fade=t=out:st=4:d=1"},
        {"-ss 60 -t 5 -vf subtitles=film.srt,fade=t=out:st=4:d=1", "part.mp4",
         "-ss 00:01:00.000 -i film.mp4 -t 5 -vf "
         "setpts=PTS+60/TB,subtitles=film.srt,setpts=PTS-60/TB,fade=t=out:st=4:d=1"},
        // On the film's.
        {"-ss 60 -t 5 -vf fade=t=out:st=64:d=1", "part.mp4"},
        {"-ss 60 -i film.mp4 -t 5 -vf fade=t=out:st=64:d=1", "part.mp4",
         "-ss 00:01:00.000 -i film.mp4 -t 5 -vf setpts=PTS+60/TB,fade=t=out:st=64:d=1,setpts=PTS-60/TB"},
        {"-ss 60 -i film.mp4 -i logo.png -t 5 -lavfi [0][1]overlay,fade=t=out:st=64:d=1", "part.mp4",
         "-i film.mp4 -i logo.png -ss 00:01:00.000 -t 5 -lavfi [0][1]overlay,fade=t=out:st=64:d=1"},
        {"-ss 60 -t 5 -c:v copy -af afade=t=out:st=64:d=1", "part.mp4",
         "-ss 00:01:00.000 -i film.mp4 -t 5 -c:v copy -af "
         "asetpts=PTS+60/TB,afade=t=out:st=64:d=1,asetpts=PTS-60/TB"},
        // Filters that must not see more than the part.
        {"-ss 2 -t 3 -vf reverse -af areverse", "part.mp4",
         "-ss 00:00:02.000 -t 00:00:03.000 -i film.mp4 -vf reverse -af areverse"},
        {"-t 3 -vf reverse", "part.mp4", "-t 00:00:03.000 -i film.mp4 -vf reverse"},
        {"-ss 9 -t 2 -vf fps=10,split[a][b];[a]palettegen[p];[b][p]paletteuse", "part.mp4",
         "-ss 00:00:09.000 -t 00:00:02.000 -i film.mp4 -vf "
         "fps=10,split[a][b];[a]palettegen[p];[b][p]paletteuse"},
        {"-i film.mp4 -ss 10 -to 20 -vf setpts=0.5*PTS -af atempo=2", "part.mp4",
         "-ss 00:00:10.000 -t 00:00:10.000 -i film.mp4 -vf setpts=0.5*PTS -af atempo=2"},
        {"-ss 60 -t 5 -vf fade=t=in:st=0:d=1", "part.mp4",
         "-ss 00:01:00.000 -t 00:00:05.000 -i film.mp4 -vf fade=t=in:st=0:d=1"},
        {"-i music.mp3 -ss 60 -t 5 -vf reverse", "part.mp4",
         "-ss 00:01:00.000 -t 00:00:05.000 -i film.mp4 -i music.mp3 -t 5 -vf reverse"},
        // As they are: nothing that counts times, or no part.
        {"-ss 60 -t 5 -vf scale=640:-2", "part.mp4"},
        {"-ss 60 -t 5 -vf subtitles=film.srt", "part.mp4"},
        {"-ss 60 -i film.mp4 -copyts -ss 60 -t 5 -vf subtitles=film.srt", "part.mp4",
         "-ss 00:01:00.000 -i film.mp4 -copyts -ss 60 -t 5 -vf subtitles=film.srt"},
        {"-vf setpts=0.1*PTS -t 10", "part.mp4"},
        {"-vf reverse", "part.mp4"},
    };
    expect_fitted(cases);
}

TEST(Fitting, MakesH264ThatPhonesAndBrowsersPlay) {
    struct {
        std::string written, output, film;
        bool completed;
    } const cases[] = {
        {"-vf crop=100:100 -c:v libx264 -crf 20", "crop.mp4", "yuv420p10le", true},
        {"-i logo.png -filter_complex overlay", "logo.mkv", "yuv422p", true},
        {"-i b.mp4 -filter_complex xfade=offset=3", "both.mp4", "yuv420p", true},
        {"-c:v libx264", "film.mp4", "yuvj420p", false},
        {"-c:v libx265", "film.mp4", "yuv420p10le", false},
        {"-ss 3 -c copy", "cut.mp4", "yuv420p10le", false},
        {"-vn -c:a aac", "sound.mp4", "yuv420p10le", false},
        {"-vf fps=10", "film.gif", "yuv420p10le", false},
        // As chosen.
        {"-c:v libx264 -pix_fmt yuv422p", "film.mp4", "yuv422p10le", false},
        {"-vf scale=640:-2,format=yuv444p", "film.mp4", "yuv422p10le", false},
        {"-c:v libx264 -profile:v high10", "film.mp4", "yuv420p10le", false},
        {"-c:v libx264 -qp 0", "film.mp4", "yuv420p10le", false},
    };
    for (auto const& c : cases) {
        auto const command = fitted({.action = {.arguments = c.written}, .output = c.output},
                                    {.path = "film.mp4", .pixel_format = c.film});
        EXPECT_EQ(command.action.arguments.ends_with(" -pix_fmt yuv420p"), c.completed) << c.written;
    }
}

} // namespace
} // namespace aiselkwin_core::jobs::fitting
