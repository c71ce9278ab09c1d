/*
 * Runs whole jobs in a temporary folder and looks at the files left there and at the error told.
 * Most use real ffmpeg; where a certain failure is needed, a shell script takes its place. The
 * callbacks in JobEvents let a test step in at a known moment: starting comes after the first look
 * at the output and before the program runs, progress comes while it works. The tests expect an
 * output to appear whole or not at all, earlier files to keep their content, and part files to be
 * gone afterwards.
 */
#include "core/ffmpeg/run/runner.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/ffmpeg/run/verdict.h"
#include "tests/support/failing_call.h"
#include "tests/support/media.h"
#include "tests/support/small_disk.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fmt/ranges.h>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace aiselkwin_core::ffmpeg::run {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::SmallDisk;
using Arguments = std::vector<std::string>;

// Goes on until it is stopped.
Arguments const endless = {"-an", "-vf", "loop=-1:size=25", "-c:v", "libx264", "-preset", "ultrafast"};

class Job : public testing::Test {
protected:
    // Comes first because folder is taken from it.
    aiselkwin_tests::TemporaryFolder temporary;
    fs::path folder = temporary.path();
    fs::path film = aiselkwin_tests::small_film();

    // A job with a single output that did not come through the gate. It runs the ffmpeg found by
    // name; tests put a script in its place by changing that field.
    PreparedJob plain(std::string const& output, Arguments arguments, bool replace_confirmed = false) const {
        return {.command = PlainJob{film, std::move(arguments)},
                .ffmpeg = "ffmpeg",
                .output = folder / output,
                .replace_confirmed = replace_confirmed};
    }

    // A job with numbered outputs. The format of the name decides whether they are pictures of a
    // series or parts of a film, and an unknown ending makes value() throw.
    PreparedJob numbered(std::string const& output, Arguments arguments) const {
        auto const format = allow::formats::output_format(output).value();
        bool const pictures = format.counter == allow::formats::CounterMode::PictureSeries;
        gate::PreparedCommand command{.output_kind = pictures ? gate::OutputKind::PictureSeries
                                                              : gate::OutputKind::Parts,
                                      .input = film,
                                      .output_options = std::move(arguments),
                                      .output = folder / output,
                                      .format = format};
        return progress_context(command, "ffmpeg", {}, false);
    }

    // Everything in the folder, hidden files too: "clip.mp4 notes.txt".
    std::string files() const {
        std::vector<std::string> names;
        for (auto const& entry : fs::directory_iterator(folder))
            names.push_back(entry.path().filename());
        // Sorted, because a directory is listed in no particular order and the tests compare the
        // whole text.
        std::ranges::sort(names);
        return fmt::to_string(fmt::join(names, " "));
    }

    void write(std::string const& name, std::string_view content) const {
        std::ofstream(folder / name) << content;
    }
    std::string read(std::string const& name) const { return aiselkwin_tests::read_file(folder / name); }

    // Writes a shell script to run in place of ffmpeg. Its loop leaves the last argument in $last,
    // which is the file to write. Each call overwrites the script before it, so one job at a time
    // can use it, and its folder "tools" shows up in files().
    fs::path script(std::string const& body) const {
        auto const path = temporary.file("tools/ffmpeg", "#!/bin/sh\nfor last; do :; done\n" + body);
        fs::permissions(path, fs::perms::owner_all);
        return path;
    }
};

template <class T> std::string outcome(std::expected<T, RunError> const& result) {
    return result ? "done" : text_of(result.error());
}

// Finds the child processes by the PPid line in /proc. Entries whose names are no numbers are
// passed over, and a process that ends during the search just has no status left to read.
std::vector<pid_t> own_children() {
    std::vector<pid_t> children;
    for (auto const& entry : fs::directory_iterator("/proc")) {
        auto const id = numbers::parse<pid_t>(entry.path().filename().native());
        std::ifstream status(entry.path() / "status");
        auto const parent = fmt::format("PPid:\t{}", getpid());
        for (std::string line; id && std::getline(status, line);)
            if (line == parent) children.push_back(*id);
    }
    return children;
}

TEST_F(Job, StopsBeforeItsOutputFillsTheDisk) {
    // Mounted over the test folder, so the job sees a disk of 70 MB. Raw pictures in an endless
    // loop would fill it; realtime holds the growth to four times playing speed.
    SmallDisk const disk(folder, "size=70m");
    if (!disk.mounted) GTEST_SKIP() << "only root may make a small disk";
    auto const result = run_job(
        plain("film.mkv", {"-an", "-vf", "loop=-1:size=25,realtime=speed=4", "-c:v", "rawvideo"}), {}, {});
    ASSERT_FALSE(result);
    // The text begins with "stopped:", so the runner ended the job and did not wait for ffmpeg to
    // fail. The room taken so far is given back.
    EXPECT_EQ(std::get<Failed>(result.error()).lines.back(), "stopped: No space left on device");
    EXPECT_EQ(files(), "");
}

TEST_F(Job, GoesOnWhenSomebodyElseTakesMuchRoomAtOnce) {
    SmallDisk const disk(folder, "size=300m");
    if (!disk.mounted) GTEST_SKIP() << "only root may make a small disk";
    DiskWatch watch(folder);
    EXPECT_FALSE(watch.is_filled());
    // 150 of 300 MiB are gone at one stroke, but half the disk is left. With the next 100 only
    // about 50 remain, and that counts as filled.
    write("download", std::string(150 << 20, 'x'));
    EXPECT_FALSE(watch.is_filled());
    write("more", std::string(100 << 20, 'x'));
    EXPECT_TRUE(watch.is_filled());
}

TEST_F(Job, ReplacesAFilmOnlyByAWholeOne) {
    write("film.mp4", "earlier");
    // The last line is where a failure gives its reason; other errors and success come back as
    // outcome tells them.
    auto const last_words = [&](PreparedJob const& job) {
        auto const result = run_job(job, {}, {});
        auto const* const failed = result ? nullptr : std::get_if<Failed>(&result.error());
        return failed ? failed->lines.back() : outcome(result);
    };
    // Skipping 500 seconds leaves nothing of the short film. An empty output must not replace the
    // earlier one, even though replacing was confirmed.
    EXPECT_EQ(last_words(plain("film.mp4", {"-ss", "500"}, true)),
              "the output is empty: the command leaves nothing of its input");

    // Both scripts end with code 0 after writing half a film, so the exit code alone must not
    // count as success. The first names a read error of the input; the second cuts the input from
    // "a film" down to "a" while the job runs.
    auto torn = plain("film.mp4", {}, true);
    auto const source = temporary.file("tools/source.mp4", "a film");
    std::get<PlainJob>(torn.command).input = source;
    auto const pulled = source.native() + ": Input/output error";
    torn.ffmpeg = script("echo half >\"$last\"; echo '" + pulled + "' >&2");
    EXPECT_EQ(last_words(torn), pulled);
    torn.ffmpeg = script("echo half >\"$last\"; echo a >'" + source.native() + "'");
    EXPECT_EQ(last_words(torn), source.native() + ": became shorter while it was read");
    EXPECT_EQ(read("film.mp4"), "earlier");

    auto elsewhere = plain("stick/film.mp4", {});
    auto const stick = folder / "stick";
    fs::create_directory(stick);
    // The script takes away the folder that the output was to go to. The message names the folder,
    // as the file never existed.
    elsewhere.ffmpeg = script("rm -r '" + stick.native() + "'"); // as when it is pulled
    EXPECT_EQ(last_words(elsewhere), stick.native() + ": Input/output error");
    // The input now lies in the folder the script above has removed, so this must come after it.
    auto too_late = plain("sound.wav", {});
    std::get<PlainJob>(too_late.command).input = stick / "film.mp4";
    EXPECT_EQ(last_words(too_late), stick.native() + ": Input/output error");
}

TEST_F(Job, CreatesNothingThatIsNotOnTheDisk) {
    // One output is brought to the disk with fsync, a whole series with syncfs. When that fails,
    // files that look finished must be removed as well.
    struct {
        long call;
        PreparedJob job;
    } const cases[] = {{SYS_fsync, plain("sound.wav", {})},
                       {SYS_syncfs, numbered("shot_%02d.png", {"-frames:v", "2"})}};
    for (auto const& c : cases)
        aiselkwin_tests::with_failing_call({.number = c.call, .error = EIO}, [&] {
            auto const result = run_job(c.job, {}, {});
            ASSERT_FALSE(result);
            EXPECT_EQ(std::get<Failed>(result.error()).lines.back(),
                      "the output did not reach the disk: Input/output error");
            EXPECT_EQ(files(), "");
        });
}

TEST_F(Job, RemovesWhatACrashLeft) {
    // Linux gives out process numbers below 4194304, so no running process can own these names,
    // and whatever made them is gone.
    constexpr char const* gone[] = {"old.part-4194304-0.mp4", "old.part-4194304-1",
                                    ".copied.mp4.4194304.7.tmp"};
    std::string const running = fmt::format("mine.part-{}-0.mp4", getpid());
    // These resemble part files but have to stay: the first carries the number of this very
    // process, the last lacks the second number.
    auto const kept = {running, std::string("holiday.part-2024-1.mp4"),
                       std::string("wedding.part-20240512-1.mp4"), std::string("a.part-4194304.mp4")};
    // Age counts too: new.part below has the same impossible number, but it was written just now
    // and must stay.
    auto const two_days_ago = fs::file_time_type::clock::now() - std::chrono::hours(48);
    auto const make_old = [&](std::string const& name) {
        write(name, "");
        fs::last_write_time(folder / name, two_days_ago);
    };
    std::ranges::for_each(gone, make_old);
    std::ranges::for_each(kept, make_old);
    for (std::string const left : {".old.work-4194304-0", ".old.transcribe-4194304-0"}) {
        // The time is set last, because writing a file into a folder makes the folder new again.
        fs::create_directory(folder / left);
        write(left + "/1.png", "");
        fs::last_write_time(folder / left, two_days_ago);
    }
    write("new.part-4194304-0.mp4", "");
    EXPECT_EQ(outcome(run_job(plain("sound.wav", {}), {}, {})), "done");
    EXPECT_EQ(files(), fmt::format("a.part-4194304.mp4 holiday.part-2024-1.mp4 {} new.part-4194304-0.mp4 "
                                   "sound.wav wedding.part-20240512-1.mp4",
                                   running));
}

// Each job needs more than the 256 KB there are. Some ask to replace an earlier file, the numbered
// ones make several files.
TEST_F(Job, LosesNothingOnAFullDisk) {
    SmallDisk const disk(folder, "size=256k");
    if (!disk.mounted) GTEST_SKIP() << "only root may make a small disk";

    PreparedJob const jobs[] = {
        plain("film.mp4", {"-c:v", "libx264", "-qp", "0"}, true),
        plain("film.mkv", {"-c:v", "libx264", "-b:v", "3M"}, true),
        plain("sound.wav", {}, true), // ffmpeg calls this one a success
        numbered("shot_%03d.png", {}),
        numbered("part_%03d.mkv", {"-c:v", "ffv1", "-segment_time", "1"}),
    };
    for (auto const& job : jobs) {
        auto const name = job.output.filename().native();
        // For the numbered jobs this file bears the pattern itself, percent sign and all. It is
        // none of the series, so it does not stop the job, but it must not be lost either.
        write(name, "earlier");
        auto const result = run_job(job, {}, {});
        EXPECT_TRUE(!result && std::holds_alternative<Failed>(result.error())) << name << outcome(result);
        EXPECT_TRUE(read(name) == "earlier") << name; // the new one would be long to print
        EXPECT_EQ(files(), name);
        // Makes room, and lets files() show just the one name in the next round.
        fs::remove(folder / name);
    }
}

TEST_F(Job, LosesNothingWhenFfmpegIsKilled) {
    write("film.mp4", "earlier");
    // Kills ffmpeg in the middle of its work; the endless film makes sure that it is still
    // running. SIGKILL is what the kernel sends when memory runs out, so the job reports just
    // that.
    JobEvents const kill_at_work{.progress = [](auto const&) {
        for (auto const child : own_children())
            kill(child, SIGKILL);
    }};
    EXPECT_EQ(outcome(run_job(plain("film.mp4", endless, true), kill_at_work, {})), text_of(OutOfMemory{}));
    EXPECT_EQ(files(), "film.mp4");
    EXPECT_EQ(read("film.mp4"), "earlier");
}

TEST_F(Job, LeavesAloneWhatSomebodyElseMade) {
    auto const meanwhile = [&](std::string const& name) {
        // The file appears after the runner has found the name free, which leaves only the final
        // move to notice it. The name is captured by value, as the callback is called when this
        // lambda has long returned.
        return JobEvents{.starting = [=, this](auto const&) { write(name, "theirs"); }};
    };
    auto const appeared = text_of(OutputAppeared{});
    EXPECT_EQ(outcome(run_job(plain("sound.wav", {}), meanwhile("sound.wav"), {})), appeared);
    // The third of five pictures is taken, and then none of the others may stay: a series arrives
    // complete or not at all.
    EXPECT_EQ(outcome(run_job(numbered("shot_%02d.png", {"-frames:v", "5"}), meanwhile("shot_03.png"), {})),
              appeared);
    EXPECT_EQ(files(), "shot_03.png sound.wav");
    EXPECT_EQ(read("sound.wav") + read("shot_03.png"), "theirstheirs");
}

TEST_F(Job, RefusesAnExistingOutputBeforeItStarts) {
    write("film.mp4", "earlier");
    // A link that leads nowhere still occupies the name, though fs::exists, which follows links,
    // would call it free.
    fs::create_symlink("nowhere", folder / "link.mp4");
    // With -start_number 7 the series begins at shot_007.png, which is free. Looking at the first
    // name alone would miss the file.
    write("shot_008.png", "earlier"); // the second of its series
    write("part_00.mp4", "earlier");
    auto const before = files();
    // Fails the test if a job gets as far as starting ffmpeg.
    JobEvents const never{.starting = [](auto const&) { FAIL(); }};
    for (auto const& job :
         {plain("film.mp4", {}), plain("link.mp4", {}), numbered("shot_%03d.png", {"-start_number", "7"}),
          numbered("part_%02d.mp4", {"-segment_time", "1"})})
        EXPECT_EQ(outcome(run_job(job, never, {})), text_of(OutputExists{})) << job.output;
    EXPECT_EQ(files(), before);
}

TEST_F(Job, ReplacesAFileThatIsOpenElsewhere) {
    write("sound.wav", "earlier");
    // Opened before the run and read after it. It must still give the earlier content, which holds
    // when the new file takes over the name and fails when the old one is written over.
    std::ifstream reader(folder / "sound.wav");
    EXPECT_EQ(outcome(run_job(plain("sound.wav", {}, true), {}, {})), "done");
    std::string still_read;
    reader >> still_read;
    EXPECT_EQ(still_read, "earlier");
    EXPECT_EQ(read("sound.wav").substr(0, 4), "RIFF");
    EXPECT_EQ(files(), "sound.wav");
}

TEST_F(Job, PutsNumberedFilesBesideEachOther) {
    auto const pictures = run_job(numbered("shot_%02d.jpg", {"-frames:v", "3"}), {}, {});
    // Pictures are counted from 1 and parts from 0, and the paths are returned in that order.
    EXPECT_EQ(pictures.value(),
              (std::vector{folder / "shot_01.jpg", folder / "shot_02.jpg", folder / "shot_03.jpg"}));
    EXPECT_EQ(outcome(run_job(numbered("part_%02d.mp4", {"-c", "copy", "-segment_time", "1"}), {}, {})),
              "done");
    EXPECT_EQ(files(), "part_00.mp4 part_01.mp4 shot_01.jpg shot_02.jpg shot_03.jpg");
}

TEST_F(Job, GivesRunsOfOneOutputDifferentNames) {
    std::vector<std::string> targets;
    JobEvents const inner{.starting = [&](auto const& arguments) { targets.push_back(arguments.back()); }};
    // Runs a second job for the same output, from start to end, while the first is about to begin.
    // The inner one gets the name, so the outer one has to report that the output appeared.
    JobEvents const outer{.starting = [&](auto const& arguments) {
        targets.push_back(arguments.back());
        EXPECT_EQ(outcome(run_job(plain("sound.wav", {}), inner, {})), "done");
    }};
    EXPECT_EQ(outcome(run_job(plain("sound.wav", {}), outer, {})), text_of(OutputAppeared{}));
    ASSERT_EQ(targets.size(), 2U);
    // The last argument is the file ffmpeg writes to. With one name for both, the runs would spoil
    // each other's part files.
    EXPECT_NE(targets[0], targets[1]);
    EXPECT_EQ(files(), "sound.wav");
}

TEST_F(Job, StopsWhenAsked) {
    auto stubborn = plain("film.mp4", {});
    // Reports progress once, which sets off the cancelling, and then sleeps for a minute. Ending
    // within 20 seconds shows that it was stopped and not waited for.
    stubborn.ffmpeg = script("echo out_time_us=1\necho partial > \"$last\"\nexec sleep 60\n");
    for (auto const& job : {plain("film.mp4", endless), stubborn}) {
        CancelFlag flag;
        JobEvents const cancel_at_work{.progress = [&](auto const&) { flag.request_stop(); }};
        auto const start = std::chrono::steady_clock::now();
        EXPECT_EQ(outcome(run_job(job, cancel_at_work, flag.get_token())), "ffmpeg was cancelled");
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
        EXPECT_EQ(files(), "tools");
    }
    // A child that has ended but was not waited for would still be listed in /proc, so this finds
    // those too.
    EXPECT_TRUE(own_children().empty());
}

TEST_F(Job, GoesOnInAFolderThatGetsAnotherName) {
    auto const tour = folder / "tour", holiday = folder / "holiday";
    // Renames the upper folder at the first sign of progress; exists() keeps it from being done
    // twice. From then on the paths the job was given lead nowhere.
    JobEvents const rename_at_work{.progress = [&](auto const& update) {
        if (!update.ended && fs::exists(tour)) fs::rename(tour, holiday);
    }};
    // Sets up tour/day with a fresh copy of the film for each run, because the run before has
    // turned it into holiday.
    auto const run = [&](PreparedJob job) {
        fs::remove_all(holiday);
        fs::create_directories(tour / "day");
        fs::copy_file(film, tour / "day/film.mp4");
        match(job.command, [&](auto& command) { command.input = tour / "day/film.mp4"; });
        return run_job(std::move(job), rename_at_work, {});
    };
    auto const count = [&] { return std::distance(fs::directory_iterator(holiday / "day"), {}); };
    // Playing at twice the speed and reporting every 0.05 s leaves time for the renaming while
    // ffmpeg works. A key frame at least every 25 frames gives the parts a place to begin.
    Arguments const slow = {"-vf", "realtime=speed=2", "-stats_period", "0.05", "-g", "25"};

    // The index is put in front when all is written, and each part is opened when the one before it ends.
    auto const whole =
        plain("tour/day/new.mp4", aiselkwin_tests::joined({slow, {"-movflags", "+faststart"}}));
    // The result must name the file where it is now, not where it was asked for. The count of two
    // is the film and the output, so no part file is left.
    EXPECT_EQ(run(whole).value(), std::vector{holiday / "day/new.mp4"});
    EXPECT_TRUE(probe::probe_with_program("ffprobe", holiday / "day/new.mp4", {}));
    EXPECT_EQ(count(), 2);
    auto parts = numbered("tour/day/%01d.mp4", aiselkwin_tests::joined({slow, {"-segment_time", "1"}}));
    EXPECT_EQ(run(parts).value(), (std::vector{holiday / "day/0.mp4", holiday / "day/1.mp4"}));
    EXPECT_EQ(count(), 3);

    // A film is opened anew for each of its passages, and not found any more: what there is so far is no success.
    assemble::Span const passage{{}, seconds(2)};
    // The same passage three times, so the film has to be opened again after the folder got its
    // new name.
    std::get<gate::PreparedCommand>(parts.command).reel = {{}, {passage, passage, passage}, seconds(2)};
    auto const result = run(parts);
    ASSERT_FALSE(result);
    EXPECT_THAT(std::get<Failed>(result.error()).lines,
                testing::Contains(testing::EndsWith("film.mp4: No such file or directory")));
    // Only the copied film is left; what was written before the failure is removed.
    EXPECT_EQ(count(), 1);
}

TEST_F(Job, KeepsTheEndOfWhatFfmpegSaid) {
    auto job = plain("film.mp4", {});
    // Of 600 lines the last 500 are kept, 101 to 600, as the end is where the cause usually
    // stands.
    job.ffmpeg = script("seq 600 >&2\nexit 3\n");
    auto const result = run_job(job, {}, {});
    EXPECT_EQ(outcome(result), "ffmpeg exited with code 3 (500 lines of error output kept)");
    auto const& lines = std::get<Failed>(result.error()).lines;
    EXPECT_EQ(lines.front() + " " + lines.back(), "101 600");

    // The script prints nothing, so the one line kept comes from the runner itself. Code 0 without
    // a file is a failure all the same.
    job.ffmpeg = script("exit 0\n"); // without a file, however it ends
    EXPECT_EQ(outcome(run_job(job, {}, {})), "ffmpeg exited with code 0 (1 lines of error output kept)");
    job.ffmpeg = script("kill -9 $$\n"); // as the kernel does
    EXPECT_EQ(outcome(run_job(job, {}, {})), "not enough memory: the system ended ffmpeg");
    job.ffmpeg = folder / "missing";
    EXPECT_EQ(outcome(run_job(job, {}, {})), "could not start ffmpeg: No such file or directory");
}

TEST_F(Job, RemembersTheSpeedOfALongRun) {
    // Remembered until the process ends: a new name each time.
    auto const encoder = folder.filename().string();
    // The name of the temporary folder serves as that of the encoder. The later -c:v overrides -c
    // copy for the picture, so the speed is noted under this name.
    auto job = plain("film.mp4", {"-c", "copy", "-c:v", encoder, "-c:a", "aac"});
    // The sleep makes the run last a little over three seconds, so that it counts as a long one;
    // the speed is the one reported at its start.
    job.ffmpeg = script("echo speed=2.5x\necho out_time_us=1\necho film > \"$last\"\nexec sleep 3.1\n");
    EXPECT_EQ(outcome(run_job(job, {}, {})), "done");
    EXPECT_EQ(measured_speed(encoder), 2.5);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::run
