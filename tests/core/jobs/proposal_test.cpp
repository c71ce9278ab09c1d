#include "core/jobs/proposal.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::jobs {
namespace {

TEST(Proposal, ReadsACopiedCutFromItsStart) {
    struct {
        std::string written, output, shown;
    } const cases[] = {
        {"-ss 10 -to 20.5 -c copy", "cut.mp4", "-ss 00:00:10.000 -i film.mp4 -t 00:00:10.500 -c copy"},
        {"-i film.mp4 -t 5 -ss 1:10 -c:v copy -metadata 'title=A cut'", "cut.mkv",
         R"(-ss 00:01:10.000 -i film.mp4 -t 5 -c:v copy -metadata "title=A cut")"},
        {"-i {input_file} -ss 10 -t 5 -to 20 -c copy", "cut.mp4",
         "-ss 00:00:10.000 -i film.mp4 -t 5 -to 20 -c copy"},
        // There is nothing to seek, yet ffmpeg would drop the pictures before the second key frame.
        {"-i music.mp3 -ss 00:00:00 -to 2 -c copy", "cut.mp4",
         "-i film.mp4 -i music.mp3 -t 00:00:02.000 -c copy"},
        // As they are: encoded, without a picture, sought already, or with times that would mean others.
        {"-ss 10 -t 5", "cut.mp4", {}},
        {"-ss 10 -t 5 -c copy", "cut.m4a", {}},
        {"-ss 10 -t 5 -vn -c copy", "cut.mkv", {}},
        {"-ss 10 -i film.mp4 -t 5 -c copy", "cut.mp4", {}},
        {"-i music.mp3 -ss 10 -t 5 -c copy", "cut.mp4", {}},
        {"-ss 10 -t 5 -c:v copy -af afade=st=10", "cut.mp4", {}},
        {"-ss -5 -t 5 -c copy", "cut.mp4", {}},
    };
    aiselkwin_tests::TemporaryFolder const folder;
    auto const film = folder.file("film.mp4");
    for (auto const& c : cases) {
        ProposedCommand command{.action = {.arguments = c.written}, .output = c.output};
        keep_first_pictures(command, film);
        if (c.shown.empty())
            EXPECT_EQ(command.action.arguments, c.written);
        else
            EXPECT_EQ(command_text(command, film), "ffmpeg " + c.shown + " " + c.output);
    }
}

} // namespace
} // namespace aiselkwin_core::jobs
