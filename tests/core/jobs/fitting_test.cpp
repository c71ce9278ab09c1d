/*
 * Compares commands as text, before and after they are fitted to a film, and asks which ones are
 * refused with a reason. Most tests are tables of Case handed to expect_fitted(), which describes
 * a film by hand and compares the text of the fitted command, so no film is opened by ffmpeg for
 * them. The later tests build a PreparedCommand and look at refusal() alone. Numbers in expected
 * commands follow from the film's length, rate and tracks given at the top of each test.
 */
#include "core/ffmpeg/run/arguments.h"
#include "core/jobs/fitting.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::jobs::fitting {
namespace {

using Film = ffmpeg::probe::MediaInfo;

// One row: what a model wrote, the output's name, the command that should run, and what is known
// of the film. A film that is left out has nothing known of it, not even a length or a picture.
struct Case {
    std::string written, output;
    // Holds everything between "ffmpeg " and the output. When it is empty, "-i film.mp4 " is put
    // before what was written, so rows that name the film themselves must spell it out.
    std::string runs; // none: as it is written
    Film film{};
};

// Runs each row twice: first against the expected text, then with the fitted command as its own
// input. Fitting has to be stable, because a filter that is added again on a second pass, or a
// seek that is added up twice, would change the film.
void expect_fitted(std::span<Case const> cases) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const path = folder.file("film.mp4");
    for (auto const& c : cases) {
        auto film = c.film;
        // The rows are constant and know no folder, so the path is set on a copy. command_text()
        // gets the same path and shows the film by its bare name.
        film.path = path;
        auto const command = fitted({.action = {.arguments = c.written}, .output = c.output}, film);
        EXPECT_EQ(command_text(command, path),
                  "ffmpeg " + (c.runs.empty() ? "-i film.mp4 " + c.written : c.runs) + " " + c.output)
            << c.written;
        // Compared with the first result and not with the row's text, so a wrong first pass and an
        // unstable second one are reported apart.
        EXPECT_EQ(command_text(fitted(command, film), path), command_text(command, path))
            << "the second time";
    }
}

// The film becomes the first input if the command doesn't name it, and is not added when it does.
// Two exceptions follow from the numbers in a graph or a "-map": who writes the film once but
// reads input 1 has counted it as the second, so it is put in front once more. Options that stood
// before the written film, such as "-t 5" or "-itsoffset -0.5", stay with that one.
TEST(Fitting, KeepsWhatIsWritten) {
    // The first two rows can't be understood, an open quote and a graph without an end, and are
    // left exactly as they are. Times that are read are written out in full: 1:10 becomes
    // 00:01:10.000.
    Case const cases[] = {
        {"-vf 'hflip", "out.mp4"},
        {"-vf [v]null[v]", "out.mp4"}, // nothing leaves it
        {"-i film.mp4 -an", "out.mp4", "-i film.mp4 -an"},
        {"-ss 1:10 -i film.mp4 -an", "out.mp4", "-ss 00:01:10.000 -i film.mp4 -an"},
        {"-loop 1 -i logo.png -t 5", "out.mp4"},
        {"-sseof -10 -i film.mp4", "out.mp4"}, // is refused, rather than read beside the film
        // The film once more, as an input of its own.
        {"-i film.mp4 -i film.mp4 -an", "out.mp4", "-i film.mp4 -i film.mp4 -an"},
        // Who reads a second input has counted the film by itself.
        {"-i film.mp4 -lavfi [0:v][1:v]concat", "out.gif", "-i film.mp4 -i film.mp4 -lavfi [0:v][1:v]concat"},
        {"-t 5 -i film.mp4 -lavfi [0:v][1:v]concat", "out.gif",
         "-i film.mp4 -t 5 -i film.mp4 -lavfi [0:v][1:v]concat"},
        {"-itsoffset -0.5 -i film.mp4 -map 0:v -map 1:a -c copy", "out.mkv",
         "-i film.mp4 -itsoffset -0.5 -i film.mp4 -map 0:v -map 1:a -c copy"},
        {"-ss 3 -i film.mp4 -itsoffset 1 -i film.mp4 -an", "out.mp4",
         "-ss 00:00:03.000 -i film.mp4 -itsoffset 1 -i film.mp4 -an"},
    };
    expect_fitted(cases);
}

TEST(Fitting, KeepsTheFormOfTheFilmsSound) {
    // Two channels at 48'000 are what the other sounds are brought to. The sound is marked
    // unbroken so that no filter for filling gaps is added, which KeepsMomentsWithoutSound looks
    // at.
    Film const film{.audio_tracks = {{.channels = 2, .sample_rate = "48000", .unbroken = true}}};
    // What is mixed or joined with the film's sound gets an "aformat" with the film's rate and
    // channels, as otherwise ffmpeg would agree on a form that may be the other's. Which pad comes
    // first in the brackets makes no difference. The new labels, mixed0 and whole0, are defined in
    // chains placed before the graph, and the brackets are changed to read them. A join needs the
    // form alone; a mix also gets a short "apad".
    Case const cases[] = {
        {"-i voice.mp3 -lavfi [1:a][0:a]amix", "out.mp3",
         "-i film.mp4 -i voice.mp3 -lavfi [0:a]apad=pad_dur=0.001[whole0];"
         "[1:a]aformat=sample_rates=48000:channel_layouts=2c[mixed0];[mixed0][whole0]amix",
         film},
        {"-i b.mp4 -i song.mp3 -lavfi [1:a][2:a]amix[a] -map 1:v -map [a]", "out.mp4",
         "-i film.mp4 -i b.mp4 -i song.mp3 -lavfi [mixed0]apad=pad_dur=0.001[whole0];"
         "[1:a]aformat=sample_rates=48000:channel_layouts=2c[mixed0];[whole0][2:a]amix[a] -map 1:v -map [a]",
         film},
        {"-i b.mp4 -lavfi [1:0][1:1][0:v][0:a]concat=a=1", "out.gif",
         "-i film.mp4 -i b.mp4 -lavfi [1:1]aformat=sample_rates=48000:channel_layouts=2c[mixed0];"
         "[1:0][mixed0][0:v][0:a]concat=a=1",
         film},
        // As it is: the film's own is the only one.
        {"-lavfi [0:a]volume=2[a];[a][0:a]concat=v=0:a=1", "out.mp3", "", film},
    };
    expect_fitted(cases);
}

TEST(Fitting, OpensTheFilmForEachOfItsTurns) {
    // The length is needed to tell whether a turn reaches back before the end of the one before
    // it.
    Film const film{.duration = seconds(12), .video_codec = "h264"};
    // An input is read once from front to back, so what a later turn needs from its beginning
    // would have to wait in memory. The film is opened again instead, and its new number goes into
    // the graph: behind film and b.mp4 it is input 2. The passage from 9 s on followed by the
    // whole film goes back and needs this; 0 to 2 s followed by 5 s onwards doesn't. A part that
    // was asked for goes before each opening, so both turns show the same 4 s.
    Case const cases[] = {
        {"-i b.mp4 -lavfi [0:v][0:a][1:v][1:a][0:v][0:a]concat=n=3:a=1", "out.gif",
         "-i film.mp4 -i b.mp4 -i film.mp4 -lavfi [0:v][0:a][1:v][1:a][2:v][2:a]concat=n=3:a=1", film},
        {"-lavfi [0:v]trim=start=9,setpts=PTS-STARTPTS[a];[a][0:v]concat", "out.gif",
         "-i film.mp4 -i film.mp4 -lavfi [0:v]trim=start=9,setpts=PTS-STARTPTS[a];[a][1:v]concat", film},
        {"-ss 2 -t 4 -lavfi [0:v][0:v]concat", "out.gif",
         "-ss 00:00:02.000 -t 00:00:04.000 -i film.mp4 -ss 00:00:02.000 -t 00:00:04.000 -i film.mp4 "
         "-lavfi [0:v][1:v]concat",
         film},
        // As they are: what is read side by side, or one passage behind the other.
        {"-lavfi [0:v]scale=9:9[b];[0:v][b]overlay", "out.gif", "", film},
        {"-lavfi [0:v]trim=end=2[a];[0:v]trim=start=5,setpts=PTS-STARTPTS[b];[a][b]concat", "out.gif", "",
         film},
    };
    expect_fitted(cases);
}

// Inside a text for "drawtext" a quote would end it, a colon would begin the next option, and a
// percent sign would begin an expansion. So a straight apostrophe becomes a curved one, ":"
// becomes "\:", and a lone "%" is escaped. Expansions like "%{pts}" are meant and stay. With
// "expansion=none" a percent sign is plain text already, and with "strftime" it belongs to the
// time, so neither is escaped.
TEST(Fitting, ShowsTextsAsTheyAreWritten) {
    // The rows are raw strings, so each backslash is one that stands in the command. The line
    // break is written as an expansion that yields one. A text that is the name of the film stays
    // a text, and the apostrophe in a file name of "subtitles" is left alone, since another letter
    // would name another file.
    Case const cases[] = {
        {R"(-vf "drawtext=text='L'été: 50% à 5\:30':x=9")", "out.mp4",
         R"(-i film.mp4 -vf "drawtext=text='L’été\: 50\\% à 5\:30':x=9")"},
        {R"(-vf "drawtext=text='It\'s\nTom'\\''s':x=9,hflip")", "out.mp4",
         R"(-i film.mp4 -vf "drawtext=text='It’s%{gmtime\:%n}Tom’s':x=9,hflip")"},
        {R"(-vf "drawtext=text='%{pts\:hms}':enable='gt(t,1)'")", "out.mp4"},
        {R"(-vf "drawtext=text='50% off':expansion=none")", "out.mp4"},
        {R"(-vf "drawtext=text='%H:%M':expansion=strftime")", "out.mp4",
         R"(-i film.mp4 -vf "drawtext=text='%H\:%M':expansion=strftime")"},
        {R"(-vf "drawtext=text='Hello' : x=9 : enable='gt(t,1)'")", "out.mp4"},
        // Whatever looks like its end, and however it is quoted.
        {R"(-lavfi "[0:v]drawtext = text = 'The boys\', 'we' [1]: 50%%'[a];[a]hflip[v]" -map [v])", "out.mp4",
         R"(-i film.mp4 -lavfi "[0:v]drawtext = text = 'The boys’, ’we’ [1]\: 50\\%'[a];[a]hflip[v]" -map [v])"},
        {R"(-vf drawtext=text="It's 5:30, Tom":x=9,drawtext=text=film.mp4)", "out.mp4",
         R"(-i film.mp4 -vf "drawtext=text='It’s 5\:30, Tom':x=9,drawtext=text=film.mp4")"},
        {R"(-vf 'drawtext=x=9:text="%{localtime:%H:%M}"')", "out.mp4",
         R"(-i film.mp4 -vf "drawtext=x=9:text='%{localtime\:%H\\\:%M}'")"},
        {R"(-vf "subtitles=L'été.srt")", "out.mp4"},
    };
    expect_fitted(cases);
}

// A copied picture can only begin at a key frame, so the seek moves in front of the film's "-i".
// The clock then starts at the cut, and an end given by "-to" must become a length: 10 to 20.5 s
// is "-t 10.5". Where both are given, "-t" counts, as it does in ffmpeg. Two seeks add up, 10 and
// 2 to 12.
TEST(Fitting, ReadsACopiedCutFromItsStart) {
    // Subtitles get the same seek as the film, or they would run 10 s late; a song keeps its own
    // beginning. A "trim" leaves the film's times in place, so "setpts=PTS-STARTPTS" is added to
    // begin at zero. It goes behind the fade at 5 s, which still counts by the film, but before a
    // "split", so that both branches have it. A passage that begins at zero, like "trim=end=4",
    // needs none.
    Case const cases[] = {
        {"-ss 10 -to 20.5 -c copy", "cut.mp4", "-ss 00:00:10.000 -i film.mp4 -t 00:00:10.500 -c copy"},
        {"-i film.mp4 -t 5 -ss 1:10 -c:v copy -metadata 'title=A cut'", "cut.mkv",
         R"(-ss 00:01:10.000 -i film.mp4 -t 5 -c:v copy -metadata "title=A cut")"},
        {"-i {input_file} -ss 10 -t 5 -to 20 -c copy", "cut.mp4",
         "-ss 00:00:10.000 -i film.mp4 -t 5 -c copy"},
        {"-ss 10 -i film.mp4 -ss 2 -t 5 -c copy", "cut.mp4", "-ss 00:00:12.000 -i film.mp4 -t 5 -c copy"},
        {"-ss 10 -to 15 -i film.mp4 -c copy", "cut.mp4",
         "-ss 00:00:10.000 -i film.mp4 -t 00:00:05.000 -c copy"},
        {"-i words.srt -ss 10 -t 5 -c copy", "cut.mkv",
         "-ss 00:00:10.000 -i film.mp4 -ss 00:00:10.000 -i words.srt -t 5 -c copy"},
        {"-vf trim=start=2:end=6,fade=t=out:st=5 -af atrim=start=2:end=6", "cut.mp4",
         "-i film.mp4 -vf trim=start=2:end=6,fade=t=out:st=5,setpts=PTS-STARTPTS "
         "-af atrim=start=2:end=6,asetpts=PTS-STARTPTS"},
        {"-vf trim=2:6", "cut.mp4", "-i film.mp4 -vf trim=2:6,setpts=PTS-STARTPTS"},
        {"-vf trim=start=2:end=5,fps=10,split[a][b];[a]palettegen[p];[b][p]paletteuse", "part.gif",
         "-i film.mp4 -vf "
         "trim=start=2:end=5,fps=10,setpts=PTS-STARTPTS,split[a][b];[a]palettegen[p];[b][p]paletteuse"},
        // Unless what comes out of it is set back later: until then its filters go by the film's times.
        {"-lavfi "
         "[0:v]trim=start=2:end=5,split[a][b];[b]negate[c];[a][c]overlay=enable=gt(t\\,3),setpts=PTS-"
         "STARTPTS",
         "part.mp4"},
        {"-vf trim=start=2:end=6,setpts=PTS/2 -an", "cut.mp4",
         "-i film.mp4 -vf trim=start=2:end=6,setpts=PTS/2,setpts=PTS-STARTPTS -an"},
        // What lies on the picture comes when it is meant to.
        {"-i logo.png -lavfi [0:v]trim=start=2:end=5,overlay=enable=gt(t\\,3)", "out.mp4",
         "-i film.mp4 -i logo.png -lavfi "
         "[0:v]trim=start=2:end=5,overlay=enable=gt(t\\,3),setpts=PTS-STARTPTS"},
        {"-lavfi [0:v]trim=start=2:end=5[a];[a]negate[b];[0:v][b]overlay=eof_action=pass", "out.mp4"},
        {"-lavfi [0:v]trim=start=2:end=5[a];[0:v]trim=start=2:end=5,scale=99:-2[b];[a][b]overlay", "out.mp4",
         "-i film.mp4 -lavfi [0:v]trim=start=2:end=5,setpts=PTS-STARTPTS[a];"
         "[0:v]trim=start=2:end=5,scale=99:-2,setpts=PTS-STARTPTS[b];[a][b]overlay"},
        {"-lavfi [0:v]trim=end=4,pad=2*iw[a];[0:v]trim=start=4:end=8[b];[a][b]overlay=w", "out.mp4",
         "-i film.mp4 -lavfi [0:v]trim=end=4,pad=2*iw[a];"
         "[0:v]trim=start=4:end=8,setpts=PTS-STARTPTS[b];[a][b]overlay=w"},
        {"-i b.mp4 -lavfi [1:v]trim=start=9:end=12[a];[0:v][a]overlay", "out.mp4",
         "-i film.mp4 -i b.mp4 -lavfi [1:v]trim=start=9:end=12,setpts=PTS-STARTPTS[a];[0:v][a]overlay"},
        {"-t 5 -i film.mp4 -c copy", "cut.mp4", "-t 00:00:05.000 -i film.mp4 -c copy -t 00:00:05.000"},
        // There is nothing to seek, yet ffmpeg would drop the pictures before the second key frame.
        {"-i music.mp3 -ss 00:00:00 -to 2 -c copy", "cut.mp4",
         "-i film.mp4 -i music.mp3 -t 00:00:02.000 -c copy"},
        {"-i music.mp3 -ss 10 -t 5 -c copy", "cut.mp4",
         "-ss 00:00:10.000 -i film.mp4 -i music.mp3 -t 5 -c copy"},
        // As they are: encoded, without a picture, or with times that would mean others.
        {"-ss 10 -t 5", "cut.mp4"},
        {"-ss 10 -t 5 -c copy", "cut.m4a"},
        {"-ss 10 -t 5 -vn -c copy", "cut.mkv"},
        {"-ss -5 -t 5 -c copy", "cut.mp4"},
    };
    // A row without an expected command is one to be left alone. The negative seek and the cut
    // into a sound file belong to these.
    expect_fitted(cases);
}

// A copy from the key frame before the cut carries pictures that MP4 and MOV can mark as not to be
// shown. "make_zero" shifts them to the start, where they would be seen, so it is dropped, and so
// is its number 1. This holds only where something is copied into such a container. "disabled"
// shifts nothing and stays.
TEST(Fitting, HidesWhatACopiedCutBringsAlong) {
    Case const cases[] = {
        {"-ss 10 -i film.mp4 -t 5 -c copy -avoid_negative_ts make_zero", "cut.mp4",
         "-ss 00:00:10.000 -i film.mp4 -t 5 -c copy"},
        {"-t 5 -avoid_negative_ts 1 -c:a copy", "cut.mov", "-i film.mp4 -t 5 -c:a copy"},
        // Nothing that shows more, and containers that have nothing to hide it with.
        {"-t 5 -c copy -avoid_negative_ts disabled", "cut.mp4"},
        {"-t 5 -c copy -avoid_negative_ts make_zero", "cut.mkv"},
        {"-t 5 -avoid_negative_ts make_zero", "cut.mp4"},
    };
    expect_fitted(cases);
}

// A time in a filter can be meant from the part's beginning or from the film's, and the numbers
// decide. With "-ss 60 -t 5" a fade at 4 s lies within the part, so the seek goes before the
// input, where the clock starts anew. A fade at 64 s lies within 60 to 65 s, so the seek stands
// behind the input and the filters see the film's own times.
TEST(Fitting, SeeksWhereTheFiltersTimesAreThoseThatWereMeant) {
    // When both clocks are needed at once, the times are shifted for a single filter and set back
    // behind it: 60 s are added before "subtitles" and taken off again. The same is done when the
    // picture is copied, since the seek has to stay in front for its sake.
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
        {"-vf trim=start=20:end=30,setpts=PTS-STARTPTS,subtitles=film.srt", "part.mp4",
         "-i film.mp4 -vf "
         "trim=start=20:end=30,setpts=PTS-STARTPTS,setpts=PTS+20/TB,subtitles=film.srt,setpts=PTS-20/TB"},
        {"-ss 60 -t 5 -vf fade=t=out:st=64:d=1", "part.mp4"},
        {"-ss 60 -i film.mp4 -t 5 -vf fade=t=out:st=64:d=1", "part.mp4",
         "-i film.mp4 -ss 00:01:00.000 -t 5 -vf fade=t=out:st=64:d=1"},
        {"-ss 60 -i film.mp4 -i logo.png -t 5 -lavfi [0][1]overlay,fade=t=out:st=64:d=1", "part.mp4",
         "-i film.mp4 -i logo.png -ss 00:01:00.000 -t 5 -lavfi [0][1]overlay,fade=t=out:st=64:d=1"},
        {"-ss 60 -t 5 -c:v copy -af afade=t=out:st=64:d=1", "part.mp4",
         "-ss 00:01:00.000 -i film.mp4 -t 5 -c:v copy -af "
         "asetpts=PTS+60/TB,afade=t=out:st=64:d=1,asetpts=PTS-60/TB"},
        // Filters that must not see more than the part.
        {"-ss 2 -t 3 -vf reverse -af areverse", "part.mp4",
         "-ss 00:00:02.000 -t 00:00:03.000 -i film.mp4 -t 3 -vf "
         "tpad=stop_mode=clone:stop_duration=3,trim=end=3,reverse -af areverse"},
        {"-t 3 -vf reverse", "part.mp4", "-t 00:00:03.000 -i film.mp4 -t 3 -vf reverse"},
        {"-ss 9 -t 2 -vf fps=10,split[a][b];[a]palettegen[p];[b][p]paletteuse", "part.mp4",
         "-ss 00:00:09.000 -t 00:00:02.000 -i film.mp4 -t 2 -vf "
         "fps=10,split[a][b];[a]palettegen[p];[b][p]paletteuse"},
        {"-ss 60 -t 5 -lavfi fade=t=out:st=64:d=1,split[a][b];[a]palettegen[p];[b][p]paletteuse", "part.gif",
         "-ss 00:01:00.000 -t 00:00:05.000 -i film.mp4 -t 5 -lavfi "
         "[0:v]setpts=PTS+60/TB,fade=t=out:st=64:d=1,setpts=PTS-60/TB,"
         "split[a][b];[a]palettegen[p];[b][p]paletteuse"},
        {"-i film.mp4 -ss 10 -to 20 -vf setpts=0.5*PTS -af atempo=2", "part.mp4",
         "-ss 00:00:10.000 -t 00:00:10.000 -i film.mp4 -vf setpts=0.5*PTS -af atempo=2 -t 00:00:05.000"},
        {"-ss 60 -t 5 -vf fade=t=in:st=0:d=1", "part.mp4",
         "-ss 00:01:00.000 -t 00:00:05.000 -i film.mp4 -t 5 -vf fade=t=in:st=0:d=1"},
        {"-ss 60 -t 5 -af afade=t=in:d=1,apad", "part.mp4",
         "-ss 00:01:00.000 -t 00:00:05.000 -i film.mp4 -t 5 -af afade=t=in:d=1,apad"},
        {"-ss 60 -t 5 -vf setpts=PTS-STARTPTS,hflip", "part.mp4",
         "-ss 00:01:00.000 -t 00:00:05.000 -i film.mp4 -t 5 -vf setpts=PTS-STARTPTS,hflip"},
        {"-i b.mp4 -ss 60 -t 5 -lavfi [1:v][0:v]concat[v] -map [v]", "part.mkv",
         "-ss 00:01:00.000 -t 00:00:05.000 -i film.mp4 -i b.mp4 -lavfi [1:v][0:v]concat[v] -map [v]"},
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
    // "reverse" and "palettegen" keep or use all that they are given, so for them the length
    // stands before the input as well, and nothing behind the part is read. With "setpts=0.5*PTS"
    // the two lengths differ: 10 s go in and 5 s come out. A "-t 10" alone beside "0.1*PTS" means
    // 10 s of the result, so it must not limit what is read.
    expect_fitted(cases);
}

// ffmpeg counts options before an "-i" to that input, so "-ss 2 -t 7 -i logo.png" would cut the
// logo. When the film isn't named, the part is taken for the film's and moves behind the inputs.
// It is not moved when the other input has a use for it: a title picture shown for 3 s, or a song
// that begins at 2 s. A bare "overlay" gets its pads written out, so that the film lies below.
TEST(Fitting, TakesThePartForTheFilmThatIsLeftOut) {
    Case const cases[] = {
        {"-ss 2 -t 7 -i logo.png -lavfi overlay", "out.mp4",
         "-i film.mp4 -i logo.png -ss 2 -t 7 -lavfi [0:v][1:v]overlay"},
        {"-ss 2 -to 7 -i words.srt", "out.mkv", "-i film.mp4 -i words.srt -ss 2 -to 7"},
        {"-i film.mp4 -ss 2 -t 7 -i logo.png -lavfi overlay", "out.mp4",
         "-i film.mp4 -i logo.png -ss 2 -t 7 -lavfi [0:v][1:v]overlay"},
        {"-ss 2 -i film.mp4 -t 7 -i logo.png -lavfi overlay", "out.mp4",
         "-ss 00:00:02.000 -i film.mp4 -i logo.png -t 7 -lavfi [0:v][1:v]overlay"},
        // As they are: a shift, and a picture or a song with a length of its own.
        {"-ss 2 -i words.srt", "out.mkv"},
        {"-t 3 -i title.png -lavfi [0:v][1:v]overlay", "out.mp4"},
        {"-ss 2 -t 7 -i song.mp3 -map 0:v -map 1:a", "out.mp4"},
    };
    expect_fitted(cases);
}

TEST(Fitting, AddsASongThatNeitherIsIgnoredNorCutsTheFilmOff) {
    // Its 12 s are what the results are held to. With a sound of its own, a song that is added has
    // to be mapped, or ffmpeg would choose between the two.
    Film const film{
        .duration = seconds(12), .video_codec = "h264", .audio_tracks = {{.index = 1, .unbroken = true}}};
    // "-shortest" would end the film with a short song, so a length worked out from the picture
    // takes its place: 12 s as it is, 6 s at double speed, 5 s after "trim=end=5". It is put in
    // the same way where an overlay could go on after the film. Where the film's length isn't
    // known, "shortest=1" is still turned off for a logo, but no "-t" can be added.
    Case const cases[] = {
        {"-i song.mp3 -shortest", "out.mp4", "-i film.mp4 -i song.mp3 -map 0:V:0? -map 1:a:0 -t 00:00:12.000",
         film},
        {"-i song.mp3 -ss 2 -t 5 -map 0:v -map 1:a -c:v copy -shortest", "out.mp4",
         "-ss 00:00:02.000 -i film.mp4 -i song.mp3 -t 5 -map 0:v -map 1:a -c:v copy", film},
        {"-i song.mp3 -lavfi [0:v]setpts=PTS/2[v] -map [v] -map 1:a -shortest", "out.mp4",
         "-i film.mp4 -i song.mp3 -lavfi [0:v]setpts=PTS/2[v] -map [v] -map 1:a -t 00:00:06.000", film},
        {"-i song.mp3 -vf trim=end=5 -map 0:v -map 1:a -shortest", "out.mp4",
         "-i film.mp4 -i song.mp3 -vf trim=end=5 -map 0:v -map 1:a -t 00:00:05.000", film},
        // Which ffmpeg would wait for without end if the clip had none.
        {"-loop 1 -i card.png -i clip.mp4 -map 1:v -map 2:a? -shortest", "out.mp4",
         "-i film.mp4 -loop 1 -i card.png -i clip.mp4 -map 1:v -map 2:a -shortest", film},
        {"-stream_loop -1 -i song.mp3 -lavfi [0:a][1:a]amix[a] -map 0:v -map [a] -shortest", "out.mp4",
         "-i film.mp4 -stream_loop -1 -i song.mp3 -lavfi [0:a]apad=whole_dur=12,apad=pad_dur=0.001[whole0];"
         "[whole0][1:a]amix[a] -map 0:v -map [a] -t 00:00:12.000",
         film},
        // Whatever the model leaves to ffmpeg, which goes by the order of the inputs.
        {"-i song.mp3 -lavfi amix=duration=first", "out.mp4",
         "-i film.mp4 -i song.mp3 -lavfi [0:a]apad=whole_dur=12,apad=pad_dur=0.001[whole0];"
         "[whole0][1:a]amix=duration=first",
         film},
        {"-i song.mp3 -lavfi [1:a]volume=0.3,amix=duration=shortest", "out.mp4",
         "-i film.mp4 -i song.mp3 -lavfi [0:a]apad=whole_dur=12,apad=pad_dur=0.001[whole0];"
         "[1:a]volume=0.3[chain0];[chain0][whole0]amix=duration=shortest",
         film},
        // Only ffmpeg knows whether the other film has a sound.
        {"-i other.mp4 -i song.mp3 -lavfi [0:a]volume=2,amix", "out.mp3",
         "-i film.mp4 -i other.mp4 -i song.mp3 -lavfi "
         "[chain0]apad=whole_dur=12,apad=pad_dur=0.001[whole0];[0:a]volume=2[chain0];[whole0]amix",
         film},
        // ffmpeg would take the larger picture of the two, and the first two sounds.
        {"-i other.mp4 -i song.mp3 -lavfi amix=3", "out.mp4",
         "-i film.mp4 -i other.mp4 -i song.mp3 -map 0:V:0? "
         "-lavfi [0:a]apad=whole_dur=12,apad=pad_dur=0.001[whole0];[whole0][1:a][2:a]amix=3",
         film},
        // Nor does a longer film in its corner make it stand still.
        {"-i other.mp4 -lavfi [0:v][1:v]overlay[v] -map [v] -map 0:a", "out.mp4",
         "-i film.mp4 -i other.mp4 -lavfi [0:v][1:v]overlay[v] -map [v] -map 0:a -t 00:00:12.000", film},
        {"-i other.mp4 -lavfi [1:v]scale=99:-2[p],[0:v][p]overlay", "out.mp4", // a ',' for a ';'
         "-i film.mp4 -i other.mp4 -lavfi [1:v]scale=99:-2[p],[0:v][p]overlay -t 00:00:12.000", film},
        // Nor do subtitles that are pictures, or a logo; and one that doesn't loop doesn't end it.
        {"-lavfi [0:v][0:s]overlay[v] -map [v] -map 0:a", "out.mp4",
         "-i film.mp4 -lavfi [0:v][0:s]overlay[v] -map [v] -map 0:a -t 00:00:12.000", film},
        {"-loop 1 -i logo.png -lavfi [0:v][1:v]overlay[v] -map [v] -map 0:a", "out.mp4",
         "-i film.mp4 -loop 1 -i logo.png -lavfi [0:v][1:v]overlay[v] -map [v] -map 0:a -t 00:00:12.000",
         film},
        {"-loop 1 -i logo.png -lavfi [0:v]scale=640:-2,overlay", "out.mp4",
         "-i film.mp4 -loop 1 -i logo.png -lavfi [0:v]scale=640:-2[chain0];[chain0][1:v]overlay -t "
         "00:00:12.000",
         film},
        {"-i logo.png -lavfi [0:v][1:v]overlay=9:9:shortest=1", "out.mp4",
         "-i film.mp4 -i logo.png -lavfi [0:v][1:v]overlay=9:9:shortest=0 -t 00:00:12.000", film},
        {"-i logo.png -lavfi [0:v][1:v]overlay=9:9:shortest=1",
         "out.mp4",
         "-i film.mp4 -i logo.png -lavfi [0:v][1:v]overlay=9:9:shortest=0",
         {}},
        {"-i song.mp3 -lavfi [1:a][0:a]amix=duration=first[a] -map 0:v -map [a]", "out.mp4",
         "-i film.mp4 -i song.mp3 -lavfi [0:a]apad=whole_dur=12,apad=pad_dur=0.001[whole0];"
         "[1:a][whole0]amix=duration=first[a] -map 0:v -map [a]",
         film},
        // The cover of a downloaded film would end the song at once, and delay a cut.
        {"-i song.mp3 -map 0:v -map 1:a",
         "out.mp4",
         "-i film.mp4 -i song.mp3 -map 0:V -map 1:a",
         {.video_codec = "h264", .has_cover = true}},
        {"-ss 4 -map 0 -c copy",
         "out.mkv",
         "-ss 00:00:04.000 -i film.mp4 -map 0 -map -0:v -map 0:V -c copy",
         {.video_codec = "h264", .has_cover = true}},
        // Under a picture a song lasts as long as it is: "-shortest" forgets what the encoder holds back.
        {"-loop 1 -i cover.jpg -r 1 -shortest",
         "out.mp4",
         "-i film.mp4 -loop 1 -i cover.jpg -t 00:00:30.000 -vf fps=1",
         {.duration = seconds(30), .audio_tracks = {{.index = 0}}}},
        {"-loop 1 -i cover.jpg -map 1:v -map 0:a -shortest", "out.mp4",
         "-i film.mp4 -loop 1 -i cover.jpg -map 1:v -map 0:a -t 00:00:12.000", film},
        // Nor does a passage with a logo, when something follows it.
        {"-loop 1 -i logo.png -lavfi "
         "[0:v]split[a][b];[a]trim=end=4[c];[c][1:v]overlay=shortest=1[d];[d][b]concat",
         "out.gif",
         "-i film.mp4 -loop 1 -i logo.png -lavfi "
         "[0:v]split[a][b];[a]trim=end=4[c];[c][1:v]overlay=shortest=1[d];[d][b]concat -t 00:00:16.000",
         film},
        // A part that stands at its end is as long as that makes it.
        {"-ss 2 -t 3 -vf tpad=stop_mode=clone:stop_duration=2 -an", "out.mp4",
         "-ss 00:00:02.000 -t 00:00:03.000 -i film.mp4 -vf tpad=stop_mode=clone:stop_duration=2 -an", film},
        // A film that repeats ends with its song.
        {"-i song.mp3 -vf loop=-1:250 -map 0:v -map 1:a -shortest", "out.mp4",
         "-i film.mp4 -i song.mp3 -vf fps=source_fps:start_time=0,loop=-1:250,setpts=N/FRAME_RATE/TB "
         "-map 0:v -map 1:a -shortest",
         film},
        {"-i song.mp3 -lavfi [1:a]volume=0.3[m];[m][0:a]amix=duration=shortest[a] -map 0:v -map [a] -c:v "
         "copy",
         "out.mp4",
         "-i film.mp4 -i song.mp3 -lavfi "
         "[0:a]apad=whole_dur=12,apad=pad_dur=0.001[whole0];[1:a]volume=0.3[m];"
         "[m][whole0]amix=duration=shortest[a] -map 0:v -map [a] -c:v copy",
         film},
        // A sound file gets no picture.
        {"-ss 2 -t 3", "out.m4a", "-i film.mp4 -ss 2 -t 3 -vn", film},
        // Except a song's own cover.
        {"-c copy -metadata title=Rain", "out.m4a", "", {.has_cover = true}},
        // A narration may be longer than the film.
        {"-i song.mp3 -c copy", "out.mp4", "-i film.mp4 -i song.mp3 -map 0:V:0? -map 1:a:0 -c copy", film},
        // As they are: other things than songs, and no picture of the film that ends.
        {"-i words.srt", "out.mkv", "", film},
        {"-i song.mp3 -i other.mp3", "out.mp4", "", film},
        {"-i song.mp3", "out.mp3", "", film},
        {"-i song.mp3 -map 0:a -map 1:a -shortest", "out.mkv", "", film},
        {"-i song.mp3 -map 0:v -map 1:a -shortest", "out.mp4", "", {.audio_tracks = {{.index = 0}}}},
        {"-i other.mp4 -map 1:v -map 0:a -shortest", "out.mp4", "", film},
    };
    // In a mix the film's sound is padded to 12 s, since it may be shorter than the picture and
    // "duration=first" would end with it. The passage with a logo counts as a sum: 4 s with it and
    // the 12 s that follow make 16. "0:V" leaves covers out, which "0:v" would take for a picture
    // of one moment. A picture that is looped without end has no length to be held to, so there
    // "-shortest" stays and the song ends it.
    expect_fitted(cases);
}

TEST(Fitting, KeepsMomentsWithoutSound) {
    // The film's sound may have gaps; the phone's is known to have none, so the same "atempo"
    // stays untouched there.
    Film const film{.audio_tracks = {{.index = 1}}}, phone{.audio_tracks = {{.index = 1, .unbroken = true}}};
    // Filters such as "atempo", "loudnorm" and "amix" go by the number of samples and would close
    // a gap, after which the sound runs ahead of the picture. So "aresample" fills gaps with
    // silence before them, from time zero on. "volume" and "highpass" pass the times on and need
    // no help. Labels carry the number of the input, sound0 and sound1, so two openings of the
    // same film don't collide.
    Case const cases[] = {
        {"-vf setpts=PTS/2 -af atempo=2", "out.mp4",
         "-i film.mp4 -vf setpts=PTS/2 -af aresample=async=1:min_hard_comp=0.04:first_pts=0,atempo=2", film},
        {"-filter:a volume=2,loudnorm", "out.mp3",
         "-i film.mp4 -filter:a aresample=async=1:min_hard_comp=0.04:first_pts=0,volume=2,loudnorm,"
         "aformat=sample_rates=48000",
         film},
        {"-filter_complex [0:a]atempo=2[a] -map [a]", "out.mp4",
         "-i film.mp4 -filter_complex [0:a]aresample=async=1:min_hard_comp=0.04:first_pts=0,atempo=2[a] -map "
         "[a]",
         film},
        {"-i b.mp4 -lavfi [0:a][1:a]amix", "out.mp3",
         "-i film.mp4 -i b.mp4 -lavfi [sound0]apad=pad_dur=0.001[whole0];"
         "[0:a]aresample=async=1:min_hard_comp=0.04:first_pts=0[sound0];[whole0][1:a]amix",
         film},
        {"-i voice.mp3 -lavfi [0:a][1:a]amix",
         "out.mp3",
         "-i film.mp4 -i voice.mp3 -lavfi [mixed0]apad=pad_dur=0.001[whole0];"
         "[sound0]aformat=channel_layouts=6c[mixed0];"
         "[0:a]aresample=async=1:min_hard_comp=0.04:first_pts=0[sound0];[whole0][1:a]amix",
         {.audio_tracks = {{.index = 1, .channels = 6}}}},
        // Pictures and sounds of the film's second turn keep names of their own.
        {"-i film.mp4 -i film.mp4 -lavfi [0:a][1:a]amix;[0:v][1:v]overlay",
         "out.mkv",
         "-i film.mp4 -i film.mp4 -lavfi [sound0]apad=pad_dur=0.001[whole0];"
         "[1:a]aresample=async=1:min_hard_comp=0.04:first_pts=0[sound1];"
         "[0:a]aresample=async=1:min_hard_comp=0.04:first_pts=0[sound0];[1:v]fps=source_fps[film1];"
         "[0:v]fps=source_fps[film0];[whole0][sound1]amix;[film0][film1]overlay",
         {.frame_rate = 29.9, .uneven_rate = 30, .audio_tracks = {{.index = 1}}}},
        // ffmpeg takes no "-af" beside a sound that comes out of a graph.
        {"-lavfi [0:a]atempo=2[a] -map [a] -map 0:a", "out.mka",
         "-i film.mp4 -lavfi [0:a]aresample=async=1:min_hard_comp=0.04:first_pts=0,atempo=2[a] -map [a] -map "
         "0:a",
         film},
        // As they are: filters that look at the time, and a film that has no such moment.
        {"-af volume=2,highpass=200", "out.mp4", "", film},
        {"-af atempo=2", "out.m4a", "", phone},
    };
    // Chains can be put in front of others in any order, as labels connect them: whole0 reads
    // sound0, which is defined after it. With six channels the other voice is brought to "6c" too;
    // an unknown rate is not mentioned.
    expect_fitted(cases);
}

// Many players show only 8-bit 4:2:0, so "-pix_fmt yuv420p" is added when H.264 is encoded from
// something else, or from films that are combined: the row with "xfade" gets it although the film
// is yuv420p already. Nothing is added where the picture is copied, left out or encoded in another
// codec, nor where a format, a profile or a lossless quality was chosen.
TEST(Fitting, MakesH264ThatPhonesAndBrowsersPlay) {
    struct {
        std::string written, output, film;
        // Whether the option is expected at the end. A yuvj420p film differs from yuv420p only in
        // its range and counts as fitting.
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
        // Looks only at the end of the arguments, where the option is added; what else was fitted
        // is left to the other tests.
        EXPECT_EQ(command.action.arguments.ends_with(" -pix_fmt yuv420p"), c.completed) << c.written;
    }
}

// Matroska would take the film's subtitle track along by default, and a player would show it over
// the words already in the picture. "-sn" prevents that. "-map 0" and "-c:s copy" ask for the
// track and win, and without burnt-in words there is nothing to show twice.
TEST(Fitting, ShowsSubtitlesThatAreBurntInOnce) {
    // One track of which nothing is known; that it exists is enough.
    Film const subtitled{.subtitle_tracks = {{}}};
    Case const cases[] = {
        {"-vf subtitles=film.mp4", "out.mkv", "-i film.mp4 -vf subtitles=film.mp4 -sn", subtitled},
        {"-vf subtitles=film.mp4 -map 0", "out.mkv", {}, subtitled},
        {"-vf subtitles=film.mp4 -c:s copy", "out.mkv", {}, subtitled},
        {"-vf hflip", "out.mkv", {}, subtitled},
        {"-vf subtitles=words.srt", "out.mkv"},
    };
    expect_fitted(cases);
}

TEST(Fitting, MendsThePictureBeforeItsOtherFilters) {
    // Three films, each with one thing to mend: fields to be woven into pictures, an odd width of
    // 853, and pictures that come at uneven times.
    Film const camcorder{.interlaced = true}, window{.resolution = "853x480", .pixel_format = "yuv444p"},
        phone{.frame_rate = 29.9, .uneven_rate = 30};
    // The mending filter goes to the front of the film's own chain, since scaling first would mix
    // the fields for good. With two inputs it becomes a chain of its own, film0, and the logo
    // stays as it is. If the graph only has sound in it, "-vf" is free and is used. Sizes are made
    // even where the encoder gets them: 7 * 9 = 63 becomes round(31.5) * 2 = 64, while the small
    // picture in between may be odd.
    Case const cases[] = {
        {"-an", "out.mp4", "-i film.mp4 -an -vf yadif=deint=interlaced", camcorder},
        {"-vf scale=640:-2", "out.mkv", "-i film.mp4 -vf yadif=deint=interlaced,scale=640:-2", camcorder},
        {"-filter:v:0 [in]hflip[out]", "out.png",
         "-i film.mp4 -filter:v:0 [in]yadif=deint=interlaced,hflip[out]", camcorder},
        {"-i logo.png -filter_complex overlay", "out.mp4",
         "-i film.mp4 -i logo.png -filter_complex [0:v]yadif=deint=interlaced[film0];[film0][1:v]overlay",
         camcorder},
        {"-i logo.png -lavfi [0][1]overlay", "out.mp4",
         "-i film.mp4 -i logo.png -lavfi [0]yadif=deint=interlaced[film0];[film0][1]overlay", camcorder},
        {"-lavfi [0:v]hflip[v];[0:a]volume=2[a] -map [v] -map [a]", "out.mp4",
         "-i film.mp4 -lavfi [0:v]yadif=deint=interlaced,hflip[v];[0:a]volume=2[a] -map [v] -map [a]",
         camcorder},
        {"-lavfi volume=2", "out.mp4", "-i film.mp4 -lavfi [0:a]volume=2 -vf yadif=deint=interlaced",
         camcorder},
        {"-ss 6 -i film.mp4 -t 12", "out.mp4", "-ss 00:00:06.000 -i film.mp4 -t 12 -vf fps=source_fps",
         phone},
        {"-map 0 -c copy -c:v:0 libx264", "out.mkv",
         "-i film.mp4 -map 0 -c copy -c:v:0 libx264 -filter:v:0 fps=source_fps", phone},
        {"-crf 20", "out.mp4", "-i film.mp4 -crf 20 -pix_fmt yuv420p -vf crop=trunc(iw/2)*2:trunc(ih/2)*2",
         window},
        {"-vf scale=-1:480", "out.mp4", "-i film.mp4 -vf scale=-2:480"},
        {"-vf scale=iw/9:ih/9,scale=iw*9:h=ih*9:flags=neighbor", "out.mp4",
         "-i film.mp4 -vf scale=iw/9:ih/9,scale=round(iw*9/2)*2:h=round(ih*9/2)*2:flags=neighbor"},
        // As they are: copied or left out, or already seen to.
        {"-c:v copy -af volume=2", "out.mp4", "", camcorder},
        {"-vn", "out.m4a", "", camcorder},
        {"-vf bwdif", "out.mp4", "", camcorder},
        {"-vf select=eq(pict_type\\,I) -vsync vfr", "key%03d.png", "", phone},
        {"-pix_fmt yuv444p", "out.mp4", "", window},
        {"-c:v ffv1", "out.mkv", "", window},
    };
    // A filter that picks key pictures is left without "fps", which would add or drop pictures
    // before the choice. Another deinterlacer counts as having done the work, and an odd width is
    // allowed where the chosen format or codec can store it.
    expect_fitted(cases);
}

// At double speed 25 pictures a second would become 50. "fps" at the end of the chain sets the
// film's rate again, or the one that "-r" or an earlier "minterpolate" asked for. "-r" itself is
// replaced by the filter, with 30000:1001 written as a fraction.
TEST(Fitting, KeepsPicturesBesideTheirSoundAtAnotherSpeed) {
    Film const film{.frame_rate = 25};
    // When the last filter has two outputs, or a label with spaces, its picture is renamed to
    // made0 and a new chain brings it to the label that is mapped. A crossfade needs a constant
    // and equal rate on both sides, so "fps" goes before it there, and the first film stands still
    // at its end instead of running out before the fade. A mere "PTS-STARTPTS" is no change of
    // speed, and a faster picture laid over the film follows the film's rate.
    Case const cases[] = {
        {"-vf setpts=PTS/2", "out.mp4", "-i film.mp4 -vf setpts=PTS/2,fps=25", film},
        {"-r 24", "out.mp4", "-i film.mp4 -vf fps=24", film},
        {"-vf setpts=PTS/2 -r 50", "out.mp4", "-i film.mp4 -vf setpts=PTS/2,fps=50", film},
        {"-vf hflip -r 30000:1001", "out.mp4", "-i film.mp4 -vf hflip,fps=30000/1001", film},
        {"-c copy -r 24", "out.mp4", "", film},
        {"-lavfi [0:v]setpts=PTS/2[v] -map [v]", "out.mp4",
         "-i film.mp4 -lavfi [0:v]setpts=PTS/2,fps=25[v] -map [v]", film},
        {"-i b.mp4 -lavfi [0:v]hflip[h];[h][1:v]xfade=offset=7[v] -map [v]", "out.mp4",
         "-i film.mp4 -i b.mp4 -lavfi "
         "[h]fps=25,tpad=stop=-1:stop_mode=clone[faded0];[1:v]fps=25[faded1];[0:v]hflip[h];"
         "[faded0][faded1]xfade=offset=7[v] -map [v] -pix_fmt yuv420p",
         film},
        {"-vf minterpolate=fps=60,setpts=2*PTS", "out.mp4",
         "-i film.mp4 -vf minterpolate=fps=60,setpts=2*PTS,fps=60", film},
        {"-i b.mp4 -lavfi [0:v][0:a][1:v][1:a]concat=a=1[v][a] -map [v] -map [a]", "out.mp4",
         "-i film.mp4 -i b.mp4 -lavfi [0:v][0:a][1:v][1:a]concat=a=1[made0][a];[made0]fps=25[v] -map [v] "
         "-map "
         "[a]",
         film},
        {R"(-i b.mp4 -lavfi "[0:v][1:v]concat[ v ]" -map [v])", "out.mp4",
         R"(-i film.mp4 -i b.mp4 -lavfi "[0:v][1:v]concat[made0];[made0]fps=25[ v ]" -map [v])", film},
        // As they are: a rate that was chosen, or no other speed.
        {"-vf setpts=PTS/2,fps=50", "out.mp4", "", film},
        {"-vf setpts=PTS-STARTPTS -af atempo=2", "out.mp4", "", film},
        {"-i b.mp4 -lavfi [0:v]fps=30[a];[1:v]fps=30[b];[a][b]concat", "out.mp4", "", film},
        {"-i b.mp4 -lavfi [1:v]setpts=PTS/2[b];[0:v][b]overlay", "out.mp4", "", film},
    };
    // A copied picture keeps its rate even beside "-r 24", as no filter can touch it.
    expect_fitted(cases);
}

// On a recorded screen a picture may stand for many seconds, so none may arrive at the moment
// where a part begins or ends. "fps" repeats the one that stands there. With the seek in front of
// the input it also gets "start_time=0", so that the first picture is shown from the very
// beginning.
TEST(Fitting, BeginsAndEndsWithThePictureThatStandsThere) {
    Film const screen{.duration = seconds(600),
                      .video_codec = "h264",
                      .frame_rate = 17,
                      .uneven_rate = 25,
                      .audio_tracks = {{.index = 1}}},
        slides{.frame_rate = 7.4, .uneven_rate = 60};
    // Where a filter needs the exact length, the last picture is held for 12 s more and cut at 12
    // s, which gives 12 s wherever the last one came. The sound gets the same by "apad" and
    // "atrim", so both are reversed around the same point. At double speed 12 s are read and 6 s
    // written. Of two openings only the one with "-t 3" is filled up to 3 s. A loop or an offset
    // changes how the length would be counted, so only the beginning is filled.
    Case const cases[] = {
        {"-ss 6 -t 12", "part.mp4", "-i film.mp4 -ss 6 -t 12 -vf fps=source_fps", screen},
        {"-ss 6 -i film.mp4 -t 12 -r 10", "part.mp4",
         "-ss 00:00:06.000 -i film.mp4 -t 12 -vf fps=60:start_time=0,fps=10", slides},
        {"-ss 6 -t 12 -vf reverse -af areverse", "part.mp4",
         "-ss 00:00:06.000 -t 00:00:12.000 -i film.mp4 -t 12 -vf "
         "fps=source_fps:start_time=0,tpad=stop_mode=clone:stop_duration=12,trim=end=12,setpts=N/FRAME_RATE/"
         "TB,reverse "
         "-af aresample=async=1:min_hard_comp=0.04:first_pts=0,apad=whole_dur=12,atrim=end=12,areverse",
         screen},
        {"-ss 6 -t 12 -lavfi [0:v]setpts=PTS/2[v] -map [v]", "part.mp4",
         "-ss 00:00:06.000 -t 00:00:12.000 -i film.mp4 -lavfi "
         "[0:v]fps=source_fps:start_time=0,tpad=stop_mode=clone:stop_duration=12,trim=end=12,setpts=N/"
         "FRAME_RATE/TB,setpts=PTS/"
         "2,fps=25[v] -map [v] -t 00:00:06.000",
         screen},
        // Each part has an end of its own, and the film that of its file.
        {"-i film.mp4 -ss 5 -t 3 -i film.mp4 -lavfi [1:v][0:v]concat", "part.gif",
         "-i film.mp4 -ss 5 -t 3 -i film.mp4 -lavfi "
         "[1:v]fps=source_fps:start_time=0,tpad=stop_mode=clone:stop_duration=3,trim=end=3,"
         "setpts=N/FRAME_RATE/TB[film1];"
         "[0:v]fps=source_fps:start_time=0[film0];[film1][film0]concat",
         screen},
        {"-i film.mp4 -stream_loop 1 -t 20 -i film.mp4 -lavfi [1:v]hflip", "out.mp4",
         "-i film.mp4 -stream_loop 1 -t 20 -i film.mp4 -lavfi "
         "[1:v]fps=source_fps:start_time=0,hflip",
         screen},
        {"-i film.mp4 -itsoffset 5 -t 3 -i film.mp4 -lavfi [1:v]hflip", "out.mp4",
         "-i film.mp4 -itsoffset 5 -t 3 -i film.mp4 -lavfi [1:v]fps=source_fps:start_time=0,hflip", screen},
    };
    expect_fitted(cases);
}

// A copy fails if the container can't hold a track. Text subtitles are converted instead: to
// "mov_text" for MP4, to "srt" for Matroska. The rest is still copied. Subtitles that are pictures
// have no text to convert, so that command stays as it is.
TEST(Fitting, CopiesWhatTheNewFileCanHold) {
    Film const disc{.subtitle_tracks = {{.codec = "subrip"}}},
        mp4{.subtitle_tracks = {{.codec = "mov_text"}}};
    // A camera's data track goes only with "-map", which is why "-c copy" alone needs no "-dn": by
    // default ffmpeg doesn't choose data tracks. MOV can keep it.
    Film const camera{.has_data = true};
    Case const cases[] = {
        {"-map 0 -c copy", "out.mp4", "-i film.mp4 -map 0 -c copy -c:s mov_text", disc},
        {"-map 0 -c:v copy", "out.mp4", "-i film.mp4 -map 0 -c:v copy -c:s mov_text", mp4},
        {"-c copy", "out.mkv", "-i film.mp4 -c copy -c:s srt", mp4},
        {"-i words.srt -map 0 -map 1 -c copy", "out.mp4",
         "-i film.mp4 -i words.srt -map 0 -map 1 -c copy -c:s mov_text"},
        {"-map 0 -c copy", "out.mp4", "-i film.mp4 -map 0 -c copy -dn", camera},
        {"-stream_loop 2 -i film.mp4 -map 1 -c copy", "out.mp4",
         "-i film.mp4 -stream_loop 2 -i film.mp4 -map 1 -c copy -dn", camera},
        // As they are: what fits, what is left out, and what nobody could convert.
        {"-map 0 -c copy", "out.mkv", "", disc},
        {"-map 0:v -map 0:a -c copy", "out.mp4", "", disc},
        {"-map 0 -c copy", "out.mp4", "", {.subtitle_tracks = {{.codec = "hdmv_pgs_subtitle"}}}},
        {"-map 0 -c copy", "out.mov", "", camera},
        {"-c copy", "out.mp4", "", camera},
    };
    expect_fitted(cases);
}

TEST(Fitting, MakesPixelsSquare) {
    // The F makes this a division of fractions; 16 / 15 in whole numbers would be 1, which is
    // square already. 720 * 16 / 15 gives a width of 768.
    Film const disc{.resolution = "720x576", .sample_aspect = 16 / 15.F};
    // The scaling comes first, so that "crop=ih:ih" cuts a real square and not one that is shown
    // 16/15 as wide. "setsar=1" then tells players not to stretch it again. An added film gets the
    // same treatment, a logo doesn't, and a copied picture can't be scaled.
    Case const cases[] = {
        {"-vf crop=ih:ih", "out.mp4", "-i film.mp4 -vf scale=trunc(iw*sar/2)*2:ih,setsar=1,crop=ih:ih", disc},
        {"-t 3", "out.gif", "-i film.mp4 -t 3 -vf scale=trunc(iw*sar/2)*2:ih,setsar=1", disc},
        // Also those of a film that comes along, but not a picture's.
        {"-i b.mp4 -i logo.png -lavfi [1:v][2:v]overlay", "out.gif",
         "-i film.mp4 -i b.mp4 -i logo.png -lavfi "
         "[1:v]scale=trunc(iw*sar/2)*2:ih,setsar=1[film0];[film0][2:v]overlay",
         disc},
        {"-c:v copy", "out.mp4", "", disc},
    };
    expect_fitted(cases);
}

// The film is always input 0, so a model that gave its own list with the film at the end has every
// number off by one. The order in which the numbers are used gives it away.
TEST(Fitting, RefusesAFilmThatIsCountedTwice) {
    using ffmpeg::gate::InputFile;
    std::pair<char const*, bool> const cases[] = {
        {"-lavfi [0:v][1:v]concat[v] -map [v]", true},
        {"-lavfi [1:v][0:v]overlay[v] -map [v]", true},
        {"-map 1:v -map 0:a", true},
        // The film is first, or is meant to be read twice.
        {"-lavfi [0:v][1:v]overlay[v] -map [v]", false},
        {"-map 0:v -map 1:a", false},
        {"-lavfi [0:v][2:v]concat[v] -map [v]", false},
    };
    for (auto const& [written, refused] : cases) {
        // Film is 0, frog 1 and film again 2. Whoever joins 0 and 1 and never reads 2 has meant
        // frog and film, and would get film and frog. Reading 2 shows that it was counted rightly,
        // and a film with the frog laid over it or with the frog's sound is plausible as it
        // stands.
        ffmpeg::gate::PreparedCommand const command{
            .input = "/film.mp4",
            .extra_inputs = {{.source = InputFile{"/frog.mp4"}}, {.source = InputFile{"/film.mp4"}}},
            .output_options = ffmpeg::run::split_arguments(written).value()};
        EXPECT_EQ(refusal(command, {}).has_value(), refused) << written;
    }
}

TEST(Fitting, RefusesToJoinAPictureThatLastsForOneMoment) {
    // A picture file without "-loop" yields a single frame, which is gone at once in a join and is
    // too short for a crossfade.
    ffmpeg::gate::ExtraInput const card{.source = ffmpeg::gate::InputFile{"/card.png", true}};
    auto looped = card;
    looped.options = {"-loop", "1", "-t", "3"};
    for (std::string const written :
         {"-lavfi [1:v]scale=640:-2[t];[t][0:v]concat", "-lavfi [0:v][1:v]xfade"}) {
        ffmpeg::gate::PreparedCommand command{.input = "/film.mp4",
                                              .extra_inputs = {card},
                                              .output_options =
                                                  ffmpeg::run::split_arguments(written).value()};
        // The refusal has to name the way out, which is what the looped card does below. An empty
        // text stands in when nothing is refused, so that the check fails instead of reading
        // nothing.
        EXPECT_TRUE(refusal(command, {}).value_or("").contains("-loop 1 -t 3")) << written;
        command.extra_inputs = {looped};
        // The same command with the card's options set must pass, so it is the missing length that
        // is refused and not the join.
        EXPECT_EQ(refusal(command, {}), std::nullopt) << written;
    }
}

// A sound that isn't there is refused where nothing useful would be left: a graph that reads it, a
// sound file without sound, or a copy whose only change is to the sound. With "hflip" there is
// still something to do, so it passes.
TEST(Fitting, TellsWhoCountsOnTheSoundOfASilentFilm) {
    Film const silent{.video_codec = "h264"}, loud{.video_codec = "h264", .audio_tracks = {{}}};
    ffmpeg::gate::PreparedCommand const command{
        .output_options = {"-lavfi", "[0:a]volume=2[a]", "-map", "[a]"}};
    EXPECT_TRUE(refusal(command, silent).value_or("").contains("has no sound"));
    EXPECT_EQ(refusal(command, loud), std::nullopt);
    EXPECT_TRUE(refusal({.output_options = {"-map", "0:a?"}, .output = "film.m4a"},
                        silent)); // ffmpeg would take the picture
    EXPECT_TRUE(refusal({.output_options = {"-c:v", "copy", "-af", "volume=2"}}, silent)); // or copy the film
    EXPECT_FALSE(refusal({.output_options = {"-vf", "hflip", "-af", "volume=2"}}, silent));
    // A mapping that only takes the sound along is made optional with "?" instead of refused, and
    // only for the silent film.
    Case const cases[] = {{"-map 0:v -map 0:a", "out.mkv", "-i film.mp4 -map 0:v -map 0:a?", silent},
                          {"-map 0:v -map 0:a", "out.mkv", "", loud}};
    expect_fitted(cases);
}

// At 0.5*PTS the picture ends after 5 of 10 s while the sound goes on, so it is refused. "-t 5"
// doesn't help: it shows the whole film beside the first half of its sound. It passes when the
// sound is sped up too, cut to 5 s, or not in the result, as with "-an", a GIF or a map of the
// picture alone. 24/25 is small enough to be let through, and a faster picture in the corner
// leaves the film itself as it was.
TEST(Fitting, RefusesAFasterPictureWhoseSoundIsNot) {
    Film const film{.duration = seconds(10), .video_codec = "h264", .audio_tracks = {{}}};
    std::tuple<char const*, char const*, bool> const cases[] = {
        {"-vf setpts=0.5*PTS,fps=25", "fast.mp4", true},
        {"-vf setpts=0.5*PTS -t 5", "fast.mp4", true},
        {"-lavfi [0:v]setpts=PTS/4[v] -map [v] -map 0:a", "fast.mkv", true},
        {"-lavfi [0:v]setpts=PTS/4[v] -map [v]", "fast.mkv", false},
        {"-vf setpts=0.5*PTS -af atempo=2", "fast.mp4", false},
        {"-vf setpts=0.5*PTS -an", "fast.mp4", false},
        {"-vf setpts=0.5*PTS", "fast.gif", false},
        {"-vf setpts=PTS*24/25", "right.mp4", false},
        {"-vf setpts=0.5*PTS -af atrim=end=5", "right.mp4", false},
        {"-lavfi [0:v]setpts=0.5*PTS,scale=99:-2[b];[0:v][b]overlay[v] -map [v] -map 0:a", "corner.mp4",
         false},
    };
    // Only a refusal that suggests "atempo" counts; none at all gives an empty text, which doesn't
    // contain it.
    for (auto const& [written, output, refused] : cases)
        EXPECT_EQ(
            refusal({.output_options = ffmpeg::run::split_arguments(written).value(), .output = output}, film)
                .value_or("")
                .contains("-af atempo="),
            refused)
            << written;
}

// A copy can't turn the pixels, so the turn has to be stored beside them. It is refused for
// Matroska and TS, and allowed for MOV. Nothing is lost where the picture is encoded anew, left
// out by "-vn", or goes to a sound file like MKA.
TEST(Fitting, CopiesATurnedPictureOnlyWhereItsTurnIsStored) {
    struct {
        std::vector<std::string> options;
        std::string extension;
        bool refused;
    } const cases[] = {
        {{"-c", "copy"}, "mkv", true},         {{"-map", "0", "-c:v", "copy", "-af", "volume=2"}, "ts", true},
        {{"-c", "copy"}, "mov", false},        {{"-c:a", "copy"}, "mkv", false},
        {{"-vn", "-c", "copy"}, "mkv", false}, {{"-c", "copy"}, "mka", false},
    };
    for (auto const& [options, extension, refused] : cases) {
        ffmpeg::gate::PreparedCommand const command{
            .output_options = options, .output = "out." + extension, .format = {.extension = extension}};
        EXPECT_EQ(refusal(command, {.rotation = 90}).has_value(), refused) << extension << " " << options[0];
        // The same command for a film that isn't turned must pass in each container, so it is the
        // rotation alone that is refused.
        EXPECT_FALSE(refusal(command, {}));
    }
}

} // namespace
} // namespace aiselkwin_core::jobs::fitting
