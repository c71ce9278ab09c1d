/*
 * Compares the parser's reading of a filter graph with ffmpeg's reading of the same text, then
 * checks what the parser records beyond that: labels, names as written, the places of parameters,
 * and a mark for colons on which the two levels of unescaping disagree.
 */
#include "core/ffmpeg/graph.h"
#include "tests/support/ffmpeg_reading.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::graph {
namespace {

// Brings the parser's nodes into the form of the other reading, so that a plain comparison covers
// names, keys and values. Labels are left out and have a test of their own.
std::vector<aiselkwin_tests::FilterReading> readings(FilterGraph const& graph) {
    std::vector<aiselkwin_tests::FilterReading> readings;
    for (auto const& node : graph) {
        auto& reading = readings.emplace_back(node.name);
        for (auto const& parameter : node.params)
            reading.parameters.emplace_back(parameter.key, parameter.value);
    }
    return readings;
}

// Whatever is not marked must be what libavutil makes of the same text.
TEST(FilterGraph, IsReadAsFfmpegReadsIt) {
    char const* const texts[] = {
        "scale=1280:720",
        "[0:v]scale=w=640:h=-2[v];[v][1:v]overlay=x=10:y=10",
        "[a]scale=640:360,[b]hflip",
        "hflip[out]",
        "'scale'=640:360",
        R"(drawtext=text='a\:b')",
        R"(drawtext=text=a\\\:b\ )",
        R"(drawtext=text='  a b  ' )",
        R"(drawtext=text=it\\\'s\, here)",
        R"(drawtext=text='it'\\\''s [x]; y, z')",
        "scale=w = 640 : h = 360",
        "scale=640:",
        "drawtext==5",
        "drawtext=text='open, hflip;",
        "drawtext=text=\\",
        "select='between(t,1,5)+eq(n\\,2)',setpts=N/FRAME_RATE/TB",
        " scale = 1 ,\n hflip ; [ a ] vflip [ b ] ",
    };
    for (std::string const text : texts) {
        auto const expected = aiselkwin_tests::read_graph_as_ffmpeg(text);
        // This holds for the open quote and the lone backslash at the end as well, so those are
        // compared like the rest.
        EXPECT_TRUE(expected.complete) << text;
        EXPECT_EQ(readings(parse_filtergraph(text)), expected.filters) << text;
    }
}

// The first level strips the quotes from 'a:b', and the second then splits at the bare colon. In
// a\\:b it is the reverse: the colon looks bare, but \: is left for the second level, which does
// not split. Such a filter gets no parameters at all instead of doubtful ones.
TEST(FilterGraph, MarksSeparatorsThatOnlyOneLevelSees) {
    for (auto const* const text : {"drawtext=text='a:b'", R"(scale=1280\:720)", R"(drawtext=text=a\\:b)"}) {
        auto const graph = parse_filtergraph(text);
        EXPECT_TRUE(graph.front().hides_colon) << text;
        EXPECT_TRUE(graph.front().params.empty());
    }
}

TEST(FilterGraph, KeepsLabelsAndWhereParametersStand) {
    std::string const text = "[0:v] [ 1:v ]overlay= x=10 :y=2[o],[z]'hflip'";
    auto const graph = parse_filtergraph(text);
    ASSERT_EQ(graph.size(), 2u);
    EXPECT_EQ(graph[0].input_labels, (std::vector<std::string>{"0:v", "1:v"}));
    auto const& params = graph[0].params;
    // start and end are offsets into the original text, with end just past the parameter. The
    // spaces around x=10 belong to it, the colon does not, so a parameter can be replaced in
    // place.
    EXPECT_EQ(text.substr(params[0].start, params[0].end - params[0].start), " x=10 ");
    EXPECT_EQ(text.substr(params[1].start, params[1].end - params[1].start), "y=2");
    EXPECT_EQ(graph[1].input_labels, std::vector<std::string>{"z"});
    EXPECT_EQ(graph[1].raw_name, "'hflip'");
    // An empty filter is still a node, so a stray comma does not vanish from the graph.
    EXPECT_EQ(parse_filtergraph(",").size(), 2u);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::graph
