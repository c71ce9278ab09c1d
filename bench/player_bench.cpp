// What the player adds to ffmpeg's own time, on a 1080p film with a key frame every ten seconds, and how much
// memory a 4K film holds. Each round runs the bare command and the player's pipe in turn, so that a busy
// machine slows both.

#include "core/player/controller.h"
#include "core/player/video_pipe.h"
#include "core/process.h"
#include "tests/support/media.h"

#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <fstream>

namespace {

using namespace aiselkwin_core;
using Clock = std::chrono::steady_clock;

// Compares ffmpeg run bare with the same request read through the player's pipe, once for a whole
// film and once for the first picture after a seek, and then measures the memory held while a 4K
// film plays and pauses. The two comparisons add up seconds for each side over all rounds and hand
// the sums to one report. Both sides build their command from the same request and picture format,
// so the difference is the pipe's own work.
std::filesystem::path film(std::string const& size, int seconds) {
    return aiselkwin_tests::media(
        size + ".mp4", {"-f", "lavfi", "-i", fmt::format("testsrc2=s={}:r=25:d={}", size, seconds), "-c:v",
                        "libx264", "-preset", "veryfast", "-g", "250", "-pix_fmt", "yuv420p"});
}

player::VideoPipeRequest request_for(std::filesystem::path source, std::uint32_t width, std::uint32_t height,
                                     Duration start = {}) {
    return {
        .ffmpeg = "ffmpeg", .source = std::move(source), .start = start, .width = width, .height = height};
}

double seconds_since(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

process::Command bare_command(player::VideoPipeRequest const& request) {
    return {.program = request.ffmpeg,
            .arguments = player::video_pipe::build_command(request, player::PictureFormat::Yuv420p),
            .output = process::Stream::Pipe,
            .error = process::Stream::Null};
}

void report(benchmark::State& state, double bare, double pipe) {
    auto const rounds = static_cast<double>(state.iterations());
    // The sums are in seconds over all rounds: 2.5 s in 5 rounds shows as 500 ms. The ratio needs
    // no such division, as both sums cover the same rounds.
    state.counters["bare_ms"] = bare / rounds * 1000;
    state.counters["pipe_ms"] = pipe / rounds * 1000;
    state.counters["pipe/bare"] = pipe / bare;
}

void whole_film(benchmark::State& state) {
    auto const request = request_for(film("1920x1080", 20), 1920, 1080);
    double bare = 0, pipe = 0;
    for (auto _ : state) {
        auto start = Clock::now();
        auto const command = bare_command(request);
        // The word after the script becomes $0, and the program with its arguments becomes "$@",
        // so nothing needs quoting. Going through cat makes ffmpeg write into a pipe, as it does
        // for the player.
        std::vector<std::string> words{"-c", "\"$@\" | cat >/dev/null", "sh", command.program.native()};
        words.insert(words.end(), command.arguments.begin(), command.arguments.end());
        (void)process::run_program("sh", words, std::chrono::minutes(5));
        bare += seconds_since(start);
        start = Clock::now();
        auto pictures = player::VideoPipe::start(request, player::PictureFormat::Yuv420p);
        int count = 0;
        while (pictures && pictures->wait_for_next())
            ++count;
        pipe += seconds_since(start);
        // 20 seconds at 25 pictures a second.
        if (count != 500) state.SkipWithError("pictures are missing");
    }
    report(state, bare, pipe);
}
BENCHMARK(whole_film)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);

void first_picture_after_a_seek(benchmark::State& state) {
    double bare = 0, pipe = 0;
    std::uint64_t round = 0;
    for (auto _ : state) {
        // Each round seeks elsewhere, at a different distance from the key frame before it: 977
        // ms, 1954 ms and so on to 11,724 ms in the twelfth. The remainder keeps longer runs a
        // second or more before the film's end.
        auto const request =
            request_for(film("1920x1080", 20), 1920, 1080, milliseconds(++round * 977 % 19'000));
        auto start = Clock::now();
        {
            auto child = process::spawn_child(bare_command(request));
            // In yuv420p a picture has one byte of brightness for each pixel and half as much
            // again for colour: 3,110,400 bytes here.
            std::vector<std::byte> picture(1920 * 1080 * 3 / 2);
            for (std::size_t there = 0; child && there < picture.size();)
                there += platform::read_some(child->output, std::span(picture).subspan(there)).value();
            // Taken before the block ends, so that the child's cleanup counts for neither side;
            // the pipe's sum is also taken before its cleanup.
            bare += seconds_since(start);
        }
        start = Clock::now();
        auto pictures = player::VideoPipe::start(request, player::PictureFormat::Yuv420p);
        if (!pictures || !pictures->wait_for_next()) state.SkipWithError("no picture");
        pipe += seconds_since(start);
    }
    report(state, bare, pipe);
}
BENCHMARK(first_picture_after_a_seek)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(12);

double resident_bytes() {
    std::ifstream status("/proc/self/statm");
    // The first two fields of statm are the total and the resident size, counted in pages.
    double all = 0, resident = 0;
    status >> all >> resident;
    return resident * 4096;
}

// In pictures: four in the pipe and one being read, four in the queue and one on screen.
void memory_of_a_4k_film(benchmark::State& state) {
    auto const source = film("3840x2160", 4);
    double playing = 0, paused = 0;
    for (auto _ : state) {
        auto const before = resident_bytes();
        player::PlayerController controller({.ffmpeg = "ffmpeg", .source = source, .duration = seconds(4)});
        auto const start = std::get<player::StartPictures>(controller.start());
        // The pipe begins where the controller says and carries its generation as the tag.
        auto request = request_for(source, 3840, 2160, start.from);
        request.tag = start.generation;
        auto pictures = player::VideoPipe::start(request, player::PictureFormat::Yuv420p);
        (void)controller.play();
        auto now = Clock::time_point();
        // Growth since the round began, in units of one 4K picture: 124,416,000 bytes are ten
        // pictures.
        auto const in_pictures = [&] { return (resident_bytes() - before) / (3840 * 2160 * 1.5); };
        for (int frame = 0; frame < 60; ++frame) {
            while (controller.wants_picture())
                controller.push_frame(*pictures->wait_for_next());
            // The clock is made up, so nothing waits for real time. 60 steps of 40 ms play 2.4 s
            // of the 4 s film, which keeps its end out of reach.
            controller.tick(now += std::chrono::milliseconds(40));
            playing = std::max(playing, in_pictures());
        }
        controller.pause();
        std::this_thread::sleep_for(std::chrono::milliseconds(500)); // the pipe fills up
        paused = std::max(paused, in_pictures());
    }
    state.counters["playing"] = playing;
    state.counters["paused"] = paused;
}
// One round only: memory that the process kept from an earlier one would already be in the
// starting figure and hide the growth.
BENCHMARK(memory_of_a_4k_film)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

} // namespace

BENCHMARK_MAIN();
