#pragma once

// What is said between the program and a model that translates subtitles. The lines that people read are
// numbered through the whole file and sent in batches, one "N|text" each; the answer is read back by those
// numbers, and each line judged against its source.

#include "core/subtitles/document.h"

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::subtitles::translate {

// "fr", "eng", "pt-BR", "zh-Hant": two or three letters, perhaps with one region or script.
bool is_language_code(std::string_view text);

// All but the comments of an ASS file, in file order. The first one's number is 1.
std::vector<Cue> translatable_cues(std::vector<Cue> const& cues);

// One request carries at most 40 cues and 2400 characters, unless a single cue has more.
struct BatchRange {
    std::size_t first = 0;
    std::size_t end = 0; // one past the last
    bool operator==(BatchRange const&) const = default;
};
std::vector<BatchRange> plan_batches(std::vector<Cue> const& translatable);

} // namespace aiselkwin_core::subtitles::translate
