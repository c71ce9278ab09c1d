#pragma once

// What a translation's card shows at the end, in the language of the interface.

#include "core/subtitles/document.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::chat::translation {

// Never a path or the system's own words.
std::string error_text(subtitles::SubtitleError const& error);

struct OutcomeText {
    std::string summary;
    std::optional<std::string> details;
};
// The numbers are those of cues that kept their source text, and of cues that the model gave back unchanged.
OutcomeText outcome_text(std::string_view file_name, std::size_t cues,
                         std::vector<std::size_t> const& untranslated,
                         std::vector<std::size_t> const& unchanged);

} // namespace aiselkwin_core::chat::translation
