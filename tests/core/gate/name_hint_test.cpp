/*
 * Checks the hints that come with a refusal. The first test follows each piece of advice: it must
 * appear in the refusal, and a command built around it must then pass the same gate. The second
 * test covers names that resemble an allowed one, where a wrong guess would change what the
 * command does.
 */
#include "gate_fixture.h"

namespace aiselkwin_core::ffmpeg::gate {
namespace {

TEST_F(GateTest, NamesAWayOutThatIsOpen) {
    // The commands that follow the advice read these two files through -i.
    file("logo.png");
    file("song.mp3");
    struct {
        char const* refused;
        std::string advice;
        std::string before, after{}; // what stands around the advice when it is followed
    } const cases[] = {
        {"-ab 192k", "-b:a", "", " 192k"},
        {"-vtag hvc1", "-tag:v", "", " hvc1"},
        {"-async 1", "-af aresample=async=1", ""},
        {"-af aloop=-1:2e9", "-stream_loop -1", "", " -i song.mp3 -map 0:v -map 1:a -shortest"},
        {"-vf colorchannelmixer=.4:.8:.2", "hue=s=0,eq=gamma_r=1.3:gamma_b=0.7", "-vf "},
        {"-vf colorchannelmixer=aa=0.5",
         "format=rgba,setpts=PTS+50000/TB,fade=out:d=100000:alpha=1,setpts=PTS-50000/TB",
         "-i logo.png -filter_complex [1:v]", "[l];[0:v][l]overlay"},
        {"-vf curves=vintage", "eq=gamma_r=1.1:gamma_b=0.9", "-vf "},
        {"-vf zoompan=1.5", "split[a][b];[b]scale=iw*(1+t/50):-2:eval=frame[c];[a][c]overlay=(W-w)/2:(H-h)/2",
         "-vf "},
        {"-af rubberband=pitch=1.2", "atempo", "-af ", "=1.2"},
        {"-af sine=1000", "volume=0:enable='between(t,2,4)'", "-af \"", "\""},
        {"-af sidechaincompress", "volume=0.3:enable='between(t,2,4)'", "-af \"", "\""},
        {"-vf color=black", "-f lavfi -i color=c=black:s=1280x720:d=2", "", " -map 1:v"},
    };
    for (auto const& c : cases) {
        EXPECT_TRUE(refusal(c.refused).contains(c.advice)) << refusal(c.refused);
        // An empty refusal means that the gate lets the command through. For "-af
        // rubberband=pitch=1.2" the advice is "atempo", and the command tried is "-af atempo=1.2".
        // Advice that holds commas inside single quotes is tried within double quotes.
        EXPECT_EQ(refusal(c.before + c.advice + c.after), "") << c.advice;
    }
}

TEST_F(GateTest, TakesNoOtherNameForASlip) {
    struct {
        char const* arguments;
        char const* hint;
    } const cases[] = {
        {"-vf scaled=640:-1", ": did you mean 'scale'?"},
        {"-fps 30", ""},  // "-fs 30" leaves 30 bytes of the film
        {"-am 1", ""},    // "-an" takes the sound away
        {"-vf tmix", ""}, // "amix" is for sound
        {"-vf hue=s=0:enable='between(t,5,6)'",
         ": put a value that holds commas in single quotes, and all the filters together in double ones"},
    };
    // Matching the end of the text makes an empty hint a real check: the refusal must stop at "is
    // not allowed", so a suggestion added after it fails the case.
    for (auto const& c : cases)
        EXPECT_TRUE(refusal(c.arguments).ends_with(std::string("is not allowed") + c.hint))
            << refusal(c.arguments);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::gate
