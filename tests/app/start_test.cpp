/*
 * Checks how a start of the program is understood and how a second start reaches the copy that
 * already runs. The command line becomes either one command or an error text. For a running copy,
 * a lock in a folder decides who is first; its InstanceGuard takes the lock over and listens, and
 * send_to_running passes it a command as a message that begins with a token. The instance tests
 * that need a lock each use a temporary folder of their own, so they do not meet.
 */
#include "app/command_line.h"
#include "app/instance.h"
#include "core/base/result.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace AiSelkwin {
namespace {

namespace core = aiselkwin_core;

std::expected<command_line::CommandLine, command_line::UsageError> parse(std::vector<char const*> arguments) {
    return command_line::parse(arguments);
}

// A usage error becomes a default RunWindow, which has no video, so a test that expects one fails
// at its comparison. Arguments that yield another command make std::get throw.
command_line::RunWindow window(std::vector<char const*> arguments) {
    auto const result = parse(std::move(arguments));
    return result ? std::get<command_line::RunWindow>(*result) : command_line::RunWindow{};
}

TEST(CommandLine, NamesTheVideo) {
    // Of several bare paths the first counts, but of several --open the last.
    EXPECT_EQ(window({"a.mp4", "b.mp4"}).video, "a.mp4");
    EXPECT_EQ(window({"--open", "a.mp4", "--open", "b.mp4"}).video, "b.mp4");
    // After --, and as the value of --open, a word that looks like an option is still a path.
    EXPECT_EQ(window({"--", "--quit"}).video, "--quit");
    EXPECT_EQ(window({"--open", "--quit"}).video, "--quit");
    // The byte FF is never valid in UTF-8; file names may hold such bytes, so the path must come
    // through unchanged.
    EXPECT_EQ(window({"bad\xFF.mp4"}).video, "bad\xFF.mp4");
    EXPECT_EQ(window({}).video, std::nullopt);
    // --version settles the command, so the unknown option after it is no error.
    EXPECT_TRUE(std::holds_alternative<command_line::PrintVersion>(*parse({"--version", "--nonsense"})));
}

TEST(CommandLine, SaysWhatIsWrong) {
    struct {
        std::vector<char const*> arguments;
        char const* error;
    } const cases[] = {
        {{"--theme"}, "--theme needs a theme name"},
        {{"--theme", "Pearl"}, "unknown theme « Pearl », known themes: pearl, graphite"},
        {{"--script", "playing", "--screenshot-dir", "d"}, "the scenario « playing » needs --open <video>"},
        {{"--script", "smoke"}, "--script needs --screenshot-dir <folder>"},
        {{"--screenshot-dir", "d"}, "--screenshot-dir is only meaningful with --script"},
        {{"a.mp4", "--open", "b.mp4"}, "--open was given after a bare video path, only one video may open"},
        {{"--open", "b.mp4", "a.mp4"},
         "a bare video path and --open <video> were both given, only one video may open"},
    };
    // The assertion on the result has to come first, because error() may only be read when there
    // is no value.
    for (auto const& c : cases) {
        auto const result = parse(c.arguments);
        ASSERT_FALSE(result) << c.error;
        EXPECT_EQ(result.error().text, c.error);
    }
}

TEST(Instance, TakesOnlyWellFormedMessagesWithItsToken) {
    std::string const token(32, 'a');
    // Puts the token and a space before the command and turns the outcome into a string, so that
    // the cases below are one line each. A refused message reads "ignored".
    auto const video = [&](std::string_view command) -> std::string {
        auto const parsed = instance::parse_message(token + ' ' + std::string(command), token);
        if (!parsed) return "ignored";
        return core::match(
            *parsed, [](Show) { return std::string("show"); }, [](Quit) { return std::string("quit"); },
            [](Open const& open) { return open.video.native(); });
    };
    EXPECT_EQ(video("show"), "show");
    EXPECT_EQ(video("quit\n"), "quit");
    // One line feed may end a message, but a carriage return before it spoils the command.
    EXPECT_EQ(video("show\r\n"), "ignored");
    // The digits may be of either case: 2f 61 C3 A9 are the bytes of "/aé" in UTF-8.
    EXPECT_EQ(video("openhex 2f61C3A9\n"), "/aé");
    EXPECT_EQ(video("open /a b\n"), "/a b");
    // In turn: an odd number of digits, no digits, a zero byte within the path, a relative path in
    // hex, a relative path as text, no path, no command.
    for (char const* const bad :
         {"openhex 2f6", "openhex ", "openhex 2f00", "openhex 61", "open a.mp4", "open ", ""})
        EXPECT_EQ(video(bad), "ignored") << bad;
    // A token one letter short must not pass as a beginning of the right one, nor one that differs
    // only in its last letter.
    EXPECT_FALSE(instance::parse_message(std::string(31, 'a') + " show", token));
    EXPECT_FALSE(instance::parse_message(std::string(31, 'a') + "b show", token));
}

TEST(Instance, ACopyThatEndsIsNoLongerHeardButKeepsTheLock) {
    aiselkwin_tests::TemporaryFolder const folder;
    instance::InstanceGuard guard(instance::acquire_lock(folder.path()).value(), {});
    EXPECT_TRUE(instance::send_to_running(folder.path(), Show{}));
    // Only the listening ends here. The guard still owns the lock, so another copy cannot take the
    // folder while this one finishes.
    guard.stop_listening();
    EXPECT_FALSE(instance::send_to_running(folder.path(), Show{})) << "nobody would show a window";
    EXPECT_EQ(instance::lock_is_held(folder.path()), core::platform::FileLock::Probe::Held);
}

TEST(Instance, TheSecondCopyHandsItsVideoOver) {
    aiselkwin_tests::TemporaryFolder const folder;
    // In a folder that was never locked the probe fails; it says Free only once a lock was taken
    // and given back, as at the end of this test.
    EXPECT_EQ(instance::lock_is_held(folder.path()), core::platform::FileLock::Probe::Failed);
    {
        auto lock = instance::acquire_lock(folder.path());
        ASSERT_TRUE(lock);
        auto const second = instance::acquire_lock(folder.path());
        ASSERT_FALSE(second);
        EXPECT_TRUE(std::holds_alternative<instance::AnotherCopyRuns>(second.error()));

        // The guard takes the lock over and frees it when this block ends, which the checks after
        // the block rely on.
        instance::InstanceGuard guard(std::move(*lock), {});
        ASSERT_FALSE(guard.error);
        EXPECT_EQ(instance::lock_is_held(folder.path()), core::platform::FileLock::Probe::Held);
        EXPECT_EQ(std::filesystem::status(folder.path() / "instance.port").permissions(),
                  std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
        // An accented name, a line feed, which elsewhere ends a message, and bytes that are not
        // UTF-8 must arrive exactly as they were sent.
        for (auto const* const video :
             {"/videos/été.mp4", "/videos/two\nlines.mp4", "/videos/\xE9t\xE9.mp4"}) {
            ASSERT_TRUE(instance::send_to_running(folder.path(), Open{video}));
            auto const command = guard.commands.receive();
            ASSERT_TRUE(command);
            EXPECT_EQ(std::get<Open>(*command).video, video);
        }
    }
    EXPECT_EQ(instance::lock_is_held(folder.path()), core::platform::FileLock::Probe::Free);
    EXPECT_FALSE(instance::send_to_running(folder.path(), Show{}));
}

} // namespace
} // namespace AiSelkwin
