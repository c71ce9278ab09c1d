#pragma once

// Reads and judges what a model answered to a batch of numbered subtitle lines. Models forget lines, repeat
// them, add prose and lose tags; whatever is doubtful counts as not answered, and is asked for again.

#include "core/subtitles/translate.h"

#include <map>

namespace aiselkwin_core::subtitles::translate {

using Translations = std::map<std::size_t, std::string>; // by the cue's number

// Only the numbers that were asked for, and of those the ones that the answer holds exactly once.
Translations apply_translation_answer(std::string_view answer, std::span<NumberedLine const> asked);

// Not empty, not far too long, with the same tags, and nothing in it that would break the file.
bool is_acceptable_translation(std::string_view source, std::string_view translation);

// Whether the model gave the source back. Names and short cries stay the same in any language: they count as
// translated.
bool is_unchanged(std::string_view source, std::string_view translation);

// Gives the cues their new texts. Cues without one, and comments, stay as they are.
void apply_translations(SubtitleDocument& document, Translations const& translations);

} // namespace aiselkwin_core::subtitles::translate
