/*
 * Checks the handle of a running work, RunningWork, for ffmpeg runs, bare threads and translations
 * alike. A start function returns it at once, and the test then polls, waits, cancels, moves or
 * drops it and reads the result, the progress and the files left on disk. Most tests wait through
 * ended(), which never blocks for longer than a minute.
 */
#include "film_folder.h"

#include "core/ffmpeg/detect.h"
#include "core/jobs/workers.h"
#include "tests/support/one_key.h"
#include "tests/support/provider_server.h"

#include <algorithm>
#include <stdexcept>

namespace aiselkwin_core::jobs {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
// Serves as the limit for waiting and also as the sleep of a body that is meant to be cancelled,
// so a cancel that does nothing cannot pass.
constexpr auto long_enough = std::chrono::seconds(60);

WorkResult ended(RunningWork& work) {
    // The wait gives null when time runs out. A failed result then takes its place, so the
    // caller's comparison fails with "still running" instead of reading through null.
    auto const* const result = work.wait_until(Clock::now() + long_enough);
    return result ? *result : WorkResult{WorkResult::Outcome::Failed, "still running", {}, "", {}, {}};
}

class Work : public FilmFolder {
protected:
    // The length of two seconds is given so that ffmpeg's position can be told as a fraction of
    // the whole. Replacing a file has to be asked for.
    RunningWork run(std::string arguments, std::string output, bool may_replace = false) {
        return start_ffmpeg({.ffmpeg = "ffmpeg",
                             .command = approved(std::move(arguments), std::move(output)),
                             .video_length = seconds(2),
                             .may_replace = may_replace});
    }
};

TEST_F(Work, RunsAnApprovedCommand) {
    auto work = run("-vf scale=160:90", "small.mp4");
    // The callback is for a command that had to be changed before it ran, as the loudness test
    // below shows. A plain scale needs no change.
    work.on_command([](auto const&) { ADD_FAILURE() << "it ran as it was approved"; });
    auto const done = ended(work);
    EXPECT_EQ(done.output, folder.path() / "small.mp4") << done.text;
    EXPECT_EQ(fraction_of(work.progress()), 1);
    EXPECT_EQ(work.poll()->output, done.output) << "the result stays";

    // small.mp4 now exists from the first run. Without may_replace the work must end with a
    // refusal, and with it the same name is accepted.
    auto again = run("-vf scale=160:90", "small.mp4");
    EXPECT_EQ(ended(again).text, "the output file already exists and was not replaced");
    auto replacing = run("-an", "small.mp4", true);
    EXPECT_EQ(ended(replacing).outcome, WorkResult::Outcome::Done);

    // Overwrites the source with text, so ffmpeg itself fails. That is the case in which error
    // lines are kept for a correction, and no output may remain.
    folder.file("film.mp4", "no film any more");
    auto broken = run("-an", "other.mp4");
    auto const failed = ended(broken);
    ASSERT_TRUE(failed.ffmpeg_failure);
    EXPECT_FALSE(failed.ffmpeg_failure->error_lines.empty());
    EXPECT_FALSE(is_there("other.mp4"));
}

TEST_F(Work, StopsWhenItIsCancelledOrDropped) {
    add("other.mp4");
    // Asks for 90000 seconds of video, 25 hours, at x264's slowest preset, so the run cannot end
    // by itself before it is cancelled or dropped.
    auto const endless = "-stream_loop 100000 -i other.mp4 -map 1:v -t 90000 -c:v libx264 -preset placebo";
    auto work = run(endless, "long.mp4");
    EXPECT_EQ(work.poll(), nullptr);
    work.cancel();
    auto const result = ended(work);
    EXPECT_EQ(result.text, "cancelled: ffmpeg was stopped and its partial file removed");
    EXPECT_FALSE(result.ffmpeg_failure) << "nothing to be corrected";
    { auto const dropped = run(endless, "long.mp4"); }
    // Only film.mp4 and other.mp4 may be left. Dropping the handle must therefore have stopped
    // ffmpeg and removed its partial file by the time the block ends.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), fs::directory_iterator()), 2);
}

TEST_F(Work, MeasuresLoudnessBeforeItIsNormalised) {
    // Six seconds of faint noise, far below the target loudness. The fixed seed makes the same
    // sound on each run.
    auto const quiet = aiselkwin_tests::media(
        "quiet.mka", {"-f", "lavfi", "-i", "anoisesrc=a=0.02:d=6:seed=1", "-c:a", "pcm_s16le"});
    auto command = approved("-af loudnorm=I=-23 -ar 48000", "louder.wav");
    command.input = quiet;
    auto work = start_ffmpeg({.ffmpeg = "ffmpeg", .command = command});
    std::vector<std::string> arguments;
    // Keeps the arguments that really ran. They differ from the approved ones because the measured
    // values are known only after a first pass.
    work.on_command([&](std::vector<std::string> run) { arguments = std::move(run); });
    ASSERT_EQ(ended(work).output, folder.path() / "louder.wav");
    auto const graph = std::ranges::find(arguments, "-af");
    ASSERT_NE(graph, arguments.end());
    // The element after "-af" is the filter graph. The approved target must stay in front, with
    // the measurement added behind it.
    EXPECT_TRUE(graph[1].starts_with("loudnorm=I=-23:measured_I=-")) << graph[1];

    auto const heard =
        ffmpeg::detect::run_analysis("ffmpeg", folder.path() / "louder.wav",
                                     {.kind = ffmpeg::detect::AnalysisKind::Loudness}, true, {}, seconds(30));
    ASSERT_TRUE(heard && heard->loudness && heard->loudness->integrated);
    // Measures the finished file afresh: anything from -23.3 to -22.7 passes.
    EXPECT_NEAR(*heard->loudness->integrated, -23, 0.3);
}

TEST(WorkThread, ThatDiesIsAnAnswerToo) {
    // The cancelled text comes from this key, which is why a mere test work reports a cancelled
    // translation below.
    static constexpr WorkKind kind{.name = "test", .cancelled_key = "Translate.Cancelled"};
    auto const start = [](WorkBody body) { return start_work(kind, "test", "", {}, std::move(body)); };
    // The exception must not leave the thread, as that would end the whole process. The waiting
    // side gets a failed result instead.
    auto dying = start([](auto const&, auto const&) { throw std::runtime_error("broken"); });
    EXPECT_EQ(ended(dying).text, "the run's thread ended without an answer");
    // The sleep watches the token, so cancelling ends it early and not after the full minute.
    auto cancelled = start([](auto const&, auto const& token) { sleep_for(long_enough, token); });
    cancelled.cancel();
    EXPECT_EQ(ended(cancelled).text, "the translation was cancelled: nothing was written");

    // The finished result moves along with the handle, and the handle can then take over a new
    // work by assignment.
    auto moved = std::move(cancelled);
    EXPECT_EQ(ended(moved).outcome, WorkResult::Outcome::Failed);
    moved = start([](auto const& messages, auto const&) {
        messages.send(TranscriptionProgress{TranscriptionPhase::Extracting, 0.25});
        // The last progress sent wins and stays after the end: 0.5, not 1, because a result does
        // not raise it.
        messages.send(TranscriptionProgress{TranscriptionPhase::Recognising, 0.5});
        messages.send(created_result(kind, "/v/a.srt"));
    });
    EXPECT_EQ(ended(moved).output, "/v/a.srt");
    EXPECT_EQ(fraction_of(moved.progress()), 0.5);
}

TEST(Translation, IsAWorkLikeTheOthers) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const input = folder.file("film.en.srt", "1\n00:00:00,000 --> 00:00:01,000\nGood evening\n");
    aiselkwin_tests::ProviderServer server;
    // The reply carries the cue's number before the bar, which ties the translated line to cue 1
    // of the input.
    server.answer({.text = {"1|Bonsoir\n"}});
    auto const start = [&] {
        return start_translation({.subtitles = {.input = input, .target_language = "fr"},
                                  .provider = {.entry = providers::catalog::entry_by_id("openai"),
                                               .model = "model-1",
                                               .server_address = server.provider("openai").base_url,
                                               .keys = aiselkwin_tests::one_key("key-1")}});
    };
    auto work = start();
    auto const result = ended(work);
    EXPECT_EQ(result.detail, "1 cue(s)") << result.text;
    // The target language replaces the one in the name: film.en.srt gives film.fr.srt.
    EXPECT_EQ(result.output, folder.path() / "film.fr.srt");
    EXPECT_EQ(fraction_of(work.progress()), 1);

    auto cancelled = start();
    cancelled.cancel();
    EXPECT_EQ(ended(cancelled).text, "the translation was cancelled: nothing was written");
}

} // namespace
} // namespace aiselkwin_core::jobs
