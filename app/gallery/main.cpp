// The controls of the program on one page, to look at and to try out after a change:
//     gui-gallery [pearl|graphite] [pixels in a point: 1, 1.5, 2] [measure] [the name of one part]
// It prints how long the first frame took from the start of the process; "measure" draws frames without a
// pause and prints what one costs.

#include "app/gui/application.h"
#include "app/gui/window.h"
#include "page.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <time.h>
#include <unistd.h>

using namespace AiSelkwin;

namespace {

// Since the system started this process, loading of libraries included.
double seconds_since_start() {
    std::ifstream stat("/proc/self/stat");
    std::string field;
    for (int i = 0; i < 22 && stat; i++)
        stat >> field; // the program's name, the second one, holds no space
    timespec now{};
    clock_gettime(CLOCK_BOOTTIME, &now);
    double const started = std::strtod(field.c_str(), nullptr) / static_cast<double>(sysconf(_SC_CLK_TCK));
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9 - started;
}

class Measurement {
public:
    bool add(gui::FrameCost const& cost) { // false when there are enough
        constexpr int warm_up = 30, wanted = 300;
        if (++frames_ > warm_up) {
            views_ += cost.views;
            drawing_ += cost.drawing;
        }
        if (frames_ < warm_up + wanted) return true;
        std::printf("one frame costs %.2f ms in the views and %.2f ms in drawing\n",
                    views_.count() * 1e3 / wanted, drawing_.count() * 1e3 / wanted);
        return false;
    }

private:
    int frames_ = 0;
    gui::Seconds views_{}, drawing_{};
};

} // namespace

int main(int argc, char** argv) {
    gallery::Page page;
    bool measuring = false;
    for (std::string_view const word : std::span(argv, static_cast<std::size_t>(argc)).subspan(1)) {
        if (word == "graphite")
            page.dark = true;
        else if (word == "measure")
            measuring = true;
        else if (std::ranges::count(gallery::parts(), word, &gallery::Part::name) > 0)
            page.alone = word;
        else if (word != "pearl")
            setenv("QT_SCALE_FACTOR", word.data(), 1);
    }

    gui::Application application(argc, argv, "gui-gallery");
    gui::Context context;
    Measurement measurement;
    gui::Window* shown = nullptr;
    bool first = true;
    gui::Window window(context, {.title = "Gallery", .size = {1120, 860}}, [&](gui::Ui& ui) {
        if (first && shown->frames() > 0) {
            std::printf("first frame after %.0f ms\n", seconds_since_start() * 1e3);
            std::fflush(stdout);
            first = false;
        }
        if (first) context.repaint();
        gallery::show(ui, page);
        if (!measuring) return;
        if (measurement.add(shown->cost()))
            context.repaint();
        else
            context.ask(gui::CloseWindow{});
    });
    shown = &window;
    if (auto const started = window.show(); !started) {
        std::fprintf(stderr, "%s\n", to_text(started.error()).c_str());
        return 1;
    }
    return application.run();
}
