/*
 * Prepares the requests to a translating model: it checks the language code, leaves out comments,
 * cuts the cues into batches and writes the prompt for one batch. The ranges of plan_batches are
 * positions in the list that translatable_cues returned, not in the document, so both must be used
 * together. Each cue has to fit on one line of the prompt, which join_lines_with_br sees to.
 */
#include "core/subtitles/translate.h"

#include "core/base/text.h"
#include "core/subtitles/translate/answer.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>
#include <utility>

namespace aiselkwin_core::subtitles::translate {

namespace {

constexpr std::size_t most_cues = 40;
constexpr std::size_t most_characters = 2400;
// Pairs of source and translation, so they take twice as many lines.
constexpr std::size_t most_examples = 3;

// By code. A model that is told the name mistakes "sl" or "tl" less often.
constexpr std::pair<std::string_view, std::string_view> language_names[] = {
    {"af", "Afrikaans"}, {"ar", "Arabic"},     {"bg", "Bulgarian"},  {"bn", "Bengali"},  {"ca", "Catalan"},
    {"cs", "Czech"},     {"da", "Danish"},     {"de", "German"},     {"el", "Greek"},    {"en", "English"},
    {"es", "Spanish"},   {"et", "Estonian"},   {"eu", "Basque"},     {"fa", "Persian"},  {"fi", "Finnish"},
    {"fr", "French"},    {"gl", "Galician"},   {"he", "Hebrew"},     {"hi", "Hindi"},    {"hr", "Croatian"},
    {"hu", "Hungarian"}, {"id", "Indonesian"}, {"is", "Icelandic"},  {"it", "Italian"},  {"ja", "Japanese"},
    {"ko", "Korean"},    {"lt", "Lithuanian"}, {"lv", "Latvian"},    {"ms", "Malay"},    {"nl", "Dutch"},
    {"no", "Norwegian"}, {"pl", "Polish"},     {"pt", "Portuguese"}, {"ro", "Romanian"}, {"ru", "Russian"},
    {"sk", "Slovak"},    {"sl", "Slovenian"},  {"sr", "Serbian"},    {"sv", "Swedish"},  {"sw", "Swahili"},
    {"ta", "Tamil"},     {"th", "Thai"},       {"tl", "Tagalog"},    {"tr", "Turkish"},  {"uk", "Ukrainian"},
    {"ur", "Urdu"},      {"vi", "Vietnamese"}, {"zh", "Chinese"},
};

// "pt-BR" gives "Portuguese (pt-BR)": the part before the first "-" or "_" is looked up, and the
// whole code stays visible for the region. A code that is not in the table, such as "eng", is
// returned as it is.
std::string language_label(std::string_view code) {
    code = text::trim(code);
    auto const language = text::ascii_lower(code.substr(0, code.find_first_of("_-")));
    auto const* const known =
        std::ranges::find(language_names, language, [](auto const& row) { return row.first; });
    if (known == std::end(language_names)) return std::string(code);
    return fmt::format("{} ({})", known->second, code);
}

} // namespace

bool is_language_code(std::string_view text) {
    auto const parts = text::split(text, '-');
    std::string_view const language = parts.front();
    if (language.size() < 2 || language.size() > 3 || !std::ranges::all_of(language, text::is_ascii_letter))
        return false;
    if (parts.size() == 1) return true;
    std::string_view const region = parts[1];
    // "zh-Hant-TW" fails for its third part, "en-" for its empty region. "en_US" fails earlier,
    // since the underscore is no separator here.
    return parts.size() == 2 && region.size() >= 2 && region.size() <= 8 &&
           std::ranges::all_of(region,
                               [](char c) { return text::is_ascii_letter(c) || text::is_ascii_digit(c); });
}

std::vector<Cue> translatable_cues(std::vector<Cue> const& cues) {
    std::vector<Cue> lines;
    std::ranges::copy_if(cues, std::back_inserter(lines), [](Cue const& cue) { return !cue.is_comment(); });
    return lines;
}

// The ranges follow each other without gaps, cover all cues, and none is empty.
std::vector<BatchRange> plan_batches(std::vector<Cue> const& translatable) {
    std::vector<BatchRange> batches;
    BatchRange open;
    std::size_t characters = 0;
    auto const close = [&] {
        batches.push_back(open);
        open.first = open.end;
        characters = 0;
    };
    for (auto const& cue : translatable) {
        auto const size = text::count_characters(cue.text);
        // Closes before the cue that would go over the limit. Sizes of 1500, 1000 and 3000 give
        // three batches: 1500 + 1000 is over 2400, so is 1000 + 3000, and the last one fills a
        // batch by itself.
        if (open.end > open.first && characters + size > most_characters) close();
        ++open.end;
        characters += size;
        if (open.end - open.first == most_cues || characters >= most_characters) close();
    }
    if (open.end > open.first) close();
    return batches;
}

TranslationPrompt build_prompt(std::string_view target_language, std::span<TranslationExample const> examples,
                               std::span<NumberedLine const> batch) {
    TranslationPrompt prompt;
    prompt.instruction = fmt::format(
        "Translate each numbered subtitle line into {}. Return every number exactly once, one per line, as "
        "N|text. Keep <…> and {{…}} tags unchanged. <br> marks a line break. Do not merge, split, add or "
        "drop "
        "lines. No commentary.",
        language_label(target_language));

    std::vector<std::string> lines;
    for (auto const& [source, translation] : examples) {
        if (lines.size() == 2 * most_examples) break;
        // An example that repeats its source would teach the model to leave lines as they are. It
        // is skipped without using up one of the three places.
        if (is_unchanged(source, translation)) continue;
        // The "#" keeps an example from looking like a numbered line, for the model and also for
        // the reader of the answer, should the model repeat it.
        lines.push_back("# " + join_lines_with_br(source));
        lines.push_back("# " + join_lines_with_br(translation));
    }
    for (auto const& line : batch)
        lines.push_back(fmt::format("{}|{}", line.number, join_lines_with_br(line.text)));
    prompt.lines = fmt::format("{}", fmt::join(lines, "\n"));
    return prompt;
}

std::string join_lines_with_br(std::string_view text) {
    // The pair goes first: otherwise "a\r\nb" would end up with two breaks.
    auto joined = text::replace_all(text, "\r\n", "<br>");
    joined = text::replace_all(joined, "\n", "<br>");
    return text::replace_all(joined, "\r", "<br>");
}

} // namespace aiselkwin_core::subtitles::translate
