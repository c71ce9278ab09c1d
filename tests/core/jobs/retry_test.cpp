/*
 * Checks what becomes of the output of a failed ffmpeg run. Paths in it are masked or made
 * relative to the video's folder, the result goes into a message that asks the model for another
 * command, and a separate function picks a short explanation for the user. The retry tests pass
 * next_retry the attempts made and allowed, and read from its decision whether to try again, to
 * give up or not to retry at all.
 */
#include "core/jobs/retry.h"

#include "core/i18n.h"
#include "core/jobs/retry/mask_paths.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::jobs::retry {
namespace {

TEST(MaskedPaths, KeepTheMessageAroundThem) {
    // A path with spaces has no clear end, so the rows differ in what follows it: a known message,
    // a quote, a bracket, a second path or nothing. Where two messages follow, as in "a.mp4:
    // Invalid argument: Conversion failed!", the first is masked with the path and the last one
    // stays. Fractions, rates and "I/O" contain slashes too and must come through unchanged.
    struct {
        char const *output, *masked;
    } const cases[] = {
        {"/home/ann/a.mp4: No such file or directory", "<path>: No such file or directory"},
        {"/home/ann/My films/a b.mp4: No such file or directory", "<path>: No such file or directory"},
        {"D:\\Other dir\\a.mp4: No such file or directory", "<path>: No such file or directory"},
        {"\\\\server\\share\\a.mp4: Permission denied", "<path>: Permission denied"},
        {"Error opening input file D:\\Other dir\\a.mp4.", "Error opening input file <path>."},
        {"C:\\in.mp4 to D:\\out.mp4", "<path> to <path>"},
        {"/a/in.mp4 and /b/out.mp4", "<path> and <path>"},
        {"Output file (C:\\x\\o.mp4) does not contain any stream",
         "Output file (<path>) does not contain any stream"},
        {"Opening \"/home/ann/a b.ts\": done", "Opening \"<path>\": done"},
        {"Unable to open '/home/ann/it's.srt', skipped", "Unable to open '<path>', skipped"},
        {"[in#0] Error opening input: file:/home/ann/a.mp4: Invalid argument",
         "[in#0] Error opening input: <path>: Invalid argument"},
        {"/home/ann/a.mp4: Invalid argument: Conversion failed!", "<path>: Conversion failed!"},
        {"/home/ann/talk: part 1.mp4", "<path>"},
        {"/home/ann/a.mp4: something new", "<path>: something new"},
        {"subtitles=/home/ann/s.srt: Input/output error", "subtitles=<path>: Input/output error"},
        {"/home/ann/Été 2024.mkv: Is a directory\n/x", "<path>: Is a directory\n<path>"},
        {"frame= 10 fps=0.0 q=-1.0 12/25 // none", "frame= 10 fps=0.0 q=-1.0 12/25 // none"},
        {"a/b ratio 16/9, I/O error", "a/b ratio 16/9, I/O error"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(mask_paths(c.output, {}, {}), c.masked) << c.output;
    // A known path does not prove that the name ends there. " here" may belong to a longer name,
    // so it is masked as well instead of being left in the text.
    EXPECT_EQ(mask_paths("/d/my file here", {}, {"/d/my file"}), "<path>");
    EXPECT_EQ(mask_paths("/d/my file\tnext", "/d/my file", {"/d/my file"}), "<path>");
}

TEST(MaskedPaths, AreRelativeInTheVideosFolder) {
    // Below the folder only the rest of the path is kept, and the folder itself becomes a dot. A
    // slash at the folder's end, or slashes in place of backslashes, make no difference. The root
    // folder shortens nothing, or every absolute path would pass as a relative one.
    struct {
        char const *folder, *output, *masked;
    } const cases[] = {
        {"/home/ann/Videos", "/home/ann/Videos/clip.mp4: Permission denied", "clip.mp4: Permission denied"},
        {"/home/ann/Videos/", "file:/home/ann/Videos/clip.mp4", "clip.mp4"},
        {"/home/ann/Videos", "cannot write to /home/ann/Videos", "cannot write to ."},
        {"/home/ann/Videos", "/home/ann/Music/song.mp3: Permission denied", "<path>: Permission denied"},
        {"C:\\Videos\\", "C:\\Videos\\clip.mp4: Invalid data found when processing input",
         "clip.mp4: Invalid data found when processing input"},
        {"C:\\Videos\\", "C:/Videos/clip.mp4 in C:\\Videos", "clip.mp4 in ."},
        {"/", "/etc/passwd", "<path>"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(mask_output(c.output, c.folder, {}), c.masked) << c.output;
}

// Starts with no attempt made out of three, so a retry is due unless the failure itself rules it
// out. Any other decision gives an empty text, which fails the comparisons below.
std::string turn(RunFailure const& failure, std::string_view command = "-vf scale=1:1") {
    auto const decision = next_retry({0, 3}, failure, command, "/home/ann/Videos");
    auto const* const retry = std::get_if<Retry>(&decision);
    return retry ? retry->text : "";
}

TEST(Retry, TellsTheModelWhatWentWrong) {
    EXPECT_EQ(turn(RunRefused{"-y is not allowed"}, " -y "),
              "The FFmpeg command failed: refused before running: -y is not allowed\nDo not propose the same "
              "command again: change the refused option or explain the problem to the user.\nOriginal: "
              "-y\nSuggest alternative.");
    EXPECT_EQ(
        turn(RunFailed{"ffmpeg exited with code 1",
                       {"/home/ann/Videos/a.mp4: Invalid argument", "Conversion failed!"}}),
        "The FFmpeg command failed: ffmpeg exited with code 1\nffmpeg error output (end):\na.mp4: Invalid "
        "argument\nConversion failed!\nOriginal: -vf scale=1:1\nSuggest alternative.");
    // The language is global to the process. It has to be set back before the next comparison,
    // since the expected texts are English.
    i18n::set_language("fr");
    EXPECT_TRUE(
        turn(RunFailed{"x", {"a riddle"}}).contains("\nName the cause in one sentence, in Français.\n"));
    i18n::set_language("en");

    // "é" takes two bytes in UTF-8, so the line has 2000 characters or 4000 bytes and still fits
    // whole. One more letter in front exceeds the limit: the cut is made at the beginning, because
    // the end is what counts, and an ellipsis marks it.
    std::string line;
    for (int i = 0; i < 2000; ++i)
        line += "é";
    EXPECT_TRUE(turn(RunFailed{"x", {line}}).contains("(end):\n" + line + "\n"));
    EXPECT_TRUE(turn(RunFailed{"x", {"a" + line}}).contains("(end):\n…" + line + "\n"));
}

TEST(Retry, EndsAtItsLimit) {
    RunFailure const failure = RunFailed{"x", {}};
    // With one of two attempts made there is room for another, and the retry carries the new
    // count, 2. With two of two made the answer is GaveUp.
    auto const second = next_retry({1, 2}, failure, "", {});
    ASSERT_TRUE(std::holds_alternative<Retry>(second));
    EXPECT_EQ(std::get<Retry>(second).attempts.made, 2);
    auto const end = next_retry({2, 2}, failure, "", {});
    ASSERT_TRUE(std::holds_alternative<GaveUp>(end));
    EXPECT_EQ(gave_up_notice(std::get<GaveUp>(end).limit),
              "The ffmpeg command still fails: given up after 2 attempts.");
    // A limit of zero means that retries are off, which is not the same as having used them up, so
    // no notice is due.
    EXPECT_TRUE(std::holds_alternative<NoRetry>(next_retry({0, 0}, failure, "", {})));
    // No other command would cure a full or failing disk, so these end without a retry although
    // both attempts are left. The message is recognised behind a prefix too.
    for (auto const* const disk : {"No space left on device", "Input/output error"}) {
        RunFailure const refused = RunFailed{"x", {std::string("av_interleaved_write_frame(): ") + disk}};
        EXPECT_TRUE(std::holds_alternative<NoRetry>(next_retry({0, 2}, refused, "", {}))) << disk;
    }
}

TEST(Retry, ExplainsFailuresByTheirCause) {
    std::vector<std::string> const lines{"out.mp4: Permission denied", "Conversion failed!"};
    EXPECT_EQ(failure_text(lines), i18n::tr("FfmpegError.Permission"));
    std::vector<std::string> const subtitles_in_mp4{
        "Could not write header for output file #0 (incorrect codec parameters ?): Invalid argument"};
    EXPECT_EQ(failure_text(subtitles_in_mp4), i18n::tr("FfmpegError.TrackFormat"));
    // The first two lines would fit a damaged file, but the input/output error among them decides
    // the explanation.
    std::vector<std::string> const from_a_pulled_disk{
        "[mov @ 0x55] error reading header", "a.mp4: Invalid data found when processing input",
        "the output did not reach the disk: Input/output error"};
    EXPECT_EQ(failure_text(from_a_pulled_disk), i18n::tr("FfmpegError.Disconnected"));
    EXPECT_EQ(failure_text(std::vector<std::string>{"a riddle"}), "ffmpeg failed; see Details.");
    ffmpeg::run::Failed const empty{{"Qavg: nan", "the output is empty: the command leaves nothing"}, 0};
    EXPECT_EQ(failure_text(ffmpeg::run::RunError(empty)), i18n::tr("FfmpegError.EmptyOutput"));
    // "Conversion failed!" names no cause, so the general text is used. For a RunError it points
    // to the Command log, for bare lines to Details.
    ffmpeg::run::Failed const in_a_batch{{"a riddle", "Conversion failed!"}, 1};
    EXPECT_EQ(failure_text(ffmpeg::run::RunError(in_a_batch)), "ffmpeg failed; the Command log tells why");
}

} // namespace
} // namespace aiselkwin_core::jobs::retry
