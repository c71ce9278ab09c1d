// What keeping the catalogue saves: reading it back against asking ffmpeg anew.

#include "core/ffmpeg/catalog.h"
#include "tests/support/temporary_folder.h"

#include <benchmark/benchmark.h>

namespace {

using namespace aiselkwin_core::ffmpeg;

void build(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(catalog::build_catalog("/usr/bin/ffmpeg"));
}
// Measured by the clock on the wall, because time spent in another process, such as ffmpeg, isn't
// in this one's processor time.
BENCHMARK(build)->Unit(benchmark::kMillisecond)->UseRealTime();

void read_back(benchmark::State& state) {
    aiselkwin_tests::TemporaryFolder const cache;
    // Fills the new folder before the timing starts, so that the loop measures reading back and
    // not the first build.
    catalog::load_or_build("/usr/bin/ffmpeg", cache.path());
    for (auto _ : state)
        benchmark::DoNotOptimize(catalog::load_or_build("/usr/bin/ffmpeg", cache.path()));
}
BENCHMARK(read_back)->Unit(benchmark::kMillisecond)->UseRealTime();

void look_up_a_missing_option(benchmark::State& state) {
    // Built once outside the loop, so that only the lookup is timed.
    auto const known = catalog::build_catalog("/usr/bin/ffmpeg");
    for (auto _ : state)
        benchmark::DoNotOptimize(known.option_takes_value("-nothing"));
}
BENCHMARK(look_up_a_missing_option)->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
