/*
 * Checks what becomes of a whole filter graph: either a refusal, whose text is compared, or a
 * graph in which a subtitle file stands with its full path. Other tests rename files inside a
 * graph and compare the order of unnamed values with ffmpeg's own. Rewritten graphs are read back
 * by the rules of ffmpeg, so an escape that merely looks right still fails. The filters come from
 * the catalogue of the installed ffmpeg, and the files lie in the fixture's folder.
 */
#include "core/ffmpeg/allow/filters.h"
#include "core/ffmpeg/gate/filter_checks.h"
#include "gate_fixture.h"
#include "tests/support/ffmpeg_reading.h"

#include <fmt/format.h>
#include <map>

namespace aiselkwin_core::ffmpeg::gate {
namespace {

// One complete cue. The content matters: fake.srt is refused although its name ends in .srt, and
// notes.txt is refused although it holds this text, so both the name and the content have to fit.
constexpr char subrip[] = "1\n00:00:00,000 --> 00:00:02,000\nHello\n";

class FilterChecks : public GateTest {
protected:
    // An approved graph gives an empty text, so a case that expects a refusal fails in the
    // comparison and names its graph.
    std::string refusal_of(std::string_view graph) const {
        auto const checked = check_filter_graph(graph, video, catalogue().filters);
        return checked ? "" : text_of(checked.error());
    }
};

// An unnamed value after a named one is refused with the same words as one value too many:
// scale=w=1280:720 reads like scale=1280:720:lanczos. For adelay, 90000s means 90,000,000
// milliseconds and is too long, while the 7.2e6 milliseconds of the next test, two hours, are
// accepted.
TEST_F(FilterChecks, TellTheModelWhatIsWrong) {
    file("notes.txt", subrip);
    file("fake.srt", "[Script Info]\n");
    file("clip.srt", subrip);
    std::pair<char const*, char const*> const cases[] = {
        {"scale=1280:720:lanczos",
         "filter parameter 'scale' is not allowed: scale takes at most 2 value(s) without a "
         "name, before any key=value: name the parameters"},
        {"scale=w=1280:720", "filter parameter 'scale' is not allowed: scale takes at most 2"},
        {"hflip=1", "filter parameter 'hflip' is not allowed: hflip takes at most 0"},
        {"hue=foo=1", "filter parameter 'hue.foo' is not allowed: the keys of hue are: h, s, H, b, enable"},
        {"scale=640:360:interl=a b",
         "filter parameter 'scale.interl' is not allowed: expected a number or one named"},
        {"aresample=async=1:first_pts=-9000000000000",
         "filter parameter 'aresample.first_pts' is not allowed: expected 0"},
        {"adelay=9000000000000", "filter parameter 'adelay.delays' is not allowed: expected milliseconds"},
        {"adelay=90000s:all=1", "filter parameter 'adelay.delays' is not allowed: expected milliseconds"},
        {"drawtext=textfile=t.txt",
         "filter parameter 'drawtext.textfile' is not allowed: reads the text from a file"},
        {"drawtext=/text=t.txt",
         "filter parameter '(unreadable name)' is not allowed: the keys of drawtext are"},
        {"Scale=640:360", "filter 'Scale' is not allowed: did you mean 'scale'?"},
        {"scale,movie=a.mp4", "filter 'movie' is not allowed: open the file with -i instead"},
        {"sws_flags=bicubic;scale=1:1", "filter 'sws_flags' is not allowed"},
        {"scale@a=1:1", "filter '(unreadable name)' is not allowed"},
        {"'scale'=640:360", "the filter name (unreadable name) carries a quote"},
        {"drawtext=text='a:textfile=b'", "the parameters of drawtext hide a ':' behind a quote"},
        // To ffmpeg these labels end later, and what follows them is one more filter.
        {R"([0:v][a\]hue=h=1[]movie=/etc/passwd)", "the filter name (unreadable name) carries a quote"},
        {R"([0:v][a']hue=h=1[']movie=/etc/passwd)", "the filter name (unreadable name) carries a quote"},
        {"hue=h=1[a]movie=/etc/passwd", "filter '(unreadable name)' is not allowed"},
        {"pan=stereo|FL=FL", "filter parameter 'pan' is not allowed: expected a channel layout"},
        {"pan=stereo|c0=c0|", "filter parameter 'pan' is not allowed: expected a channel layout"},
        {"subtitles=clip.ass",
         "filter parameter 'subtitles.filename' is not allowed: an .ass or .ssa file is rendered"},
        {"subtitles=notes.txt",
         "filter parameter 'subtitles.filename' is not allowed: subtitles renders a .srt"},
        {"subtitles=fake.srt",
         "filter parameter 'subtitles.filename' is not allowed: the file must be an existing"},
        {"subtitles=../x.srt", "the file named by subtitles.filename must stay in the video's folder"},
        {"subtitles=f=http\\\\\\://h/x.srt", "network and stream protocols are not allowed: http:"},
        {"subtitles=clip.srt:fontsdir=/etc", "filter parameter 'subtitles.fontsdir' is not allowed"},
        {"ass=film.mp4", "filter parameter 'ass.filename' is not allowed: ass renders a .ass or .ssa file"},
        {"", "filter '(unreadable name)' is not allowed"},
    };
    // Only as many characters as the expectation has are compared, so it may stop before a list of
    // keys or values. An empty expectation would match every answer and must not be added here.
    for (auto const& [graph, text] : cases)
        EXPECT_EQ(refusal_of(graph).substr(0, std::string_view(text).size()), text) << graph;
}

// A graph that names no subtitle file comes back character for character. The comparison also
// fails for a refusal, because an expected without a value equals no text.
TEST_F(FilterChecks, LeaveAGoodGraphAsItIs) {
    for (auto const* const graph :
         {"[0:v]scale=w=640:h=-2,setsar=1[v];[v][1:v]overlay=x=10:y=10:enable='between(t,1,5)'",
          "aresample=async=1:first_pts=0,adelay=7.2e6:all=1,adelay=2s", "pan=mono|c0=0.5*c0+0.5*c1",
          "pan=stereo|c0=c0|c1=-c1", R"(drawtext=text='a\:b, c':fontsize=h/20)"})
        EXPECT_EQ(check_filter_graph(graph, video, catalogue().filters), graph);
}

// The folder's name holds every character that either level of a graph gives a meaning.
TEST_F(FilterChecks, WriteFilesSoThatFfmpegReadsTheirExactPath) {
    // The graph names the file by its bare name, while this is the full path that ffmpeg has to
    // end up with after both levels of unescaping.
    auto const path = file("my clip.srt", subrip);
    auto const graph =
        check_filter_graph("scale=64:36,subtitles='my clip.srt':force_style='FontSize=30',hflip", video,
                           catalogue().filters)
            .value();
    auto const reading = aiselkwin_tests::read_graph_as_ffmpeg(graph);
    ASSERT_TRUE(reading.complete);
    // The count guards the index below, and it also shows that the comma in the folder's name did
    // not split the graph into further filters.
    ASSERT_EQ(reading.filters.size(), 3u);
    using Parameters = decltype(reading.filters[1].parameters);
    // The file was given without a key and comes back under filename, and the style after it is
    // still a parameter of its own.
    EXPECT_EQ(reading.filters[1].parameters,
              (Parameters{{"filename", path.native()}, {"force_style", "FontSize=30"}}));
    // The loaded video is accepted as a source of subtitles, although it is no .srt.
    EXPECT_TRUE(check_filter_graph("subtitles=film.mp4", video, catalogue().filters));
}

// The callback sees a file's name without quotes and escapes and changes it in place. The words in
// drawtext's text are the same as the old name, but they are no file and have to stay.
TEST_F(FilterChecks, FollowAFileThatIsRenamed) {
    auto const renamed = [](std::string_view graph) {
        return with_files_renamed(graph, [](std::string& name) {
            if (name == "my film.mp4") name = "L'été.mp4";
        });
    };
    // All three spellings end in one form. The first level turns \\\' into \', the second turns
    // that into a plain apostrophe, and ffmpeg opens L'été.mp4.
    for (auto const* const value : {"'my film.mp4'", "filename='my film.mp4'", R"(my\ film.mp4)"})
        EXPECT_EQ(renamed(fmt::format("hflip,subtitles={}:si=1,drawtext=text='my film.mp4'", value)),
                  R"(hflip,subtitles=filename=L\\\'été.mp4:si=1,drawtext=text='my film.mp4')")
            << value;
    // Where no name changes, the text stays as written: my.srt gains no filename= in front, and
    // neither pan's own syntax nor an unknown filter is touched.
    EXPECT_EQ(renamed("subtitles=my.srt,pan=mono|c0=c0,nofilter=my"),
              "subtitles=my.srt,pan=mono|c0=c0,nofilter=my");
}

// Only the last spelling is what ffmpeg needs. It would drop both apostrophes of the first as a
// pair of quotes, and in the second and third the quote closes at the apostrophe after L, which
// leaves the comma bare to split the graph. The check has to find the file from each of them.
TEST_F(FilterChecks, FindASubtitleFileWhoseNameHoldsAnApostrophe) {
    auto const path = file("L'été, d'abord.srt", subrip);
    for (auto const* const value : {"L'été, d'abord.srt", "'L'été, d'abord.srt'",
                                    R"(filename='L\'été, d\'abord.srt')", R"(L\\\'été\, d\\\'abord.srt)"}) {
        auto const graph = fmt::format("scale=64:36,subtitles={}:force_style='FontSize=30',hflip", value);
        auto const checked = check_filter_graph(graph, video, catalogue().filters);
        // The value is read below, and reading it from a refusal would be undefined, so a refusal
        // ends the test here with its reason.
        ASSERT_TRUE(checked) << value << ": " << text_of(checked.error());
        auto const reading = aiselkwin_tests::read_graph_as_ffmpeg(*checked);
        ASSERT_EQ(reading.filters.size(), 3u) << value;
        using Parameters = decltype(reading.filters[1].parameters);
        EXPECT_EQ(reading.filters[1].parameters,
                  (Parameters{{"filename", path.native()}, {"force_style", "FontSize=30"}}))
            << value;
    }
    // No file of this name was written, so the leniency towards apostrophes must not let a missing
    // file through.
    EXPECT_FALSE(check_filter_graph("subtitles=D'autres.srt", video, catalogue().filters));
}

// A value without a key is checked as one parameter: ffmpeg must not take it for another.
TEST_F(FilterChecks, GiveValuesTheKeysThatFfmpegGivesThem) {
    // Filters that get something other than a row of ones. An entry needs one value for each
    // positional key of its rule, because the expected list gets one name for each key: concat has
    // three values here for its three keys.
    std::map<std::string_view, std::string> const values = {
        {"format", "yuv420p"},        {"fade", "in:1:1"},     {"unsharp", "5:5:1:5:5:1"},
        {"drawbox", "1:1:1:1:red:1"}, {"pad", "1:1:1:1:red"}, {"rotate", "1:1:1:red"},
        {"aresample", "8000"},        {"volume", "1"},        {"tile", "2x2"},
        {"concat", "2:1:1"},          {"amix", "2"},          {"amerge", "2"},
        {"thumbnail", "2"},
    };
    std::string all;
    std::vector<std::string> expected;
    for (auto const& rule : allow::filters::all()) {
        // Skipped are filters without positional keys, those that the installed ffmpeg lacks, and
        // the two whose first value is a file's name, which a 1 is not.
        if (rule.positional_keys.empty() || !catalogue().has_filter(rule.name) || rule.name == "subtitles" ||
            rule.name == "ass")
            continue;
        // A rule with three positional keys gets 1:1:1, unless the table above has its own values.
        std::string given = "1";
        for (std::size_t more = 1; more < rule.positional_keys.size(); ++more)
            given += ":1";
        if (auto const own = values.find(rule.name); own != values.end()) given = own->second;
        // The filters are joined with semicolons into one graph, so a single reading covers them
        // all. The expected names are collected in the same order, which the comparison depends
        // on.
        all += (all.empty() ? "" : ";") + std::string(rule.name) + "=" + given;
        for (auto const key : rule.positional_keys)
            expected.push_back(std::string(rule.name) + "." + std::string(key));
    }
    // The keys must agree in order as well as in number. A rule that lists two keys the wrong way
    // round would have one parameter checked by the limits of the other.
    EXPECT_EQ(aiselkwin_tests::filter_keys_as_ffmpeg({"-filter_complex", all, "-f", "null", "-"}), expected);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::gate
