/*
 * Checks how the times written in a filter are understood when a command takes only a part of a
 * film: they may count from the start of the film or from that of the part. Each case is a written
 * command that is split, paired into options and reduced to the stretch that it covers, and
 * nothing is run. From these meant_by chooses the clock, must_see_part_alone tells whether the
 * filters may be given more than the part, and with_clock_lent shifts the timestamps around
 * filters that count on the film's clock.
 */
#include "core/ffmpeg/clock.h"

#include "core/ffmpeg/run/arguments.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::clock {
namespace {

struct Command {
    explicit Command(std::string_view written) : arguments(run::split_arguments(written).value()) {}
    std::vector<std::string> arguments;
    // Members are initialised in the order of their declaration, so arguments must stay above the
    // two that are built from it.
    std::vector<gate::WrittenOption> options = gate::pair_output_options(arguments);
    reading::Stretch part = reading::stretch({.output_options = arguments});
};

TEST(Clock, IsTheOneThatTheTimesFit) {
    // No clock can be told from the times, so the one that the caller passed as its own has to
    // come back.
    constexpr auto of_ffmpeg = std::optional<Clock>();
    // With -ss 4 -to 9 the part lasts 5 s: a fade out at 8 ends with it on the film's clock, one
    // at 4 on the part's. With -ss 3 and no end it lasts 57 s, so a fade from 55 to 57 fits the
    // part, while one from 57.5 to 59.5 fits only the film. Fades given in pictures are converted
    // first: 225 at 25 a second is 9 s, the last second of a 10 s part.
    std::pair<char const*, std::optional<Clock>> const cases[] = {
        // The one on which fades leave less of the part black.
        {"-ss 4 -to 9 -vf fade=t=in:st=4:d=1,fade=t=out:st=8:d=1", Clock::Film},
        {"-ss 4 -to 9 -vf fade=t=in:st=0:d=1,fade=t=out:st=4:d=1", Clock::Part},
        {"-ss 3 -t 10 -af afade=t=out:st=9:d=1", Clock::Part},
        {"-ss 3 -vf fade=t=out:st=55:d=2", Clock::Part},
        {"-ss 3 -vf fade=t=out:st=57.5:d=2", Clock::Film}, // the film is a minute long
        {"-ss 10 -t 10 -vf fade=in:0:25,fade=out:225:25", Clock::Part},
        {R"(-ss 4 -to 14 -vf "drawtext=x:enable='between(t,5,8)',fade=t=out:st=9:d=1")", Clock::Part},
        // The one on which fewer of the times lie outside.
        {"-ss 20 -to 30 -vf fade=t=in:d=1,fade=t=out:st=29:d=1", Clock::Film},
        {R"(-ss 10 -t 8 -vf "drawtext=x:alpha='if(lt(t, 1),0,if(lt(t, 4),1,0))'")", Clock::Part},
        {R"(-ss 10 -t 10 -af "volume=0:enable='between(t,12,14)'")", Clock::Film},
        {"-ss 20 -t 10 -vf drawtext=x:x=w-80*t", Clock::Part},
        {"-ss 20 -t 10 -vf drawtext=x:x=w-80*(t-20)", Clock::Film},
        {"-ss 20 -t 10 -filter_complex [1]fade=st=3:d=1:alpha=1[l];[0][l]overlay", Clock::Part},
        // Both do.
        {R"(-ss 5 -t 10 -vf "drawtext=x:enable='between(t,7,10)'")", of_ffmpeg},
        {"-ss 5 -t 10 -vf scale=640:-2,subtitles=film.srt", of_ffmpeg},
        {R"(-ss 20 -t 10 -vf "drawtext=text='t minus 10':x=10")", of_ffmpeg},
        {"-t 10 -vf fade=t=out:st=9:d=1", of_ffmpeg},
        {"-ss 10 -t 10 -vf setpts=PTS/2,fade=t=out:st=4:d=1", of_ffmpeg}, // it counts anew from there
    };
    probe::MediaInfo const film{.duration = seconds(60), .frame_rate = 25};
    for (auto const& [written, meant] : cases) {
        Command const command(written);
        // Both clocks are tried as the caller's own: a decided case must override either, an open
        // one must return each.
        for (auto const own : {Clock::Film, Clock::Part})
            EXPECT_EQ(meant_by(command.options, command.part, film, own), meant.value_or(own)) << written;
    }
}

TEST(Clock, KeepsThePartFromTheRestOfTheFilm) {
    // The answer is true where pictures or sounds behind the part would change the result, as with
    // a reversal, a palette or a change of speed. A filter on the second input leaves the film
    // alone, so it does not count. In the last case -t limits the result: at four times the speed
    // its ten seconds need forty of the film, so the part must not be closed off after ten.
    std::pair<char const*, bool> const cases[] = {
        {"-ss 2 -vf setpts=0.5*PTS", true},
        {"-ss 2 -vf setpts=(PTS-STARTPTS)/2", true},
        {"-ss 2 -af atempo=2", true},
        {"-t 4 -af areverse", true},
        {"-t 4 -vf split[a][b];[a]palettegen[p];[b][p]paletteuse", true},
        {"-ss 2 -vf fade=d=1", true},
        {"-ss 2 -vf fps=1,tile=4x1", true},
        {"-ss 2 -af silenceremove=stop_periods=-1", true},
        {"-ss 2 -vf setpts=PTS-STARTPTS,fade=t=out:st=9", true},
        {"-ss 2 -filter_complex [1:v]setpts=PTS+12/TB[i];[0:v][i]overlay", false},
        {"-ss 2 -filter_complex [1:v]setpts=PTS/2[i];[0:v][i]overlay", false},
        {"-ss 2 -filter_complex [1:v]scale=99:-2[i];[0:v]reverse[v];[v][i]overlay", true},
        {"-t 10 -vf setpts=PTS/4", false}, // ten seconds of the result
    };
    for (auto const& [written, alone] : cases) {
        Command const command(written);
        EXPECT_EQ(must_see_part_alone(command.options, command.part), alone) << written;
    }
}

TEST(Clock, IsLentToWhatCountsOnTheFilms) {
    // The shift opens right before the first filter that needs the film's clock and closes after
    // the last, or before a setpts of the command's own. Sound uses asetpts instead. On the part's
    // clock fades stay as they are, but subtitles and ass are still shifted, because the times in
    // their files count from the start of the film.
    struct {
        char const *written, *on_film, *on_part;
    } const cases[] = {
        {"-vf scale=99:-2,fade=st=9", "scale=99:-2,setpts=PTS+9/TB,fade=st=9,setpts=PTS-9/TB",
         "scale=99:-2,fade=st=9"},
        {"-af afade=st=9,afade=out", "asetpts=PTS+9/TB,afade=st=9,afade=out,asetpts=PTS-9/TB",
         "afade=st=9,afade=out"},
        {"-vf fade=st=9,setpts=PTS/2,fade=out",
         "setpts=PTS+9/TB,fade=st=9,setpts=PTS-9/TB,setpts=PTS/2,fade=out",
         "fade=st=9,setpts=PTS/2,fade=out"},
        {"-vf hflip,subtitles=subtitles.srt:si=1,fade=st=9",
         "hflip,setpts=PTS+9/TB,subtitles=subtitles.srt:si=1,fade=st=9,setpts=PTS-9/TB",
         "hflip,setpts=PTS+9/TB,subtitles=subtitles.srt:si=1,setpts=PTS-9/TB,fade=st=9"},
        {"-lavfi [0]ass=a.ass[v];[v][1]overlay",
         "[0]setpts=PTS+9/TB,ass=a.ass,setpts=PTS-9/TB[v];[v][1]overlay",
         "[0]setpts=PTS+9/TB,ass=a.ass,setpts=PTS-9/TB[v];[v][1]overlay"},
    };
    for (auto const& c : cases) {
        Command const command(c.written);
        // Each of these commands has one option, its graph, so index 0 is the text that gets
        // rewritten.
        EXPECT_EQ(with_clock_lent(command.options[0], Clock::Film, seconds(9)), c.on_film);
        EXPECT_EQ(with_clock_lent(command.options[0], Clock::Part, seconds(9)), c.on_part);
    }
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::clock
