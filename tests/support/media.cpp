/*
 * Makes test media with ffmpeg on first request and hands out the path of the finished file
 * afterwards. The three ready-made files are argument lists put together with joined() and passed
 * to media(), which keeps one folder for each pair of name and arguments.
 */
#include "tests/support/media.h"

#include "core/process.h"
#include "tests/support/temporary_folder.h"

#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <utility>

namespace aiselkwin_tests {

namespace {

std::vector<std::string> const test_picture = {"-f", "lavfi", "-i",
                                               "testsrc2=size=320x180:rate=25:duration=2"};
std::vector<std::string> const tone = {"-f", "lavfi", "-i",
                                       "sine=frequency=440:sample_rate=48000:duration=2"};
std::vector<std::string> const h264 = {"-c:v",     "libx264", "-preset", "ultrafast",
                                       "-pix_fmt", "yuv420p", "-g",      "25"};

} // namespace

std::vector<std::string> joined(std::initializer_list<std::vector<std::string>> lists) {
    std::vector<std::string> all;
    for (auto const& list : lists)
        all.insert(all.end(), list.begin(), list.end());
    return all;
}

std::filesystem::path media(std::string const& name, std::vector<std::string> const& arguments) {
    struct File {
        TemporaryFolder folder;
        // A once_flag can be neither copied nor moved, so the map has to build each File in place,
        // as operator[] does.
        std::once_flag made; // several threads may each make another one
    };
    static std::mutex mutex;
    static std::map<std::pair<std::string, std::vector<std::string>>, File> files;
    // The lock covers only the lookup. References into a std::map stay valid while others insert,
    // so ffmpeg can run without the lock: different files are made side by side, and threads that
    // want the same one wait in call_once.
    auto& file = [&]() -> File& {
        std::lock_guard const lock(mutex);
        return files[{name, arguments}];
    }();
    auto const path = file.folder.path() / name;
    std::call_once(file.made, [&] {
        auto const run = aiselkwin_core::process::run_program(
            "ffmpeg", joined({{"-v", "error", "-nostdin", "-y"}, arguments, {path.native()}}),
            std::chrono::minutes(1));
        if (run && run->success) return;
        std::fprintf(stderr, "ffmpeg could not make %s\n", name.c_str());
        // An exception would leave the flag unset, and the next caller would run ffmpeg again.
        std::abort();
    });
    return path;
}

std::filesystem::path small_film() {
    return media("film.mp4", joined({test_picture, tone, h264, {"-c:a", "aac", "-ac", "2", "-shortest"}}));
}

std::filesystem::path silent_film() {
    return media("silent.mp4", joined({test_picture, h264}));
}

std::filesystem::path small_sound() {
    return media("sound.wav", joined({tone, {"-ac", "2"}}));
}

} // namespace aiselkwin_tests
