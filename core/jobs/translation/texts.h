#pragma once

// What a translation's card shows at the end, in the language of the interface.

#include "core/subtitles/document.h"

#include <cstddef>
#include <string>
#include <vector>

namespace aiselkwin_core::chat::translation {

// Never a path or the system's own words.
std::string error_text(subtitles::SubtitleError const& error);

struct Outcome {
    std::size_t cues;
    std::vector<std::size_t> untranslated; // the numbers of those that kept their source text
    std::vector<std::size_t> unchanged;    // of those that the model gave back as they were
    std::size_t unreadable;                // blocks of the source, which the new file lacks
};
std::string outcome_text(Outcome const& outcome);

} // namespace aiselkwin_core::chat::translation
