/*
 * Checks the service that makes small pictures and details of media files. A request goes in by
 * path and an answer comes back through a channel; results are kept in a cache folder that several
 * services of one test share. Scripts stand in for ffmpeg and ffprobe where a test needs them to
 * fail, to count their runs or to hang.
 */
#include "core/files.h"
#include "core/media/png.h"
#include "core/media/thumbs.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

namespace aiselkwin_core::media::thumbs {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::TemporaryFolder;

ffmpeg::locate::FfmpegLocation const installed{.ffmpeg = "ffmpeg", .ffprobe = "ffprobe", .version = {}};

class Thumbs : public testing::Test {
protected:
    // With the search switched off, the service knows no other ffmpeg than the one set here, so a
    // broken location cannot be replaced by an installed one.
    PictureService service(ffmpeg::locate::FfmpegLocation const& location) const {
        PictureService made({.cache_folder = cache, .search_allowed = false}, {});
        made.set_ffmpeg_location(location);
        return made;
    }
    // Waits for the next answer, whichever it is, so no other request may be open at the time. If
    // the channel ends without one, the check fails and an empty answer is returned.
    static PictureAnswer ask(PictureService& service, fs::path const& path) {
        service.request_picture(path);
        auto answer = service.answers.receive();
        EXPECT_TRUE(answer && answer->path == path);
        return answer ? *std::move(answer) : PictureAnswer();
    }
    TemporaryFolder folder;
    // Built from folder, so it must be declared after it.
    fs::path cache = folder.path() / "thumbs";
};

TEST_F(Thumbs, AnswerWithPictureAndDetailsAndKeepBoth) {
    auto const film = aiselkwin_tests::small_film();
    auto working = service(installed);
    auto const made = ask(working, film);
    ASSERT_TRUE(made.picture && made.details);
    EXPECT_EQ(details_summary(*made.details), "00:00:02 · 320×180 · h264");
    // Half as wide, but with pixels twice as wide as high, this film is shown at 320 by 180 like
    // the other. Both pictures must therefore be 128 by 72, which is that size divided by 2.5.
    auto const anamorphic = aiselkwin_tests::media(
        "anamorphic.mp4", {"-i", film.native(), "-vf", "scale=160:180,setsar=2", "-frames:v", "9"});
    for (auto const& path : {made.picture, ask(working, anamorphic).picture}) {
        auto const file = files::read_file(path.value());
        ASSERT_TRUE(file);
        auto const picture = png::decode(std::as_bytes(std::span(*file)));
        ASSERT_TRUE(picture);
        EXPECT_EQ(std::pair(picture->width, picture->height), std::pair(128U, 72U));
    }

    // Neither program exists, so this answer can only come from the cache that the first service
    // filled.
    auto broken = service({.ffmpeg = "/none", .ffprobe = "/none", .version = {}});
    auto const kept = ask(broken, film);
    EXPECT_EQ(kept.picture, made.picture);
    EXPECT_EQ(kept.details, made.details);
    fs::path const details = fs::path(*made.picture).replace_extension("json");
    EXPECT_EQ(aiselkwin_tests::read_file(details),
              R"({"duration_ms":2000,"resolution":"320x180","video_codec":"h264"})");
    for (auto const& path : {*made.picture, details}) // the film may be private
        EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    // The duration is a text where a number belongs. The picture file is still there, yet the
    // broken service gives none, because picture and details count only together.
    folder.file(details, R"({"duration_ms":"2000"})"); // with broken details both are made again
    EXPECT_FALSE(ask(broken, film).picture);
    EXPECT_EQ(ask(working, film).details, made.details);

    // Sound has no picture, but that is no failure: its details are still told.
    auto const sound = ask(working, aiselkwin_tests::small_sound());
    EXPECT_FALSE(sound.picture);
    ASSERT_TRUE(sound.details);
    EXPECT_EQ(details_summary(*sound.details), "00:00:02");
    EXPECT_EQ(details_summary({}), "");
}

TEST_F(Thumbs, AreMadeOfPhotosCoversAndSingleFrames) {
    std::vector<std::string> const one_frame{"-i", aiselkwin_tests::small_film().native(), "-frames:v", "1"};
    auto const photo = aiselkwin_tests::media("photo.jpg", one_frame);
    // Takes the sound and the photo as two inputs, maps both and marks the photo as the attached
    // cover, so the song has a video stream that is no film.
    std::vector<std::string> const with_cover{"-i",
                                              aiselkwin_tests::small_sound().native(),
                                              "-i",
                                              photo.native(),
                                              "-map",
                                              "0",
                                              "-map",
                                              "1",
                                              "-disposition:v",
                                              "attached_pic"};
    auto browser = service(installed);
    for (auto const& file :
         {photo, aiselkwin_tests::media("one.mp4", one_frame), aiselkwin_tests::media("one.gif", one_frame),
          aiselkwin_tests::media("song.mp3", with_cover)})
        EXPECT_TRUE(ask(browser, file).picture) << file;
}

TEST_F(Thumbs, TryAFileAgainOnlyWithAnotherFfmpeg) {
    auto const text = folder.file("film.mp4", "no film");
    // Each run adds one line break to a file beside the script and then fails, so the size of that
    // file is the number of runs.
    auto const ffprobe = folder.program("ffprobe", "echo >>\"$0.runs\"; exit 1");
    auto const runs = [&] { return fs::file_size(folder.path() / "ffprobe.runs"); };
    auto browser = service({.ffmpeg = "ffmpeg", .ffprobe = ffprobe, .version = {}});
    for (int i = 0; i < 2; ++i)
        EXPECT_FALSE(ask(browser, text).details);
    // "./ffmpeg" is the same program as "ffmpeg", and a version alone makes no difference, so the
    // failure is remembered: three requests, one run.
    browser.set_ffmpeg_location({{.ffmpeg = "./ffmpeg", .ffprobe = ffprobe, .version = "7"}});
    EXPECT_FALSE(ask(browser, text).details);
    EXPECT_EQ(runs(), 1U);
    // Another ffmpeg may read what the last one could not, so ffprobe runs a second time, though
    // its own path is unchanged.
    browser.set_ffmpeg_location({{.ffmpeg = "other", .ffprobe = ffprobe, .version = {}}});
    EXPECT_FALSE(ask(browser, text).details);
    EXPECT_EQ(runs(), 2U);
    EXPECT_FALSE(ask(browser, folder.path() / "none.mp4").details);
}

// A film is not to blame for a disk that is full, or for an ffmpeg that is just being replaced.
TEST_F(Thumbs, TryAFileAgainWhereFfmpegSaidNothingOfIt) {
    auto const film = aiselkwin_tests::small_film();
    auto browser =
        service({.ffmpeg = folder.path() / "ffmpeg", .ffprobe = folder.path() / "ffprobe", .version = {}});
    EXPECT_FALSE(ask(browser, film).details);
    // The script hands over to the installed program. The service is not told of it, so the next
    // request has to try the path again by itself.
    folder.program("ffprobe", "exec ffprobe \"$@\"");
    auto const probed = ask(browser, film);
    EXPECT_TRUE(probed.details);
    // ffprobe works by now but ffmpeg is still missing. Such a half result must not be kept as
    // final, or the last request would get no picture.
    EXPECT_FALSE(probed.picture);
    folder.program("ffmpeg", "exec ffmpeg \"$@\"");
    EXPECT_TRUE(ask(browser, film).picture);
}

TEST_F(Thumbs, ForgetTheFolderThatWasLeft) {
    auto const started = folder.path() / "ffprobe.started";
    // A pipe makes the two sides meet: the script cannot go on before the test reads, and the test
    // cannot go on before the script writes.
    ASSERT_EQ(mkfifo(started.c_str(), 0600), 0);
    // exec puts sleep in the place of the shell, so stopping the process leaves no child behind.
    auto const busy = folder.program("ffprobe", "echo >\"$0.started\"; exec sleep 60");
    auto const film = aiselkwin_tests::small_film();
    auto browser = service({.ffmpeg = "ffmpeg", .ffprobe = busy, .version = {}});
    browser.request_picture(film);
    aiselkwin_tests::read_file(started); // waits for ffprobe
    browser.clear_pending();
    browser.set_ffmpeg_location(installed);
    EXPECT_TRUE(ask(browser, film).picture); // the file that was given up does not count as unreadable
    // The film was asked for twice but answered once; the request that was cleared must not answer
    // late.
    EXPECT_FALSE(browser.answers.try_receive());
}

} // namespace
} // namespace aiselkwin_core::media::thumbs
