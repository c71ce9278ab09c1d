/*
 * Checks that SubRip, WebVTT and ASS text is parsed into cues and written back without losing what
 * the format can hold. Much of the input is damaged on purpose: the tests pin down which cues
 * survive, how many pieces are counted as skipped and which faults refuse the whole file. The
 * helpers parsed and rewritten carry the text through parse and write_text, and several tests read
 * the written text again to see that the two sides agree.
 */
#include "core/subtitles/formats.h"

#include "core/base/result.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::subtitles::formats {
namespace {

using enum SubtitleFormat;

// Turns a refused text into an exception, which gtest reports as a failure of the running test.
// Callers can therefore use the document without checking a result first.
ParsedSubtitles parsed(std::string_view text, SubtitleFormat format) {
    auto result = parse(text, format);
    if (!result) throw std::runtime_error(text_of(result.error()));
    return *std::move(result);
}

// Drops the skipped count, so a test that cares about lost pieces has to call parsed itself.
std::string rewritten(std::string_view text, SubtitleFormat format) {
    return write_text(parsed(text, format).document);
}

// The fraction is read as decimal places: .4 is 400 ms and .05 is 50 ms, and a fourth digit is
// refused. 1:2:3.4 gives 3,600,000 + 120,000 + 3,000 + 400 = 3,723,400. Two fields are minutes and
// seconds, so 90:00 fails because minutes end at 59, and hours end at 999999.
TEST(Timestamps, AreReadAsToolsWriteThem) {
    struct {
        std::string_view text;
        std::optional<std::uint64_t> ms;
    } const cases[] = {{"00:00:01,500", 1500},
                       {"1:2:3.4", 3'723'400},
                       {"01:02.250", 62'250},
                       {"0:00:01.05", 1050},
                       {"00:00:07", 7000},
                       {"999999:59:59.999", 3'599'999'999'999},
                       {"1000000:00:00", {}},
                       {"1:02:03:04", {}},
                       {"00:60:00", {}},
                       {"90:00", {}},
                       {"00:00:01,", {}},
                       {"00:00:01.5000", {}},
                       {"00:00:01.500,3", {}},
                       {"-00:00:01", {}},
                       {"00:00:+1", {}},
                       {" 00:00:01", {}},
                       {"::", {}},
                       {"", {}}};
    for (auto const& c : cases)
        EXPECT_EQ(parse_timestamp(c.text), c.ms) << c.text;
}

// A cue of no length is kept, one that ends before it starts is not. An arrow without times, as in
// "you --> me", stays part of the words.
TEST(SubRip, ReadsWhatCanBeReadAndCountsTheRest) {
    auto const result =
        parsed("\n1\n00:00:01,000 --> 00:00:02,000 X1:10 X2:20\n  <i>Hi</i>\nyou --> me\n \t\n"
               "00:00:03.000-->00:00:03.000\n"
               "\u00A0\n"
               "4\n00:00:07,000 --> 00:00:06,000\nbackwards\n\nno times\n\n"
               "5\n00:00:08,000 --> 00:00:09,000\r\nlast",
               Srt);
    // "no times" stands after a blank line below the backwards cue, yet the two together count as
    // one loss.
    EXPECT_EQ(result.skipped, 1u);
    ASSERT_EQ(result.document.cues.size(), 3u);
    EXPECT_EQ(result.document.cues[0],
              (Cue{.text = "  <i>Hi</i>\nyou --> me", .start_ms = 1000, .end_ms = 2000}));
    EXPECT_EQ(result.document.cues[1], (Cue{.start_ms = 3000, .end_ms = 3000}));
    EXPECT_EQ(result.document.cues[2].text, "last");
    // Numbers are given afresh in order, so the cue that was 5 is written as 3. The X1 and X2
    // positions are not written back.
    EXPECT_EQ(write_text(result.document), "1\n00:00:01,000 --> 00:00:02,000\n  <i>Hi</i>\nyou --> me\n\n"
                                           "2\n00:00:03,000 --> 00:00:03,000\n\n"
                                           "3\n00:00:08,000 --> 00:00:09,000\nlast\n");
}

// A number right above a time line belongs to the next cue, hence "a" and not "a\n2". The 42
// remains text because it stands directly under its own times, while the 2 between two blank lines
// does not join "b". After an unreadable time the words up to the next cue are lost with it,
// including "c" behind a blank line.
TEST(SubRip, FindsTheCuesOfBrokenFiles) {
    struct {
        // Expected cues are written as start time and words with a bar after each. In the last row
        // a space fills the place of a digit: "26, 26" is 26 seconds and 026 ms, which makes 26026
        // and not 26260.
        std::string_view fault, text, cues;
        std::size_t skipped;
    } const cases[] = {
        {"no blank lines", "1\n00:01,0 --> 00:02,0\na\n2\n00:03,0 --> 00:04,0\n42\n\n00:05,0 --> 00:06,0\nc",
         "1000 a|3000 42|5000 c|", 0},
        {"blank lines in a cue", "1\n00:01,0 --> 00:02,0\n\na\n\nb\n\n2\n\n00:03,0 --> 00:04,0\nc\n\n3\n",
         "1000 a\nb|3000 c|", 1},
        {"an unreadable time",
         "x\n\n1\n00:01,0 --> 00:02,0\na\n\n2\n00:03,0 --> never\nb\n\nc\n\n"
         "3\n00:05,0 --> 00:06,0\nd\n4\n00:07,0 --> \ne",
         "1000 a|5000 d|", 3},
        {"spaces in times",
         "1\n0: 0:26, 26 --> 0: 0:28, 50\na\n\n2\n00: 00: 30, 500 --> 00: 00: 31,500 X1:1\nb",
         "26026 a|30500 b|", 0},
    };
    for (auto const& c : cases) {
        auto const result = parsed(c.text, Srt);
        // Joining the cues into one string checks their number, order, start and words in a single
        // comparison. End times are not part of it.
        std::string cues;
        for (auto const& cue : result.document.cues)
            cues += std::to_string(cue.start_ms) + " " + cue.text + "|";
        EXPECT_EQ(cues, c.cues) << c.fault;
        EXPECT_EQ(result.skipped, c.skipped) << c.fault;
    }
}

// Writer and reader are tested as a pair: the blank lines inside the text may disappear, but
// "below" must come back in the same cue and nothing may count as skipped.
TEST(SubRip, ABlankLineNeverEndsACueEarly) {
    SubtitleDocument const document{.cues = {{.text = "above\n \n\nbelow\n", .end_ms = 1}}};
    auto const again = parsed(write_text(document), Srt);
    EXPECT_EQ(again.skipped, 0u);
    ASSERT_EQ(again.document.cues.size(), 1u);
    EXPECT_EQ(again.document.cues[0].text, "above\nbelow");
}

// What stands before the first cue must come back unchanged, including the STYLE and NOTE blocks,
// while "intro" right above the times is an identifier and not part of that header. Words keep
// their own markup, so &amp; is not decoded here.
TEST(WebVtt, KeepsHeaderIdentifiersAndSettings) {
    std::string const file =
        "WEBVTT - Title\nKind: captions\n\nSTYLE\n::cue { color: lime }\n\nNOTE\n\n"
        "intro\n00:00:01.000 --> 00:00:02.000 align:start line:0\nTom &amp; <v Ann>Hi\n\n"
        "100:00:00.000 --> 100:00:01.000\nnext\n";
    EXPECT_EQ(rewritten(file, Vtt), file);

    // NOTES merely begins like NOTE. It has to pass as words in the first cue and as the
    // identifier of the second, not as the start of a comment. The run of spaces and tabs between
    // settings shrinks to one space.
    auto const loose =
        parsed("WEBVTT\n\n00:01.000 --> 00:04.000   align:start \t line:0\nNOTES\n\n"
               "NOTE between\nlost\n\nNOTES\n00:05.000 --> 00:06.000\n\nNOTE --> x\n\nSTYLE:\n",
               Vtt);
    EXPECT_EQ(loose.skipped, 2u);
    EXPECT_EQ(loose.document.header_lines, std::vector<std::string>{"WEBVTT"});
    ASSERT_EQ(loose.document.cues.size(), 2u);
    EXPECT_EQ(loose.document.cues[0].settings, "align:start line:0");
    EXPECT_EQ(loose.document.cues[0].identifier, std::nullopt);
    EXPECT_EQ(loose.document.cues[1].identifier, "NOTES");
}

// A line holding just a space is dropped from the words but does not end the cue, so "a" and "b"
// stay together. The empty line after "b" does end it, which leaves "lost" as the one skipped
// piece.
TEST(WebVtt, OnlyAnEmptyLineEndsACue) {
    auto const result = parsed("WEBVTT\n \nintro\n00:01.000 --> 00:02.000\na\n \nb\n\nlost\n", Vtt);
    ASSERT_EQ(result.document.cues.size(), 1u);
    EXPECT_EQ(result.document.cues[0].identifier, "intro");
    EXPECT_EQ(result.document.cues[0].text, "a\nb");
    EXPECT_EQ(result.skipped, 1u);
}

TEST(WebVtt, NeedsItsSignature) {
    for (std::string_view const text : {"WEBVTT", "WEBVTT\t", "WEBVTT\n"})
        EXPECT_TRUE(parse(text, Vtt)) << text;
    // The signature must be the very first thing, in capitals, and not run on into another letter.
    // A SubRip text is therefore an error here, not a document without cues.
    for (std::string_view const text :
         {"", "WEBVTTX", "webvtt", "\nWEBVTT", "1\n00:00:01,000 --> 00:00:02,000"}) {
        auto const result = parse(text, Vtt);
        ASSERT_FALSE(result) << text;
        EXPECT_EQ(text_of(result.error()), "a WebVTT file must start with WEBVTT");
    }
}

// Sections around the events, the odd spelling of " [events] " and the lines after the last event
// come back byte for byte.
TEST(Ass, KeepsEverythingAroundTheEvents) {
    std::string const file =
        "[Script Info]\n; made by hand\nScriptType: v4.00+\n\n[V4+ Styles]\nFormat: Name, Fontname\n"
        "Style: Alt,Arial\n\n [events] \n"
        "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
        "Dialogue: 3,0:00:01.00,0:00:02.50,Alt,Ann,1,2,3,fx,{\\i1}Hi, there\\Nyou\\n\\hall\n"
        "Comment: 0,0:00:03.00,0:00:04.00,Default,,0,0,0,,a note\n"
        "\n[Fonts]\nfontname: x.ttf\n!!\"#\n\nlast\n";
    EXPECT_EQ(rewritten(file, Ass), file);

    auto const cues = parsed(file, Ass).document.cues;
    ASSERT_EQ(cues.size(), 2u);
    // Text is the last field, so its commas do not split it. \N becomes a line break, whereas \n
    // and \h stay as they are written.
    EXPECT_EQ(cues[0].text, "{\\i1}Hi, there\nyou\\n\\hall");
    EXPECT_EQ(cues[0].end_ms, 2500u);
    EXPECT_TRUE(cues[1].is_comment());

    // "[Events] extra" is not taken for the events section: the text returns as it was, with no
    // Format line added. Empty input, in contrast, gets a minimal script.
    std::string const without_events = "[Events] extra\nDialogue: 0,0:00:01.00,0:00:02.00,,,,,,,x\n";
    EXPECT_EQ(rewritten(without_events, Ass), without_events);
    EXPECT_EQ(rewritten("", Ass), "[Script Info]\nScriptType: v4.00+\n\n[Events]\n");
}

TEST(Ass, ReadsLooseEventLines) {
    // Until a Format line comes, events are split by the standard ten fields. Once it names three,
    // a line is cut at the first two commas, so "a,b" stays whole. The last two lines give no cue,
    // as one runs backwards and the other has no end.
    auto const result = parsed("[Events]\ndialogue:0,0:00:01.00, 0:00:02 ,Default,,0,0,0,,first\nPicture: x\n"
                               "Format: Start,End,text\nDialogue: 0:00:03.00,0:00:04.00,a,b\n"
                               "Dialogue: 0:00:05.00,0:00:04.00,backwards\nDialogue: 0:00:05.00\n",
                               Ass);
    EXPECT_EQ(result.skipped, 2u);
    ASSERT_EQ(result.document.cues.size(), 2u);
    EXPECT_EQ(result.document.cues[1].text, "a,b");
    // The first cue no longer fits the last event format: its values are replaced, its words are not.
    EXPECT_EQ(write_text(result.document), "[Events]\nFormat: Start, End, text\n"
                                           "Dialogue: 0:00:01.00,0:00:02.00,first\n"
                                           "Dialogue: 0:00:03.00,0:00:04.00,a,b\n");

    // Start and End must be present and Text must come last, or events could not be split
    // reliably. Such a line therefore refuses the whole file, and the error quotes it without its
    // leading space.
    for (std::string const fields : {"Layer, Start, End, Text, Effect", "Layer, Start, Text", ""}) {
        auto const refused = parse("[Events]\n Format: " + fields, Ass);
        ASSERT_FALSE(refused);
        EXPECT_TRUE(text_of(refused.error()).starts_with("unusable ASS Format line: Format:"));
    }
}

// Rounds halves up and carries over: 1005 ms becomes 1.01 s and 999 ms a full second. The largest
// value must not wrap round to a small time when rounded; it ends in .61 although its last digits
// are 615.
TEST(Ass, TimesAreRoundedToHundredths) {
    struct {
        std::uint64_t ms;
        std::string_view text;
    } const cases[] = {{994, "0:00:00.99"},
                       {999, "0:00:01.00"},
                       {1005, "0:00:01.01"},
                       {3'723'456, "1:02:03.46"},
                       {UINT64_MAX, "5124095576030:25:51.61"}};
    for (auto const& c : cases) {
        SubtitleDocument const document{.cues = {{.end_ms = c.ms}}, .format = Ass};
        // The cue has no ASS fields of its own, so layer 0 and the style Default are filled in
        // around the times.
        EXPECT_TRUE(write_text(document).contains("0,0:00:00.00," + std::string(c.text) + ",Default"))
            << write_text(document);
    }
}

TEST(Formats, WriteNoTimesIntoATextThatWouldBeginAnotherCue) {
    // Four dashes make this harder than a plain arrow: taking one away leaves --->, which still
    // contains -->.
    SubtitleDocument const document{.cues = {{.text = "1:03---->1:04", .start_ms = 1, .end_ms = 2}}};
    EXPECT_EQ(parsed(write_text(document), SubtitleFormat::Srt).document.cues.size(), 1U);
}

} // namespace
} // namespace aiselkwin_core::subtitles::formats
