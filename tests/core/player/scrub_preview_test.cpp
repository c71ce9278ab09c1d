/*
 * Checks the sheet of small pictures that PlancheWorker makes of a film, and what it leaves in the
 * cache folder. Workers are given a real ffmpeg, none at all, or a shell script in its place that
 * fails, hangs or counts its runs. As ask() takes a new worker each time, whatever one call knows
 * of an earlier one must have come through the cache. The endings of the files there tell whether
 * a film gave a sheet, gave none or took too long.
 */
#include "core/player/scrub_preview.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

namespace aiselkwin_core::player::scrub_preview {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::TemporaryFolder;

// Red for six seconds, then blue for six, with the dates of colour that cameras write.
fs::path two_colours() {
    return aiselkwin_tests::media("two-colours.mp4", {"-f", "lavfi", "-i", "color=c=0x803030:s=64x36:r=5:d=6",
                                                      "-f", "lavfi", "-i", "color=c=0x303080:s=64x36:r=5:d=6",
                                                      "-lavfi", "concat,format=yuv420p", "-g", "5", "-c:v",
                                                      "libx264", "-color_trc", "bt709"});
}

class ScrubPreview : public testing::Test {
protected:
    // The answer of a worker of its own, which knows only what is in the cache.
    std::optional<Planche> ask(fs::path const& ffmpeg, fs::path const& video,
                               Duration duration = seconds(12)) {
        PlancheWorker worker({.ffmpeg = ffmpeg, .cache_folder = cache, .time_limit = limit}, {});
        worker.request(video, duration);
        auto answer = worker.results.receive();
        EXPECT_TRUE(answer && answer->video == video);
        return answer ? std::move(answer->planche) : std::nullopt;
    }
    // The first 32 characters of a name are the film's key and are cut off. The endings form a
    // set, so equal ones of several films would appear once.
    [[nodiscard]] std::string files() const { // their endings
        std::set<std::string> endings;
        for (auto const& entry : fs::directory_iterator(cache))
            endings.insert(entry.path().filename().native().substr(32));
        return testing::PrintToString(endings);
    }
    [[nodiscard]] fs::path cached(char const* ending) const {
        return cache / (*media::thumbs::cache_key(film) + ending);
    }

    TemporaryFolder folder;
    fs::path cache = folder.path() / "data/thumbs";
    fs::path film = folder.file("film.mp4", "not read by anybody");
    fs::path no_ffmpeg = folder.path() / "none";
    // ask() reads this at each call, so a test can shorten it for one film and set it back.
    std::chrono::steady_clock::duration limit = std::chrono::minutes(1);
};

TEST_F(ScrubPreview, ShowsEachPartOfTheFilmAndIsKept) {
    auto const made = ask("ffmpeg", two_colours());
    ASSERT_TRUE(made);
    auto const& [width, height, pixels] = made->picture;
    ASSERT_EQ(std::pair(width, height), std::pair(1600U, 900U));
    struct {
        std::size_t number;
        int red, blue;
    } const cases[] = {{2, 0x80, 0x30}, {45, 0x80, 0x30}, {55, 0x30, 0x80}, {95, 0x30, 0x80}};
    for (auto const& c : cases) {
        // The sheet has ten by ten tiles of 160 by 90 points, four bytes each. Tile 45 is in row
        // 4, column 5, so its middle is at x 880, y 405. It stands for 45 percent of 12 s, or 5.4
        // s, which is still red; tile 55 is at 6.6 s and blue.
        auto const middle = ((c.number / 10 * 90 + 45) * width + c.number % 10 * 160 + 80) * 4;
        EXPECT_NEAR(pixels[middle], c.red, 4) << c.number;
        EXPECT_NEAR(pixels[middle + 2], c.blue, 4) << c.number;
    }
    EXPECT_EQ(files(), R"({ ".sprite2.png" })");

    // With no ffmpeg to start, only the cache can have given this answer.
    EXPECT_TRUE(ask(no_ffmpeg, two_colours()));
    fs::resize_file(made->sheet, 1000);
    EXPECT_FALSE(ask(no_ffmpeg, two_colours())); // a broken sheet is taken again
    EXPECT_TRUE(ask("ffmpeg", two_colours()));
}

TEST_F(ScrubPreview, NeedsNoMoreThanOneKeyFrame) {
    // 60 pictures with up to 1000 between key frames leave a single one, at the beginning.
    auto const one_key = aiselkwin_tests::media(
        "one-key.mp4", {"-f", "lavfi", "-i", "color=c=0x803030:s=64x36:r=5:d=12", "-g", "1000"});
    EXPECT_TRUE(ask("ffmpeg", one_key));
}

TEST_F(ScrubPreview, RemembersFilmsThatGiveNone) {
    // Each run adds an empty line, one byte, so the size of the file is the number of runs. The
    // file is missing until the first run.
    auto const counted = [&](std::string const& script) {
        return folder.program("ffmpeg", "echo >>\"$0.runs\"; " + script);
    };
    auto const runs = [&] { return fs::file_size(folder.path() / "ffmpeg.runs"); };

    // One millisecond short of ten seconds: ffmpeg is not even started.
    EXPECT_FALSE(ask(counted("exit 1"), film, milliseconds(9'999)));
    EXPECT_FALSE(fs::exists(folder.path() / "ffmpeg.runs"));
    EXPECT_FALSE(ask(no_ffmpeg, film)); // which is not the film's fault
    EXPECT_EQ(files(), "{}");

    limit = std::chrono::milliseconds(200);
    EXPECT_FALSE(ask(folder.program("ffmpeg", "exec sleep 60"), film));
    limit = std::chrono::minutes(1);
    // The film that took too long is remembered, so this script does not run.
    EXPECT_FALSE(ask(counted("exit 1"), film));
    EXPECT_FALSE(fs::exists(folder.path() / "ffmpeg.runs"));
    EXPECT_EQ(files(), R"({ ".sprite2.late" })");

    // After two days the mark no longer holds and the film is tried again. An ffmpeg that cannot
    // start must not renew the mark, so its time stays.
    auto const two_days_ago = fs::file_time_type::clock::now() - std::chrono::hours(48);
    fs::last_write_time(cached(".sprite2.late"), two_days_ago);
    EXPECT_FALSE(ask(no_ffmpeg, film));
    EXPECT_EQ(fs::last_write_time(cached(".sprite2.late")), two_days_ago);
    // The first round fails and is remembered as .none; the second is answered from that, which
    // leaves one run.
    for (int i = 0; i < 2; ++i)
        EXPECT_FALSE(ask(counted("exit 1"), film));
    EXPECT_EQ(runs(), 1U);
    EXPECT_THAT(files(), testing::HasSubstr(".sprite2.none"));
}

TEST_F(ScrubPreview, LeavesAFilmForTheNext) {
    auto const started = folder.path() / "ffmpeg.started";
    // Reading a pipe waits for its writer, so the test goes on only when the script has written
    // its output and is running.
    ASSERT_EQ(mkfifo(started.c_str(), 0600), 0);
    // The loop leaves the last argument in output, the file to be made. exec keeps the process
    // number that was reported.
    auto const busy =
        folder.program("ffmpeg", "for output; do :; done; echo >\"$output\"; echo $$ >\"$0.started\"; "
                                 "exec sleep 60");
    PlancheWorker worker({.ffmpeg = busy, .cache_folder = cache}, {});
    worker.request(film, seconds(12));
    auto const id = aiselkwin_tests::read_file(started);
    EXPECT_EQ(files().find(".part-"), files().find('.'));
    worker.request("/no/film.mp4", seconds(12));
    // The first answer is already that of the second film; the film that was dropped gets none.
    // Its unfinished file is gone too.
    auto const answer = worker.results.receive();
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->video, "/no/film.mp4");
    EXPECT_EQ(files(), "{}");
    // An ended process keeps its place in /proc until its parent has waited for it, so this also
    // proves that the worker did.
    EXPECT_FALSE(fs::exists("/proc/" + id.substr(0, id.find('\n'))));
}

} // namespace
} // namespace aiselkwin_core::player::scrub_preview
