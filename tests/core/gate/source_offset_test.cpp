/*
 * Checks the point of the source at which a command's output begins, as worked out from its split
 * arguments alone. An empty result means that the offset can't be told, which differs from an
 * offset of zero.
 */
#include "core/ffmpeg/graph/source_offset.h"
#include "core/ffmpeg/run/arguments.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::graph {
namespace {

// The seek before the first input and the one before the output add up, while that of a second
// input doesn't count: 5 + 7 = 12. Of two seeks in the same place the last wins.
TEST(SourceOffset, IsWhereTheOutputBeginsInItsSource) {
    std::pair<char const*, std::optional<Duration>> const cases[] = {
        {"-i in.mp4 -c copy out.mp4", Duration()},
        {"-ss 12.5 -i in.mp4 out.mp4", milliseconds(12500)},
        {"-ss 00:01:30 -i in.mp4 out.mp4", seconds(90)},
        {"-ss 5 -i in.mp4 -ss 3 -i logo.png -ss 7 out.mp4", seconds(12)},
        {"-ss 4 -ss 6 -t 1", seconds(6)},
        {"-ss 90s out.mp4", seconds(90)},
        {"-ss -5 out.mp4", {}},
        {"-ss 1::2 out.mp4", {}},
        {"-ss 1e30 out.mp4", {}},
        {"-i in.mp4 out.mp4 -ss", {}},
        {"-sseof -10 -i in.mp4 out.mp4", {}},
        {"-i in.mp4 -vf SetPTS=PTS/2 out.mp4", {}},
        {"-i in.mp4 -filter_complex [0:v]fps=30[v] out.mp4", {}},
        {"-i in.mp4 -vf scale=640:-2 out.mp4", Duration()},
    };
    for (auto const& [command, offset] : cases)
        EXPECT_EQ(source_offset_of_command(run::split_arguments(command).value()), offset) << command;
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::graph
