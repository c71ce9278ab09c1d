// The file browser with many files: how soon a folder is there, and what a frame costs while it is shown.
//
//     cmake --build --preset release --target files_bench && build/release/files_bench

#include "app/ui/files/files_view.h"
#include "app/ui/look/theme.h"
#include "tests/support/temporary_folder.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <thread>

using namespace AiSelkwin;

namespace {

class Browser {
public:
    explicit Browser(std::int64_t count) {
        setenv("PATH", "", 1); // no ffmpeg: its work on the pictures would be measured too
        for (std::int64_t i = 0; i < count; ++i)
            folder_.file("Film " + std::to_string(i * 7919 % count) + ".mp4");
    }
    void frame() {
        context_.frame({.now = now_ += std::chrono::milliseconds(16), .size = {900, 700}},
                       [this](gui::Ui& ui) {
                           ui::theme::install_tokens(ui.context(), false);
                           files_.take_in();
                           benchmark::DoNotOptimize(files_.show(ui));
                       });
    }
    void open(std::filesystem::path const& folder) {
        files_.go_to_folder(folder);
        while (files_.folder() != folder) {
            std::this_thread::yield();
            files_.take_in();
        }
        frame();
    }
    [[nodiscard]] std::filesystem::path const& films() const { return folder_.path(); }

private:
    aiselkwin_tests::TemporaryFolder folder_;
    gui::Instant now_{};
    gui::Context context_;
    session::Wishes wishes_;
    ui::files::FilesView files_{context_.wake(), wishes_};
};

void reading(benchmark::State& run) {
    Browser browser(run.range(0));
    aiselkwin_tests::TemporaryFolder const elsewhere;
    for (auto _ : run) {
        browser.open(browser.films());
        run.PauseTiming();
        browser.open(elsewhere.path());
        run.ResumeTiming();
    }
}
BENCHMARK(reading)->Arg(100)->Arg(10'000)->UseRealTime()->Unit(benchmark::kMillisecond);

void frame(benchmark::State& run) {
    Browser browser(run.range(0));
    browser.open(browser.films());
    for (int i = 0; i < 500; ++i) // until every picture in view has been asked for
        browser.frame();
    for (auto _ : run)
        browser.frame();
}
BENCHMARK(frame)->Arg(100)->Arg(10'000)->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
