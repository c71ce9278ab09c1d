/*
 * Runs the transcription through ffmpeg's whisper filter, with shell scripts playing ffmpeg. A
 * script notes its arguments, finds the output file in them and writes subtitles, progress or
 * errors there as the test wants. The tests then look at the result, the progress and the files
 * left in the work folder. The last test uses the real ffmpeg to check that escaped values reach a
 * filter unchanged.
 */
#include "core/whisper/ffmpeg_filter.h"

#include "core/process.h"
#include "core/runtime.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace aiselkwin_core::whisper {
namespace {

using namespace aiselkwin_tests;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Plays an ffmpeg that has the filter: notes its arguments, then goes on as the test says, with $heard as the
// file that the filter writes.
constexpr std::string_view listens = R"(
printf '%s\n' "$@" > "$(dirname "$0")/arguments"
heard=$(printf '%s\n' "$@" | sed -n 's/.*destination=\([^:]*\).*/\1/p')
)";
// Numbers start at 0 and texts begin with a space, so the tests can see that the result is
// renumbered from 1 and trimmed.
constexpr std::string_view says_two_lines = R"(
printf 'out_time_us=1000000\nprogress=continue\n'
printf '0\n00:00:00,000 --> 00:00:01,000\n Hello.\n\n1\n00:00:01,000 --> 00:00:02,000\n World.\n\n' > "$heard"
)";

class LocalTranscription : public testing::Test {
protected:
    using Result = std::expected<fs::path, TranscriptionError>;
    // Writes the script as a program called ffmpeg: first the common part that sets $heard, then
    // the lines of the test, which rely on it.
    FfmpegWhisperTranscriber engine(std::string_view script) const {
        return {folder.program("ffmpeg", std::string(listens) + std::string(script)), true};
    }
    Result transcribe(Transcriber const& engine, CancelToken const& token = {}) {
        return engine.transcribe(
            request, [&](auto fraction) { told.push_back(fraction.value_or(-1)); }, token);
    }
    std::string outcome(std::string_view script) {
        auto const result = transcribe(engine(script));
        return result ? read_file(*result) : text_of(result.error());
    }
    // Names what is in the work folder, to show which files a run leaves behind.
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (auto const& entry : fs::directory_iterator(work))
            names.push_back(entry.path().filename());
        return names;
    }

    TemporaryFolder folder;
    // Kept apart from the script and its noted arguments, which lie one folder up and would
    // otherwise be listed as leftovers. The request below creates its sound in here.
    fs::path work = folder.path() / "work";
    // The model's path has a quote, a colon, a space and brackets, characters that ffmpeg would
    // read as its own syntax if they were not escaped.
    TranscriptionRequest request{.media = folder.file("work/audio.wav"),
                                 .model = Installed{find_model("base"), "/models/it's a: [model].bin"},
                                 .language = "en",
                                 .duration = seconds(2)};
    std::vector<double> told;
};

TEST_F(LocalTranscription, WritesWhatTheFilterHeard) {
    EXPECT_EQ(outcome(says_two_lines), "1\n00:00:00,000 --> 00:00:01,000\nHello.\n\n"
                                       "2\n00:00:01,000 --> 00:00:02,000\nWorld.\n");
    EXPECT_THAT(files(), testing::UnorderedElementsAre("audio.wav", "transcript.srt"));
    auto const arguments = read_file(folder.path() / "arguments");
    // The value is read twice, as an option and as part of a filter graph. The quote first becomes
    // \' and then \\\', and the space is treated alike.
    EXPECT_THAT(arguments, HasSubstr("\nwhisper=model=/models/it\\\\\\'s\\\\\\ a"));
    EXPECT_THAT(arguments, HasSubstr(":language=en:"));
    EXPECT_TRUE(arguments.ends_with(":format=srt:queue=30\n-f\nnull\n-\n"));
}

// ffmpeg counts what the filter has taken in: half a minute more than it has listened to.
TEST_F(LocalTranscription, TellsHowMuchItHasListenedTo) {
    // At 120 s, 15 s taken in is less than the half minute of lead, so the share stays at 0, and
    // 60 s gives (60 - 30) / 120 = 0.25. The final 0.75 equals (120 - 30) / 120. A sound of 30 s
    // is no longer than the lead, so no share can be told.
    struct {
        Duration length;
        std::vector<double> expected; // none known: -1
    } const cases[] = {{seconds(120), {0, 0.25, 0.75}}, {seconds(30), {-1, -1, -1}}};
    for (auto const& [length, expected] : cases) {
        request.duration = length;
        told.clear();
        // Cutting at "printf '0" drops the progress line of the shared script and keeps its
        // subtitles, so the times printed here are not mixed with others.
        outcome("printf "
                "'out_time_us=15000000\\nprogress=continue\\nout_time_us=60000000\\nprogress=continue\\n'\n" +
                std::string(says_two_lines.substr(says_two_lines.find("printf '0"))));
        EXPECT_EQ(told, expected);
    }
}

TEST_F(LocalTranscription, SaysWhyThereAreNoSubtitles) {
    // Three ways to have no subtitles give one answer: no file at all, an empty file, and an entry
    // whose text is blank.
    EXPECT_EQ(outcome("true"), "the transcription wrote no subtitles");
    EXPECT_EQ(outcome(": > \"$heard\""), "the transcription wrote no subtitles"); // silence
    EXPECT_EQ(outcome("printf '0\\n00:00:00,000 --> 00:00:01,000\\n \\n\\n' > \"$heard\""),
              "the transcription wrote no subtitles");
    // The exit code outweighs the output: two good lines were written, but a failed run gives no
    // subtitles.
    EXPECT_EQ(outcome(std::string(says_two_lines) + "echo no model >&2; exit 3"),
              "the transcription failed: ffmpeg exited with code 3 (1 lines of error output kept)");
    request.language = "xx";
    EXPECT_THAT(outcome(says_two_lines), HasSubstr("The language \"xx\" is not one Whisper takes"));
    // The language is still "xx" here, yet the answer is about the model, so the model is checked
    // first.
    request.model = Missing{find_model("base"), {}};
    EXPECT_THAT(outcome(says_two_lines), HasSubstr("download it (148 MB) first"));
    // The failed runs above wrote subtitles as well, and none of them may remain beside the sound.
    EXPECT_THAT(files(), testing::ElementsAre("audio.wav"));
}

TEST_F(LocalTranscription, LeavesNothingWhenCancelled) {
    // The script writes its lines and then sleeps, so it has both a file to clean up and a process
    // that will not end by itself in time.
    auto const deaf = engine(std::string(says_two_lines) + "exec sleep 60"); // "q" is answered late
    auto [heard, hearing] = channel<bool>();
    auto task = runtime::spawn_cancellable("transcribe", {}, [&](CancelToken const& token) {
        return deaf.transcribe(
            request, [&](auto) { heard.send(true); }, token);
    });
    // Waits for the first progress, so that the cancelling meets a running program.
    ASSERT_TRUE(hearing.receive());
    task->cancel.request_stop();
    // Ten seconds are far fewer than the script's sixty, so a result in time means that the
    // program was stopped, not waited for.
    auto const result = task->result.receive_for(std::chrono::seconds(10));
    ASSERT_TRUE(result && !*result);
    EXPECT_TRUE(std::holds_alternative<WasCancelled>(result->error()));
    EXPECT_THAT(files(), testing::ElementsAre("audio.wav"));
}

// Another filter that writes a file shows how ffmpeg reads such a value.
TEST(FilterValue, ReachesTheFilterAsItWas) {
    TemporaryFolder const folder;
    // The names mix quotes, backslashes, separators of the filter syntax, and blanks at either
    // end, which a parser would trim if they were not escaped.
    for (std::string const name : {"it's a: [film], \\1; 50%=half", " été\t", "''\\\\"}) {
        auto const path = folder.path() / name;
        // The filter writes to the file it is told, so a file with exactly this name proves that
        // the value was read back unchanged. astats supplies the metadata that it prints.
        auto const filter = "ametadata=mode=print:file=" + escape_value(path.native()) + ":direct=1";
        auto const run =
            process::run_program("ffmpeg",
                                 {"-v", "error", "-i", small_sound(), "-af",
                                  "asetnsamples=n=1024,astats=metadata=1," + filter, "-f", "null", "-"},
                                 std::chrono::seconds(60));
        EXPECT_TRUE(run && run->success && fs::exists(path)) << filter;
    }
}

} // namespace
} // namespace aiselkwin_core::whisper
