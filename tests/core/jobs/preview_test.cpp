/*
 * Runs make_preview on approved commands and checks the file it yields, how long that file plays
 * and how long its folder lives, then the error texts for commands that leave nothing to show. A
 * second test gives remove_stale_previews a base folder with names built from a process that has
 * ended and from this one, and checks which of them go.
 */
#include "film_folder.h"

#include "core/ffmpeg/probe.h"
#include "core/jobs/preview.h"

#include <sys/wait.h>
#include <unistd.h>

namespace aiselkwin_core::jobs::preview {
namespace {

namespace fs = std::filesystem;

class PreviewRun : public FilmFolder {
protected:
    std::expected<Preview, std::string> preview(std::string arguments, std::string output) const {
        return make_preview(approved(std::move(arguments), std::move(output)), "ffmpeg", {});
    }
};

TEST_F(PreviewRun, ShowsTheBeginningOfTheOutput) {
    // The 15 seconds asked for come out as 5, while 0.4 seconds stay as they are. A length of 0
    // marks the picture, whose duration is not probed.
    struct {
        char const *arguments, *output, *file;
        double length;
    } const cases[] = {
        {"-stream_loop 9 -i other.mp4 -map 1 -t 15", "my.clip.mkv", "preview.mkv", 5},
        {"-ss 1 -t 0.4", "out.mp4", "preview.mp4", 0.4},
        {"-r 5", "frame_%04d.png", "preview_001.png", 0},
    };
    add("other.mp4");
    for (auto const& c : cases) {
        auto shown = preview(c.arguments, c.output);
        ASSERT_TRUE(shown) << shown.error();
        EXPECT_EQ(shown->file.filename(), c.file);
        if (c.length > 0) {
            EXPECT_NEAR(ffmpeg::probe::probe_media_info("ffprobe", shown->file)->duration.seconds(), c.length,
                        0.1);
        }
        EXPECT_FALSE(is_there(c.output));
        auto const place = shown->folder.path();
        // Overwriting the result destroys the Preview in it, and its folder must go with it. The
        // path is copied out before that, since the Preview can no longer be asked afterwards.
        shown = std::unexpected("closed");
        EXPECT_FALSE(fs::exists(place));
    }
    EXPECT_EQ(preview("-c copy", "out.mp4").error(),
              "This command copies its streams: it is already instant.");
    EXPECT_EQ(preview("-ss 90 -frames:v 1", "still.png").error(), "ffmpeg wrote no preview: nothing to show");
    CancelFlag flag;
    flag.request_stop();
    auto const endless = folder.program("ffmpeg", "exec sleep 60"); // a preview that is there would win
    EXPECT_EQ(make_preview(approved("-an", "out.mp4"), endless, flag.get_token()).error(),
              "the preview was cancelled: nothing to show");
}

TEST(PreviewFolders, OfDeadProcessesAreRemoved) {
    aiselkwin_tests::TemporaryFolder const base;
    auto const dead = fork();
    if (dead == 0) _exit(0);
    // An ended child keeps its process id until it is waited for, so only from here on does the id
    // belong to no process.
    waitpid(dead, nullptr, 0);
    auto const name = std::to_string(dead);
    // Each name misses one condition: the process still lives, the number after the dash is
    // absent, the dash is absent, or the front is no number. Process 1 is normally there as well.
    std::vector<std::string> const kept{std::to_string(getpid()) + "-0", name + "-", name, "abc-4", "1-2"};
    for (auto const& folder : kept)
        base.file(folder + "/preview.mp4");
    base.file(name + "-4/preview.mp4");
    base.file(name + "-5");
    remove_stale_previews(base.path());
    EXPECT_FALSE(fs::exists(base.path() / (name + "-4")));
    EXPECT_TRUE(fs::exists(base.path() / (name + "-5")));
    for (auto const& folder : kept)
        EXPECT_TRUE(fs::exists(base.path() / folder)) << folder;
}

} // namespace
} // namespace aiselkwin_core::jobs::preview
