/*
 * Covers the way from a video's name to an answer about its subtitles: finding the file beside the
 * video, stripping markup from cue text, listing the cues that match a request within a byte
 * budget, and counting breaches of the readability rules. Most tests are tables of input and
 * expected output, run through one call. Cues are built in memory, so just the file search touches
 * the disk.
 */
#include "core/subtitles/transcript.h"

#include "tests/support/temporary_folder.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace aiselkwin_core::subtitles::transcript {
namespace {

using aiselkwin_tests::TemporaryFolder;

ParsedSubtitles subtitles(std::vector<Cue> cues, std::size_t skipped = 0) {
    return {.document = {.cues = std::move(cues)}, .skipped = skipped};
}

TEST(TranscriptFile, IsTheOneThatBelongsToTheVideo) {
    struct {
        std::vector<std::string> files;
        std::string video, found;
    } const cases[] = {
        {{"clip.vtt", "clip.srt", "clip.en.srt"}, "clip.mp4", "clip.srt"},
        {{"clip.fr.SRT", "clip.en.forced.ass", "clip.txt"}, "clip.mp4", "clip.en.forced.ass"},
        {{"clip..srt", "Clip.en.srt", "clip.en.srtx", "clip2.srt", "clip.en.srt/folder"}, "clip.mp4", ""},
        {{".hidden.srt"}, ".hidden.mp4", ""},
    };
    for (auto const& c : cases) {
        TemporaryFolder const folder;
        for (auto const& name : c.files)
            folder.file(name);
        // A missing result becomes an empty path, whose file name is empty too, so "" in the table
        // stands for nothing found.
        auto const found = default_transcript_file(folder.path() / c.video);
        EXPECT_EQ(found.value_or("").filename(), c.found);
    }
    EXPECT_EQ(default_transcript_file("/no/such/folder/clip.mp4"), std::nullopt);
    EXPECT_EQ(default_transcript_file(""), std::nullopt);
}

TEST(PlainText, HasNoMarkup) {
    // Text after \p1 is a drawing and is dropped until \p0. \pos must not be taken for \p, and of
    // two \p tags in one block the last counts, which is why the x after \p0\p2 is hidden. An
    // unclosed brace or a lone < stays as text.
    struct {
        std::string_view text, plain;
    } const cases[] = {
        {"{\\p1}m 0 0 l 10 0{\\p0}Hello", "Hello"},
        {"{\\p1\\pos(1,2)}m 0 0{\\i1}l 9 9{\\p0\\p2}x", ""},
        {"<i>Hi</i> </b>", "Hi "},
        {"a < b > c, I <3 you", "a < b > c, I <3 you"},
        {"<a<b>", "<a"},
        {"x\\hy\\nz\\N", "x y z\\N"},
        {"{unclosed", "{unclosed"},
        {"A<br/>B \\{x\\}", "A\nB {x}"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(plain_cue_text(c.text), c.plain) << c.text;
    // A tag name of 64 letters is still removed. With 65 the text stays whole: 65 letters and two
    // brackets make 67.
    EXPECT_EQ(plain_cue_text("<" + std::string(64, 'a') + ">"), "");
    EXPECT_EQ(plain_cue_text("<" + std::string(65, 'a') + ">").size(), 67u);
}

TEST(TranscriptAnswer, ListsTheAskedPart) {
    // The five cues sit on the edges of the requests below. The comment and the cue that is empty
    // without its tags are counted in the total of 5 but do not match.
    auto const film = subtitles(
        {{.text = "before", .start_ms = 5000, .end_ms = 10'000},
         {.text = "Oh, <i>Hello</i>\n \n  there\u00A0 you", .start_ms = 19'999, .end_ms = 25'000},
         {.text = "<b></b>", .start_ms = 19'999, .end_ms = 25'000},
         {.text = "hello?", .ass_event = AssEvent{.comment = true}, .start_ms = 11'000, .end_ms = 12'000},
         {.text = "HELLO", .start_ms = 20'000, .end_ms = 360'000'000}},
        2);
    // The range includes a cue that ends after its start and begins before its end. For 10 s to 20
    // s, the cue ending at 10.000 and the one starting at 20.000 are both left out, while the one
    // from 19.999 stays. The search is trimmed and ignores case, and its echo is escaped so that
    // quotes and control characters cannot break the line.
    struct {
        TranscriptRequest request;
        std::string_view answer;
    } const cases[] = {
        {{.start = seconds(10), .end = seconds(20)},
         "film.srt: 5 cues (2 unreadable, skipped), from 00:00:10.000 to 00:00:20.000; 1 matching:\n"
         "[00:00:19.999 → 00:00:25.000] Oh, Hello / there you"},
        {{.start = seconds(15), .search = "  HELLO  "},
         "film.srt: 5 cues (2 unreadable, skipped), from 00:00:15.000 to the end, containing \"hello\"; 2 "
         "matching:\n"
         "[00:00:19.999 → 00:00:25.000] Oh, Hello / there you\n"
         "[00:00:20.000 → 100:00:00.000] HELLO"},
        {{.end = milliseconds(65'250), .search = "a\"\\\t\u0001"},
         "film.srt: 5 cues (2 unreadable, skipped), from 00:00:00.000 to 00:01:05.250, containing "
         "\"a\\\"\\\\\\t\\u{1}\"; no cue matches"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(format_transcript_answer(film, "film.srt", c.request), c.answer);
    // A cue from 0 to 0 does not end after the start of the range, so even an empty request leaves
    // it out.
    EXPECT_EQ(format_transcript_answer(subtitles({{.text = "x"}}), "a.srt", {}),
              "a.srt: 1 cues; no cue matches");
}

TEST(TranscriptAnswer, StaysWithinItsBudget) {
    std::string long_text;
    // Two bytes a letter make 14,000 bytes, more than the default budget of 12,288. The cut must
    // fall between letters, not inside one.
    for (int i = 0; i < 7000; ++i)
        long_text += "é";
    auto const answer = format_transcript_answer(
        subtitles({{.text = long_text, .end_ms = 1000}, {.text = "next", .start_ms = 1000, .end_ms = 2000}}),
        "film.srt", {});
    EXPECT_LE(answer.size(), 12'288u);
    EXPECT_GT(answer.size(), 12'200u);
    // The first cue counts as shown although it was cut, so one cue remains and the next call
    // starts at that cue's time.
    EXPECT_TRUE(answer.ends_with(
        "é…\n… truncated at 00:00:01.000; 1 cues remain; call again with start=00:00:01.000"))
        << answer.substr(answer.size() - 200);

    std::vector<Cue> const many(1000, Cue{.text = "A line of some length", .start_ms = 500, .end_ms = 1000});
    auto const cut = format_transcript_answer(subtitles(many), "film.srt", {.byte_budget = 1000});
    EXPECT_LE(cut.size(), 1000u);
    // A heading, n cues and the notice are n + 2 lines with n + 1 breaks between them, so one less
    // than the breaks is the number of cues shown.
    auto const lines = std::ranges::count(cut, '\n') - 1; // the notice is no cue
    EXPECT_TRUE(cut.contains("; " + std::to_string(1000 - lines) + " cues remain;")) << cut;
}

TEST(QualityCheck, CountsEachRuleOnce) {
    auto const line = [](std::size_t characters, std::string const& character = "x") {
        std::string text;
        for (std::size_t i = 0; i < characters; ++i)
            text += character;
        return text;
    };
    // Limits are tested on both sides: 42 characters a line, two filled lines, 17 characters a
    // second and 700 ms. A cue adds at most one to a count, so two lines of 43 give one long line.
    // The last cue overlaps the first, but as its direct predecessor ends at 2000, before 5000, it
    // adds nothing.
    struct {
        std::string what;
        std::vector<Cue> cues;
        SubtitleQa counts;
    } const cases[] = {
        {"42 characters", {{.text = "<i>" + line(42) + "</i>\n" + line(42, "日"), .end_ms = 9000}}, {}},
        {"43 characters", {{.text = line(43) + "\n" + line(43), .end_ms = 9000}}, {.long_lines = 1}},
        {"spaces count", {{.text = "  " + line(41), .end_ms = 9000}}, {.long_lines = 1}},
        {"blank lines", {{.text = "A\n\nB\n ", .end_ms = 9000}}, {}},
        {"three lines", {{.text = "A\n\nB\n \nC", .end_ms = 9000}}, {.many_lines = 1}},
        {"17 a second", {{.text = line(17), .end_ms = 1000}}, {}},
        {"18 a second", {{.text = line(18), .end_ms = 1000}}, {.fast = 1}},
        {"no time", {{.text = "x"}}, {.fast = 1, .too_short = 1}},
        {"backwards", {{.text = "x", .start_ms = 9000}}, {.fast = 1, .too_short = 1}},
        {"no text, 0.7 s",
         {{.text = "{\\p1}m 0 0 l 100 0{\\p0}", .end_ms = 700}, {.start_ms = 700, .end_ms = 1399}},
         {.too_short = 1}},
        {"overlap with the cue before only",
         {{.end_ms = 10'000}, {.start_ms = 1000, .end_ms = 2000}, {.start_ms = 5000, .end_ms = UINT64_MAX}},
         {.overlaps = 1}},
    };
    for (auto const& c : cases)
        EXPECT_EQ(quality_check({.cues = c.cues}), c.counts) << c.what;
}

} // namespace
} // namespace aiselkwin_core::subtitles::transcript
