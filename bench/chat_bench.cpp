// A turn in which the model calls tools until the loop ends it: six requests, to a server on this machine
// that answers at once. "per_request" is the time of one, the server's own included; it should stay below ten
// milliseconds.

#include "core/chat/prompt.h"
#include "core/chat/tools/loop.h"
#include "tests/support/provider_server.h"

#include <benchmark/benchmark.h>

using namespace aiselkwin_core;

namespace {

// Times whole turns of the tool loop against a scripted provider server. Each iteration queues the
// server's answers with the clock stopped, then makes a session, builds its system prompt and runs
// one turn, so building the prompt is part of the measured time. The catalogue, server, client and
// refusal set are shared by all iterations, while the session is new each time and carries no
// history over.
void tool_loop(benchmark::State& state) {
    auto const catalog =
        std::make_shared<ffmpeg::catalog::Catalog const>(ffmpeg::catalog::build_catalog("ffmpeg"));
    aiselkwin_tests::ProviderServer server;
    auto const provider = server.provider("openai");
    auto const client = net::client::shared_client().value();
    chat::tools::ToolRefusalSet refusals;
    for (auto _ : state) {
        state.PauseTiming();
        // Every answer holds a tool call, so none of them ends the turn and the loop goes on to
        // its limit.
        for (std::size_t i = 0; i < chat::tools::most_requests; i++)
            server.answer({.text = {"I read ", "the recipe."},
                           .calls = {{"call_1", "recipe", R"({"id":"convert.to_mp4"})"}}});
        state.ResumeTiming();

        chat::session::ChatSession session;
        session.set_system_prompt(
            chat::prompt::build_system_prompt({.video = chat::prompt::VideoFacts{.path = "/videos/film.mp4"},
                                               .catalog = catalog,
                                               .tools_offered = true}));
        auto const outcome =
            chat::tools::run_tool_loop({.session = session,
                                        .refusals = refusals,
                                        .client = client,
                                        .provider = provider,
                                        .model = "model",
                                        .text = "Convert it",
                                        .text_sink = [](std::string_view) {},
                                        .ffmpeg = chat::tools::FfmpegToolContext{"ffmpeg", catalog}});
        // The counter below divides by the full number of requests, so a turn that ended early
        // would falsify it.
        if (!outcome || outcome->steps.size() != chat::tools::most_requests) std::abort();
    }
    // Rate and invert together give seconds per request: 10 turns are 60 requests, and 0.3 s for
    // them shows as 5 ms.
    state.counters["per_request"] =
        benchmark::Counter(static_cast<double>(state.iterations() * chat::tools::most_requests),
                           benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(tool_loop)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
