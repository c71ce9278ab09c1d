// What a frame of the interface costs before anything reaches the graphics card.
//
//     cmake --build --preset release --target gui_bench && build/release/gui_bench

#include "app/gui/list.h"
#include "app/gui/long_text.h"

#include <benchmark/benchmark.h>

using namespace AiSelkwin::gui;

namespace {

// A frame of a list: its cost must not depend on how many rows are out of view.
void list_of_rows(benchmark::State& run) {
    Context context;
    auto const rows = static_cast<std::size_t>(run.range(0));
    std::vector<std::string> names;
    for (std::size_t i = 0; i < rows; i++)
        names.push_back("film " + std::to_string(i) + ".mp4");
    auto const draw = [&](Ui& ui) {
        list(
            ui, ui.rect(), "files", {.name = "Files", .rows = rows, .pitch = 38, .several = true},
            [&](std::size_t i) {
                return ListRow{names[i], names[i]};
            },
            [&](Ui& row, Response const&, std::size_t i) {
                row.painter().text(row.rect().corner(), row.layout(names[i], body(13)), black);
            });
    };
    Instant now{};
    for (auto _ : run)
        context.frame({.now = now += std::chrono::milliseconds(16)}, draw);
}
BENCHMARK(list_of_rows)->Arg(100)->Arg(10'000);

// A text that grows by a word in each frame: what stands already must not be laid out again.
void growing_text(benchmark::State& run) {
    Context context;
    LongText shown;
    std::string text;
    while (text.size() < static_cast<std::size_t>(run.range(0)))
        text += text.size() % 400 < 8 ? "word\n" : "another ";
    Instant now{};
    for (auto _ : run) {
        text += "word ";
        context.frame({.now = now += std::chrono::milliseconds(16)}, [&](Ui& ui) {
            shown.lay_out(context, text, body(14), 300);
            shown.paint(ui.painter(), Point{0, 500 - shown.size().height}, black);
        });
    }
}
BENCHMARK(growing_text)->Arg(500)->Arg(50'000);

void text_laid_out_anew(benchmark::State& run) {
    Context context;
    std::string text;
    while (text.size() < 50'000)
        text += text.size() % 400 < 8 ? "word\n" : "another ";
    float width = 300;
    LongText shown;
    for (auto _ : run)
        shown.lay_out(context, text, body(14), width += 0.25f);
}
BENCHMARK(text_laid_out_anew);

} // namespace

BENCHMARK_MAIN();
