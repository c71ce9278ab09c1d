/*
 * Follows a translation from cues to finished document. Cues are split into batches, a batch
 * becomes a prompt of numbered lines, and the model's answer is read back by those numbers.
 * Further checks decide whether a translation may replace its source and whether it was translated
 * at all, before the accepted texts go into the document. No model is called: the answers are
 * written out here.
 */
#include "core/subtitles/translate/answer.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::subtitles::translate {
namespace {

std::vector<Cue> cues_of_sizes(std::vector<std::size_t> const& sizes) {
    std::vector<Cue> cues;
    for (auto const size : sizes) {
        Cue cue;
        for (std::size_t i = 0; i < size; ++i)
            cue.text += "é"; // characters count, not bytes
        cues.push_back(cue);
    }
    return cues;
}

// A batch ends at 40 cues or 2400 characters: two cues of 1200 fit together, and one more
// character opens the next batch. A cue of 5000 is over the limit by itself and gets its own batch
// instead of being split or dropped.
TEST(TranslationBatches, HoldAFewDozenCuesOrAPageOfText) {
    struct {
        std::vector<std::size_t> sizes;
        std::vector<std::size_t> ends;
    } const cases[] = {
        {std::vector<std::size_t>(100, 10), {40, 80, 100}},
        {{1000, 1000, 500, 10}, {2, 4}},
        {{1200, 1200, 1}, {2, 3}},
        {{5000, 1, 5000, 1}, {1, 2, 3, 4}},
        {{0, 0}, {2}},
        {{}, {}},
    };
    for (auto const& c : cases) {
        std::vector<BatchRange> expected;
        // The ends are turned into ranges that join without gaps: 40, 80, 100 become 0 to 40, 40
        // to 80 and 80 to 100.
        for (auto const end : c.ends)
            expected.push_back({expected.empty() ? 0 : expected.back().end, end});
        EXPECT_EQ(plan_batches(cues_of_sizes(c.sizes)), expected) << c.sizes.size();
    }
}

TEST(TranslationPrompt, NumbersTheLinesAndShowsUsefulExamples) {
    // The second pair has the same words on both sides, so it teaches nothing and is left out of
    // the prompt.
    TranslationExample const examples[] = {
        {"Hello there", "Bonjour"}, {"Hello world", "hello, WORLD!"}, {"a\nb c", "d\ne"}, {"Yes", "Oui"}};
    // A line break would start a new numbered line, so it travels as <br>. The empty line keeps
    // its number.
    NumberedLine const batch[] = {{7, "Hello\r\nworld"}, {8, ""}};
    auto const prompt = build_prompt(" pt_br ", examples, batch);
    EXPECT_TRUE(
        prompt.instruction.starts_with("Translate each numbered subtitle line into Portuguese (pt_br)."));
    EXPECT_TRUE(prompt.instruction.contains("Keep <…> and {…} tags unchanged."));
    EXPECT_EQ(prompt.lines, "# Hello there\n# Bonjour\n# a<br>b c\n# d<br>e\n# Yes\n# Oui\n"
                            "7|Hello<br>world\n8|");
    // A code without a known language name is put into the instruction as it stands.
    EXPECT_TRUE(build_prompt("tlh", {}, batch).instruction.contains("into tlh. "));
}

TEST(TranslationAnswer, GivesOnlyWhatWasAskedForAndSaidOnce) {
    std::vector<NumberedLine> asked(12);
    for (std::size_t i = 0; i < asked.size(); ++i)
        asked[i].number = i + 1;
    asked[7].text = "Two\nlines";
    // Just a number followed by | counts, so "2. Salut" and "4: y" are passed over, as are 0 and
    // 99, which were not asked for. A number given more than once is dropped for good, even at its
    // third appearance. An unclosed <think> swallows the rest. The number too long for an integer
    // must be skipped, not wrapped round to a valid one.
    struct {
        std::string_view answer;
        Translations expected;
    } const cases[] = {
        {"Here you are:\n1|Bonjour\r\n\n2. Salut\n- 3|x\n4: y\n5\n99|z\n0|z", {{1, "Bonjour"}}},
        {"  12 |  Hola<br>amigo  \n007|Siete", {{7, "Siete"}, {12, " Hola\namigo  "}}},
        {"<think>1|wrong</think>\n1|Bonjour\n2|Salut", {{1, "Bonjour"}, {2, "Salut"}}},
        {"1|Bonjour\n<think>\n2|Salut", {{1, "Bonjour"}}},
        {"1|A\n2|B\n1|C\n1|D", {{2, "B"}}},
        {"3|\n99999999999999999999|x\n4|a<br/>b<br />c", {{3, ""}, {4, "a\nb\nc"}}},
        {"8|Deux\nlignes\nVoilà\n9|x", {{8, "Deux\nlignes"}, {9, "x"}}},
        {"```\n8|Deux lignes\n```\nVoilà", {{8, "Deux lignes"}}},
        {"", {}},
    };
    for (auto const& c : cases)
        EXPECT_EQ(apply_translation_answer(c.answer, asked), c.expected) << c.answer;
}

TEST(TranslationAnswer, IsRefusedWhereItWouldLoseOrBreakSomething) {
    // A translation is refused when it is blank but its source is not, when it is far longer than
    // the source (48 characters pass for "Hi", 49 do not), when it holds the arrow of a timing
    // line, or when it adds a blank line. Tags must come back exactly, including their case.
    struct {
        std::string source, translation;
        bool accepted;
    } const cases[] = {
        {"Hello", "Bonjour", true},
        {"Hello", " ", false},
        {"", "", true},
        {"Hi", std::string(48, 'a'), true},
        {"Hi", std::string(49, 'a'), false},
        {"Hello", "a --> b", false},
        {"Hello", "Bonjour\n", false},
        {"Hello\n\nthere", "Bonjour\n\ntoi", true},
        {"<i>Hello</i>", "<i>Bonjour</i>", true},
        {"<i>Hello</i>", "Bonjour", false},
        {"<i>Hello</i>", "<I>Bonjour</i>", false},
        {"{\\an8}Hello", "{\\an8}Bonjour", true},
        {"{\\an8}Hello", "Bonjour", false},
        {"<font color=#ff0000>Red</font>", "<font color=#ff0000>Rouge</font>", true},
        {"<v Bob>Hello", "Bonjour", false},
        {"<c.yellow>Hello</c>", "<c.yellow>Bonjour</c>", true},
        {"I <3 you", "Je t'aime <3", true},
        {"{note} <em>Hi</em>", "Salut", true}, // players show these as text, or not at all
    };
    for (auto const& c : cases)
        EXPECT_EQ(is_acceptable_translation(c.source, c.translation), c.accepted) << c.translation;
}

TEST(TranslationAnswer, IsUnchangedWhenItsWordsAre) {
    // Tags, case, punctuation and line breaks are ignored in the comparison. Short, repetitive or
    // numeric lines may rightly be the same in two languages, so equality there is no sign of a
    // missing translation.
    struct {
        std::string_view source, translation;
        bool unchanged;
    } const cases[] = {
        {"Hello world", "<i>hello,\nWORLD!</i>", true},
        {"Hello world", "Hello word", false},
        {"OK", "OK", false},
        {"No, no, no!", "No, no, no!", false},
        {"A B", "A B", false},
        {"2024", "2024", false},
        {"お早うございます", "お早うございます", true},
        {"お早う", "お早う", false},
    };
    for (auto const& c : cases)
        EXPECT_EQ(is_unchanged(c.source, c.translation), c.unchanged) << c.source;
}

TEST(Translations, LeaveCommentsAndUntranslatedCuesInPlace) {
    SubtitleDocument document{.cues = std::vector<Cue>(4), .format = SubtitleFormat::Vtt};
    for (auto& cue : document.cues)
        cue.text = "old";
    document.cues[1].ass_event = AssEvent{.fields = {}, .comment = true};
    // Numbers count from 1 and pass over comments: with the second cue a comment, number 3 is the
    // fourth cue. Number 2 has no translation, so the third cue keeps its old text. WebVTT needs
    // the loose < escaped, but not the one of a real tag.
    apply_translations(document, {{1, "<i>Je</i> t'aime <3"}, {3, "third"}});
    std::vector<std::string> texts;
    for (auto const& cue : document.cues)
        texts.push_back(cue.text);
    EXPECT_EQ(texts, (std::vector<std::string>{"<i>Je</i> t'aime &lt;3", "old", "old", "third"}));
    EXPECT_EQ(translatable_cues(document.cues).size(), 3);
}

} // namespace
} // namespace aiselkwin_core::subtitles::translate
