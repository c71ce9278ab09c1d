/*
 * Checks the operations on whole subtitle documents: converting the markup of one format to
 * another, merging two files, preparing plain lines for display and loading from disk. Most tests
 * build documents in memory or parse a short text, then compare the words that come out. Loading
 * uses real files in a temporary folder, because its rules on size and file type depend on the
 * file system.
 */
#include "core/subtitles/ops.h"

#include "core/subtitles/formats.h"
#include "core/subtitles/markup.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace aiselkwin_core::subtitles::ops {
namespace {

using aiselkwin_tests::TemporaryFolder;
using enum SubtitleFormat;

// Puts the text into a document with a single cue. at(0) throws if the conversion leaves that cue
// out, so this helper suits only texts that keep some words.
std::string converted(std::string const& text, SubtitleFormat from, SubtitleFormat to) {
    return convert_document({.cues = {{.text = text}}, .format = from}, to).cues.at(0).text;
}

// Words are decoded from the source and escaped for the target exactly once: &amp;lt; in WebVTT is
// the word &lt; in SubRip. In ASS an opening brace would start a block of codes, so the one in
// "{now}" becomes the full-width U+FF5B. Colours, classes and voices are dropped, and something
// like "<3" or an unfinished "<i" counts as words.
TEST(Conversion, CarriesWordsItalicBoldAndUnderline) {
    struct {
        SubtitleFormat from;
        // From ASS, \i1, \i+1 and \i-1 all leave italics on, while \i, \i2 and \r leave them off.
        // A weight such as \b700 is bold. Codes are case-sensitive and need their backslash, so
        // \B1 and {i1} change nothing.
        std::string text;
        SubtitleFormat to;
        // Tags still open at the end are closed in reverse order, so the result is well nested
        // even if the source was not: "<b>Hi" gains its </b>.
        std::string result;
    } const cases[] = {
        {Srt, "<i>Hello</i> & bye", Vtt, "<i>Hello</i> &amp; bye"},
        {Srt, "<b>Hi", Vtt, "<b>Hi</b>"},
        {Vtt, "<c.yellow>Tom &amp; Ann</c> &amp;lt;&nbsp;", Srt, "Tom & Ann &lt;\u00A0"},
        {Vtt, "<v Bob><i.loud>Run</i>", Ass, "{\\i1}Run{\\i0}"},
        {Srt, "<font color=red>Stop</font> {now}", Ass, "Stop \uFF5Bnow}"},
        {Ass, "{\\an8\\i1}Up{\\i0}\ndown\\hthere", Srt, "<i>Up</i>\ndown\u00A0there"},
        {Ass, "{\\b700}Loud", Vtt, "<b>Loud</b>"},
        {Ass, "{\\i1}a{\\r}b{\\i0}c", Srt, "<i>a</i>bc"},
        {Ass, "{\\B1}a{\\i+1}b{\\i-1}c{\\i}d{\\fs20\\bord2\\i2 a comment}e{i1}f", Srt, "a<i>bc</i>def"},
        {Ass, "{\\p1}m 0 0 l 10 0{\\p0}Hello {open", Srt, "Hello {open"}, // a drawing is no text
        {Ass, "{\\i1\\b1\\u1}all", Srt, "<i><b><u>all</u></b></i>"},
        {Srt, "a < b <> <I>x</I> I <3 you <i", Ass, "a < b <> {\\i1}x{\\i0} I <3 you <i"},
        {Srt, "<i\n>x", Vtt, "&lt;i\n&gt;x"},
        {Srt, "{\\an8}Above", Vtt, "Above"}, // as tools write it that know only SubRip
        {Srt, "A<br>B<BR />C", Ass, "A\nB\nC"},
        {Ass, "\\{text\\} {\\i1}x{\\i0} {open \\{", Srt, "{text} <i>x</i> {open {"},
        {Srt, "I <3 you <i>much</i>", Vtt, "I &lt;3 you <i>much</i>"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(converted(c.text, c.from, c.to), c.result) << c.text;
}

// Only what a reader would mistake for markup is escaped. <v Ann> and <00:01.000> are real tags
// and stay, <enter> is not; &lt; is a known entity and stays, "&T;" is not.
TEST(Conversion, EscapesWordsAndSparesTags) {
    struct {
        std::string words, escaped;
    } const cases[] = {
        {"I <3 you <i>much</i>", "I &lt;3 you <i>much</i>"},
        {"<v Ann>Tom & Jerry &lt; AT&T;</v> -->", "<v Ann>Tom &amp; Jerry &lt; AT&amp;T;</v> --&gt;"},
        {"<00:01.000>press <enter>", "<00:01.000>press &lt;enter&gt;"},
    };
    for (auto const& c : cases) {
        EXPECT_EQ(markup::escape_words(c.words, Vtt), c.escaped);
        // A second pass must change nothing: it meets &amp; and &lt; as finished entities and
        // leaves them, where blind escaping would give &amp;lt;.
        EXPECT_EQ(markup::escape_words(c.escaped, Vtt), c.escaped) << "escaped twice";
        EXPECT_EQ(markup::escape_words(c.words, Srt), c.words);
    }
}

TEST(Conversion, LeavesOutCommentsAndDrawingsButNeverFromACopy) {
    auto const ass = formats::parse("[Events]\nComment: 0,0:00:01.00,0:00:02.00,,,0,0,0,,note\n"
                                    "Dialogue: 0,0:00:01.00,0:00:02.00,,,0,0,0,,{\\i1\\p1}m 0 0{\\p0}\n"
                                    "Dialogue: 7,0:00:03.00,0:00:04.00,Alt,,0,0,0,,said\n",
                                    Ass)
                         ->document;
    // Converting to the same format has to keep comments and drawings, since nothing forces them
    // out.
    EXPECT_EQ(convert_document(ass, Ass), ass);
    // The comment goes, and so does the second cue, which has no words once its drawing is taken
    // out. The layer 7 and the style Alt of the third have no place in SubRip.
    EXPECT_EQ(convert_document(ass, Srt),
              (SubtitleDocument{.cues = {{.text = "said", .start_ms = 3000, .end_ms = 4000}}}));
}

// Cues are sorted by start, and on a tie those of the first document come first, hence "a" before
// "c". The first document keeps its identifiers. The second 1 clashes, and 1-2 is already used by
// "b", so "c" becomes 1-3 and "e" 1-4.
TEST(Merging, OrdersCuesAndKeepsIdentifiersApart) {
    auto const vtt = [](std::vector<Cue> cues) {
        return SubtitleDocument{.cues = std::move(cues), .format = Vtt};
    };
    auto const merged = merge_documents(vtt({{.text = "a", .identifier = "1", .start_ms = 5},
                                             {.text = "b", .identifier = "1-2", .start_ms = 9}}),
                                        vtt({{.text = "c", .identifier = "1", .start_ms = 5},
                                             {.text = "d", .start_ms = 1},
                                             {.text = "e", .identifier = "1", .start_ms = 9}}));
    std::string seen;
    for (auto const& cue : merged.cues)
        seen += cue.text + "=" + cue.identifier.value_or("none") + " ";
    EXPECT_EQ(seen, "d=none a=1 c=1-3 b=1-2 e=1-4 ");
}

// Fields are matched by name because their order differs: by position, Alt would land in Layer.
// Marked has no counterpart in the first file and disappears, while the missing Layer is filled
// with 0.
TEST(Merging, MatchesTheFieldsOfAssFilesByName) {
    auto const first = formats::parse("[Events]\nFormat: Layer, Start, End, Style, Text\n", Ass)->document;
    auto const second = formats::parse("[Events]\nFormat: Style, Marked, Start, End, Text\n"
                                       "Dialogue: Alt,Marked=0,0:00:01.00,0:00:02.00,x\n",
                                       Ass)
                            ->document;
    EXPECT_TRUE(formats::write_text(merge_documents(first, second))
                    .contains("\nDialogue: 0,0:00:01.00,0:00:02.00,Alt,x\n"));
}

TEST(Overlay, ShowsPlainLinesInOrder) {
    auto const shown = [](std::string const& text, SubtitleFormat format) {
        // end_ms is 1 because a cue of no length is not displayed, which would turn each answer
        // into "nothing".
        auto const cues =
            display_cues({{.text = text, .settings = "line:0", .identifier = "x", .end_ms = 1}}, format);
        return cues.empty() ? "nothing" : cues[0].text;
    };
    // Two spaces, \h and one more space make the four in the middle. The blank line is dropped and
    // the spaces around "you" are trimmed.
    EXPECT_EQ(shown("<i>Hi</i>  \\h there\n \n{\\an8} you ", Srt), "Hi    there\nyou");
    EXPECT_EQ(shown("I <3 you & {me", Srt), "I <3 you & {me");
    EXPECT_EQ(shown("Tom &amp; &lt;b&gt;", Vtt), "Tom & <b>");
    // Entities are decoded once, and what names no character stays as written: &#xD800; is half of
    // a surrogate pair, not a character. In SubRip, below, &amp; is ordinary text and is left
    // alone.
    EXPECT_EQ(shown("&lrm;It&#39;s &amp;lt; &unknown; &#xD800;", Vtt), "\u200EIt's &lt; &unknown; &#xD800;");
    EXPECT_EQ(shown("Tom &amp; Ann", Srt), "Tom &amp; Ann");
    EXPECT_EQ(shown("{\\an8}", Srt), "nothing");
    EXPECT_EQ(shown("{\\p1}m 0 0 l 9 9", Ass), "nothing");

    // Sorting and filtering together: "never" has no length and "note" is a comment, so "early"
    // and then "late" remain although they were given the other way round.
    auto const cues = display_cues({{.text = "late", .start_ms = 7, .end_ms = 9},
                                    {.text = "never", .start_ms = 5, .end_ms = 5},
                                    {.text = "note", .ass_event = AssEvent{.comment = true}, .end_ms = 9},
                                    {.text = "early", .start_ms = 3, .end_ms = 4}},
                                   Ass);
    ASSERT_EQ(cues.size(), 2u);
    EXPECT_EQ(cues[0].text, "early");
}

TEST(Loading, GoesByTheExtension) {
    TemporaryFolder const folder;
    // The E9 bytes are not valid UTF-8 where they stand, so loading has to recognise an older
    // encoding without being told. The arrow without times accounts for the one skipped piece.
    std::string const text = "1\n00:00:01,000 --> 00:00:02,000\n\xE9t\xE9\n\nnever --> broken\n";
    auto const loaded = load(folder.file("Film.EN.SRT", text));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->document.cues.at(0).text, "été");
    EXPECT_EQ(loaded->skipped, 1u);
    EXPECT_EQ(load(folder.path() / "Film.EN.SRT", "latin1")->encoding, "windows-1252");

    // Reads error() without a check, so it is meant for paths that cannot load.
    auto const error = [](fs::path const& path) { return text_of(load(path).error()); };
    EXPECT_EQ(error("notes.txt"), "not a .srt, .vtt, .ass or .ssa file: notes.txt");
    EXPECT_EQ(error("/there/is/no.srt"), "subtitle file I/O failed: No such file or directory");

    auto const film = folder.file("film.srt"), pipe = folder.path() / "pipe.srt";
    // The limit is 64 << 20 = 67,108,864 bytes, and this file is one byte above it. Resizing
    // reaches that length without writing the bytes.
    fs::resize_file(film, (64 << 20) + 1);
    // Opening a pipe to read normally waits for a writer. load must find out what it has without
    // such a wait, or this test would hang.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0); // nobody will ever write into it
    EXPECT_EQ(error(film), "subtitle file I/O failed: no subtitles are larger than 64 MB");
    EXPECT_EQ(error(pipe), "subtitle file I/O failed: this is no regular file");
    // A name that is just a dot and letters has no extension by the rules of std::filesystem.
    EXPECT_EQ(error(".srt"), "not a .srt, .vtt, .ass or .ssa file: .srt");
}

} // namespace
} // namespace aiselkwin_core::subtitles::ops
