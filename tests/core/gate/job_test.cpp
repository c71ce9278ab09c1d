/*
 * Checks how a job derives the names of its partial output and of its work folder from the final
 * path, then how it settles on a number that is free on the disk. The first test runs the pure
 * naming functions on paths that need not exist. The second relies on those functions for its
 * expected values, so a fault in the naming is best looked for in the first.
 */
#include "core/ffmpeg/run/job.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace aiselkwin_core::ffmpeg::run {
namespace {

namespace fs = std::filesystem;

TEST(JobNames, StandBesideTheOutput) {
    auto const id = std::to_string(getpid());
    struct {
        char const* output;
        std::string partial, folder;
    } const cases[] = {
        {"/v/clip.final.mp4", "/v/clip.final.part-" + id + "-0.mp4", "/v/.clip.final.work-" + id + "-0"},
        {"/v/.hidden", "/v/.hidden.part-" + id + "-0", "/v/..hidden.work-" + id + "-0"},
        {"/v/name.", "/v/name.part-" + id + "-0.", "/v/.name.work-" + id + "-0"},
        {"/v/日本.mp4", "/v/日本.part-" + id + "-0.mp4", "/v/.output.work-" + id + "-0"},
        {"/v/img_%03d.png", "/v/img_%03d.part-" + id + "-0.png", "/v/.img_03d.work-" + id + "-0"},
    };
    for (auto const& c : cases) {
        EXPECT_EQ(partial_name(c.output, 0), c.partial);
        EXPECT_EQ(work_folder_name(c.output, 0), c.folder);
    }
}

TEST(JobNames, AreFreeAndFitTheDisk) {
    aiselkwin_tests::TemporaryFolder const temporary;
    auto const output = temporary.path() / "out.mp4";
    // A link that leads nowhere still takes its name, though fs::exists follows it and reports
    // nothing there. With 0 a link and 1 a file, 2 is the first free number.
    fs::create_symlink("nowhere", partial_name(output, 0));
    temporary.file(partial_name(output, 1).filename());
    EXPECT_EQ(partial_output(output), partial_name(output, 2));

    temporary.file(work_folder_name(output, 0).filename());
    EXPECT_EQ(make_work_folder(output), work_folder_name(output, 1));
    // The same call moves on to 2 because the one before it really created folder 1.
    EXPECT_EQ(make_work_folder(output), work_folder_name(output, 2));
    EXPECT_EQ(make_work_folder(temporary.path() / "absent" / "out.mp4").error().code, ENOENT);

    // "é日" is 5 bytes in UTF-8, so the loop stops at 250. With ".mp4" that makes 254 bytes, which
    // leaves no room for the partial suffix under a 255-byte limit unless the name is shortened.
    std::string long_name;
    while (long_name.size() < 249)
        long_name += "é日";
    auto const partial = partial_output(temporary.path() / (long_name + ".mp4")).value();
    EXPECT_FALSE(temporary.file(partial.filename()).empty());
    EXPECT_TRUE(fs::exists(partial));
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::run
