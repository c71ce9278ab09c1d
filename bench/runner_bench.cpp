// What the runner adds to a re-encode: the same ffmpeg command through it and alone, in turn. The processor's
// time tells more than the clock on a machine that has other work too.

#include "core/ffmpeg/run/runner.h"
#include "core/process.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <fmt/format.h>
#include <sys/resource.h>

namespace {

using namespace aiselkwin_core;
using Clock = std::chrono::steady_clock;

// Encodes the same film five times through the runner and five times with ffmpeg started directly,
// prints what each round cost, and ends with the runner's extra cost in percent. The runner goes
// first in each round, because its starting event supplies the arguments that the direct run then
// repeats. Output files are removed after each encode, and any failed encode ends the program.
struct Cost {
    double elapsed = 0;
    double processor = 0; // of this program and of ffmpeg
};

double processor_seconds() {
    double total = 0;
    // The figure for children covers only those that have ended and been waited for, so work
    // passed to cost_of must wait for its ffmpeg before it returns.
    for (auto const who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
        rusage usage{};
        getrusage(who, &usage);
        for (auto const& time : {usage.ru_utime, usage.ru_stime})
            total += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    }
    return total;
}

template <class Work> Cost cost_of(Work const& work) {
    auto const start = Clock::now();
    auto const processor = processor_seconds();
    if (!work()) {
        fmt::print(stderr, "ffmpeg failed\n");
        std::exit(1);
    }
    return {std::chrono::duration<double>(Clock::now() - start).count(), processor_seconds() - processor};
}

// Takes a copy, since it sorts by the chosen figure. Of five costs it picks the third; the list
// must not be empty.
double median(std::vector<Cost> costs, double Cost::*figure) {
    std::ranges::sort(costs, {}, figure);
    return costs[costs.size() / 2].*figure;
}

} // namespace

int main() {
    auto const film =
        aiselkwin_tests::media("long.mkv", {"-f", "lavfi", "-i", "testsrc2=s=1280x720:d=20", "-f", "lavfi",
                                            "-i", "sine=d=20", "-c:v", "libx264", "-preset", "ultrafast"});
    aiselkwin_tests::TemporaryFolder const folder;
    ffmpeg::run::PreparedJob const job{
        .command = ffmpeg::run::PlainJob{film, {"-c:v", "libx264", "-preset", "veryfast", "-c:a", "aac"}},
        .ffmpeg = "ffmpeg",
        .output = folder.path() / "out.mp4"};

    std::vector<Cost> through, alone;
    fmt::print("{:>12}{:>14}{:>12}{:>14}\n", "runner s", "processor s", "alone s", "processor s");
    for (int round = 0; round < 5; ++round) {
        std::vector<std::string> arguments;
        // Keeps the arguments that the runner really used, so that the direct run does exactly the
        // same encode.
        ffmpeg::run::JobEvents const events{.starting = [&](auto const& used) { arguments = used; }};
        through.push_back(cost_of([&] { return ffmpeg::run::run_job(job, events, {}).has_value(); }));
        std::filesystem::remove(job.output);
        alone.push_back(cost_of([&] {
            auto child = process::spawn_child({.program = "ffmpeg",
                                               .arguments = arguments,
                                               .output = process::Stream::Null,
                                               .error = process::Stream::Null});
            return child && child->wait().success();
        }));
        // The direct run writes to the path that ends the captured arguments, so that path is
        // removed and not the job's output.
        std::filesystem::remove(arguments.back());
        fmt::print("{:12.3f}{:14.3f}{:12.3f}{:14.3f}\n", through.back().elapsed, through.back().processor,
                   alone.back().elapsed, alone.back().processor);
    }
    auto const added = [&](double Cost::*figure) {
        // Medians of 2.1 s through the runner and 2.0 s alone give +5 %.
        return (median(through, figure) / median(alone, figure) - 1) * 100;
    };
    fmt::print("the runner adds {:+.1f} % of time and {:+.1f} % of processor time (medians)\n",
               added(&Cost::elapsed), added(&Cost::processor));
}
