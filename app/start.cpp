/*
 * Decides what one start of the program does and returns its exit code. run parses the command
 * line, then prints the version, asks a running copy to quit, or makes the video's path whole and
 * goes on to run_or_hand_over. There the instance lock decides: whoever gets it runs the window,
 * and whoever does not sends a request to its holder. Both dealings with a running copy repeat in
 * short pauses up to the same time limit.
 */
#include "app/start.h"

#include "app/command_line.h"
#include "app/instance.h"
#include "app/shell/run_window.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/logging.h"
#include "core/paths.h"
#include "core/platform/files.h"
#include "core/version.h"

#include <fmt/format.h>
#include <thread>

namespace AiSelkwin::start {

namespace {

namespace core = aiselkwin_core;
namespace fs = std::filesystem;
using command_line::RunWindow;
using core::platform::FileLock;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr core::log::Logger logger{"AiSelkwin"};
constexpr core::log::Logger instance_logger{"AiSelkwin::instance"};

constexpr auto pause_between_attempts = 300ms;
constexpr auto longest_quit = 10s; // what is unsaved is written first

// Success is judged by the lock and not by the answer: the copy counts as gone once it no longer
// holds the lock.
ExitCode quit_running_copy() {
    auto const data_folder = core::paths::data_folder();
    // Follows `data_folder` without a check, so the test for an empty one must stand before the
    // first call.
    auto const held = [&] { return instance::lock_is_held(*data_folder) == FileLock::Probe::Held; };
    if (!data_folder || !held()) return ExitCode::NothingToQuit;
    auto asked = instance::send_to_running(*data_folder, Quit{});
    if (!asked) instance_logger.warn("the running copy could not be asked to quit ({})", asked.error().text);
    auto const deadline = Clock::now() + longest_quit;
    while (held()) {
        if (Clock::now() >= deadline) {
            complain(fmt::format("the running copy did not quit within {} s", longest_quit.count()));
            return ExitCode::StepFailed;
        }
        // Once the request has arrived, the lock is looked at every 50 ms. Until then the pause is
        // 300 ms and the request is sent again after it.
        std::this_thread::sleep_for(asked ? 50ms : pause_between_attempts);
        if (!asked) asked = instance::send_to_running(*data_folder, Quit{});
    }
    return ExitCode::Success;
}

// The file's path as it counts in every folder. It holds no "..": its folder is shown, and left upwards.
fs::path whole_path(fs::path const& named) {
    // Folding "/a/link/../film.mp4" gives "/a/film.mp4". That is right when `link` is a plain
    // folder, but when it leads to "/b/c", the file meant is "/b/film.mp4". The folded path is
    // therefore taken only if nothing changed or both name the same file.
    auto const absolute = core::path_parts::absolute(named);
    auto folded = core::path_parts::folded(absolute);
    if (core::path_parts::same(absolute, folded) || core::platform::same_file(absolute, folded))
        return folded;
    std::error_code error; // behind a link, ".." is the folder around the one that it leads to
    auto const folder = fs::canonical(absolute.parent_path(), error);
    // Only the folder is resolved; a file that is a link itself keeps its own name. If the folder
    // cannot be resolved, for instance because it does not exist, the absolute path stays as it
    // is.
    return error ? absolute : folder / absolute.filename();
}

// What to ask of the copy that already runs: to open the video, or else just to come forward.
InstanceCommand request_for(RunWindow const& wanted) {
    // Show stands in wherever there is no path that the other process could open.
    if (!wanted.video) return Show{};
    if (wanted.video->is_absolute()) return Open{*wanted.video};
    logger.warn("the file to open has no absolute path, the running copy is only woken");
    return Show{};
}

ExitCode run_or_hand_over(RunWindow const& wanted, shell::ProgramStart const& start) {
    auto const data_folder = core::paths::data_folder();
    // Scripted and measured runs may stand beside the user's own window.
    if (wanted.script || wanted.exit_after_first_frame || !data_folder)
        return shell::run_window(wanted, start, {});
    auto const request = request_for(wanted);
    // A copy that cannot be reached is just starting, or on its way out.
    for (auto const deadline = Clock::now() + longest_quit;;) {
        // Tried anew in each round: if the other copy ends meanwhile, this one gets the lock and
        // opens the window itself.
        auto lock = instance::acquire_lock(*data_folder);
        if (lock) return shell::run_window(wanted, start, std::move(*lock));
        // This error means that the lock could not be used at all, and waiting would not help. The
        // other kind of failure means that another copy holds it, and the loop goes on.
        if (auto const* const error = std::get_if<instance::InstanceError>(&lock.error())) {
            logger.warn("single-instance lock unavailable ({}), starting unguarded", error->text);
            return shell::run_window(wanted, start, {});
        }
        auto const sent = instance::send_to_running(*data_folder, request);
        if (sent) return ExitCode::Success;
        // Looked at after the attempt, so at least one request is sent.
        if (Clock::now() >= deadline) {
            complain(fmt::format("another copy is running but could not be woken ({})", sent.error().text));
            return ExitCode::NoWindow;
        }
        std::this_thread::sleep_for(pause_between_attempts);
    }
}

} // namespace

ExitCode run(int argc, char** argv, Clock::time_point started) {
    // Comes first, so that what the steps below log has a file to go to.
    core::logging::init_log_file(core::program_version);
    // Leaves out the program's name; with an `argc` of 0 the list is empty instead of starting
    // beyond the end.
    std::vector<char const*> const arguments(argv + std::min(argc, 1), argv + argc);
    auto parsed = command_line::parse(arguments);
    if (!parsed) {
        complain(parsed.error().text);
        return ExitCode::BadCommandLine;
    }
    return core::match(
        *parsed,
        [](command_line::PrintVersion) {
            fmt::print("AiSelkwin {}\n", core::program_version);
            return ExitCode::Success;
        },
        [](command_line::QuitRunningCopy) { return quit_running_copy(); },
        [&](RunWindow& wanted) {
            // Must happen in this process: a relative path counts from the folder it was started
            // in, and the running copy may stand in another.
            if (wanted.video) wanted.video = whole_path(*wanted.video);
            return run_or_hand_over(wanted, {argc, argv, started});
        });
}

} // namespace AiSelkwin::start
