/*
 * Checks what reaches the disk when subtitles are converted, merged, re-encoded or written out.
 * One group of tests expects refusals and then looks at the folder to see that nothing was changed
 * or left behind; another compares the written files with the exact text. The last test hands
 * converted files to ffmpeg and compares its reading with a direct reading of the source, so a
 * mistake shared by this library's own reader and writer can still show up. It needs ffmpeg to be
 * installed.
 */
#include "core/subtitles/ops.h"

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/process.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/transcript.h"
#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <fmt/format.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::subtitles::ops {
namespace {

using aiselkwin_tests::read_file;
using aiselkwin_tests::TemporaryFolder;

// Gives success a text as well, so one comparison covers both outcomes and error() is not read
// from a result that has none.
std::string error_of(auto const& result) {
    return result ? "none" : text_of(result.error());
}

// The order of a directory listing is not specified, so names are sorted before they are compared.
// Links are listed by their own name, even if their target is missing.
std::vector<std::string> names_in(fs::path const& folder) {
    std::vector<std::string> names;
    for (auto const& entry : fs::directory_iterator(folder))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

TEST(Output, NeverReplacesAnything) {
    TemporaryFolder const folder;
    auto const input = folder.file("a.srt", "1\n00:00:01,000 --> 00:00:02,000\nHi\n");
    auto const other = folder.file("b.vtt", "WEBVTT");
    // The target does not exist, so a check that follows links would call this name free. It still
    // has to count as taken.
    fs::create_symlink("nowhere", folder.path() / "link.srt");

    std::string const same = "the output is the input file itself: ";
    std::string const exists = "the output already exists: ";
    EXPECT_EQ(error_of(convert(input, "srt", input)), same + input.string());
    // Another spelling of the same file must be recognised too, while the error quotes the path as
    // the caller gave it.
    auto const roundabout = folder.path() / "." / "a.srt";
    EXPECT_EQ(error_of(convert(input, "ass", roundabout)), same + roundabout.string());
    // The second input is compared with the output as well as the first.
    EXPECT_EQ(error_of(merge(other, input, input)), same + input.string());
    // Spaces and a leading dot are accepted in the format name, which is why the complaint is
    // about the existing output.
    EXPECT_EQ(error_of(convert(input, " .vtt ", other)), exists + other.string());
    EXPECT_EQ(error_of(reencode(input, folder.path() / "link.srt")),
              exists + (folder.path() / "link.srt").string());
    // A missing folder is an error and is not created.
    EXPECT_EQ(error_of(convert(input, "SubRip", folder.path() / "no" / "x.srt")),
              "subtitle file I/O failed: No such file or directory");
    EXPECT_EQ(error_of(write_output("", {}, "/no/such/..")),
              "subtitle file I/O failed: the output has no file name");
    // The format is checked before the input is opened: missing.srt does not exist, yet the error
    // is about txt. The merge below judges the extension of its output just as early.
    EXPECT_EQ(error_of(convert("missing.srt", "txt", "x.srt")),
              "unknown subtitle format txt: expected srt, vtt or ass");
    EXPECT_EQ(error_of(merge("missing.srt", "b.srt", "out.txt")),
              "not a .srt, .vtt, .ass or .ssa file: out.txt");

    EXPECT_EQ(read_file(other), "WEBVTT");
    // After all those refusals the folder holds its three original entries, so no partial or
    // temporary file stays behind.
    EXPECT_EQ(names_in(folder.path()), (std::vector<std::string>{"a.srt", "b.vtt", "link.srt"}));
}

TEST(Output, HoldsTheWholeText) {
    TemporaryFolder const folder;
    // The mark is a literal of its own because a hex escape takes in as many hex digits as follow:
    // joined to the next line it would read the 1 as part of \xBF.
    auto const srt =
        folder.file("a.srt", "\xEF\xBB\xBF"
                             "1\r\n00:00:01,000 --> 00:00:02,000\r\nHi\r\n\r\n2 --> broken\r\n\r\n"
                             "2\r\n00:00:05,000 --> 00:00:06,000\r\nfirst\r\n");
    auto const vtt = folder.file("b.vtt", "WEBVTT\n\nx\n00:05.000 --> 00:06.000\nsecond\n\nbroken\n\n"
                                          "00:03.000 --> 00:04.000 line:0\n&lt;3\n");
    std::string long_name;
    // 83 characters of 3 bytes plus ".vtt" make 253 bytes, close to the usual limit of 255 for a
    // file name. A temporary name made by adding a longer suffix to this one would fail.
    for (int i = 0; i < 83; ++i)
        long_name += "長";
    auto const merged = folder.path() / (long_name + ".vtt");
    // The result adds up what both inputs lost: the "2 --> broken" block in one and the "broken"
    // block in the other.
    EXPECT_EQ(merge(srt, vtt, merged), 2u);
    // At 5 seconds the cue of the first file comes before that of the second. The identifier x and
    // line:0 do not reach the output, although it is WebVTT like the file they came from. &lt;3
    // must still be escaped once, not twice.
    EXPECT_EQ(read_file(merged), "WEBVTT\n\n00:00:01.000 --> 00:00:02.000\nHi\n\n"
                                 "00:00:03.000 --> 00:00:04.000\n&lt;3\n\n"
                                 "00:00:05.000 --> 00:00:06.000\nfirst\n\n"
                                 "00:00:05.000 --> 00:00:06.000\nsecond\n");

    auto const old = folder.file("old.txt", "na\xEFve\r\n");
    // Re-encoding needs no subtitle format, so a .txt file is accepted. It returns the encoding
    // the input was read in; the output is UTF-8 with plain \n breaks.
    EXPECT_EQ(reencode(old, folder.path() / "new.txt", "latin1"), "windows-1252");
    EXPECT_EQ(read_file(folder.path() / "new.txt"), "naïve\n");
    // 250 bytes that are not valid UTF-8, plus the extension, make 254: a file name is bytes and
    // need not be readable text.
    auto const no_text = folder.path() / (std::string(250, '\xE9') + ".srt");
    EXPECT_EQ(error_of(convert(srt, "srt", no_text)), "none");
    // Two sources, the merged file, old.txt, new.txt and the last output make six, which leaves no
    // room for a forgotten temporary file.
    EXPECT_EQ(names_in(folder.path()).size(), 6u);
}

TEST(Output, IsInTheFormatOfItsName) {
    TemporaryFolder const folder;
    SubtitleDocument const document{.cues = {{.text = "<i>Hi</i> & bye", .start_ms = 1000, .end_ms = 2000}}};
    folder.file("film.fr.vtt", "");
    // The callback proposes a name for each attempt, counted from 0. The first is taken by the
    // file made above, so attempt 1 gives "film.2.fr.vtt", the number being attempt + 1.
    auto const output = free_output(folder.path(), [](std::uint32_t attempt) {
        return attempt == 0 ? std::string("film.fr.vtt") : fmt::format("film.{}.fr.vtt", attempt + 1);
    });
    EXPECT_EQ(output, folder.path() / "film.2.fr.vtt");
    // The document is SubRip, but the output ends in .vtt, so it is converted on writing: the
    // header appears and & becomes &amp;.
    ASSERT_EQ(error_of(write_document(document, "film.srt", output)), "none");
    EXPECT_EQ(read_file(output), "WEBVTT\n\n00:00:01.000 --> 00:00:02.000\n<i>Hi</i> &amp; bye\n");
    EXPECT_EQ(error_of(write_document(document, "film.srt", "film.txt")),
              "not a .srt, .vtt, .ass or .ssa file: film.txt");
}

// Start, end and words of each cue, as one text that shows a difference.
std::string summary(SubtitleDocument const& document) {
    std::string result;
    // Going through display_cues removes markup, comments and drawings, so documents in different
    // formats can be compared by what a viewer would see.
    for (auto const& cue : display_cues(document.cues, document.format))
        result += fmt::format("{} {} {}\n", cue.start_ms, cue.end_ms, cue.text);
    // A no-break space may turn into a plain one on the way through another format, so both sides
    // are reduced to plain spaces.
    return text::replace_all(result, "\u00A0", " ");
}

TEST(Conversion, IsReadByFfmpegAsByUs) {
    TemporaryFolder const folder;
    // Times are whole hundredths of a second, such as 5,010 ms, because ASS stores no finer ones
    // and rounding would look like a difference.
    std::pair<std::string, std::string> const sources[] = {
        {"srt", "1\n00:00:01,000 --> 00:00:02,500\n<i>Tom</i> & <b>Ann</b>, x < 3\nsecond line\n\n"
                "2\n00:00:03,000 --> 00:00:04,000\n{\\an8}Above\n\n"
                "3\n01:00:05,010 --> 01:00:06,000\n<font color=\"red\">Été</font>\n"},
        {"vtt", "WEBVTT\n\nSTYLE\n::cue { color: lime }\n\nintro\n00:01.000 --> 00:02.500 line:0\n"
                "<v Tom>Tom &amp; <b>Ann</b></v>\n\n00:03.000 --> 00:04.000\nwith&nbsp;<c.loud>class</c>\n"},
        {"ass", "[Script Info]\nScriptType: v4.00+\n\n[Events]\n"
                "Dialogue: 0,0:00:01.00,0:00:02.00,Default,,0,0,0,,{\\i1}Up{\\i0}\\N\\Nafter a blank line\n"
                "Comment: 0,0:00:02.00,0:00:03.00,Default,,0,0,0,,a note\n"
                "Dialogue: 0,0:00:02.00,0:00:03.00,Default,,0,0,0,,{\\p1}m 0 0 l 10 0 10 10{\\p0}\n"
                "Dialogue: 0,0:00:04.00,0:00:05.00,Default,,0,0,0,,Last, \\hbut <3 not least\n"}};
    for (auto const& [from, text] : sources)
        for (std::string const to : {"srt", "vtt", "ass"}) {
            if (to == from) continue; // an exact copy, with whatever ffmpeg makes of it
            auto const input = folder.file(from + "." + from, text);
            // Each pair gets its own name, as in "srt-as.vtt", because convert refuses an output
            // that exists.
            auto const output = folder.path() / (from + "-as." + to);
            ASSERT_EQ(error_of(convert(input, to, output)), "none");
            // ffmpeg reads the converted file and prints it as SubRip to its standard output,
            // which is parsed below. Whatever the target was, the comparison thus starts from one
            // format.
            auto const run = process::run_program("ffmpeg", {"-v", "error", "-i", output, "-f", "srt", "-"},
                                                  std::chrono::minutes(1));
            ASSERT_TRUE(run && run->success) << from << " to " << to;
            auto const read = formats::parse(run->stdout_text, SubtitleFormat::Srt);
            // The left side went through our conversion and ffmpeg, the right side is the source
            // loaded directly, so a cue lost or altered on the way shows up as a differing line.
            EXPECT_EQ(summary(read->document), summary(load(input)->document)) << from << " to " << to;
        }
}

} // namespace
} // namespace aiselkwin_core::subtitles::ops
