// What it costs to judge a command once the catalogue is known: the gate runs on the window's thread while an
// answer arrives, so each of these must stay far below a millisecond.

#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/run/arguments.h"
#include "tests/support/temporary_folder.h"

#include <benchmark/benchmark.h>

using namespace aiselkwin_core;

namespace {

// Times the splitting of a recipe's argument text and the building of a command from it, with one
// benchmark for each row of the table. The row's index comes in as the benchmark's range, and its
// argument text becomes the label. Each run puts the video and the other files that the rows name
// into one folder before the clock starts, and a command that the gate refuses ends the run with
// the refusal's text.
struct Recipe {
    char const* arguments;
    char const* output;
};

constexpr Recipe recipes[] = {
    {"-ss 00:01:00 -i film.mp4 -t 30 -c copy", "cut.mp4"},
    {"-c:v libx264 -crf 23 -preset medium -c:a aac -b:a 128k -movflags +faststart", "smaller.mp4"},
    {"-vf scale=1280:-2,fps=30 -c:v libx265 -crf 28 -tag:v hvc1", "scaled.mp4"},
    {"-vn -c:a libmp3lame -q:a 2", "sound.mp3"},
    {"-vf crop=ih*9/16:ih,scale=1080:1920 -c:a copy", "upright.mp4"},
    {"-i logo.png -filter_complex '[1:v]scale=120:-1[l];[0:v][l]overlay=W-w-20:20' -c:a copy", "marked.mp4"},
    {"-vf subtitles=film.srt:force_style=FontSize=24 -c:a copy", "titled.mp4"},
    {"-filter_complex '[0:v]setpts=0.5*PTS[v];[0:a]atempo=2[a]' -map [v] -map [a]", "fast.mp4"},
    {"-vf 'fps=12,scale=480:-1:flags=lanczos,split[a][b];[a]palettegen[p];[b][p]paletteuse'", "film.gif"},
    {"-af loudnorm=I=-16:TP=-1.5:LRA=11 -c:v copy", "even.mp4"},
};

void judge(benchmark::State& state) {
    // The library may call this function several times for each row; being static, the catalogue
    // is built in the first call only.
    static auto const catalogue = ffmpeg::catalog::build_catalog("ffmpeg");
    static aiselkwin_tests::TemporaryFolder const folder;
    auto const video = folder.file("film.mp4");
    folder.file("logo.png");
    folder.file("film.srt", "1\n00:00:00,000 --> 00:00:02,000\nHello\n");
    auto const& recipe = recipes[state.range(0)];
    state.SetLabel(recipe.arguments);
    for (auto _ : state) {
        auto const arguments = ffmpeg::run::split_arguments(recipe.arguments);
        auto const command = ffmpeg::gate::build_command(*arguments, video, recipe.output, {}, catalogue);
        if (!command) state.SkipWithError(text_of(command.error()).c_str());
    }
}
// Both ends of a dense range are included, hence the minus one: ten rows run as 0 to 9.
BENCHMARK(judge)->DenseRange(0, std::size(recipes) - 1)->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
