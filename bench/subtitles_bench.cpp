// Opening a long subtitle file, against ffmpeg opening the same one. The second benchmark reports "share":
// our time as a part of ffmpeg's, which should stay below a tenth.

#include "core/process.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/ops.h"
#include "tests/support/temporary_folder.h"

#include <benchmark/benchmark.h>
#include <fmt/format.h>

using namespace aiselkwin_core;

namespace {

constexpr std::uint64_t cue_count = 100'000;

std::filesystem::path long_file() {
    static aiselkwin_tests::TemporaryFolder const folder;
    static auto const path = [] {
        subtitles::SubtitleDocument document;
        for (std::uint64_t i = 0; i < cue_count; ++i)
            document.cues.push_back(
                {.text = fmt::format("Voilà what cue {} says,\nand <i>its</i> second line", i),
                 .start_ms = i * 2000,
                 .end_ms = i * 2000 + 1800});
        return folder.file("long.srt", subtitles::formats::write_text(document));
    }();
    return path;
}

void read_ours() {
    auto const loaded = subtitles::ops::load(long_file());
    if (!loaded || loaded->document.cues.size() != cue_count) std::abort();
}

// Without an output ffmpeg stops once it knows the file, and says so with its exit code.
void read_ffmpeg() {
    auto const run = process::run_program("ffmpeg", {"-hide_banner", "-nostdin", "-i", long_file()},
                                          std::chrono::minutes(1));
    if (!run) std::abort();
}

double seconds_of(void (*action)()) {
    auto const start = std::chrono::steady_clock::now();
    action();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void load_subtitles(benchmark::State& state) {
    long_file();
    for (auto _ : state)
        read_ours();
}
BENCHMARK(load_subtitles)->Unit(benchmark::kMillisecond);

// Both in turn, so that a busy machine slows both.
void load_subtitles_against_ffmpeg(benchmark::State& state) {
    long_file();
    double ours = 0, theirs = 0;
    for (auto _ : state) {
        ours += seconds_of(read_ours);
        theirs += seconds_of(read_ffmpeg);
    }
    state.counters["share"] = ours / theirs;
}
BENCHMARK(load_subtitles_against_ffmpeg)->Unit(benchmark::kMillisecond)->Iterations(5);

} // namespace

BENCHMARK_MAIN();
