/*
 * Checks the log file from the single line up to the change of files. Two tests write through
 * init_log_file into the data folder and read the result there; the two between them open a
 * FileLogger on a temporary folder and watch sizes and names as the file reaches its limit.
 */
#include "core/logging.h"

#include "core/base/thread.h"
#include "core/paths.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace {

using namespace aiselkwin_core;
using aiselkwin_tests::read_file;
using aiselkwin_tests::TemporaryFolder;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

// 5,242,880 bytes; the tests set file sizes right at this edge, so it has to match the limit of
// the logger.
constexpr std::uintmax_t limit = 5 * 1024 * 1024;

TEST(LogFile, HoldsLinesAndPanicsOfAllThreads) {
    logging::init_log_file("1.2.3");
    log::Logger("aiselkwin_core::settings").debug("ours");
    // This line and the next must both be dropped: trace even from our own target, debug from a
    // foreign one. Both texts contain "detail", so one search below covers them.
    log::Logger("aiselkwin_core::settings").trace("too detailed");
    log::Logger("AiSelkwinX").debug("another library's detail");
    log::Logger("AiSelkwinX").info("another library's news");
    // The exception must end in the log and not end the process. Joining first makes sure that its
    // line is written before the file is read.
    start_thread("careless", [] { throw std::runtime_error("it broke"); })->join();

    auto const path = paths::data_folder().value() / "logs" / "AiSelkwin.log";
    auto const text = read_file(path);
    EXPECT_THAT(text, ContainsRegex("^[0-9-]{10} [0-9:]{8}\\.[0-9]{3} ==== AiSelkwin 1\\.2\\.3 started on "
                                    "[a-z]+/[a-z0-9_]+, pid [0-9]+\n"));
    EXPECT_THAT(text, HasSubstr(" DEBUG [aiselkwin_core::settings] ours\n"));
    EXPECT_THAT(text, HasSubstr(" INFO  [AiSelkwinX] another library's news\n"));
    EXPECT_THAT(text, Not(HasSubstr("detail")));
    EXPECT_THAT(text, HasSubstr(" PANIC thread 'careless': it broke\n"));
}

TEST(LogFile, MovesAsideAtItsLimit) {
    TemporaryFolder const folder;
    auto const current = folder.file("AiSelkwin.log");
    for (int number = 1; number <= 4; ++number)
        folder.file("AiSelkwin." + std::to_string(number) + ".log", std::to_string(number));

    // One byte below the limit, opening leaves the file alone. The first message no longer fits,
    // so the file moves to number 1 before that line is written.
    fs::resize_file(current, limit - 1);
    auto logger = logging::FileLogger::open(folder.path());
    ASSERT_TRUE(logger);
    EXPECT_EQ(fs::file_size(current), limit - 1);
    logger->log({.level = log::Level::Info, .target = "t", .message = "first of the next file"});
    logger->log({.level = log::Level::Info, .target = "t", .message = "second"});
    EXPECT_THAT(read_file(current), HasSubstr("first of the next file\n"));
    EXPECT_THAT(read_file(current), HasSubstr("second\n"));
    EXPECT_EQ(fs::file_size(folder.path() / "AiSelkwin.1.log"), limit - 1);
    // Each older file moves up by one: number 2 now holds "1", number 3 holds "2" and number 4
    // holds "3".
    for (int number = 2; number <= 4; ++number)
        EXPECT_EQ(read_file(folder.path() / ("AiSelkwin." + std::to_string(number) + ".log")),
                  std::to_string(number - 1));

    // A file that is already full is moved by opening alone, without a message.
    fs::resize_file(current, limit);
    logger = logging::FileLogger::open(folder.path());
    EXPECT_EQ(fs::file_size(current), 0u);
}

TEST(LogFile, GoesOnInTheOldFileWhenItCannotMove) {
    TemporaryFolder const folder;
    fs::resize_file(folder.file("AiSelkwin.log"), limit - 1);
    // Creates folders with the names of the older logs, each with a file inside, so that no log
    // can be renamed onto them.
    for (int number = 1; number <= 4; ++number)
        folder.file("AiSelkwin." + std::to_string(number) + ".log/in the way");
    auto const logger = logging::FileLogger::open(folder.path());
    logger->log({.level = log::Level::Info, .target = "t", .message = "still here"});
    EXPECT_GT(fs::file_size(folder.path() / "AiSelkwin.log"), limit);
}

TEST(LogFileDeathTest, AnExceptionThatNobodyCatchesIsLoggedWithItsStack) {
    auto const path = paths::data_folder().value() / "logs" / "AiSelkwin.log";
    // The statement runs in a child process, which ends when the exception reaches the noexcept
    // lambda. The log it wrote stays on disk for the parent to read.
    EXPECT_DEATH(
        {
            logging::init_log_file("1.2.3");
            std::function<void()> const careless = [] { throw std::runtime_error("nobody caught this"); };
            [&]() noexcept { careless(); }();
        },
        "nobody caught this");
    EXPECT_THAT(read_file(path), ContainsRegex("PANIC thread '[^']*': nobody caught this\n  .*\n  "));
}

} // namespace
