#include "core/base/thread.h"
#include "core/process.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/resource.h>
#include <unistd.h>

namespace aiselkwin_core::process {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

bool is_running(std::int64_t id) {
    std::ifstream stat("/proc/" + std::to_string(id) + "/stat");
    std::string number, name, state;
    return stat >> number >> name >> state && state != "Z";
}

TEST(Process, CapturesWhatAProgramPrints) {
    auto const run = run_program("sh", {"-c", "printf 'ok\\377'; printf noise >&2; exit 3"}, seconds(10));
    ASSERT_TRUE(run);
    EXPECT_EQ(run->stdout_text, "ok\uFFFD");
    EXPECT_FALSE(run->success);
    auto const missing = run_program("/no/such/program", {}, seconds(10));
    ASSERT_FALSE(missing);
    EXPECT_EQ(text_of(missing.error()), "could not start: No such file or directory");
}

TEST(Process, EndsAtTheDeadlineAndWhenCancelled) {
    auto const late = run_program("sleep", {"60"}, milliseconds(50));
    ASSERT_FALSE(late);
    EXPECT_EQ(text_of(late.error()), "did not answer in time");
    CancelFlag flag;
    ASSERT_TRUE(start_thread("canceller", [flag]() mutable { flag.request_stop(); }));
    // Closing its output does not end a program.
    auto const stopped = run_captured({.program = "sh", .arguments = {"-c", "exec >&-; exec sleep 60"}},
                                      seconds(50), flag.get_token());
    ASSERT_FALSE(stopped);
    EXPECT_EQ(text_of(stopped.error()), "was cancelled");
}

TEST(Child, IsTheFirstToEndWhenMemoryRunsOut) {
    EXPECT_EQ(run_program("cat", {"/proc/self/oom_score_adj"}, seconds(10)).value().stdout_text, "1000\n");
}

TEST(Child, IsEndedWithAllThatItStarted) {
    auto child = spawn_child({.program = "sh",
                              .arguments = {"-c", "trap '' TERM; sleep 77 & echo $!; wait"},
                              .output = Stream::Pipe});
    ASSERT_TRUE(child);
    std::array<std::byte, 32> buffer{};
    auto const count = platform::read_some(child->output, buffer);
    ASSERT_TRUE(count);
    auto const grandchild = std::atoll(reinterpret_cast<char const*>(buffer.data()));
    ASSERT_TRUE(is_running(grandchild));
    child->end_and_reap();
    while (is_running(grandchild))
        sched_yield();
    EXPECT_EQ(child->try_wait()->signal(), SIGKILL);
}

TEST(Child, RunsInTheBackgroundWithAChangedEnvironment) {
    setenv("REMOVED", "1", 1);
    auto const run = run_captured({.program = "sh",
                                   .arguments = {"-c", "echo $(nice) $ADDED${REMOVED-none} $PWD"},
                                   .environment = {{"ADDED", "yes"}, {"REMOVED", std::nullopt}},
                                   .folder = "/usr",
                                   .background = true},
                                  seconds(10));
    ASSERT_TRUE(run);
    int const nicer = std::min(getpriority(PRIO_PROCESS, 0) + 10, 19);
    EXPECT_EQ(run->stdout_text, std::to_string(nicer) + " yesnone /usr\n");
}

TEST(Child, WritesNowhereWhenTheProgramHasNoOutput) {
    int const kept = dup(STDOUT_FILENO);
    close(STDOUT_FILENO);
    platform::open_missing_streams();
    auto const missing = std::filesystem::read_symlink("/proc/self/fd/1");
    dup2(kept, STDOUT_FILENO);
    close(kept);
    EXPECT_EQ(missing, "/dev/null");
}

// Not a test: the program that the next test kills. It prints the ids of its children, and of the one that a
// script started for it, and waits.
TEST(Child, DISABLED_ProgramWithThreeChildren) {
    std::vector<Child> children;
    auto script = spawn_child({.program = std::getenv("SCRIPT"), .output = Stream::Null});
    ASSERT_TRUE(script);
    children.push_back(std::move(*script));
    for (int i = 0; i < 2; ++i) {
        auto child = spawn_child({.program = "sleep", .arguments = {"77"}, .output = Stream::Null});
        ASSERT_TRUE(child);
        dprintf(STDERR_FILENO, "%lld\n", static_cast<long long>(child->id()));
        children.push_back(std::move(*child));
    }
    pause();
}

TEST(Child, DoesNotSurviveAProgramThatIsKilled) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const script = folder.file("ffmpeg", "#!/bin/sh\nsleep 77 &\necho $! >&2\nwait\n");
    std::filesystem::permissions(script, std::filesystem::perms::owner_all);
    auto program = spawn_child({.program = "/proc/self/exe",
                                .arguments = {"--gtest_also_run_disabled_tests",
                                              "--gtest_filter=Child.DISABLED_ProgramWithThreeChildren"},
                                .environment = {{"SCRIPT", script}},
                                .output = Stream::Null,
                                .error = Stream::Pipe});
    ASSERT_TRUE(program);
    std::unique_ptr<FILE, decltype(&fclose)> const lines(fdopen(dup(program->error.get()), "r"), fclose);
    long long ids[3] = {};
    for (auto& id : ids) {
        ASSERT_EQ(fscanf(lines.get(), "%lld", &id), 1);
        ASSERT_TRUE(is_running(id));
    }
    kill(static_cast<pid_t>(program->id()), SIGKILL); // it alone, as a crash would
    program->wait();
    auto const deadline = std::chrono::steady_clock::now() + seconds(30);
    for (auto const id : ids)
        while (is_running(id) && std::chrono::steady_clock::now() < deadline)
            sched_yield();
    for (auto const id : ids)
        EXPECT_FALSE(is_running(id));
}

} // namespace
} // namespace aiselkwin_core::process
