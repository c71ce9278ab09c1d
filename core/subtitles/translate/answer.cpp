/*
 * Reads a model's answer into texts by cue number, offers the tests that judge such a text against
 * its source, and writes texts into the document. apply_translation_answer checks only the numbers
 * and the form of the lines; is_acceptable_translation and is_unchanged are for the caller to ask
 * before apply_translations, which tests nothing itself. Numbers run from 1 over the cues that are
 * no comments, and must mean the same cues when the batch is built and when the texts are put in.
 */
#include "core/subtitles/translate/answer.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/subtitles/markup.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

namespace aiselkwin_core::subtitles::translate {

namespace {

// Cuts out each thought and joins what stands around it. If one is never closed, all that follows
// is dropped, since nothing tells where the answer would begin.
std::string without_reasoning(std::string_view answer) {
    constexpr std::string_view begin = "<think>", end = "</think>";
    std::string kept;
    for (;;) {
        auto const thought = answer.find(begin);
        kept += answer.substr(0, thought);
        if (thought == answer.npos) return kept;
        auto const over = answer.find(end, thought);
        if (over == answer.npos) return kept;
        answer.remove_prefix(over + end.size());
    }
}

// Models have their own ways to write the tag that they were given.
std::string with_line_breaks(std::string_view line) {
    std::string result(line);
    for (auto const* const tag : {"<br>", "<br/>", "<br />", "<BR>"})
        result = text::replace_all(result, tag, "\n");
    return result;
}

// The text is a view into the answer and lives no longer than it.
struct AnsweredLine {
    std::size_t number;
    std::string_view text;
};

// "12|text", also with blanks around the number; anything else is prose.
std::optional<AnsweredLine> read_line(std::string_view line) {
    line = text::trim_start(line);
    auto const digits = line.substr(0, std::ranges::find_if_not(line, text::is_ascii_digit) - line.begin());
    auto const number = numbers::parse<std::size_t>(digits);
    if (!number) return std::nullopt;
    line = text::trim_start(line.substr(digits.size()));
    // "12. text" has a number but no bar, so it counts as prose.
    if (!line.starts_with('|')) return std::nullopt;
    line.remove_prefix(1);
    // Takes away one blank at most; further ones belong to the text.
    if (auto const blank = text::character_at(line, 0); blank.length > 0 && text::is_space(blank.value))
        line.remove_prefix(blank.length);
    return AnsweredLine{*number, line};
}

// With their line breaks in whatever form.
std::size_t blank_line_count(std::string_view text) {
    // Two steps, so that "\r\n", "\r", "\n" and "<br>" all end up as one line feed each.
    auto const joined = text::replace_all(join_lines_with_br(text), "<br>", "\n");
    return static_cast<std::size_t>(std::ranges::count_if(
        text::split(joined, '\n'), [](std::string_view line) { return text::trim(line).empty(); }));
}

bool is_html_tag(std::string_view inner) {
    if (inner.starts_with('/')) inner.remove_prefix(1);
    if (inner.size() == 1 && std::string_view("bisuBISU").contains(inner[0])) return true;
    // These have a value: "font color=red", and in WebVTT "v Bob", "c.yellow", "lang fr".
    auto const name = inner.substr(0, inner.find_first_of(" .\t\n"));
    constexpr std::string_view with_value[] = {"font", "v", "c", "lang"};
    return std::ranges::any_of(with_value,
                               [&](auto known) { return text::equal_ignoring_ascii_case(name, known); });
}

bool is_override_block(std::string_view inner) {
    // Braces around plain words, as in "{laughs}", are text and need not come back the same.
    return inner.starts_with('\\');
}

// The tags and override blocks that players obey, sorted.
std::vector<std::string_view> markup_tags(std::string_view text) {
    // Sorted, because another language may order its words, and the tags with them, differently.
    // The views point into the given text, which must outlive them.
    std::vector<std::string_view> tags;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '<' && text[at] != '{') continue;
        bool const html = text[at] == '<';
        auto const end = text.find(html ? '>' : '}', at);
        if (end == text.npos) continue;
        auto const inner = text.substr(at + 1, end - at - 1);
        // After something that is no tag the search goes on at the very next character, so in "a <
        // <i>b" the real tag is still found.
        if (!(html ? is_html_tag(inner) : is_override_block(inner))) continue;
        tags.push_back(text.substr(at, end + 1 - at));
        at = end;
    }
    std::ranges::sort(tags);
    return tags;
}

// The word without what stands around it: "(Hello," is "hello".
std::string comparable(std::string_view word) {
    // For "(Hello," these become 1 and 6. A word without letters or numbers leaves them as they
    // are; substr then starts at the end of the word and gives an empty string. Marks inside stay,
    // as in "don't".
    std::size_t begin = word.size(), end = 0;
    for (std::size_t at = 0; at < word.size();) {
        auto const c = text::character_at(word, at);
        if (text::is_letter(c.value) || text::is_number(c.value)) {
            begin = std::min(begin, at);
            end = at + c.length;
        }
        at += c.length;
    }
    return text::to_lower(word.substr(begin, end - begin));
}

bool has_letter(std::string_view word) {
    for (std::size_t at = 0; at < word.size();) {
        auto const c = text::character_at(word, at);
        if (text::is_letter(c.value)) return true;
        at += c.length;
    }
    return false;
}

// Breaks become blanks, so that words on two lines stay apart, but tags vanish without one, so
// "<i>Hel</i>lo" is a single word. Words without a letter are left out: "1984" is the same in any
// language and proves nothing.
std::vector<std::string> comparable_words(std::string_view text) {
    auto plain = text::replace_all(join_lines_with_br(text), "<br>", " ");
    for (auto const tag : markup_tags(text))
        plain = text::replace_all(plain, tag, "");
    std::vector<std::string> words;
    for (auto const word : text::words(plain))
        if (has_letter(word)) words.push_back(comparable(word));
    return words;
}

// Thai, Lao, Burmese, Khmer, Japanese, Chinese: no blanks between words.
bool is_written_without_blanks(char32_t c) {
    constexpr std::pair<char32_t, char32_t> scripts[] = {
        {0x0E00, 0x0EFF}, {0x1000, 0x109F}, {0x1780, 0x17FF}, {0x3040, 0x30FF}, {0x3400, 0x9FFF}};
    return std::ranges::any_of(scripts,
                               [c](auto const& range) { return c >= range.first && c <= range.second; });
}

std::size_t count_without_blanks(std::vector<std::string> const& words) {
    std::size_t count = 0;
    for (auto const& word : words)
        for (std::size_t at = 0; at < word.size();) {
            auto const c = text::character_at(word, at);
            count += is_written_without_blanks(c.value);
            at += c.length;
        }
    return count;
}

} // namespace

Translations apply_translation_answer(std::string_view answer, std::span<NumberedLine const> asked) {
    // The asked numbers that have had no answer yet.
    std::set<std::size_t> open;
    for (auto const& line : asked)
        open.insert(line.number);
    Translations translations;
    auto const read = without_reasoning(answer);
    auto source = asked.end(); // of the translation that the next line may continue
    for (auto const line : text::lines(read)) {
        if (auto const answered = read_line(line)) {
            // erase returns 1 only the first time an asked number comes. The second time its text
            // is removed again, and a third finds nothing to restore, so a repeated number stays
            // unanswered. After a repeated or unasked number, lines of prose are ignored too.
            source = open.erase(answered->number) > 0
                         ? std::ranges::find(asked, answered->number, &NumberedLine::number)
                         : asked.end();
            if (source != asked.end())
                translations[answered->number] = with_line_breaks(answered->text);
            else
                translations.erase(answered->number); // said twice: which one is meant?
        } else if (source != asked.end()) {
            // Some models break the line itself instead of writing the tag.
            auto& begun = translations[source->number];
            // A line without a number is taken only while the translation has fewer breaks than
            // its source. For a source of two lines, "5|Hello" and then "there" are joined; the
            // next such line is prose and ends it. So does one without letters or digits.
            bool const is_short = std::ranges::count(begun, '\n') < std::ranges::count(source->text, '\n');
            if (is_short && !comparable(line).empty())
                begun.append("\n").append(text::trim(line));
            else
                source = asked.end();
        }
    }
    return translations;
}

bool is_acceptable_translation(std::string_view source, std::string_view translation) {
    if (!text::trim(source).empty() && text::trim(translation).empty()) return false;
    // A source of 10 characters allows 80. The fixed 40 gives room to very short lines, whose
    // translation may be many times longer.
    if (text::count_characters(translation) > 4 * text::count_characters(source) + 40) return false;
    // In SRT and WebVTT this arrow stands between the times of a cue, and a blank line ends the
    // cue. Either one in a text could split it when the file is read again, so no more blank lines
    // are allowed than the source has.
    if (translation.contains("-->")) return false;
    if (blank_line_count(translation) > blank_line_count(source)) return false;
    auto const source_text = join_lines_with_br(source), translation_text = join_lines_with_br(translation);
    // Compares the tags letter by letter, how often each occurs included. The two strings are
    // named because the views point into them.
    return markup_tags(source_text) == markup_tags(translation_text);
}

bool is_unchanged(std::string_view source, std::string_view translation) {
    auto const words = comparable_words(source);
    if (words.empty() || words != comparable_words(translation)) return false;
    std::set<std::string_view> const distinct(words.begin(), words.end());
    bool const more_than_letters =
        std::ranges::any_of(distinct, [](auto word) { return text::count_characters(word) > 1; });
    return (distinct.size() >= 2 && more_than_letters) || count_without_blanks(words) >= 8;
}

void apply_translations(SubtitleDocument& document, Translations const& translations) {
    std::size_t number = 0;
    for (auto& cue : document.cues) {
        if (cue.is_comment()) continue;
        // The number goes up for cues without a translation as well; otherwise every later text
        // would land on the wrong cue.
        if (auto const found = translations.find(++number); found != translations.end())
            cue.text = markup::escape_words(found->second, document.format);
    }
}

} // namespace aiselkwin_core::subtitles::translate
