/*
 * Tests the decision on whole commands: the arguments are split, weighed together with the loaded
 * video, the output's name and any seek points, and answered with a prepared command or a refusal.
 * The tests compare either the refusal's text or the parts of the command, which are the options
 * of the loaded video, the further inputs and the options of the output. The fixture copies the
 * film anew for each test, while the catalogue of the installed ffmpeg is built once and shared.
 * Files that a case names are created first, so that it is judged for what it is about and not for
 * a missing file.
 */
#include "gate_fixture.h"

namespace aiselkwin_core::ffmpeg::gate {
namespace {

using Arguments = std::vector<std::string>;
namespace fs = std::filesystem;

TEST_F(GateTest, TellsTheModelWhatIsWrong) {
    // The files are empty. The refusals in the table rest on names, places and options, not on
    // pictures or text inside.
    file("logo.png");
    file("notes.txt");
    // A way out of the folder that the spelling does not show: link/out.mp4 looks like a neighbour
    // of the film but lies in /etc.
    fs::create_symlink("/etc", folder / "link");
    struct {
        char const* arguments;
        char const* output;
        char const* text; // its beginning
    } const cases[] = {
        {"", "out",
         "output extension '' is not allowed: the output's extension picks its format, one of: mp4, mov, "
         "mkv"},
        {"", "list.m3u8", "output extension 'm3u8' is not allowed: HLS is not supported"},
        {"", "frame_%04d.gif", "output extension 'gif' is not allowed: a counter is %0Nd"},
        {"", "clip%d.mp4", "output extension 'mp4' is not allowed: a counter is %0Nd"},
        {"", R"(a%03d\b_%03d.png)", "output extension 'png' is not allowed: a counter is %0Nd"},
        {"", "udp:out.ts", "network and stream protocols are not allowed: udp:"},
        {"", "file:file://RTMP://a/out.mp4", "network and stream protocols are not allowed: rtmp:"},
        {"", "subfile,,start,0,,:out.mp4", "network and stream protocols are not allowed: subfile:"},
        {"", "film.mp4", "the output is the loaded video, which is never written over"},
        {"", "./x/../film.mp4", "the output is the loaded video, which is never written over"},
        {"", "../out.mp4", "the file named by output must stay in the video's folder"},
        {"", "link/out.mp4", "the file named by output must stay in the video's folder"},
        {"", "/etc/out.mp4", "the file named by output must stay in the video's folder"},
        {"-i logo.png", "logo.png", "the output is the same file as the one named by -i"},
        {"-y:v", "out.mp4", "overwriting is not allowed"},
        {"-t 5 other.mp4", "out.mp4", "an argument that is neither an option nor the value of one"},
        {"-", "out.mp4", "an argument that is neither an option nor the value of one"},
        {"-crf", "out.mp4", "the value given to -crf is refused: the option needs a value"},
        {"-crf high", "out.mp4", "the value given to -crf is refused: expected a number such as 23 or 0.5"},
        {"-presett slow", "out.mp4", "option '-presett' is not allowed: did you mean '-preset'?"},
        {"-x264-params crf=20", "out.mp4",
         "option '-x264-params' is not allowed: an encoder's private parameter list"},
        {"'-a b' x", "out.mp4", "option '(unreadable name)' is not allowed"},
        {"-f mp4", "out.mkv",
         "muxer 'mp4' is not allowed: the program picks the muxer from the output's extension "
         "(matroska): leave -f out"},
        {"-ss:v 5", "out.mp4",
         "option '-ss:v' is not allowed: this option takes no stream specifier of that form"},
        {"-itsoffset 2", "out.mp4", "option '-itsoffset' is not allowed: an option of an extra input"},
        {"-crf 20 -i logo.png", "out.mp4",
         "option '-crf' is not allowed: an output option: write it after the last -i"},
        {"-c:v libx26", "out.mp4", "encoder 'libx26' is not allowed: did you mean 'libx264'?"},
        {"-c:v h264_mf", "out.mp4",
         "encoder 'h264_mf' is allowed but the installed ffmpeg does not carry it: use one of "
         "libx264, libx265, libvpx-vp9, libsvtav1, libaom-av1, mpeg4"},
        {"-bsf:v h264_mp4toannexb,foo", "out.mp4", "bitstream filter 'foo' is not allowed"},
        {"-f mp4 -i logo.png", "out.mp4", "input format 'mp4' is not allowed: only -f lavfi is accepted"},
        {"-i notes.txt", "out.mp4", "input extension 'txt' is not allowed: text lists are not supported"},
        {"-i ../logo.png", "out.mp4", "the file named by -i must stay in the video's folder"},
        {"-i link/logo.png", "out.mp4", "the file named by -i must stay in the video's folder"},
        {"-i http://host/logo.png", "out.mp4", "network and stream protocols are not allowed: http:"},
        {"-i concat:logo.png", "out.mp4", "network and stream protocols are not allowed: concat:"},
        {"-i:0 logo.png", "out.mp4", "option '-i:0' is not allowed: this option takes no stream specifier"},
        {"-loop 1 -i logo.png", "out.mp4",
         "the input loops without end (-loop) and nothing bounds the output"},
        {"-stream_loop -1 -i logo.png", "out.mp4", "the input loops without end (-stream_loop)"},
        {"-f lavfi -i anullsrc=r=48000 -c:v copy", "out.mp4", "the input loops without end (anullsrc)"},
        {"-i new.mkv", "new.mkv",
         "the output is the same file as the one named by -i, which is never written over"},
        {"-f lavfi -i [x]color", "out.mp4",
         "lavfi generator '' is not allowed: a lavfi input is one generator"},
        {"-f lavfi -i color=red", "out.mp4",
         "lavfi generator 'color' is not allowed: name every parameter with one of "
         "its keys (color, c, size, s, rate, r, duration, d, sar)"},
        {"-f lavfi -i movie=/etc/passwd", "out.mp4",
         "lavfi generator 'movie' is not allowed: open the file with -i"},
        {"-f lavfi -i color=c=red,movie=a", "out.mp4", "lavfi generator '' is not allowed"},
        {"-ss 5 -t 3 -i film.mp4", "out.mp4",
         "option '-t' is not allowed: the loaded video takes one input option"},
        {"-ss -5 -i film.mp4", "out.mp4",
         "the value given to -ss is refused: expected a time from the video's start"},
        {"-ss 5 -i film.mp4 -to 20", "out.mp4",
         "option '-to' is not allowed: with -ss before the loaded video's -i"},
    };
    // Both parts of a case are printed, since many cases have empty arguments and differ only in
    // the output.
    for (auto const& c : cases)
        EXPECT_EQ(refusal(c.arguments, c.output).substr(0, std::string_view(c.text).size()), c.text)
            << c.arguments << " -> " << c.output;
}

// The tables hold near twins, one with an end and one without. Endless sources are a looped
// picture or song, a generator without a duration, and filters such as apad or loop=-1. When
// changing a rule, look for the twin in the other table.
TEST_F(GateTest, AcceptsOnlyWhatHasAnEnd) {
    file("logo.png");
    file("song.mp3");
    // The end may come from the input (-t before -i), the generator (d=5), the graph (atrim,
    // overlay=shortest=1) or the output (-t, -frames:v, -shortest). With -shortest something
    // finite has to run beside the endless stream: -af apad -shortest ends with the film's
    // picture, but with -map 0:a alone only the padded sound is left.
    for (auto const* const arguments :
         {"-f lavfi -i anullsrc=d=5",
          "-t 5 -f lavfi -i anullsrc",
          "-f lavfi -i anullsrc -shortest",
          "-f lavfi -i color -filter_complex [1:v][0:v]overlay=shortest=1",
          "-af apad -shortest",
          "-af apad=whole_dur=5",
          "-af apad -map 0:v -map 0:a -shortest",
          "-af apad -t 3",
          "-filter_complex [0:a]apad,atrim=end=5[a] -map [a]",
          "-vf loop=3:size=25",
          "-vf tpad=stop=5",
          "-loop 1 -i logo.png -filter_complex [1:v]hflip[l];[0:v][l]overlay=shortest=1",
          "-loop 1 -i logo.png -filter_complex [1:v][0:v]xfade",
          "-stream_loop -1 -i song.mp3 -filter_complex [0:a][1:a]amix=duration=first[a] -map 0:v -map [a]",
          "-loop 1 -i logo.png -map 1:v -frames:v 50",
          "-loop 1 -i logo.png -map 1:v -map 0:a -shortest",
          "-stream_loop -1 -i song.mp3 -map 0:v -map 1:a -shortest",
          "-loop 1 -i logo.png -map 1:v -map 0:a -frames:v 50",
          "-stream_loop -1 -i song.mp3 -shortest",
          "-vf drawtext=text='wait a while (or two)'"})
        EXPECT_EQ(refusal(arguments), "") << arguments;

    // A bound that misses its stream is none: -frames:v 5 does nothing once -vn drops the picture,
    // and two endless inputs do not end each other through overlay=shortest=1. Of two -t the last
    // counts, and 0.0000001 seconds is less than the microsecond in which ffmpeg keeps times, so
    // it is refused like -t 0. The expression 0-1 is as endless as -1, and amix=duration=first
    // depends on which input stands first.
    for (auto const* const arguments :
         {"-af apad",
          "-af apad -map 0:a -shortest",
          "-af apad -frames:v 5 -vn",
          "-af apad -t 0",
          "-af apad -t 5 -t 0.0000001",
          "-vf loop=-1:size=25",
          "-vf loop=size=25:loop=0-1",
          "-vf tpad=stop=-1",
          "-loop 1 -i logo.png -map 1:v -shortest",
          "-loop 1 -i logo.png -map 1:v -map 0:a -frames:s 1",
          "-stream_loop -1 -i song.mp3 -map 0:v -map 1:a -frames:a 50",
          "-loop 1 -i logo.png -frames:a 50",
          "-loop 1 -i logo.png -an -shortest",
          "-t 0 -loop 1 -i logo.png",
          "-f lavfi -i color -filter_complex [1:v]hflip[v] -map [v]",
          "-f lavfi -i color=d=0",
          "-loop 1 -i logo.png -filter_complex [0:v]scale=640:-2,overlay",
          "-f lavfi -i color -filter_complex [1:v][0:v]overlay[v];[0:a]atrim=end=5[a] -map [v] -map [a]",
          "-filter_complex [a]hflip[v];[0:v]loop=-1:25[a] -map [v]",
          "-filter_complex [0:v]hflip[v];[0:a]apad[a] -map [v] -map [a] -shortest",
          "-stream_loop -1 -i song.mp3 -filter_complex [1:a][0:a]amix=duration=first[a] -map 0:v -map [a]",
          "-f lavfi -i color -loop 1 -i logo.png -filter_complex [1:v][2:v]overlay=shortest=1[v] -map [v]",
          "-stream_loop -1 -i song.mp3 -map 1:a -shortest"})
        EXPECT_TRUE(refusal(arguments).starts_with("the input loops without end (")) << arguments;
    // Expressions can loop by themselves, whatever bounds the output. Spaces and escapes inside a
    // name do not hide it, as whi le and wh\\ile show. In drawtext only what stands in %{...} is
    // an expression, which is why the text "wait a while (or two)" is accepted above.
    for (auto const* const arguments :
         {"-vf crop=w='while(1,1)'", "-vf setpts='whi le (1,1)'",
          R"(-vf "drawtext=text='%{expr\:while(1,1)}'")", R"(-vf "drawtext=text='%{e\:wh\\ile(1,1)}'")",
          R"(-vf "setpts='root(1+root(ld(0),1),1)'")", R"(-af "volume='taylor( (taylor (1,1)), 1)'")"})
        EXPECT_TRUE(refusal(arguments).contains("may never end")) << arguments;
    // Three calls side by side are accepted, while a root within a root is refused above: there
    // each step of the outer search runs the inner one in full, so the work multiplies instead of
    // adding up.
    EXPECT_EQ(refusal(R"(-vf "setpts='root(ld(0)-2,9)+taylor(1,1)+root(ld(0),1)'")"), "");
}

TEST_F(GateTest, TakesNamesAsTheyAreMeant) {
    // Two refusals are joined, so the result is empty only if both commands are approved.
    EXPECT_EQ(refusal("-c:v h264 -c:a mp3", "100% Wolf.mkv") + refusal("", "shot_%03d.jpeg"), "");
    auto const command = build("-c:v h264 -c:a mp3", "100% Wolf.mkv").value();
    // h264 and mp3 name codecs, and the command carries the encoders that stand for them.
    EXPECT_EQ(command.output_options, (Arguments{"-c:v", "libx264", "-c:a", "libmp3lame"}));
    // The percent sign in "100% Wolf" is followed by a space and starts no counter, so one file is
    // expected. With %03d the picture name below goes to image2, which numbers its files.
    EXPECT_EQ(command.output_kind, OutputKind::Single);
    EXPECT_EQ(build("", "shot_%03d.jpeg").value().format.muxer, "image2");
    // A line break, a terminal escape, a character that reverses the writing direction, and a
    // counter without a width such as %03d.
    for (auto const* const name : {"a\nb.mp4", "a\x1b[2Jb.mp4", "a\u202e4pm.mp4", "a%db.mp4"})
        EXPECT_FALSE(build("", name)) << name;
}

// As the program asks: with the whole path of a folder that people have named.
TEST_F(GateTest, WritesIntoAFolderOfAnyName) {
    // A folder may be called "take %03d", although a counter in a folder is refused when it is
    // written as part of a relative output. Here the folder is the film's own, and only the file's
    // name decides whether there is a counter.
    for (auto const* const name : {"100% Wolf (2020)", "take %03d", "Tom, Dick: Harry"}) {
        auto const film = temporary.path() / name / "film.mp4";
        fs::create_directory(film.parent_path());
        fs::copy_file(video, film);
        for (auto const* const output : {"out.mp4", "still.png", "shot_%03d.png", "part_%02d.mkv"}) {
            auto const path = film.parent_path() / output;
            // build() of the fixture is tied to its own film, so the command is built directly,
            // with the film in the oddly named folder and no seek points.
            auto const command =
                build_command(Arguments{"-frames:v", "1"}, film, path.native(), {}, catalogue());
            // The path has to come back unchanged. The error may be read only when there is no
            // command, so a wrong path is reported with words of its own.
            EXPECT_TRUE(command && command->output == path)
                << path << ": " << (command ? "another path" : text_of(command.error()));
        }
    }
}

// Characters that override, embed or isolate a direction can show a command in another order than
// the one it runs in. The plain marks U+200E and U+200F are accepted, since ordinary Hebrew and
// Arabic text uses them.
TEST_F(GateTest, LetsNothingLookLikeAnotherCommand) {
    struct {
        char const* arguments;
        bool accepted;
    } const cases[] = {
        {"-metadata title=a\u202eb", false},   {"-metadata title=a\u2028b", false},
        {"-vf drawtext=text=a\u2067b", false}, {"-i film\u202d.png", false},
        {"-metadata title=שלום\u200f!", true}, {"-vf drawtext=text=\u200eابتثج", true},
    };
    // The picture exists, so its case is about the character in the name and not about a missing
    // file.
    file("film\u202d.png");
    // For an accepted case this rules out only the refusal about direction; another refusal would
    // go unnoticed here.
    for (auto const& c : cases)
        EXPECT_EQ(refusal(c.arguments).contains("turns the writing direction"), !c.accepted) << c.arguments;

    // People have films with such names, and models write them in front of a fast seek.
    auto const film = folder / "film\u202b.mp4";
    fs::copy_file(video, film);
    Arguments const twice{"-ss", "1", "-i", film.filename(), "-i", film.filename(), "-map", "1"};
    auto const command = build_command(twice, film, "out.mp4", {}, catalogue());
    ASSERT_TRUE(command) << text_of(command.error());
    EXPECT_EQ(command->extra_inputs.size(), 1U);
}

// The loaded video is input 0 even where the arguments do not say so. A single -i film.mp4 with
// -itsoffset in front becomes input 1 if a map asks for one, as in delaying the sound against the
// picture. Without the offset it remains input 0, and -map 1:a is left for ffmpeg to complain
// about.
TEST_F(GateTest, TakesTheOnlyInputForASecondLookWhereAMapSaysSo) {
    struct {
        char const* arguments;
        std::size_t further; // inputs
    } const cases[] = {
        {"-itsoffset -0.5 -i film.mp4 -map 0:v -map 1:a -c copy", 1},
        {"-ss 3 -itsoffset 0.5 -i film.mp4 -map 1:a -map 0:v", 1},
        {"-ss 1 -i film.mp4 -map 0:v -map 1:a", 0}, // ffmpeg says what is wrong
        {"-i film.mp4 -itsoffset -0.5 -i film.mp4 -map 0:v -map 1:a", 1},
    };
    for (auto const& c : cases) {
        auto const command = build(c.arguments);
        ASSERT_TRUE(command) << c.arguments << ": " << text_of(command.error());
        // extra_inputs leaves the loaded video out, so 1 means that the film is opened twice.
        EXPECT_EQ(command->extra_inputs.size(), c.further) << c.arguments;
    }
    // In the first command no map takes anything from input 1, and in the second the offset stands
    // before the input that is already number 0. The loaded video itself takes no offset, so both
    // are refused.
    for (auto const* const arguments : {"-itsoffset -0.5 -i film.mp4 -map 0:v -map 0:a",
                                        "-itsoffset -0.5 -i film.mp4 -i film.mp4 -map 0:v -map 1:a"})
        EXPECT_TRUE(refusal(arguments).starts_with("option '-itsoffset' is not allowed")) << arguments;
}

// The seek in front of -i film.mp4 moves to the options of the loaded video and the rest goes to
// the output. Naming the film this way opens no second input.
TEST_F(GateTest, SeeksTheLoadedVideoOnceAndInOnePlace) {
    auto const fast = build("-ss 10 -i film.mp4 -t 5").value();
    EXPECT_EQ(fast.input_options, (Arguments{"-ss", "10"}));
    EXPECT_EQ(fast.output_options, (Arguments{"-t", "5"}));
    EXPECT_TRUE(fast.extra_inputs.empty());

    // 90500 milliseconds are 1 minute and 30.5 seconds, hence 00:01:30.500 below.
    Duration const preview[] = {milliseconds(90500)};
    auto const sought = build("-t 5", "out.mp4", preview).value();
    EXPECT_EQ(sought.input_options, (Arguments{"-ss", "00:01:30.500"}));
    // A given seek point and an -ss before the film would both claim the same place, so the
    // command is refused and neither silently wins.
    EXPECT_TRUE(
        refusal("-ss 10 -i film.mp4 -t 5", "out.mp4", preview).contains("seeks the loaded video itself"));
}

TEST_F(GateTest, KnowsTheLoadedVideoFromOtherInputs) {
    file("logo.PNG");
    file("Talk: part 1.mp4");
    // A second name for the same file, which no comparison of paths would recognise.
    fs::create_hard_link(video, folder / "again.mp4");
    auto const command =
        build("-hide_banner -i logo.PNG -i film.mp4 -i 'Talk: part 1.mp4' -loglevel error -map 1 -shortest")
            .value();
    // The film stands between two other inputs here and is kept as an input of its own, so the
    // numbers still fit: input 0 is the loaded video, and -map 1 means the logo.
    ASSERT_EQ(command.extra_inputs.size(), 3u);
    auto const source = [&](std::size_t index) {
        return std::get<InputFile>(command.extra_inputs[index].source);
    };
    // The extension is recognised in capitals, too.
    EXPECT_TRUE(source(0).still_picture);
    EXPECT_EQ(source(1).path, video);
    EXPECT_EQ(source(2).path, folder / "Talk: part 1.mp4"); // a file of this name is no protocol
    // -hide_banner and -loglevel error are accepted but do not reach the options of the output.
    EXPECT_EQ(command.output_options, (Arguments{"-map", "1", "-shortest"}));

    EXPECT_TRUE(names_loaded_video(video, "file:film.mp4"));
    EXPECT_TRUE(names_loaded_video(video, "again.mp4"));
    // The same file name behind a protocol or outside the folder is not the loaded video.
    EXPECT_FALSE(names_loaded_video(video, "http:film.mp4"));
    EXPECT_FALSE(names_loaded_video(video, "../film.mp4"));
}

// An empty catalogue approves nothing, not even an ordinary -crf 20: the refusal says that the
// value of -crf could not be read. If ffmpeg cannot be asked what it can do, the gate stays shut.
TEST_F(GateTest, RefusesEverythingWithoutACatalogue) {
    auto const command = build_command(Arguments{"-crf", "20"}, video, "out.mp4", {}, {});
    // The error is read next, which is allowed only if there is no command.
    ASSERT_FALSE(command);
    EXPECT_EQ(command.error(), Refusal(ValueReading{"-crf"}));
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::gate
