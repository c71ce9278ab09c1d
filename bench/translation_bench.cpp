// A film of 1,500 cues, translated by a model on this machine that answers at once. "own" is the time that a
// user waits beside the model's own: it should stay below a second. "memory" is what the peak grew by, in
// bytes. Both still hold the test server's part.

#include "core/jobs/translation.h"
#include "core/subtitles/ops.h"
#include "tests/support/provider_server.h"
#include "tests/support/temporary_folder.h"

#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <nlohmann/json.hpp>
#include <sstream>
#include <sys/resource.h>

using namespace aiselkwin_core;
using Clock = std::chrono::steady_clock;

namespace {

// Translates a generated subtitle file again and again through a real translation job, with a test
// server playing the model. The server's callback adds up the time spent on making answers, which
// is later taken off the total to leave the job's own share. After each round, with the clock
// stopped, the output is compared with the input cue by cue and then removed.
constexpr std::size_t cue_count = 1500;

std::string film_subtitles() {
    std::string text;
    // A cue starts every four seconds, so 15 fill a minute and 900 an hour: cue 901 starts at
    // 01:00:04,040. Each lasts 920 ms.
    for (std::size_t i = 1; i <= cue_count; ++i)
        text += fmt::format("{0}\n{1:02}:{2:02}:{3:02},040 --> {1:02}:{2:02}:{3:02},960\n"
                            "<i>What cue {0} says,</i>\nand its second line\n\n",
                            i, i / 900, i / 15 % 60, i % 15 * 4);
    return text;
}

// One word of each line in French is as good as all of them here.
aiselkwin_tests::ModelAnswer translate(Json const& request) {
    aiselkwin_tests::ModelAnswer answer;
    std::istringstream lines(request["messages"][1]["content"].get<std::string>());
    for (std::string line; std::getline(lines, line);) {
        // Lines that begin with # get no answer; the others go back in their order, each as a
        // piece of its own.
        if (line.starts_with('#')) continue;
        if (auto const at = line.find("says"); at != std::string::npos) line.replace(at, 4, "raconte");
        answer.text.push_back(line + "\n");
    }
    return answer;
}

long peak_memory() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    // Linux gives this peak in kibibytes.
    return usage.ru_maxrss * 1024;
}

void check(std::filesystem::path const& input, std::filesystem::path const& output) {
    auto const before = subtitles::ops::load(input).value().document.cues;
    auto const after = subtitles::ops::load(output).value().document.cues;
    if (before.size() != cue_count || after.size() != cue_count) std::abort();
    // Times must be untouched and both lines of the text must be there with their tags. The texts
    // count from one, the index from zero.
    for (std::size_t i = 0; i < cue_count; ++i)
        if (after[i].start_ms != before[i].start_ms || after[i].end_ms != before[i].end_ms ||
            after[i].text != fmt::format("<i>What cue {} raconte,</i>\nand its second line", i + 1))
            std::abort();
}

void translate_a_film(benchmark::State& state) {
    aiselkwin_tests::TemporaryFolder const folder;
    aiselkwin_tests::ProviderServer server;
    Clock::duration model{};
    server.play([&](Json const& request) {
        auto const start = Clock::now();
        auto answer = translate(request);
        // Only the making of the answer counts as the model's time; parsing the request and
        // sending the reply stay in the job's share.
        model += Clock::now() - start;
        return answer;
    });
    auto const input = folder.file("film.srt", film_subtitles());
    auto const memory = peak_memory();
    Clock::duration all{};
    for (auto _ : state) {
        auto const start = Clock::now();
        auto job = chat::translation::start_job({.input = input, .target_language = "fr"},
                                                {.entry = providers::catalog::entry_by_id("lmstudio"),
                                                 .model = "model-1",
                                                 .server_address = server.provider("lmstudio").base_url});
        // Blocks until the job delivers its result, so the measured time spans the whole
        // translation.
        auto const result = job.results.receive();
        all += Clock::now() - start;
        // A result that carries a detail counts as a failure even if it has an output.
        if (!result || !result->output || result->detail) std::abort();
        state.PauseTiming();
        check(input, *result->output);
        std::filesystem::remove(*result->output);
        state.ResumeTiming();
    }
    state.counters["own"] =
        std::chrono::duration<double>(all - model).count() / static_cast<double>(state.iterations());
    // A peak never falls, so this covers all rounds together, the loading in check included.
    state.counters["memory"] = static_cast<double>(peak_memory() - memory);
}
BENCHMARK(translate_a_film)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
