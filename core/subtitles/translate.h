#pragma once

// What the program sends to a model that translates subtitles. The lines that people read are numbered
// through the whole file and go out in batches, one "N|text" each; translate/answer.h reads what comes back.

#include "core/subtitles/document.h"

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::subtitles::translate {

// "fr", "eng", "pt-BR", "zh-Hant": two or three letters, perhaps with one region or script.
bool is_language_code(std::string_view text);

// All but the comments of an ASS file, in file order. The first one has the number 1.
std::vector<Cue> translatable_cues(std::vector<Cue> const& cues);

// One request carries at most 40 cues and 2400 characters, unless a single cue has more.
struct BatchRange {
    std::size_t first = 0;
    std::size_t end = 0; // one past the last
    bool operator==(BatchRange const&) const = default;
};
std::vector<BatchRange> plan_batches(std::vector<Cue> const& translatable);

struct NumberedLine {
    std::size_t number = 0;
    std::string text;
};
struct TranslationExample {
    std::string source, translation;
};
struct TranslationPrompt {
    std::string instruction; // the system message
    std::string lines;       // the user's
};
// The examples show the model how it translated before, so that a film keeps its tone and its names.
TranslationPrompt build_prompt(std::string_view target_language, std::span<TranslationExample const> examples,
                               std::span<NumberedLine const> batch);

std::string join_lines_with_br(std::string_view text); // every line break as "<br>"

} // namespace aiselkwin_core::subtitles::translate
